#pragma once

#include <QAbstractItemView>
#include <QCompleter>
#include <QLineEdit>

// The offers below a field: what begins with the typed words, as a person reads them ("ipek" finds "İpek", "o'b"
// "OBrien").
class Offers : public QCompleter {
public:
    Offers(QAbstractItemModel *texts, QObject *parent);
    // What holds them anywhere. Texts that begin with them come first, then those of which a word does. Each can have
    // other words by which it is found, too.
    Offers(const QStringList &texts, QObject *parent, const QStringList &others = {});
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
