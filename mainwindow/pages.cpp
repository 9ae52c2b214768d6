#include "mainwindow/pages.h"

#include <QCryptographicHash>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTabWidget>
#include <QTextEdit>

#include "core/belongings.h"
#include "core/database.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "lang/texts.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/saver.h"

using PageOf = Page (*)(const Ui_Kavetta &);

static QVector<PageOf> &table() {
    static QVector<PageOf> pages;
    return pages;
}

HoldsObject::HoldsObject(PageOf page) { table() << page; }

QVector<Page> pages(KavettaM &w) {
    QVector<Page> all;
    for (const PageOf &page : table()) all << page(w.KVGui);
    return all;
}

Page pageOf(KavettaM &w, const QWidget *widget) {
    for (const Page &page : pages(w))
        if (page.widget == widget) return page;
    return {};
}

// An object as the database has it: its whole row, and the long text in it. Empty when it is gone.
struct Version {
    QByteArray all, text;
};
Q_DECLARE_METATYPE(Version)
Q_DECLARE_METATYPE(std::function<void()>)

namespace {

const char *const otherWork = "otherWork", *const notedVersion = "notedVersion", *const changedTwice = "changedTwice",
                  *const isBehind = "isBehind";  // a page that nobody saw when others were shown anew

// While a question is asked, timers run, and what they bring wants to turn pages, too: it has to wait.
class Turn {
public:
    Turn() : isFirst(!std::exchange(isOn, true)) {}
    ~Turn() {
        if (isFirst) isOn = false;
    }
    const bool isFirst;
    static inline bool isOn = false, isSaving = false, showsAnewAfter = false;
    static inline QHash<const QWidget *, bool> answers = {};  // whether a page's words are kept
};

bool turning(KavettaM &w, const std::function<bool()> &body) {
    bool done = false;
    if (const Turn turn; turn.isFirst)
        done = body();
    else
        return false;
    if (std::exchange(Turn::showsAnewAfter, false)) showAnew(w);
    return done;
}

std::function<void()> otherWorkOn(const QWidget *page) {
    return page->property(otherWork).value<std::function<void()>>();
}

bool isChanged(const Page &page) {
    if (!page.save) return false;
    if (openObject(page.widget) > 0) {
        if (otherWorkOn(page.widget)) return true;
        for (const QTextEdit *text : texts(page.widget))
            if (text->document()->isModified() && !text->isReadOnly()) return true;
    }
    return !changedFields(page).isEmpty();
}

// As the tabs call it
QString nameOf(const QWidget *page) {
    QString name;
    for (const QWidget *at = page->parentWidget(); at; at = at->parentWidget())
        if (const auto *tabs = qobject_cast<const QTabWidget *>(at))
            for (int i = 0; i < tabs->count(); ++i)
                if (tabs->widget(i) == page || tabs->widget(i)->isAncestorOf(page))
                    name = tabs->tabText(i) + (name.isEmpty() ? "" : ", ") + name;
    return name.remove('&');
}

QString titleOf(KavettaM &w, const Page &page) {
    const bool isInTree = page.type || !page.key.isEmpty();  // tags have the number of their object
    const QTreeWidgetItem *item = isInTree ? w.KVGui.tvKavetta->find(openObject(page.widget)) : nullptr;
    if (!page.table.isEmpty() && !page.title && !item) return nameOf(page.widget);
    const QString title = page.title ? page.title->text() : item ? item->text(0) : QString();
    if (title.isEmpty() && openObject(page.widget) < 0) return nameOf(page.widget);
    return named(title);
}

Version versionOf(KavettaM &w, const Page &page, int DBID) {
    const Kind kind = page.type ? kindOf(page.type) : Kind{page.table, page.key, {}, {}};
    if (kind.table.isEmpty() || DBID <= 0) return {};
    Database db(w.DBName);
    QStringList columns;  // all but a file, which may be a film
    for (const Database::Column &column : db.columns(kind.table))
        if (!column.is(kind.data)) columns << column.inSQL;
    if (columns.isEmpty()) return {};
    const QString sql = "select " + columns.join(", ") + " from " + kind.table;
    QCryptographicHash all(QCryptographicHash::Sha1);
    Version version;
    for (const Row &row :
         kind.key.isEmpty() ? db.rows(sql) : db.rows(sql + " where " + kind.key + "=:id", {{"id", DBID}})) {
        for (const QVariant &value : row) all.addData(value.toByteArray() + '\0');
        version.all = all.result();
        if (!kind.html.isEmpty())
            version.text = QCryptographicHash::hash(row[kind.html].toByteArray(), QCryptographicHash::Sha1);
    }
    return version;
}

// Of what is being saved. When others have deleted it, the user's words stay on the page.
Version storedVersion(KavettaM &w, const Page &page, int DBID) {
    const Version stored = versionOf(w, page, DBID);
    if (stored.all.isEmpty() && (page.type || page.title))  // tags and settings need not be stored yet
        throw Failure(
            "This is no longer in the database, so it was not saved. Make a new one, and copy your words there.");
    return stored;
}

Version noted(const Page &page) { return page.widget->property(notedVersion).value<Version>(); }

// An empty text says "press New" only where there is nothing to write on.
void showHint(const QWidget *page) {
    const char *const hint = "placeholderText";
    const QString begin = GetMsgText(2917), write = GetMsgText(3400);
    for (QWidget *text : page->findChildren<QWidget *>())
        if (const QString now = text->property(hint).toString(); now == begin || now == write)
            text->setProperty(hint, openObject(page) > 0 ? write : begin);
}

void noteFields(const Page &page, int DBID) {
    page.widget->setWhatsThis(QString::number(DBID));
    setChanged(page.widget, nullptr);
    for (QTextEdit *text : texts(page.widget)) text->document()->setModified(false);
    for (QWidget *field : fields(page.widget)) {
        if (!page.waiting.contains(field)) setStored(field);
        if (auto *line = qobject_cast<QLineEdit *>(field); line && !line->hasFocus())
            line->setCursorPosition(0);  // a long name shows how it begins
    }
    showHint(page.widget);
}

// The page is as this version is stored. Changes are counted from here on.
void note(KavettaM &w, const Page &page, int DBID, const Version &stored) {
    if (DBID != openObject(page.widget))
        for (QTextEdit *text : texts(page.widget)) text->document()->clearUndoRedoStacks();
    noteFields(page, DBID);
    page.widget->setProperty(notedVersion, QVariant::fromValue(stored));
    page.widget->setProperty(changedTwice, {});
    page.widget->setProperty(isBehind, {});
    emit w.pageSettled(page.widget);
}

// The version was looked up before the rest was read: what others change meanwhile is then taken in later.
void place(KavettaM &w, const Page &page, int DBID, const Fill &fill, const Version &stored) {
    {
        const Quiet quiet(page.widget);
        emptyFields(page);
        if (page.save) closeFields(page, DBID <= 0);
        fill();
        for (QWidget *words : page.waiting) setStored(words);  // what is proposed there isn't unsaved
    }
    note(w, page, DBID, stored);
}

// False when it can't be opened; the page is as before then, also when this throws.
bool put(KavettaM &w, const Page &page, int DBID) {
    const Version stored = versionOf(w, page, DBID);
    const Fill fill = page.read(w, DBID);  // may ask for a password
    if (!fill) return false;
    try {
        place(w, page, DBID, fill, stored);
    } catch (const Failure &) {  // the database has gone meanwhile
        if (DBID > 0) place(w, page, 0, page.read(w, 0), {});
        throw;
    }
    return true;
}

// Reads the object again. What the user has typed stays, and so does the place in a long text.
bool takeIn(KavettaM &w, const Page &page, const Version &stored) {
    const int DBID = openObject(page.widget);
    const Version before = noted(page);
    const auto again = otherWorkOn(page.widget);
    QStringList twice = page.widget->property(changedTwice).toStringList();
    const Fill fill = page.read(w, DBID);
    if (!fill) return false;

    struct Typed {
        QWidget *field;
        Content before;
        std::function<void()> putBack;
    };
    QVector<Typed> typed;
    for (QWidget *field : changedFields(page)) typed << Typed{field, storedContent(field), keepContent(page, field)};
    struct Text {
        QTextEdit *editor;
        QTextDocument *document;  // of changed words
        QTextCursor cursor;
        int scrolled;
    };
    QVector<Text> written;
    for (QTextEdit *editor : texts(page.widget)) {
        const bool isTyped = editor->document()->isModified() && !editor->isReadOnly();
        written << Text{editor, isTyped ? editor->document() : nullptr, editor->textCursor(),
                        editor->verticalScrollBar()->value()};
        if (isTyped) editor->setDocument(new RichText(editor));
    }

    place(w, page, DBID, fill, stored);

    const Quiet quiet(page.widget);
    for (const Typed &field : qAsConst(typed)) {
        if (!page.waiting.contains(field.field) && !(storedContent(field.field) == field.before))
            twice << labelOf(field.field);
        field.putBack();
    }
    for (const Text &text : qAsConst(written)) {
        if (text.document) {
            QTextDocument *read = text.editor->document();
            text.editor->setDocument(text.document);
            delete read;
            text.editor->setTextCursor(text.cursor);
            if (text.editor == page.editor && before.text != stored.text) twice << GetMsgText(9106);
        } else {
            QTextCursor cursor = text.editor->textCursor();
            cursor.setPosition(qMin(text.cursor.position(), text.editor->document()->characterCount() - 1));
            text.editor->setTextCursor(cursor);
        }
        text.editor->verticalScrollBar()->setValue(text.scrolled);
    }
    twice.removeDuplicates();
    page.widget->setProperty(changedTwice, twice);
    setChanged(page.widget, again);
    if (again) again();
    emit w.pageSettled(page.widget);  // once more, with what was typed
    return true;
}

// Fields that the user hasn't touched take what others have stored. Where both have changed one, he decides.
bool agreesWithStored(KavettaM &w, const Page &page) {
    const Version stored = storedVersion(w, page, openObject(page.widget));
    if (stored.all != noted(page).all && !takeIn(w, page, stored)) return false;
    const QStringList twice = page.widget->property(changedTwice).toStringList();
    return twice.isEmpty() || ask(w, GetMsgHTML(9105)
                                         .replace("_Title_", titleOf(w, page).toHtmlEscaped())
                                         .replace("_Fields_", twice.join(", ").toHtmlEscaped()));
}

bool store(KavettaM &w, const Page &page) {
    const int before = qMax(0, openObject(page.widget));
    const auto hasRows = [](const QWidget *list) { return !contentOf(list).rows.isEmpty(); };
    if (!before && std::none_of(page.open.begin(), page.open.end(), hasRows)) return message(w, 3002), false;
    if (before && !agreesWithStored(w, page)) return false;
    const int stored = [&] {
        const QScopedValueRollback<bool> saving(Turn::isSaving, true);
        for (QWidget *typed : changedFields(page))
            if (page.waiting.contains(typed)) emit qobject_cast<QLineEdit *>(typed)->returnPressed();
        return page.save(w, before);
    }();
    if (!stored) return false;
    if (stored == before) {
        note(w, page, stored, storedVersion(w, page, stored));
    } else {  // a copy of a sent mail, in which the caret stays where the user is writing
        noteFields(page, stored);
        takeIn(w, page, storedVersion(w, page, stored));
    }
    showAnew(w);
    const QVector<QWidget *> refused = changedFields(page);  // what names nobody; the line at the bottom says why
    const QWidget *focus = w.focusWidget();
    const bool isWriting = focus && focus->testAttribute(Qt::WA_InputMethodEnabled);
    const bool isSettings = !page.type && page.key.isEmpty();
    if (refused.isEmpty())
        isSettings ? tellSettingsSaved(w) : tellSaved(w, titleOf(w, page));
    else if (!isWriting && !isByItself())
        refused.first()->setFocus();
    return true;
}

// Whether the pages' words are out of the way: first all questions, then all saving, then all discarding. Before
// the last, `more` asks what the caller wants to know besides: nothing is lost when the user gives up there.
bool settle(KavettaM &w, const QVector<Page> &asked, const std::function<bool()> &more = {}) {
    QVector<Page> kept, dropped;
    const QVector<Page> all = pages(w);
    const QScopedValueRollback<decltype(Turn::answers)> forget(Turn::answers);
    for (const Page &page : asked) {
        if (!isChanged(page)) continue;
        if (Turn::answers.contains(page.widget)) {  // one page takes along what stands on others, and asks once
            if (Turn::answers[page.widget]) kept << page;
            continue;
        }
        QString title = titleOf(w, page).toHtmlEscaped();
        const auto isSame = [&](const Page &other) {
            return page.type && other.widget != page.widget && openObject(other.widget) == openObject(page.widget) &&
                   isChanged(other);
        };
        if (std::any_of(all.begin(), all.end(), isSame))  // which of them it is about
            title += " (" + nameOf(page.widget).toHtmlEscaped() + ')';
        const auto answer = askToSave(w, GetMsgHTML(9103).replace("_Title_", title));
        if (!answer) return false;
        (*answer ? kept : dropped) << page;
        Turn::answers[page.widget] = *answer;
    }
    if (!kept.isEmpty()) w.Saves->waitUntilFree();
    const ObjectTree::ComesBack back(*w.KVGui.tvKavetta);  // saving goes to the page's own item
    for (const Page &page : qAsConst(kept))
        if (isChanged(page) && (!store(w, page) || isChanged(page))) return showPage(w, page.widget), false;
    if (more && !more()) return false;
    for (const Page &page : qAsConst(dropped)) {  // what was typed is gone now, and nobody stores it later
        try {
            if (put(w, page, qMax(0, openObject(page.widget)))) continue;
        } catch (const Failure &) {  // its object is gone, too
        }
        put(w, page, 0);
    }
    return true;
}

QVector<Page> pagesOf(KavettaM &w, const QSet<int> &objects) {
    QVector<Page> showing;
    for (const Page &page : pages(w)) {
        const int DBID = openObject(page.widget);
        if (DBID > 0 && objects.contains(DBID)) showing << page;
    }
    return showing;
}

}  // namespace

int openObject(const QWidget *page) {
    const int DBID = page->whatsThis().toInt();
    return DBID > 0 ? DBID : -1;
}

bool turnTo(KavettaM &w, QWidget *widget, int DBID) {
    return turning(w, [&] {
        const Page page = pageOf(w, widget);
        // A second "Open" leaves all as it is. What is to be opened is read after the question: it may be what was
        // saved.
        const bool isThere = DBID > 0 && openObject(widget) == DBID;
        if (!isThere && (!settle(w, {page}) || !put(w, page, DBID))) return false;
        if (DBID > 0) showPage(w, widget);
        return true;
    });
}

int turnToNew(KavettaM &w, QWidget *widget, const Ask &ask, const std::function<Object(const QString &)> &make) {
    int made = 0;
    const auto turn = [&] {
        const Page page = pageOf(w, widget);
        std::optional<QString> answer = QString();
        if (!settle(w, {page}, [&] { return !ask || (answer = ask()); })) return false;
        w.Saves->waitUntilFree();  // or what he has just typed would be lost
        const Object object = make(*answer);
        if (object.id <= 0 || !put(w, page, object.id)) return false;
        made = object.id;
        page.first ? writeIn(w, page.first) : showPage(w, widget);
        return true;
    };
    if (databaseIsOpen(w)) turning(w, turn);
    return made;
}

bool follow(KavettaM &w, QWidget *widget, int DBID) {
    return turning(w, [&] {
        const Page page = pageOf(w, widget);
        return !isChanged(page) && ((DBID > 0 && openObject(widget) == DBID) || put(w, page, DBID));
    });
}

bool isTurning() { return Turn::isOn; }

bool savePage(KavettaM &w, QWidget *widget) {
    if (w.Saves->savesLater(widget)) return false;
    return turning(w, [&] { return store(w, pageOf(w, widget)); });
}

using Store = void (*)(KavettaM &, const QSet<int> &);
static QVector<Store> &newerElsewhere() {
    static QVector<Store> stores;
    return stores;
}
HoldsNewer::HoldsNewer(Store store) { newerElsewhere() << store; }

// With their pictures and files
static QSet<int> wholeOf(KavettaM &w, const QSet<int> &ids) {
    QVector<Object> objects;
    for (const int id : ids)
        if (const QTreeWidgetItem *item = w.KVGui.tvKavetta->find(id)) objects << objectOf(item);
    QSet<int> whole = ids;
    Database db(w.DBName);
    for (const Object &object : belongingsOf(db, objects)) whole << object.id;
    const Kind &files = kindOf(Entry::AnyFile);
    const QString owned = QString("select %1 from %2 where %3 in ").arg(files.key, files.table, files.owner);
    for (const Row &file : db.rows(owned + idSet(db, "Owners", ids))) whole << file[0].toInt();
    return whole;
}

bool saveFirst(KavettaM &w, const QSet<int> &objects) {
    const QSet<int> whole = wholeOf(w, objects);
    for (const Store store : qAsConst(newerElsewhere())) store(w, whole);
    if (unsavedPages(w, whole).isEmpty()) return true;
    if (Turn::isSaving) return settle(w, pagesOf(w, whole));  // one page takes along what stands on others
    return turning(w, [&] { return settle(w, pagesOf(w, whole)); });
}

bool saveFirst(KavettaM &w) {
    QVector<Page> held;
    for (const Page &page : pages(w))
        if (openObject(page.widget) >= 0) held << page;
    return turning(w, [&] { return settle(w, held); });
}

void showAnew(KavettaM &w) {
    if (Turn::isOn) {
        Turn::showsAnewAfter = true;
        return;
    }
    const Turn turn;
    for (const Page &page : pages(w)) {
        const int DBID = openObject(page.widget);
        if (DBID < 0) continue;
        const bool waits = !page.save && !page.widget->isVisible();
        page.widget->setProperty(isBehind, waits);
        if (waits) continue;
        try {
            const Version stored = versionOf(w, page, DBID);
            if (stored.all == noted(page).all) continue;
            if (!stored.all.isEmpty() && takeIn(w, page, stored)) continue;
            if (!isChanged(page)) put(w, page, 0);  // it is gone; where words are left, saving tells
        } catch (const Database::Locked &) {        // the next time, then
        }
    }
}

void showPicturesAnew(KavettaM &w, const QSet<int> &pictures) {
    const auto editors = w.findChildren<QTextEdit *>();
    for (const int DBID : pictures) {
        const QUrl picture("cid:" + QString::number(DBID));
        for (const QTextEdit *page : editors)
            if (auto *text = qobject_cast<RichText *>(page->document())) text->readAnew(picture);
    }
}

void setOutdated(QWidget *page) { page->setProperty(notedVersion, {}); }

void watchForPages(KavettaM &w) {
    class InSight : public QObject {
    public:
        explicit InSight(KavettaM &w) : QObject(&w), w(w) {}

    private:
        KavettaM &w;

        bool eventFilter(QObject *page, QEvent *event) override {
            if (event->type() == QEvent::Show && page->property(isBehind).toBool()) guard(w, [this] { showAnew(w); });
            return false;
        }
    };
    auto *inSight = new InSight(w);
    for (const Page &page : pages(w))
        if (!page.save) page.widget->installEventFilter(inSight);
}

void closePages(KavettaM &w, const QSet<int> &objects) {
    for (const Page &page : pagesOf(w, objects)) put(w, page, 0);
}

QWidget *shownPage(KavettaM &w) {
    for (const Page &page : pages(w)) {
        bool inFront = true;
        for (QWidget *at = page.widget; at != w.KVGui.tabMainR; at = at->parentWidget())
            if (const auto *stack = qobject_cast<QStackedWidget *>(at->parentWidget()))
                inFront &= stack->currentWidget() == at;
        if (inFront) return page.widget;
    }
    return nullptr;
}

void showPage(KavettaM &w, QWidget *page) {
    if (isByItself()) return;
    w.KVGui.tabMainR->show();
    for (QWidget *at = page->parentWidget(); at; at = at->parentWidget())
        if (auto *tabs = qobject_cast<QTabWidget *>(at))
            for (int i = 0; i < tabs->count(); ++i)
                if (tabs->widget(i) == page || tabs->widget(i)->isAncestorOf(page)) tabs->setCurrentIndex(i);
}

void writeIn(KavettaM &w, QWidget *field) {
    if (isByItself()) return;
    showPage(w, field);
    field->setFocus();
    if (auto *line = qobject_cast<QLineEdit *>(field)) line->selectAll();  // typing replaces it
}

bool isChanged(KavettaM &w, const QWidget *widget) { return isChanged(pageOf(w, widget)); }

void setChanged(QWidget *page, const std::function<void()> &again) {
    page->setProperty(otherWork, QVariant::fromValue(again));
}

QStringList unsavedPages(KavettaM &w, const QSet<int> &objects) {
    QStringList names;
    for (const Page &page : pagesOf(w, objects))
        if (isChanged(page)) names << nameOf(page.widget);
    return names;
}

QString titleOf(KavettaM &w, const QWidget *widget) { return titleOf(w, pageOf(w, widget)); }

QString unsavedWords(KavettaM &w, const QWidget *widget) {
    const Page page = pageOf(w, widget);
    if (!isChanged(page)) return {};
    QVector<QWidget *> changed = changedFields(page);
    for (QTextEdit *text : texts(widget))
        if (text != page.editor && text->document()->isModified() && !text->isReadOnly()) changed << text;
    const auto isSecret = [&](const QWidget *field) {
        const auto *line = qobject_cast<const QLineEdit *>(field);
        return field == page.encrypt || (line && line->echoMode() != QLineEdit::Normal);
    };
    changed.erase(std::remove_if(changed.begin(), changed.end(), isSecret), changed.end());
    // As they stand on the screen, tab after tab: those of one line, such as the amounts of an invoice, together
    const auto lineOf = [&](QWidget *field) {
        int tab = 0;
        for (QWidget *on = field; on != widget; on = on->parentWidget())
            if (const auto *tabs = qobject_cast<const QStackedWidget *>(on->parentWidget())) tab = tabs->indexOf(on);
        return std::pair(tab, field->mapTo(widget, QPoint()).y());
    };
    const auto place = [&](QWidget *field) { return std::pair(lineOf(field), field->mapTo(widget, QPoint()).x()); };
    std::stable_sort(changed.begin(), changed.end(),
                     [&](QWidget *one, QWidget *other) { return place(one) < place(other); });

    const bool isWritten = page.editor && page.editor->document()->isModified() && !page.editor->document()->isEmpty();
    QString html = isWritten ? page.editor->toHtml() : "<body></body>", line;
    for (int i = 0; i < changed.size(); ++i) {
        const auto *text = qobject_cast<const QTextEdit *>(changed[i]);
        const QString label = labelOf(changed[i]), words = text ? text->toPlainText() : wordsOf(page, changed[i]);
        line += (line.isEmpty() ? "" : "; ") + (label.isEmpty() ? words : label + ": " + words);
        if (i + 1 < changed.size() && lineOf(changed[i + 1]) == lineOf(changed[i])) continue;
        line = "<p>" + line.toHtmlEscaped().replace('\n', "<br>") + "</p>";
        html.insert(html.lastIndexOf("</body>"), std::exchange(line, {}));
    }
    return isWritten || !changed.isEmpty() ? html : QString();
}
