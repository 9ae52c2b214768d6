// A page whose name holds "slideshow" shows its pictures one after another. "Holiday slideshow (8)" changes every 8
// seconds.
#include "core/database.h"
#include "core/references.h"
#include "editor/documents.h"
#include "editor/images.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"

static int interval(const QString &name) {
    const int open = name.indexOf('('), close = name.indexOf(')');
    const QString text = name.mid(open + 1, close - open - 1);
    const bool isNumber = open >= 0 && close > open && QRegularExpression("^[0-9]+$").match(text).hasMatch();
    const int seconds = isNumber ? text.toInt() : 0;  // 0 also when it is too long for a number
    const int day = 24 * 60 * 60;
    return seconds < 5 ? 1000 : qMin(seconds, day) * 1000;
}

void KavettaM::LoadSlideShow() {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item || !turnTo(*this, KVGui.tabImages, 0)) return;
    const QVariant name =
        Database(DBName).value("select docDisplayName from DocObj where docID=:DBID limit 1", {{"DBID", itemId(item)}});
    SlideList.clear();
    for (const int id : namedIn(Doc::GetDocDataOnly(*this, itemId(item)))) SlideList << QString::number(id);
    idxSlideShow = -1;
    SlideShowTimer.start(interval(name.toString()));
    KVGui.tabMainR->setCurrentIndex(tabImages);
}

void KavettaM::SlideShow() {
    // Whoever turns a picture works on it.
    if (SlideList.isEmpty() || isChanged(*this, KVGui.tabImages)) return Image::EndSlideShow(*this);
    idxSlideShow = (idxSlideShow + 1) % SlideList.size();
    KVGui.fraImageTools->hide();
    const int slide = SlideList[idxSlideShow].toInt();
    if (Image::GetImageDataOnly(*this, slide).isEmpty()) return;  // or its password would be asked for in each round
    try {
        follow(*this, KVGui.tabImages, slide);
    } catch (const Failure &) {  // it is no picture: the one before stays
    }
}

// Stops it, or goes on where it was stopped.
void KavettaM::on_actionStopSlideShow_triggered(bool) {
    if (SlideShowTimer.isActive()) return Image::EndSlideShow(*this);
    SlideShowTimer.start();
}
void KavettaM::on_actionImageStopSlideShow_triggered(bool) { on_actionStopSlideShow_triggered(); }

void Image::EndSlideShow(KavettaM &w) {
    if (!w.SlideShowTimer.isActive()) return;
    w.SlideShowTimer.stop();
    w.KVGui.fraImageTools->show();
}
