/*
 * Walks a tab-separated list from the resources and puts each row's text on the object that the
 * first column names. The property in the second column picks the way: tabs, box items and tree
 * items have helpers of their own, since their texts are not properties of the widget, and the
 * rest goes through setProperty. A row that finds no target ends up in the returned list.
 */
#include "lang/widget_texts.h"

#include <QComboBox>
#include <QFile>
#include <QHash>
#include <QTabWidget>
#include <QTreeWidget>

#include "lang/texts.h"

namespace {

bool setTabText(QTabWidget *tabs, QObject *page, const QString &property, const QString &text) {
    // An unknown page becomes null here, for which indexOf gives -1, so a missing page fails just
    // as missing tabs do.
    const int index = tabs ? tabs->indexOf(qobject_cast<QWidget *>(page)) : -1;
    if (index < 0) return false;
    property == "tabText" ? tabs->setTabText(index, text) : tabs->setTabToolTip(index, text);
    return true;
}

bool setItemText(QComboBox *box, int index, const QString &text) {
    if (!box) return false;
    box->setItemText(index, text);
    return true;
}

bool setTreeText(QTreeWidget *tree, const QString &place, const QString &text) {
    if (!tree) return false;
    // A "child" is the first one below the first top-level item, so the search starts at that item
    // for it, too.
    QTreeWidgetItem *item = place == "header" ? tree->headerItem() : tree->topLevelItem(0);
    if (item && place == "child") item = item->child(0);
    if (item) item->setText(0, text);
    return item;
}

}  // namespace

QStringList SetLang(QWidget &window) {
    QHash<QString, QObject *> objects;
    for (QObject *object : window.findChildren<QObject *>()) objects.insert(object->objectName(), object);

    LanguagePack pack;
    QFile list(":/lang/widget_texts.tsv");
    list.open(QFile::ReadOnly);
    list.readLine();  // the headings
    QStringList failed;
    // The order counts: a new caption takes a button's keys away.
    while (!list.atEnd()) {
        const QString line = QString::fromUtf8(list.readLine()).remove('\n');
        const QStringList columns = line.split('\t');
        const QString &property = columns[1], &place = columns[2], &form = columns[3];
        QString text = columns[4];
        // With any other form, such as "fixed", the column itself is the text.
        if (form == "plain") text = pack.GetGUIText(text.toInt());
        if (form == "html") text = pack.GetGUIHTML(text.toInt());

        QObject *object = objects.value(columns[0]);
        bool done = false;
        if (property == "tabText" || property == "tabToolTip")
            done = setTabText(qobject_cast<QTabWidget *>(object), objects.value(place), property, text);
        else if (property == "itemText")
            done = setItemText(qobject_cast<QComboBox *>(object), place.toInt(), text);
        else if (property == "treeText")
            done = setTreeText(qobject_cast<QTreeWidget *>(object), place, text);
        else if (object)
            done = object->setProperty(property.toLatin1(), text);
        // setProperty returns false for a property that the class does not declare, so a misspelt
        // name is listed here.
        if (!done) failed << line;
    }
    return failed;
}
