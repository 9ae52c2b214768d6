// What rests under the mouse in the tree, shown without opening it.
#include <QToolTip>

#include "core/database.h"
#include "core/kinds.h"
#include "core/long_text.h"
#include "core/names.h"
#include "core/pictures.h"
#include "core/richtext.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "editor/documents.h"
#include "editor/images.h"
#include "encryption/encryption.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/layout/objecttree.h"

namespace {

// A text of 1024 characters stays whole, one of 1025 loses its last and gets the dots.
QString cut(const QString &text) { return text.size() > 1024 ? text.left(1024) + "........." : text; }

// Text from a page may not bring tags of its own into the tool tip.
QString plainText(const QString &html) {
    // The cut comes before the escaping, or it could fall inside an escape sequence. The result
    // can therefore be longer than what cut lets through.
    return cut(wordsOf(shortened(html, TextForm::Html)).trimmed()).toHtmlEscaped();
}

// As plain text, one line for each paragraph that is not empty.
QString paragraphs(const QString &html, const QString &name = {}) {
    // The text is escaped already, so the name is sought in its escaped form, and every place
    // where it occurs turns bold and ends its line. An empty name is left out, because an empty
    // search text would match between all characters.
    QString text = plainText(html);
    if (!name.isEmpty()) text.replace(name.toHtmlEscaped(), "<b>" + name.toHtmlEscaped() + "</b><br />");
    return text.split('\n', Qt::SkipEmptyParts).join("<br />");
}

QString decrypted(KavettaM &w, const QVariant &stored, const char *whenLocked) {
    const auto plain = Decrypt::DecryptData(w, stored.toByteArray(), Decrypt::OnFailure::Silent);
    return QString::fromUtf8(plain.value_or(whenLocked));
}

// The rich text for an item, or an empty one when there is nothing to show.
QString previewText(KavettaM &w, int DBID, int type, const QString &name) {
    // A note leaves before the database is opened here, and without the bold name and the frame
    // that the other kinds get below.
    if (type == Entry::Note) return tipOf(Doc::GetDocDataOnly(w, DBID));
    const QString boldName = "<b>" + name.toHtmlEscaped() + "</b><br />";
    Database db(w.DBName);
    QString body;
    if (type == Entry::Contact) {
        const Row row =
            db.row("select mcMailAddress, mcNotes from MailContacts where mcID=:DBID limit 1", {{"DBID", DBID}});
        body = boldName + row["mcMailAddress"].toString().toHtmlEscaped() + "<br /><br />" +
               tipOf(decrypted(w, row["mcNotes"], ""));
    } else if (type == Entry::Email) {
        // Without words the body stays empty, so that no tip appears for a name alone. A contact
        // is different: its body starts with the name and is never empty.
        body = plainText(Mail::GetMailDataOnly(w, DBID));
        if (!body.isEmpty()) body.prepend(boldName);
    } else if (type == Entry::Document) {
        body = paragraphs(Doc::GetDocDataOnly(w, DBID), name);
    } else {
        // TreePreview lets only time items come this far. A missing item is decrypted as an empty
        // text and sorted out afterwards. If the notes can't be decrypted, the dates are not shown
        // either.
        const auto item = readTimeItem(db, DBID, Zone::of(db));
        const auto notes = Decrypt::DecryptData(w, item ? item->timHTMLBody.toUtf8() : "", Decrypt::OnFailure::Silent);
        if (!item || !notes) return "";
        // The C locale keeps the digits and their order the same in any language: 5 March 2024,
        // 14:07 gives "20240305  1407".
        body = boldName + "Start date/time: " + QLocale::c().toString(item->starts, "yyyyMMdd  HHmm") +
               "<br />End date/time: " + QLocale::c().toString(item->ends, "yyyyMMdd  HHmm") + "<br /><br />" +
               paragraphs(QString::fromUtf8(*notes));
    }
    while (body.endsWith("<br />")) body.chop(6);
    return body.isEmpty() ? "" : "<html><body><p>" + body + "</p></body></html>";
}

// Small pictures grow and others shrink, with fractions dropped. 30 x 30 is below 40 and becomes
// 45 x 45; 800 x 600 is halved to 400 x 300. A half that is still too large is reduced again: 3000
// x 2000 gives 1500 x 1000, then 495 x 330.
QSize previewSize(QSize image) {
    const auto percent = [](QSize size, int part) {
        return QSize(size.width() * part / 100, size.height() * part / 100);
    };
    if (image.width() < 40 || image.height() < 40) return percent(image, 150);
    const QSize half = percent(image, 50);
    return half.width() > 1024 || half.height() > 768 ? percent(half, 33) : half;
}

void showImage(KavettaM &w, int DBID) {
    QImage image = decodePicture(Image::GetImageDataOnly(w, DBID), widestInText);
    const QSize size = previewSize(naturalSize(image).toSize());
    image.setDevicePixelRatio(1);
    // Too small to be of use: a width of 10 becomes 15 and is not shown, 11 becomes 16 and is. The
    // window stays hidden then, as TreePreview hid it before the call.
    if (size.width() < 16 || size.height() < 16) return;
    const QPoint mouse = QCursor::pos();
    // Ten below the mouse, but moved up where the lower edge would pass ScreenHeight: with 1080
    // and a picture 400 high, y is at most 680.
    const int y = std::min(mouse.y() + 10, w.ScreenHeight - size.height());
    w.qtLabel->setPixmap(QPixmap::fromImage(image.scaled(size)));
    w.winPreview.show();
    w.winPreview.setGeometry(QRect(QPoint(mouse.x() + 120, y), size));
}

}  // namespace

// PreviewID is the item that was dealt with last, so repeated calls over the same item return
// early. It is set before the preview is built; an item with nothing to show is therefore not read
// again at each call. -1 stands for none and lets the same item be shown once more.
void KavettaM::TreePreview() {
    const auto nothing = [&](bool hideTip = true) {
        winPreview.hide();
        if (hideTip) QToolTip::hideText();
    };
    // PreviewID is kept here, so after the menu closes the item under the mouse doesn't pop up
    // again until the mouse has been elsewhere.
    if (KVGui.menuTreeView->isVisible()) return nothing();
    if (!PreviewMode) {
        PreviewID = -1;
        return nothing();
    }
    const QPoint mouse = KVGui.tvKavetta->viewport()->mapFromGlobal(QCursor::pos());
    if (mouse.x() < 0 || mouse.y() < 0 || !KVGui.tvKavetta->isVisible()) return;
    // Another program's window may cover the tree.
    const QTreeWidgetItem *item = KVGui.tvKavetta->viewport()->underMouse() ? KVGui.tvKavetta->itemAt(mouse) : nullptr;
    // The whole program shares one tool tip. The mouse may be over another widget here, whose tip
    // has to stay.
    if (!item) {
        PreviewID = -1;
        return nothing(false);
    }
    const int DBID = item->data(0, IdRole).toInt();
    if (DBID == PreviewID) return;
    bool isNumber = false;
    const int type = item->data(0, TypeRole).toInt(&isNumber);
    const QString name = item->text(0);
    PreviewID = DBID;
    if (isNumber && (type == 502 || type == 503)) {
        nothing();
        return showImage(*this, DBID);
    }
    if (!isNumber || (type != Entry::Contact && type != Entry::Email && type != Entry::Document &&
                      type != Entry::Note && type != Entry::TimeItem)) {
        PreviewID = -1;
        return nothing();
    }
    const QString text = previewText(*this, DBID, type, name);
    if (text.isEmpty()) return nothing();  // and not that of the item before
    if (type != Entry::Note) winPreview.hide();
    QToolTip::showText(QCursor::pos(), text, KVGui.tvKavetta);
}
