#include "mainwindow/pages.h"

#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMetaProperty>
#include <QRadioButton>
#include <QRegularExpression>
#include <QStackedWidget>
#include <QTabWidget>
#include <QTextEdit>
#include <QTreeWidget>

#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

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

// What a field held when the page was as it is stored
struct Content {
    QString entered;   // or chosen
    QStringList rows;  // of a list
};
Q_DECLARE_METATYPE(Content)

namespace {

template <class... Kinds>
bool isOneOf(const QObject *widget) {
    return (qobject_cast<const Kinds *>(widget) || ...);
}

// The other trees only show what there is.
bool isFilledByUser(const QWidget *tree) { return isOneOf<QTreeWidget>(tree) && tree->acceptDrops(); }

// All that a user can set, but long texts: those count their changes themselves.
QVector<QWidget *> fields(const QWidget *page) {
    QVector<QWidget *> found;
    static const QRegularExpression ours("^(?!qt_).");  // no parts of other fields
    for (QWidget *widget : page->findChildren<QWidget *>(ours))
        if (isOneOf<QLineEdit, QComboBox, QCheckBox, QRadioButton, QAbstractSpinBox, QListWidget>(widget) ||
            isFilledByUser(widget))
            found << widget;
    return found;
}

void addRows(const QAbstractItemModel &rows, const QModelIndex &parent, QStringList &texts) {
    for (int row = 0; row < rows.rowCount(parent); ++row) {
        const QModelIndex index = rows.index(row, 0, parent);
        texts << index.data().toString();
        addRows(rows, index, texts);
    }
}

Content contentOf(const QWidget *field) {
    Content content{field->metaObject()->userProperty().read(field).toString(), {}};
    const auto *box = qobject_cast<const QComboBox *>(field);
    const auto *list = qobject_cast<const QAbstractItemView *>(field);
    if (const QAbstractItemModel *rows = box ? box->model() : list ? list->model() : nullptr)
        addRows(*rows, {}, content.rows);
    return content;
}

const char *const storedContent = "storedContent", *const otherWork = "otherWork";

QVector<QWidget *> changedFields(const Page &page) {
    QVector<QWidget *> changed;
    for (QWidget *field : fields(page.widget)) {
        const bool isList = page.lists.contains(field);
        if (!isList && (page.besides.contains(field) || isOneOf<QListWidget, QTreeWidget>(field))) continue;
        const Content now = contentOf(field), stored = field->property(storedContent).value<Content>();
        if (isList ? now.rows == stored.rows : now.entered == stored.entered) continue;
        if (openObject(page.widget) > 0 || (isOneOf<QLineEdit>(field) && !now.entered.isEmpty())) changed << field;
    }
    return changed;
}

bool isChanged(const Page &page) {
    if (!page.save) return false;
    const bool isNew = openObject(page.widget) < 0;  // then only words are worth a question
    if (!isNew && page.widget->property(otherWork).toBool()) return true;
    for (const QTextEdit *text : page.widget->findChildren<QTextEdit *>())
        if (text->document()->isModified() && !text->isReadOnly() && !(isNew && text->document()->isEmpty()))
            return true;
    return !changedFields(page).isEmpty();
}

QString titleOf(KavettaM &w, const Page &page) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->find(openObject(page.widget));
    const QString title = page.title ? page.title->text() : item ? item->text(0) : QString();
    return title.isEmpty() ? "Untitled" : title.toHtmlEscaped();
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

bool mayLeave(KavettaM &w, const Page &page) {
    if (!isChanged(page)) return true;
    QString title = titleOf(w, page);
    const QVector<Page> all = pages(w);
    const auto isSame = [&](const Page &other) {
        return other.widget != page.widget && openObject(other.widget) == openObject(page.widget) && isChanged(other);
    };
    if (std::any_of(all.begin(), all.end(), isSame))  // which of them it is about
        title += " (" + nameOf(page.widget).toHtmlEscaped() + ')';
    const auto save = askToSave(w, GetMsgHTML(9103).replace("_Title_", title));
    if (!save || !*save) return save.has_value();
    {
        const ObjectTree::ComesBack back(*w.KVGui.tvKavetta);  // saving goes to the page's own item
        page.save(w);
    }
    return !isChanged(page);  // no title, no document
}

void clear(KavettaM &w, const Page &page) {
    for (QTextEdit *text : page.widget->findChildren<QTextEdit *>()) {
        text->clear();
        text->setCurrentCharFormat({});  // what is begun there is no heading because the last text began with one
    }
    for (QWidget *field : fields(page.widget)) {
        if (auto *text = qobject_cast<QLineEdit *>(field)) text->clear();
        if (auto *box = qobject_cast<QCheckBox *>(field)) box->setChecked(false);
    }
    for (QWidget *list : page.lists) {
        if (auto *box = qobject_cast<QComboBox *>(list)) box->clear();
        if (auto *rows = qobject_cast<QListWidget *>(list)) rows->clear();
        if (auto *rows = qobject_cast<QTreeWidget *>(list)) rows->clear();
    }
    if (page.clear) page.clear(w);
    setOpenObject(page.widget, 0);
}

// An empty text says "press New" only where there is nothing to write on.
void showHint(const QWidget *page) {
    const char *const hint = "placeholderText";
    const QString begin = GetMsgText(2917), write = GetMsgText(3400);
    for (QWidget *text : page->findChildren<QWidget *>())
        if (const QString now = text->property(hint).toString(); now == begin || now == write)
            text->setProperty(hint, openObject(page) > 0 ? write : begin);
}

}  // namespace

int openObject(const QWidget *page) {
    const int DBID = page->whatsThis().toInt();
    return DBID > 0 ? DBID : -1;
}

void setOpenObject(QWidget *page, int DBID) {
    page->setWhatsThis(QString::number(DBID));
    setChanged(page, false);
    for (QTextEdit *text : page->findChildren<QTextEdit *>()) text->document()->setModified(false);
    for (QWidget *field : fields(page)) field->setProperty(storedContent, QVariant::fromValue(contentOf(field)));
    showHint(page);
    if (!page->property("needsObject").toBool()) return;  // set in its layout: what is written there has no place yet
    for (QTextEdit *text : page->findChildren<QTextEdit *>()) text->setEnabled(openObject(page) > 0);
    for (QWidget *field : fields(page)) field->setEnabled(openObject(page) > 0);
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
    w.KVGui.tabMainR->show();
    for (QWidget *at = page->parentWidget(); at; at = at->parentWidget())
        if (auto *tabs = qobject_cast<QTabWidget *>(at))
            for (int i = 0; i < tabs->count(); ++i)
                if (tabs->widget(i) == page || tabs->widget(i)->isAncestorOf(page)) tabs->setCurrentIndex(i);
}

void writeOnPage(KavettaM &w, QWidget *widget) {
    showPage(w, widget);
    if (QTextEdit *editor = pageOf(w, widget).editor) editor->setFocus(Qt::OtherFocusReason);
}

bool isChanged(KavettaM &w, const QWidget *widget) { return isChanged(pageOf(w, widget)); }

QStringList changedFields(KavettaM &w, const QWidget *widget) {
    const Page page = pageOf(w, widget);
    QStringList entered;
    for (QWidget *field : changedFields(page)) {
        const Content content = contentOf(field);
        for (const QLabel *label : widget->findChildren<QLabel *>())
            if (label->buddy() == field && !field->objectName().contains("Passw"))
                entered << label->text().remove('&') + ": " +
                               (page.lists.contains(field) ? content.rows.join(", ") : content.entered);
    }
    return entered;
}

void setChanged(QWidget *page, bool changed) { page->setProperty(otherWork, changed); }

bool mayLeave(KavettaM &w, const QWidget *widget) { return mayLeave(w, pageOf(w, widget)); }

bool mayLeaveAll(KavettaM &w) {
    const QVector<Page> all = pages(w);
    return std::all_of(all.begin(), all.end(), [&w](const Page &page) { return mayLeave(w, page); });
}

void saveChanged(KavettaM &w) {
    for (const Page &page : pages(w))
        if (isChanged(page) && (!page.closes || page.widget->isVisible())) page.save(w);
}

static QVector<Page> pagesOf(KavettaM &w, const QSet<int> &objects) {
    QVector<Page> showing;
    for (const Page &page : pages(w))
        if (objects.contains(openObject(page.widget))) showing << page;
    return showing;
}

bool letGo(KavettaM &w, const QSet<int> &objects, int refusal) {
    QVector<Page> writing = pagesOf(w, objects);
    writing.erase(std::remove_if(writing.begin(), writing.end(), [](const Page &page) { return !page.save; }),
                  writing.end());
    for (const Page &page : qAsConst(writing)) {  // first all questions, then all changes
        if (mayLeave(w, page)) continue;
        messageHtml(w, GetMsgHTML(refusal).replace("_Page_", nameOf(page.widget).toHtmlEscaped()));
        return false;
    }
    for (const Page &page : qAsConst(writing)) clear(w, page);
    return true;
}

void closePages(KavettaM &w, const QSet<int> &objects) {
    for (const Page &page : pagesOf(w, objects)) clear(w, page);
}

QStringList unsavedPages(KavettaM &w, const QSet<int> &objects) {
    QStringList names;
    for (const Page &page : pagesOf(w, objects))
        if (isChanged(page)) names << nameOf(page.widget);
    return names;
}

void rename(KavettaM &w, int DBID, const QString &name) {
    for (const Page &page : pages(w)) {
        if (!page.title || openObject(page.widget) != DBID) continue;
        page.title->setText(name);
        page.title->setProperty(storedContent, QVariant::fromValue(contentOf(page.title)));
    }
}
