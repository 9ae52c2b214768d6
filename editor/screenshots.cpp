// Pictures of the window: a part of it that the user frames with the mouse, or the web page
#include <QClipboard>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QWebEngineView>

#include "editor/images.h"
#include "editor/insert_images.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

// On a screen with twice the points, it would be shown twice as large.
static QPixmap asLargeAsSeen(QPixmap picture) {
    // A picture of 200 by 100 pixels at a ratio of 2 becomes 100 by 50 at a ratio of 1.
    const QSize size = (QSizeF(picture.size()) / picture.devicePixelRatio()).toSize();
    picture.setDevicePixelRatio(1);
    return picture.size() == size ? picture : picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// Only prepares the choice: a picture of the window takes the place of the page, and the flag lets
// the mouse draw a frame on it. CopyImageFromSelection cuts out the framed part and ends this
// state.
void Image::CreateFromSelection(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    EndSlideShow(w);  // the next slide would take its place
    message(w, 3062);
    // Has to come before the page is turned and the bars are hidden, or it would show those
    // changes.
    const QPixmap window = w.grab();  // with the picture that may be open
    if (!turnTo(w, gui.tabImages, 0)) return;
    gui.tabMainR->setCurrentWidget(gui.tabImages);
    for (QWidget *bar : std::initializer_list<QWidget *>{gui.mnuKavetta, gui.tabMainL, gui.fraHButtonBar,
                                                         gui.fraVButtonBar, gui.fraImageTools})
        bar->hide();
    gui.tabMainR->show();
    const QRect page(gui.areaImageView->mapTo(&w, QPoint()), roomForPicture(gui));
    const double scale = window.devicePixelRatio();
    // copy counts in the pixmap's own pixels, so at a ratio of 2 a corner at 10, 30 is looked for
    // at 20, 60.
    gui.lblImageView->setPixmap(window.copy(QRect(page.topLeft() * scale, page.size() * scale)));  // all stays in place
    w.flgRubberBand = true;
}

void KavettaM::on_xbtnMakeScreenshotFromSelection_clicked(bool) { Image::CreateFromSelection(*this); }
void KavettaM::on_actionMakeScreenshotFromSelection_triggered(bool) { Image::CreateFromSelection(*this); }
void KavettaM::on_actionImageFromSelection_triggered(bool) { Image::CreateFromSelection(*this); }

void KavettaM::mousePressEvent(QMouseEvent *event) {
    if (flgRubberBand) {
        origin = event->pos();
        rubberband->setGeometry(QRect(origin, QSize()));
        rubberband->show();
    }
    QMainWindow::mousePressEvent(event);
}

void KavettaM::mouseMoveEvent(QMouseEvent *event) {
    // Normalized, as the user may also drag up or to the left of where he began.
    if (rubberband->isVisible()) rubberband->setGeometry(QRect(origin, event->pos()).normalized());
    QMainWindow::mouseMoveEvent(event);
}

void KavettaM::mouseReleaseEvent(QMouseEvent *event) { QMainWindow::mouseReleaseEvent(event); }

void KavettaM::CopyImageFromSelection() {
    guard(*this, [&] {
        if (!flgRubberBand) return;
        // Cleared first, so that a second call finds nothing to do.
        flgRubberBand = false;
        const QRect frame = rubberband->geometry();
        // Hidden before grab, or the frame itself would be in the picture.
        rubberband->hide();
        const bool isClick = frame.width() <= 2 || frame.height() <= 2;
        // Grabbed while the window still shows the prepared picture; the lines below bring back
        // the usual view, for a mere click as well.
        const QPixmap picture = isClick ? QPixmap() : asLargeAsSeen(grab(frame));
        on_xbtnViewAll_clicked();
        KVGui.fraImageTools->show();
        KVGui.mnuKavetta->setVisible(hasMenuBar && !fullScreen);
        turnTo(*this, KVGui.tabImages, 0);
        if (picture.isNull()) return;  // a way out for whoever wants none
        // SaveImageFromClipBoard takes the picture from here, so this replaces what the user had
        // copied before.
        QGuiApplication::clipboard()->setPixmap(picture);
        Image::GetImageData(*this, KVObject::SaveImageFromClipBoard(*this));
    });
}

void KavettaM::on_actionMakeScreenshotFromPage_triggered(bool) { on_xbtnMakeScreenshotFromPage_clicked(); }
void KavettaM::on_xbtnMakeScreenshotFromPage_clicked(bool) {
    QWebEngineView *view = GetActiveWeb().second;
    // Cut off at the right and at the bottom, whether bars are shown or not: 1000 by 700 gives 980
    // by 680.
    const int scrollBar = 20;
    QGuiApplication::clipboard()->setPixmap(
        asLargeAsSeen(view->grab(view->rect().adjusted(0, 0, -scrollBar, -scrollBar))));
    KVObject::SaveImageFromClipBoard(*this, view->url().toString());
}
