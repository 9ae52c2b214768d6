/*
 * Brings pictures from the clipboard, from dropped files and from the tree into the database, and
 * from there into the text that is being written. The text holds only "cid:" and an identifier, so
 * each way in finds the place first, stores the object, shows it in the tree and then calls
 * insertPicture. PasteImageFromMime chooses the way by what was brought: items of the tree are
 * copied or linked, files are imported, and bare picture data is stored as PNG after a name was
 * asked for. OneStep joins the changes of one paste for undo.
 */
#include "editor/insert_images.h"

#include <QBuffer>
#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMimeData>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QScrollBar>
#include <QTextEdit>

#include "core/formats.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/pictures.h"
#include "core/references.h"
#include "core/richtext.h"
#include "editor/edit.h"
#include "editor/images.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "transfer/import_files.h"
#include "tree/copy.h"
#include "tree/place.h"
#include "tree/tree.h"

// A stored picture, or the room for it: a hundred photos take their time, and come in while the user goes on.
static void insertPicture(KavettaM &w, QTextEdit *editor, const QImage &room, int DBID) {
    // The document has to know the picture before the cursor below inserts its name.
    for (const RichText::Picture &picture : Image::readPictures(w, {DBID}))
        static_cast<RichText *>(editor->document())->addPicture(picture);
    QTextCursor cursor = editor->textCursor();
    // As wide as the page, it gets a paragraph of its own, and whoever writes on does so below it.
    const bool alone = editor->cursorRect().left() + naturalSize(room).width() > editor->viewport()->width();
    cursor.beginEditBlock();
    // With the caret at 300, a picture 600 wide and a view of 800, 900 is too much and it gets its
    // own paragraph; at 100 it would stay in the line. A caret that already begins a paragraph
    // needs no new one before it.
    if (alone && !cursor.atBlockStart()) cursor.insertBlock();
    cursor.insertImage("cid:" + QString::number(DBID));
    if (alone) cursor.insertBlock();
    cursor.endEditBlock();
    editor->setTextCursor(cursor);
    editor->ensureCursorVisible();
    editor->setFocus();
}

// Stores the picture and hangs it into the tree, where it becomes the current item. Gives its identifier.
static int addPicture(KavettaM &w, int parent, int owner, const QString &name, const QImage &picture) {
    QBuffer data;
    // Encoding comes before the database is touched, so a picture that can't be saved leaves no
    // object behind.
    if (!picture.save(&data, "PNG")) throw Failure("There is no picture to store.");
    const QString now = timeStamp();
    w.Saves->waitUntilFree();
    Database db(w.DBName);
    // Declared out here because the function passed to filesFor fills it, and the tree and the
    // caller need it afterwards.
    Object object;
    Encrypt::filesFor(w, owner)(db, [&] {
        object = addObject(db, parent, 503, name,
                           {{"binBelongsToID", owner},
                            {"binOrgFileName", name},
                            {"binFormatType", GetFormatType("png").FormatData},
                            {"binCrDate", now},
                            {"binModDate", now},
                            {"binSize", data.size()},
                            {"binData", data.data()}});
    });
    showMade(w, object, "_image.png");
    return object.id;
}

// Only for names that are suggested. The identifier an object really gets comes from storing it,
// and may be another by then.
static QString nextNumber(const KavettaM &w) {
    Database db(w.DBName);
    return QString::number(nextID(db));
}

// Qt would read what another program brings in the window itself.
static QImage pictureIn(const QMimeData &brought) {
    QStringList formats = brought.formats().filter(QRegularExpression("^image/"));
    // PNG moves to the front: from bmp, png the list becomes png, bmp. The loop below takes the
    // first format that can be decoded.
    if (formats.removeOne("image/png")) formats.prepend("image/png");  // others may lose what is transparent
    for (const QString &format : qAsConst(formats))
        if (const QImage picture = decodePicture(brought.data(format)); !picture.isNull()) return picture;
    // Qt's own conversion is used only when no image format was listed. If some were and none
    // could be decoded, the result is a null picture.
    return formats.isEmpty() ? qvariant_cast<QImage>(brought.imageData()) : QImage();
}

int KVObject::SaveImageFromClipBoard(KavettaM &w, const QString &SuggestedName) {
    // Without an open database the result is -1 as well.
    if (!databaseIsOpen(w)) return -1;
    const QImage picture = pictureIn(*QGuiApplication::clipboard()->mimeData());
    if (picture.isNull()) return -1;
    const QString name = SuggestedName.isEmpty() ? "Kavetta Screenshot " + nextNumber(w) : SuggestedName;
    return addPicture(w, Root::New, Root::New, name, picture);
}

// The page that is being written gets copies of pictures in the tree, all at once: each commit waits for the disk.
static void insertCopies(KavettaM &w, const QList<QTreeWidgetItem *> &pictures) {
    const Edit::ActiveEditor active = Edit::GetActiveEditor(w);
    if (active.DBID <= Root::New || !active.txtEditor || active.txtEditor->isReadOnly() ||
        !KVTree::TreeViewNodeSearchByID(w, active.DBID))
        return;
    // Every room is made before anything is copied, so one picture that can't be shown stops the
    // whole lot while database and text are still unchanged.
    QVector<QImage> rooms;
    for (const QTreeWidgetItem *item : pictures) {
        rooms << roomFor(Image::GetImageDataOnly(w, itemId(item)), widestInText);
        if (rooms.last().isNull())
            throw Failure("\"" + item->text(0) + "\" can't be shown, so the text stays as it was.");
    }
    Database db(w.DBName);
    // Runs parallel to pictures and rooms: copies[i] belongs to rooms[i], and its first entry is
    // the copy that the text will name.
    QVector<QVector<Copy>> copies;  // each with what belongs to it
    Encrypt::filesFor(w, active.DBID)(db, [&] {
        db.transaction([&] {
            for (const QTreeWidgetItem *item : pictures)
                copies << copyObject(db, itemId(item), itemType(item), item->text(0), active.DBID, true);
        });
    });
    // Tree and text follow only after the transaction, when the identifiers of all copies are
    // known.
    for (int i = 0; i < copies.size(); ++i) {
        showCopies(w, copies[i]);
        insertPicture(w, active.txtEditor, rooms[i], copies[i].first().id);
    }
}

void Edit::InsertImage(KavettaM &w) {
    QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (item && isImage(itemType(item)) && saveFirst(w, {itemId(item)})) insertCopies(w, {item});
}

// Where a new picture belongs, by the editor that shows it
struct NewPicture {
    // Null when there is no such item in the tree. placeInText then gives no place, while
    // insertFile falls back on placeForNew.
    QTreeWidgetItem *parent;
    int owner;
    QString name;
};
static NewPicture placeFor(KavettaM &w, const Edit::ActiveEditor &active) {
    const Ui_Kavetta &gui = w.KVGui;
    QTreeWidgetItem *fresh = KVTree::TreeViewNodeSearchByID(w, Root::New);
    if (active.txtEditor == gui.txtDF) return {fresh, Root::New, "DFImage"};
    // The identifier of the account is kept as text in whatsThis of the tab; it becomes the owner,
    // though the picture hangs below New.
    if (active.txtEditor == gui.txtEmailAccountsSignature)
        return {fresh, gui.stabSetupEmailAccounts->whatsThis().toInt(), "SignatureImage"};
    QTreeWidgetItem *page = active.DBID > Root::New ? KVTree::TreeViewNodeSearchByID(w, active.DBID) : nullptr;
    return {page, active.DBID, page ? withoutSign(page->text(0)) : QString()};
}

static std::optional<NewPicture> placeInText(KavettaM &w, const Edit::ActiveEditor &active) {
    // Nothing is inserted without an editor that can be written in.
    if (active.DBID < 0 || !active.txtEditor || active.txtEditor->isReadOnly()) return {};
    const NewPicture place = placeFor(w, active);
    return place.parent ? std::optional(place) : std::nullopt;
}

static void insertNewPicture(KavettaM &w, const QImage &picture) {
    const Edit::ActiveEditor active = Edit::GetActiveEditor(w);
    const auto place = placeInText(w, active);
    if (!place) return;
    const int parent = itemId(place->parent);
    // For a page "Trip" and the next number 57 this suggests "Trip 57.png". The editor was looked
    // up before the question, so the picture goes to the one that was active then.
    const auto name = prompt(w, GetMsgHTML(3030), place->name + ' ' + nextNumber(w) + ".png");
    if (!name) return;
    // Stored first: a text must not name a picture that isn't there.
    const int DBID = addPicture(w, parent, place->owner, *name, picture);
    insertPicture(w, active.txtEditor, picture, DBID);
}

// The file is stored as it is, under its own name.
static void insertPictureFile(KavettaM &w, const QString &path) {
    const Edit::ActiveEditor active = Edit::GetActiveEditor(w);
    const auto place = placeInText(w, active);
    if (!place) return;
    const QByteArray data = readWholeFile(path);
    // Tried before the import, so a file that can't be shown is refused without leaving an object
    // in the tree.
    const QImage room = roomFor(data, widestInText);
    if (room.isNull()) throw Refused("This picture can't be shown. " + whyNoPicture(data));
    Database db(w.DBName);
    Object object;
    Encrypt::filesFor(w, place->owner)(
        db, [&] { object = ImportImageFile(db, path, itemId(place->parent), place->owner); });
    showMade(w, object, "_image.png");
    insertPicture(w, active.txtEditor, room, object.id);
}

void Edit::PasteImage(KavettaM &w) { PasteImageFromMime(w, QGuiApplication::clipboard()->mimeData()); }

static void insertFile(KavettaM &w, const QString &path) {
    const QStringList shownInTexts = {"bmp", "gif", "jpeg", "jpg", "png"};
    const QFileInfo file(path);
    // The ending decides, in any case of letters: "a.JPG" goes into the text as a picture, "a.tif"
    // is imported as an object and linked.
    if (!shownInTexts.contains(file.suffix().toLower())) {
        const QTreeWidgetItem *page = placeFor(w, Edit::GetActiveEditor(w)).parent;
        for (const int DBID : w.ImportFiles({path}, false, false, page ? itemId(page) : placeForNew(w)))
            Edit::linkTo(w, w.KVGui.tvKavetta->find(DBID));
        return;
    }
    try {
        insertPictureFile(w, path);
    } catch (const Refused &reason) {
        // The name is added here because several refusals may be joined into one message later.
        // Failures of other kinds pass through unchanged.
        throw Refused("<b>" + file.fileName().toHtmlEscaped() + "</b><br>" + reason.html, Failure::Html);
    }
}

// Many things that come into a text at once are one step to undo. Within it the text isn't laid out, and the view would
// jump to the first line: it comes back to where they were dropped.
class OneStep {
public:
    // Without an editor the class does nothing of its own: add just runs what it is given, and the
    // destructor returns.
    explicit OneStep(QTextEdit *editor) : editor(editor), text(editor ? editor->document() : nullptr) {}
    ~OneStep() {
        if (!editor) return;
        editor->verticalScrollBar()->setValue(top);
        editor->ensureCursorVisible();
    }

    template <class Insert>
    void add(Insert insert) {
        if (!text) return insert();
        QTextCursor step(text);
        // If the revision was 12 and still is, a new step begins. Once something was inserted it
        // differs, and the next call joins that step. An insert that changed nothing leaves the
        // next one to begin it.
        text->revision() == before ? step.beginEditBlock() : step.joinPreviousEditBlock();
        // Ends the block also when insert throws, which matters because a refused file is caught
        // and the next one goes on with the same text.
        const auto end = qScopeGuard([&] { step.endEditBlock(); });
        insert();
    }

private:
    // The order of these members counts: top is read through editor and before through text, so
    // both must be set first.
    QTextEdit *const editor;
    QTextDocument *const text;
    const int top = editor ? editor->verticalScrollBar()->value() : 0;
    const int before = text ? text->revision() : 0;
};

void Edit::PasteImageFromMime(KavettaM &w, const QMimeData *mimeData) {
    if (!databaseIsOpen(w)) return;
    const bool isFromTree = mimeData->formats().value(0) == "application/x-qabstractitemmodeldatalist";
    const auto isPicture = [](const QTreeWidgetItem *item) {
        return isImage(itemType(item)) && itemType(item) != Entry::Image;
    };
    // Identifiers rather than items are kept, as saveFirst may ask the user and items can go
    // meanwhile.
    QVector<int> chosen;
    QSet<int> copied;
    for (const QTreeWidgetItem *item : w.KVGui.tvKavetta->selectedItems()) {
        chosen << itemId(item);
        if (isFromTree && isPicture(item)) copied << itemId(item);
    }
    if (!copied.isEmpty() && !saveFirst(w, copied)) return;
    // Made after that question, so that the revision and the scroll position are those right
    // before the first insertion.
    OneStep step(GetActiveEditor(w).txtEditor);
    if (isFromTree) {
        QList<QTreeWidgetItem *> pictures;
        // Copies the pictures gathered so far in one transaction. The exchange empties the list,
        // so none is inserted twice.
        const auto insertPictures = [&] {
            if (!pictures.isEmpty()) step.add([&] { insertCopies(w, std::exchange(pictures, {})); });
        };
        for (const int DBID : qAsConst(chosen)) {
            QTreeWidgetItem *item = w.KVGui.tvKavetta->find(DBID);
            if (!item) continue;  // it has gone while the user was asked
            if (isPicture(item)) {
                pictures << item;
                continue;
            }
            // Pictures that wait go in before the link, which keeps the order: for pictures A and
            // B, page C and picture D, A and B are copied together, then C is linked, then D is
            // copied.
            insertPictures();
            step.add([&] { linkTo(w, item); });
        }
        insertPictures();
        return;
    }
    bool hasFiles = false;
    QStringList refused;
    for (const QUrl &url : mimeData->urls()) {
        // An address that is no local file doesn't count, so picture data that came along with it
        // is still used below.
        if (url.toLocalFile().isEmpty()) continue;
        hasFiles = true;
        try {
            step.add([&] { insertFile(w, url.toLocalFile()); });
        } catch (const Refused &reason) {  // the others are still wanted
            refused << reason.html;
        }
    }
    // Thrown only after the last file, so those that could be inserted stay in the text.
    if (!refused.isEmpty()) throw Refused(refused.join("<br><br>"), Failure::Html);
    if (hasFiles) return;
    if (const QImage picture = pictureIn(*mimeData); !picture.isNull()) insertNewPicture(w, picture);
}
