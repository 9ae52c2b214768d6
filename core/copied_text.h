#pragma once

#include <QHash>
#include <QMimeData>
#include <QTextDocumentFragment>
#include <QUrl>
#include <functional>
#include <optional>

// What one text gives to another, or to another program, which gets the pictures with it. Qt's own would open any file
// that the text names as a picture.
class CopiedText : public QMimeData {
public:
    using Pictures = QHash<QUrl, std::function<QByteArray()>>;  // gives their data
    CopiedText(const QTextDocumentFragment &text, const Pictures &pictures) : text(text), pictures(pictures) {}

    // The HTML of a text of this window: only in there does "cid:7" mean a picture of the user's.
    static std::optional<QString> fromHere(const QMimeData &copied);

    QStringList formats() const override;

protected:
    QVariant retrieveData(const QString &format, QVariant::Type) const override;

private:
    const QTextDocumentFragment text;
    const Pictures pictures;
    QString withPictures() const;
};
