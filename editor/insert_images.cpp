#include "editor/insert_images.h"

#include <QBuffer>
#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMimeData>
#include <QTextEdit>

#include "core/formats.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/pictures.h"
#include "core/references.h"
#include "editor/edit.h"
#include "editor/images.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "tree/copy.h"
#include "tree/tree.h"

static void insertPicture(QTextEdit *editor, const QImage &picture, int DBID) {
    QTextCursor cursor = editor->textCursor();
    // One that won't fit beside the words gets a paragraph of its own, or they would stand at its foot.
    const bool alone = editor->cursorRect().left() + picture.width() > editor->viewport()->width();
    cursor.beginEditBlock();
    if (alone && !cursor.atBlockStart()) cursor.insertBlock();
    cursor.insertImage(picture, "cid:" + QString::number(DBID));
    if (alone) cursor.insertBlock();
    cursor.endEditBlock();
    editor->setTextCursor(cursor);
    editor->ensureCursorVisible();
}

// Stores the picture and hangs it into the tree, where it becomes the current item.
static void addPicture(KavettaM &w, int parent, int owner, int DBID, const QString &name, const QImage &picture) {
    QBuffer data;
    if (!picture.save(&data, "PNG")) throw Failure("There is no picture to store.");
    const QString now = timeStamp();
    Database db(w.DBName);
    const Object object = addObject(db, parent, 503, name,
                                    {{"binID", DBID},
                                     {"binBelongsToID", owner},
                                     {"binOrgFileName", name},
                                     {"binFormatType", GetFormatType("png").FormatData},
                                     {"binCrDate", now},
                                     {"binModDate", now},
                                     {"binSize", data.size()},
                                     {"binData", data.data()}});
    w.KVGui.tvKavetta->goTo(showNew(w, object, "_image.png"));
}

// Taken before the picture is stored, as its name tells it
static int newID(KavettaM &w) {
    Database db(w.DBName);
    return SetIDToUse(db);
}

int KVObject::SaveImageFromClipBoard(KavettaM &w, const QString &SuggestedName) {
    if (!databaseIsOpen(w)) return -1;
    const int DBID = newID(w);
    const QImage picture = QGuiApplication::clipboard()->image();
    if (picture.isNull()) return -1;
    const QString name = SuggestedName.isEmpty() ? "Kavetta Screenshot " + QString::number(DBID) : SuggestedName;
    addPicture(w, Root::New, Root::New, DBID, name, picture);
    return DBID;
}

void Edit::InsertImage(KavettaM &w) {
    const ActiveEditor active = GetActiveEditor(w);
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    QTreeWidgetItem *page = KVTree::TreeViewNodeSearchByID(w, active.DBID);
    if (active.DBID <= Root::New || !active.txtEditor || active.txtEditor->isReadOnly() || !page) return;
    if (!item || !isImage(itemType(item))) return;
    const int copy = CopyObject(w, page, itemId(item), item->text(0), itemType(item));
    const QImage picture = Image::GetImageData(w, copy);
    if (picture.isNull()) throw Failure("\"" + item->text(0) + "\" can't be shown, so the text stays as it was.");
    insertPicture(active.txtEditor, picture, copy);
}

// Where a new picture belongs, by the editor that shows it
struct NewPicture {
    QTreeWidgetItem *parent;
    int owner;
    QString name;
};
static NewPicture placeFor(KavettaM &w, const Edit::ActiveEditor &active) {
    const Ui_Kavetta &gui = w.KVGui;
    QTreeWidgetItem *fresh = KVTree::TreeViewNodeSearchByID(w, Root::New);
    if (active.txtEditor == gui.txtDF) return {fresh, Root::New, "DFImage.png"};
    if (active.txtEditor == gui.txtEmailAccountsSignature)
        return {fresh, gui.stabSetupEmailAccounts->whatsThis().toInt(), "SignatureImage.png"};
    QTreeWidgetItem *page = active.DBID > Root::New ? KVTree::TreeViewNodeSearchByID(w, active.DBID) : nullptr;
    return {page, active.DBID, page ? page->text(0) : QString()};
}

static void insertNewPicture(KavettaM &w, const QImage &picture, const QString &file) {
    const Edit::ActiveEditor active = Edit::GetActiveEditor(w);
    if (active.DBID < 0 || !active.txtEditor || active.txtEditor->isReadOnly()) return;
    const NewPicture place = placeFor(w, active);
    if (!place.parent) return;
    const int parent = itemId(place.parent), DBID = newID(w);
    const auto name =
        prompt(w, GetMsgHTML(3030), (file.isEmpty() ? place.name + QString::number(DBID) : file) + ".png");
    if (!name) return;
    // Stored first: a text must not name a picture that isn't there.
    addPicture(w, parent, place.owner, DBID, *name, picture);
    insertPicture(active.txtEditor, picture, DBID);
}

void Edit::PasteImage(KavettaM &w) { PasteImageFromMime(w, QGuiApplication::clipboard()->mimeData()); }

void Edit::PasteImageFromMime(KavettaM &w, const QMimeData *mimeData) {
    if (!databaseIsOpen(w)) return;
    QImage picture = qvariant_cast<QImage>(mimeData->imageData());
    const QString path = mimeData->urls().value(0).toLocalFile();

    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (item && mimeData->formats().value(0) == "application/x-qabstractitemmodeldatalist")
        isImage(itemType(item)) && itemType(item) != Entry::Image ? InsertImage(w) : InsertAsLink(w);

    const QStringList shownInTexts = {"bmp", "gif", "jpeg", "jpg", "png"};
    if (shownInTexts.contains(QFileInfo(path).suffix().toLower())) {
        QFile file(path);
        file.open(QIODevice::ReadOnly);
        picture = decodePicture(file.readAll());
        if (picture.isNull()) throw Failure("\"" + path + "\" can't be read as a picture.");
        QGuiApplication::clipboard()->setImage(picture);
    } else if (!path.isEmpty()) {
        const QTreeWidgetItem *page = placeFor(w, GetActiveEditor(w)).parent;
        if (!w.ImportFiles({path}, false, false, page ? itemId(page) : placeForNew(w)).isEmpty()) InsertAsLink(w);
    }
    if (!picture.isNull()) insertNewPicture(w, picture, QFileInfo(path).completeBaseName());
}
