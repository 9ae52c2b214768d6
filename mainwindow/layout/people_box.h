#pragma once

#include <QComboBox>
#include <QHelpEvent>
#include <QStylePainter>
#include <QStyledItemDelegate>
#include <QToolTip>

#include "core/names.h"
#include "mainwindow/layout/objecttree.h"

// A list of people that unfolds. Closed, it names them all as far as there is room, the chosen one first, and then how
// many they are. Its tool tip adds their addresses, which stand beside names that don't tell who it is.
class PeopleBox : public QComboBox {
public:
    explicit PeopleBox(QWidget *parent = nullptr) : QComboBox(parent) { setItemDelegate(new Row(this)); }
    int others = 0;  // people who are too many to be listed

protected:
    void paintEvent(QPaintEvent *) override {
        QStyleOptionComboBox option;
        initStyleOption(&option);
        const QRect field = style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
        option.currentText = names(field.width());
        QStylePainter painter(this);
        painter.drawComplexControl(QStyle::CC_ComboBox, option);
        painter.drawControl(QStyle::CE_ComboBoxLabel, option);
    }

    bool event(QEvent *event) override {
        if (event->type() != QEvent::ToolTip || count() == 0) return QComboBox::event(event);
        constexpr int most = 30;
        QStringList people;
        for (int i = 0; i < qMin(count(), most); ++i)
            people << (itemText(i) + " <" + itemData(i, TypeRole).toString() + '>').toHtmlEscaped();
        if (count() + others > most) people << QString("and %1 more").arg(count() + others - most);
        QToolTip::showText(static_cast<QHelpEvent *>(event)->globalPos(), people.join("<br>"), this);
        return true;
    }

private:
    static QString shown(const QModelIndex &person) {
        const QString name = person.data().toString();
        return person.data(NeedsAddressRole).toBool() ? withAddress(name, person.data(TypeRole).toString()) : name;
    }

    struct Row : QStyledItemDelegate {
        using QStyledItemDelegate::QStyledItemDelegate;
        void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &person) const override {
            QStyledItemDelegate::initStyleOption(option, person);
            option->text = shown(person);
        }
    };

    QString names(int room) const {
        constexpr int most = 200;  // more than any field has room for
        QStringList all;
        const auto nameOf = [this](int i) { return shown(model()->index(i, modelColumn())); };
        for (int i = 0; i < qMin(count(), most); ++i)
            if (i != currentIndex()) all << nameOf(i);
        if (currentIndex() >= 0) all.prepend(nameOf(currentIndex()));
        const QString together = all.join(", "), number = QString(" (%1)").arg(count() + others);
        if (count() < 2 || fontMetrics().horizontalAdvance(together) <= room)
            return fontMetrics().elidedText(together, Qt::ElideRight, room);
        return fontMetrics().elidedText(together, Qt::ElideRight, room - fontMetrics().horizontalAdvance(number)) +
               number;
    }
};
