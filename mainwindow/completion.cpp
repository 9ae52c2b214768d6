#include "mainwindow/completion.h"

#include <QApplication>
#include <QIdentityProxyModel>
#include <QMouseEvent>

#include "core/names.h"
#include "core/readable_text.h"

namespace {

// The click that closes the list of offers does what it does without one, such as pressing a button.
class ClosingClick : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *target, QEvent *event) override {
        auto *popup = static_cast<QWidget *>(target);
        if (event->type() != QEvent::MouseButtonPress || popup->underMouse()) return false;
        const auto *press = static_cast<QMouseEvent *>(event);
        popup->hide();
        QWidget *below = QApplication::widgetAt(press->globalPos());
        if (!below) return true;
        QWidget *field = below;  // a text gets its clicks by a part of it
        while (!(field->focusPolicy() & Qt::ClickFocus) && !field->isWindow()) field = field->parentWidget();
        if (field->focusPolicy() & Qt::ClickFocus) field->setFocus(Qt::MouseFocusReason);
        // The popup still gets the release.
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            QCoreApplication::postEvent(
                below, new QMouseEvent(type, below->mapFromGlobal(press->globalPos()), press->globalPos(),
                                       press->button(), press->buttons(), press->modifiers()));
        return true;
    }
};

constexpr int SpellingRole = Qt::UserRole;

QString spellingOf(const QString &text) { return plainSpelling(text).remove('\''); }
QString spellingOfTag(const QString &text) { return asInNames(plainSpelling(text)).remove('_'); }  // it may be a name

class Spelled : public QIdentityProxyModel {
public:
    using QIdentityProxyModel::QIdentityProxyModel;

    QVariant data(const QModelIndex &index, int role) const override {
        return role == SpellingRole ? spellingOfTag(index.data(Qt::EditRole).toString())
                                    : QIdentityProxyModel::data(index, role);
    }
};

}  // namespace

class Found : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;

    void offer(const QStringList &offered, const QStringList &others) {
        beginResetModel();
        texts = offered;
        spelled.clear();
        for (int i = 0; i < texts.size(); ++i) spelled << spellingOf(texts[i] + ' ' + others.value(i));
        rows.clear();
        endResetModel();
        look(typed);
    }

    void look(const QString &words) {
        typed = words;
        QVector<int> beginnings, within, others;
        for (int i = 0; i < texts.size(); ++i) {
            const int at = spelled[i].indexOf(typed, 0, Qt::CaseInsensitive);
            if (at < 0) continue;
            const bool isWord = at > 0 && spelled[i].contains(' ' + typed, Qt::CaseInsensitive);
            (at == 0 ? beginnings : isWord ? within : others) << i;
        }
        beginResetModel();
        rows = beginnings + within + others;
        endResetModel();
    }

    int rowCount(const QModelIndex &parent) const override { return parent.isValid() ? 0 : rows.size(); }
    QVariant data(const QModelIndex &index, int role) const override {
        return role == Qt::DisplayRole || role == Qt::EditRole ? texts[rows[index.row()]] : QVariant();
    }

private:
    QStringList texts, spelled;
    QString typed;
    QVector<int> rows;
};

Offers::Offers(QObject *parent) : QCompleter(parent), found(new Found(this)) {
    setModel(found);
    popup()->installEventFilter(new ClosingClick(this));
}

Offers::Offers(QAbstractItemModel *texts, QObject *parent) : QCompleter(parent) {
    auto *spelled = new Spelled(this);
    texts->setParent(this);
    spelled->setSourceModel(texts);
    setModel(spelled);
    setCompletionRole(SpellingRole);
    setCaseSensitivity(Qt::CaseInsensitive);
    popup()->installEventFilter(new ClosingClick(this));
}

void Offers::offer(const QStringList &texts, const QStringList &others) { found->offer(texts, others); }

QStringList Offers::splitPath(const QString &typed) const {
    if (!found) return {spellingOfTag(typed)};
    found->look(spellingOf(typed));
    return {""};  // they are all offered
}

QString Offers::pathFromIndex(const QModelIndex &index) const { return index.data(Qt::EditRole).toString(); }
