#pragma once

#include <QAbstractItemView>
#include <QCompleter>
#include <QLineEdit>

// The offers below a field: what begins with the typed words, as a person reads them ("ipek" finds "İpek", "o'b"
// "OBrien"). A field keeps its own for good: one that goes while it handles a key takes the program along.
class Offers : public QCompleter {
public:
    Offers(QAbstractItemModel *texts, QObject *parent);
    // What holds them anywhere. Texts that begin with them come first, then those of which a word does.
    explicit Offers(QObject *parent);
    void offer(const QStringList &texts, const QStringList &others);  // other words by which each is found, too
    QStringList splitPath(const QString &typed) const override;
    QString pathFromIndex(const QModelIndex &index) const override;

private:
    class Found *const found = nullptr;
};

// Whether the Return key picks what a field offers: then the completer tells it once more, with that one.
inline bool picksOffered(const QLineEdit *field) {
    const QCompleter *completer = field->completer();
    return completer && completer->popup()->isVisible() && completer->popup()->currentIndex().isValid() &&
           field->hasFocus();
}
