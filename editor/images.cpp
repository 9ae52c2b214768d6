#include "editor/images.h"

#include <QUrl>

#include "core/database.h"
#include "core/pictures.h"
#include "core/richtext.h"
#include "encryption/encryption.h"
#include "mainwindow/kavettam.h"

void Image::InsertAsResource(KavettaM &w, const QStringList &CIDList, QTextDocument *document) {
    const auto *text = qobject_cast<RichText *>(document);
    qint64 mostPixels = text && text->isMail ? 200'000'000 : std::numeric_limits<qint64>::max();
    Database db(w.DBName);
    auto onFailure = Decrypt::OnFailure::Ask;  // once for a page, however many pictures it has
    for (const QString &CID : CIDList) {
        const Row row = db.row("select binFormatType, binData from binObj where binID=:CID limit 1", {{"CID", CID}});
        if (row.isEmpty()) continue;
        const QString format = row["binFormatType"].toString();
        const QStringList shown = {"png", "tif", "jpg", "jpeg", "gif", "bmp"};
        if (std::none_of(shown.begin(), shown.end(), [&](const QString &kind) { return format.indexOf(kind, 2) > 1; }))
            continue;
        const auto data = Decrypt::DecryptData(w, row["binData"].toByteArray(), onFailure);
        if (!data) onFailure = Decrypt::OnFailure::Silent;
        const QImage image = decodePicture(data.value_or(QByteArray()), widestInText);
        mostPixels -= qint64(image.width()) * image.height();
        if (mostPixels < 0) return;
        if (!image.isNull()) document->addResource(QTextDocument::ImageResource, QUrl("cid:" + CID), image);
    }
}

QByteArray Image::GetImageDataOnly(KavettaM &w, int DBID) {
    if (DBID <= 0) return {};
    const Row row = Database(w.DBName).row("select binData from binObj where binID=:DBID limit 1", {{"DBID", DBID}});
    const auto data = Decrypt::DecryptData(w, row["binData"].toByteArray(), Decrypt::OnFailure::Silent);
    return data.value_or(QByteArray());
}
