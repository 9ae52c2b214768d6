// How the window looks: its four regions, full screen, widget mode, preview mode, icon sizes.
#include <QGuiApplication>
#include <QScreen>
#include <QToolTip>
#include <QWebEngineView>
#include <QWindowStateChangeEvent>

#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

static void toggle(QWidget *bar) { bar->setVisible(!bar->isVisible()); }

void KavettaM::on_actionHideToolbar_triggered(bool) { KVGui.fraHButtonBar->hide(); }
void KavettaM::on_actionShowToolbar_triggered(bool) { KVGui.fraHButtonBar->show(); }
void KavettaM::on_xbtnToggleHToolbar_clicked(bool) { toggle(KVGui.fraHButtonBar); }
void KavettaM::on_btnToggleHToolbar_clicked(bool) { toggle(KVGui.fraHButtonBar); }
void KavettaM::on_xbtnToggleVToolbar_clicked(bool) { toggle(KVGui.fraVButtonBar); }
void KavettaM::on_btnToggleVToolbar_clicked(bool) { toggle(KVGui.fraVButtonBar); }

// Which of the left pane, the right pane, the top bar and the side bar a view shows.
static void showView(const Ui_Kavetta &gui, bool left, bool right, bool top, bool side) {
    gui.tabMainL->setVisible(left);
    gui.tabMainR->setVisible(right);
    gui.fraHButtonBar->setVisible(top);
    gui.fraVButtonBar->setVisible(side);
}

void KavettaM::on_xbtnViewAll_clicked(bool) { showView(KVGui, true, true, true, true); }
void KavettaM::on_xbtnView1_clicked(bool) { showView(KVGui, true, true, false, !KVGui.fraVButtonBar->isHidden()); }
void KavettaM::on_xbtnView2_clicked(bool) { showView(KVGui, true, true, false, false); }
void KavettaM::on_xbtnView3_clicked(bool) { showView(KVGui, false, true, true, true); }
void KavettaM::on_xbtnView4_clicked(bool) { showView(KVGui, false, true, false, true); }
void KavettaM::on_xbtnView5_clicked(bool) { showView(KVGui, false, true, false, false); }
void KavettaM::on_xbtnView6_clicked(bool) { showView(KVGui, true, false, false, false); }

void KavettaM::on_xbtnMainSearch_clicked(bool) {
    if (!KVGui.txtSearchFor->isVisible()) showView(KVGui, true, true, true, true);
    KVGui.txtSearchFor->setFocus(Qt::ShortcutFocusReason);
}

void KavettaM::on_actionShowLargeIcons_triggered(bool) { SetGUIIconSize("large"); }
void KavettaM::on_actionShowSmallIcons_triggered(bool) { SetGUIIconSize("small"); }

void KavettaM::SetGUIIconSize(const QString &flgSize) {
    const bool large = flgSize == "large";
    const QSize size = large ? QSize(32, 32) : QSize(24, 24);
    for (QAbstractButton *button : std::initializer_list<QAbstractButton *>{
             KVGui.btnWhereAmI, KVGui.btnNavBack, KVGui.btnNavForward, KVGui.btnNewTable, KVGui.btnPDFGenerate,
             KVGui.btnReceiveMail2, KVGui.btnIndentLess, KVGui.btnIndentMore, KVGui.btnListOrded, KVGui.btnListUnorded,
             KVGui.btnAlignLeft, KVGui.btnAlignCenter, KVGui.btnAlignRight, KVGui.btnShowMostRecent,
             KVGui.btnWebPageBack, KVGui.btnWebPageForward})
        button->setIconSize(size);
    KVGui.fraVButtonBar->setLargest(size.width());
    QFont font = KVGui.btnMenu->font();
    font.setPointSize(large ? 18 : 14);
    KVGui.btnMenu->setFont(font);
    font.setBold(true);
    KVGui.btnBold->setFont(font);
    font.setItalic(true);
    KVGui.btnItalic->setFont(font);
    font.setItalic(false);
    font.setUnderline(true);
    KVGui.btnUnderline->setFont(font);
}

void KavettaM::on_btnTransparacyLess_clicked(bool) { setWindowOpacity(qMin(1.0, windowOpacity() + 0.1)); }
void KavettaM::on_btnTransparacyMore_clicked(bool) { setWindowOpacity(qMax(0.3, windowOpacity() - 0.1)); }
void KavettaM::on_btnHidePreview_clicked(bool) { winPreview.hide(); }

void KavettaM::on_actionHowToGetHelp_triggered(bool) { messageHtml(*this, GetMsgHTML(3121), "How to get help"); }

void KavettaM::on_actionToggleScreenView_triggered(bool) { ToggleFullScreen(); }
void KavettaM::on_actionToggleScreenView2_triggered(bool) { ToggleFullScreen(); }
void KavettaM::on_actionToggleWidgetMode_triggered(bool) { ToggleWidgetMode(); }
void KavettaM::on_btnWidgetMode_clicked(bool) { ToggleWidgetMode(); }

// With the close button, which the other two hints alone would take away.
static const Qt::WindowFlags framed =
    Qt::Window | Qt::WindowMinimizeButtonHint | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint;

void KavettaM::ToggleFullScreen() {
    fullScreen = !fullScreen;
    if (fullScreen) {
        beforeFullScreen = geometry();
        IsFrameLess = true;
        setWindowFlags(Qt::FramelessWindowHint);
        showFullScreen();
        KVGui.mnuKavetta->hide();
        showView(KVGui, false, true, false, !KVGui.fraVButtonBar->isHidden());
        const QSize available = QGuiApplication::primaryScreen()->availableGeometry().size();
        setMinimumSize(available);
        for (QWidget *page : std::initializer_list<QWidget *>{KVGui.tabMainR, KVGui.lblImageView})
            page->setGeometry(QRect(QPoint(0, 0), available));
        show();
    } else {
        setMinimumSize(800, 600);
        setWindowFlags(framed);
        showView(KVGui, true, true, true, !KVGui.fraVButtonBar->isHidden());
        KVGui.mnuKavetta->setVisible(hasMenuBar);
        showNormal();
        setGeometry(beforeFullScreen);
    }
}

void KavettaM::ToggleWidgetMode() {
    IsFrameLess = !IsFrameLess;
    setWindowFlags(IsFrameLess ? Qt::WindowFlags(Qt::FramelessWindowHint) : framed);
    show();
    const int titleBar = IsFrameLess ? 0 : 24;  // which is to be on the screen too; its real height shows only later
    setGeometry(0, titleBar, width(), height());
    setWindowOpacity(IsFrameLess ? 0.9 : 1.0);
}

void KavettaM::TogglePreviewMode() {
    PreviewMode = !PreviewMode;
    PreviewID = -1;
    if (PreviewMode) {
        TreePreviewTimer.start(1200);
    } else {
        winPreview.hide();
        QToolTip::hideText();
        TreePreviewTimer.stop();
    }
    KVGui.tvKavetta->setMouseTracking(PreviewMode);
    KVGui.lblTreeviewMode->setText(PreviewMode ? PreviewOnMsg : PreviewOffMsg);
    KVGui.btnHidePreview->setVisible(PreviewMode);
}

void KavettaM::changeEvent(QEvent *qtEvent) {
    QMainWindow::changeEvent(qtEvent);
    if (qtEvent->type() != QEvent::WindowStateChange) return;
    if (windowState() == Qt::WindowMinimized) TreePreviewTimer.stop();
    if (static_cast<QWindowStateChangeEvent *>(qtEvent)->oldState() != Qt::WindowMinimized) return;
    // A view that comes back from the task bar stays blank until it is shown anew.
    if (QWebEngineView *view = GetActiveWeb().second; view && view->isVisible()) {
        view->hide();
        view->show();
    }
    if (PreviewMode) TreePreviewTimer.start();
}

void KavettaM::ShowMostRecent() {
    const QTreeWidgetItem *parent = KVGui.tvKavetta->currentItem();
    if (parent && parent->childCount() == 0) parent = parent->parent();
    if (parent) KVGui.tvKavetta->goTo(parent->child(parent->childCount() - 1));
}
