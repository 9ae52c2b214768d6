#include "mainwindow/page_fields.h"

#include <QAbstractSpinBox>
#include <QCalendarWidget>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMetaProperty>
#include <QRadioButton>
#include <QRegularExpression>
#include <QTextEdit>
#include <QTreeWidget>
#include <memory>

#include "mainwindow/layout/objecttree.h"
#include "mainwindow/pages.h"

namespace {

template <class... Kinds>
bool isOneOf(const QObject *widget) {
    return (qobject_cast<const Kinds *>(widget) || ...);
}

// The other trees only show what there is.
bool isFilledByUser(const QWidget *tree) { return isOneOf<QTreeWidget>(tree) && tree->acceptDrops(); }

QMetaProperty valueOf(const QWidget *field) { return field->metaObject()->userProperty(); }

const QAbstractItemModel *rowsOf(const QWidget *field) {
    if (const auto *box = qobject_cast<const QComboBox *>(field)) return box->model();
    const auto *list = qobject_cast<const QAbstractItemView *>(field);
    return list ? list->model() : nullptr;
}

void addRows(const QAbstractItemModel &rows, const QModelIndex &parent, QStringList &texts) {
    for (int row = 0; row < rows.rowCount(parent); ++row) {
        const QModelIndex index = rows.index(row, 0, parent);
        const QString address = index.data(TypeRole).toString();  // of people
        texts << index.data().toString() + (address.contains('@') ? " <" + address + '>' : QString());
        addRows(rows, index, texts);
    }
}

const char *const stored = "storedContent";

}  // namespace

QVector<QTextEdit *> texts(const QWidget *page) { return page->findChildren<QTextEdit *>().toVector(); }

QVector<QWidget *> fields(const QWidget *page) {
    QVector<QWidget *> found;
    static const QRegularExpression ours("^(?!qt_).");  // no parts of other fields
    for (QWidget *widget : page->findChildren<QWidget *>(ours))
        if (isOneOf<QLineEdit, QComboBox, QCheckBox, QRadioButton, QAbstractSpinBox, QListWidget>(widget) ||
            isFilledByUser(widget))
            found << widget;
    return found;
}

Content contentOf(const QWidget *field) {
    Content content{valueOf(field).read(field).toString(), {}};
    if (const QAbstractItemModel *rows = rowsOf(field)) addRows(*rows, {}, content.rows);
    return content;
}

Content storedContent(const QWidget *field) { return field->property(stored).value<Content>(); }
void setStored(QWidget *field) { field->setProperty(stored, QVariant::fromValue(contentOf(field))); }

QVector<QWidget *> changedFields(const Page &page) {
    const bool holdsObject = openObject(page.widget) > 0;
    QVector<QWidget *> changed;
    for (QWidget *field : fields(page.widget)) {
        const bool isList = page.lists.contains(field);
        if (!isList && (page.besides.contains(field) || isOneOf<QListWidget, QTreeWidget>(field))) continue;
        const Content now = contentOf(field), before = storedContent(field);
        if (page.waiting.contains(field)) {
            const bool isProposed = now.entered == before.entered;
            if (holdsObject && !now.entered.isEmpty() && !isProposed) changed << field;
            continue;
        }
        if (isList ? now.rows == before.rows : now.entered == before.entered) continue;
        if (holdsObject || (isList && page.open.contains(field))) changed << field;
    }
    return changed;
}

QString labelOf(const QWidget *field) {
    for (const QLabel *label : field->window()->findChildren<QLabel *>())
        if (label->buddy() == field) return label->text().remove('&').remove(QRegularExpression(":$"));
    if (const auto *box = qobject_cast<const QAbstractButton *>(field)) return box->text().remove('&');
    return {};
}

QString wordsOf(const Page &page, const QWidget *field) {
    const Content content = contentOf(field);
    if (const auto *box = qobject_cast<const QAbstractButton *>(field)) return box->isChecked() ? "yes" : "no";
    return page.lists.contains(const_cast<QWidget *>(field)) ? content.rows.join(", ") : content.entered;
}

void emptyFields(const Page &page) {
    for (QTextEdit *text : texts(page.widget)) {
        text->clear();
        text->setCurrentCharFormat({});  // what is begun there is no heading because the last text began with one
    }
    for (QWidget *field : fields(page.widget)) {
        if (page.besides.contains(field)) continue;
        if (auto *text = qobject_cast<QLineEdit *>(field)) text->clear();
        if (auto *box = qobject_cast<QCheckBox *>(field)) box->setChecked(false);
    }
    for (QWidget *list : page.lists) {
        if (auto *box = qobject_cast<QComboBox *>(list)) box->clear();
        if (auto *rows = qobject_cast<QListWidget *>(list)) rows->clear();
        if (auto *rows = qobject_cast<QTreeWidget *>(list)) rows->clear();
    }
}

void closeFields(const Page &page, bool closed) {
    // A closed field would give the next keys to a button.
    const QWidget *writing = page.widget->window()->focusWidget();
    if (closed && writing && page.widget->isAncestorOf(writing)) page.widget->setFocus();
    QVector<QWidget *> words = fields(page.widget);
    for (QTextEdit *text : texts(page.widget)) words << text;
    for (QWidget *field : qAsConst(words))
        if (!page.besides.contains(field)) field->setEnabled(!closed || page.open.contains(field));
}

std::function<void()> keepContent(const Page &page, QWidget *field) {
    if (auto *tree = qobject_cast<QTreeWidget *>(field)) {
        const auto kept = std::make_shared<QTreeWidget>();
        for (int i = 0; i < tree->topLevelItemCount(); ++i) kept->addTopLevelItem(tree->topLevelItem(i)->clone());
        return [=] {
            tree->clear();
            tree->addTopLevelItems(kept->invisibleRootItem()->takeChildren());
        };
    }
    const QVariant entered = valueOf(field).read(field);
    if (!page.lists.contains(field)) return [=] { valueOf(field).write(field, entered); };
    QVector<QMap<int, QVariant>> rows;
    const QAbstractItemModel *model = rowsOf(field);
    for (int row = 0; row < model->rowCount(); ++row) rows << model->itemData(model->index(row, 0));
    return [=] {
        const auto fill = [&](auto *list) {
            list->clear();
            for (const auto &row : rows) {
                list->addItem(QString());
                list->model()->setItemData(list->model()->index(list->count() - 1, 0), row);
            }
        };
        if (auto *list = qobject_cast<QListWidget *>(field)) fill(list);
        if (auto *box = qobject_cast<QComboBox *>(field)) fill(box);
        valueOf(field).write(field, entered);
    };
}

Quiet::Quiet(const QWidget *page) {
    for (QTextEdit *text : texts(page)) blocked.emplace_back(text);
    for (QWidget *field : fields(page)) blocked.emplace_back(field);
    for (QCalendarWidget *calendar : page->findChildren<QCalendarWidget *>()) blocked.emplace_back(calendar);
}
