// What the image page shows, and the commands that change it
#include <QBuffer>
#include <QCoreApplication>
#include <QScrollArea>

#include "core/database.h"
#include "core/formats.h"
#include "core/kinds.h"
#include "core/pictures.h"
#include "editor/images.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/tree.h"

namespace {

void show(KavettaM &w, const QImage &picture) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.lblImageView->setPixmap(QPixmap::fromImage(picture));
    gui.txtImageResizeWidth->setText(QString::number(picture.width()));
    gui.txtImageResizeHeight->setText(QString::number(picture.height()));
}

QImage shown(KavettaM &w) { return w.KVGui.lblImageView->pixmap(Qt::ReturnByValue).toImage(); }

// Once a stored picture is there again, the frame that the user was to draw has nothing to lie on.
void endSelection(KavettaM &w) {
    w.flgRubberBand = false;
    w.rubberband->hide();
}

QImage scaled(const QImage &picture, QSize size) {
    const qint64 mostPixels = 200'000'000;  // beyond this, memory runs out
    if (qint64(size.width()) * size.height() > mostPixels) throw Failure("The picture would become too large to show.");
    return picture.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

QImage turned(const QImage &picture, int quarters) { return picture.transformed(QTransform().rotate(90 * quarters)); }

// How much a picture has to shrink to lie on the page. The side that sticks out more decides, and when the other one
// then still sticks out by more than a trifle, that one does.
double fittingFactor(QSize picture, QSize page) {
    const double width = double(page.width()) / picture.width(), height = double(page.height()) / picture.height();
    if (width >= 1 && height >= 1) return 1;
    const bool wide = picture.width() - page.width() > picture.height() - page.height();
    const double factor = wide ? width : height, other = wide ? height : width;
    return factor > other * 1.01 ? other : factor;
}

// The page need not be the one in front, and only that one has its place in the window already.
QSize roomForPicture(const Ui_Kavetta &gui) {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);  // of panes that were just shown
    if (gui.tabMainR->currentWidget() != gui.tabImages) {
        gui.tabImages->resize(gui.tabMainR->currentWidget()->size());
        gui.tabImages->layout()->activate();
    }
    return gui.areaImageView->size();
}

}  // namespace

QImage Image::GetImageData(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    const QImage image = decodePicture(GetImageDataOnly(w, DBID));
    if (image.width() <= 2 || image.height() <= 2) return image;
    const double factor = fittingFactor(image.size(), roomForPicture(gui));
    const QSize size(int(image.width() * factor), int(image.height() * factor));
    endSelection(w);
    show(w, factor < 1 ? scaled(image, size) : image);
    const int percent = int(factor * 100);
    w.flgSkipImageSliderUpdate = true;
    gui.ImageResizeSlider->setValue(percent);
    w.flgSkipImageSliderUpdate = false;
    gui.txtImageResizeValue->setText(QString::number(percent));
    setOpenObject(gui.tabImages, DBID);
    w.ImageIsRotated = 0;
    w.ImageIsResized = false;
    return image;
}

static const Opens images({Entry::Image, {500, 508}, 540}, Image::Open);
static const HoldsObject imagePage([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabImages, .clear = Image::Clear};
});

void Image::Open(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    showPage(w, gui.tabImages);
    if (!GetImageData(w, DBID).isNull() && openObject(gui.tabImages) == DBID) return;
    if (GetBinData(w, DBID).unreadable) return;  // the user was asked for its password
    if (!GetImageData(w, DBID).isNull()) return;
    throw Failure("This picture can't be shown. It is empty, damaged or of a kind that Kavetta doesn't know.");
}

void Image::Clear(KavettaM &w) {
    setOpenObject(w.KVGui.tabImages, 0);
    w.KVGui.lblImageView->setText(GetMsgText(2790));
    w.KVGui.txtImageResizeValue->setText("100");
    w.KVGui.txtImageResizeWidth->clear();
    w.KVGui.txtImageResizeHeight->clear();
}

void Image::DialogResize(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QTreeWidgetItem *item = gui.tvKavetta->currentItem();
    if (!item) return;
    gui.tabMainR->setCurrentWidget(gui.tabImages);
    GetImageData(w, itemId(item));
    if (!shown(w).isNull()) gui.fraImageTools->show();
}

void Image::ResizePreview(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QImage image = decodePicture(GetImageDataOnly(w, openObject(gui.tabImages)));
    const double percent = int(gui.txtImageResizeValue->text().toDouble());
    const QSize size(int(image.width() * percent / 100), int(image.height() * percent / 100));
    if (size.isEmpty()) return;
    const QImage preview = turned(scaled(image, size), w.ImageIsRotated);
    w.ImageIsResized = true;
    endSelection(w);
    show(w, preview);
}

void Image::ResizeToPaper(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QSize size = decodePicture(GetImageDataOnly(w, openObject(gui.tabImages))).size();
    if (size.isEmpty()) return;
    QString percent = "100";
    if (size.width() > 800 || size.height() > 1000) {
        percent = QString::number(qMin(100 / (size.width() / 750.0), 100 / (size.height() / 950.0)), 'g', 12);
        if (!percent.contains('.')) percent += ".0";
    }
    gui.txtImageResizeValue->setText(percent);
    ResizePreview(w);
}

void Image::Rotate(KavettaM &w) {
    const QImage picture = shown(w);
    if (picture.isNull()) return;
    show(w, turned(picture, 1));
    w.ImageIsRotated = (w.ImageIsRotated + 1) % 4;
}

void Image::Zoom(KavettaM &w, int percent) {
    const QImage picture = shown(w);
    const QSize size(picture.width() * percent / 100, picture.height() * percent / 100);
    if (size.isEmpty()) return;
    show(w, scaled(picture, size));
    w.ImageIsResized = true;
}

namespace {

struct Target {
    QString name;        // what the object is called from now on
    const char *format;  // as the image writer knows it
    QString formatData;
};

// A picture stays of its kind where that can be written. All others become PNG, and their name says so.
Target targetFor(const QString &DisplayName) {
    QString name = DisplayName.toLower();
    const std::pair<const char *, const char *> writable[] = {{".bmp", "BMP"}, {".jpg", "JPG"}, {".jpeg", "JPG"},
                                                              {".png", "PNG"}, {".xbm", "XBM"}, {".xpm", "XPM"}};
    for (const auto &[extension, format] : writable)
        if (name.indexOf(extension) > 0) return {DisplayName, format, GetFormatType(format).FormatData};
    for (const char *other : {".gif", ".ico", ".svg", ".tif", ".tiff"})
        if (name.endsWith(other)) name.chop(int(qstrlen(other)));
    return {name + ".png", "PNG", GetFormatType("png").FormatData};
}

}  // namespace

void Image::ResizeApply(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.tabImages);
    if (DBID <= 0 || w.flgRubberBand) return;  // the page shows a picture of the window
    // A photo is shown as small as the page is; only a size of the user's own choice makes the stored one smaller.
    const QImage picture =
        w.ImageIsResized ? shown(w) : turned(decodePicture(GetImageDataOnly(w, DBID)), w.ImageIsRotated);

    Database db(w.DBName);
    const Row row = db.row("select binDisplayName, binData from binObj where binID=:binID", {{"binID", DBID}});
    if (row.isEmpty()) throw Failure("This picture is no longer in the database.");
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    const Target target = targetFor(item ? item->text(0) : row[0].toString());
    QBuffer encoded;
    if (!picture.save(&encoded, target.format) || encoded.data().isEmpty())
        throw Failure("There is no picture to store. The stored one stays as it was.");
    const QByteArray before = row[1].toByteArray();
    const QByteArray data = Encrypt::isEncrypted(before)
                                ? Encrypt::EncryptData(encoded.data(), Encrypt::passwordOf(w, before))
                                : encoded.data();
    db.run(
        "update BinObj set binDisplayName=:name, binOrgFileName=:name, binFormatType=:format, binSize=:binSize, "
        "binData=:binData where binID=:binID",
        {{"name", target.name},
         {"format", target.formatData},
         {"binSize", data.size()},
         {"binData", data},
         {"binID", DBID}});
    if (item) item->setText(0, target.name);
    if (!w.ImageIsResized) {
        GetImageData(w, DBID);  // it may fit the page otherwise now
        return;
    }
    gui.txtImageResizeValue->setText("100");
    w.ImageIsRotated = 0;
    w.ImageIsResized = false;
}

void Image::EncryptImage(KavettaM &w, int DBID) {
    if (DBID <= 0) return;
    Database db(w.DBName);
    const Row row = db.row("select binData from BinObj where binID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty() || Encrypt::isEncrypted(row[0].toByteArray())) return;
    const QByteArray data = Encrypt::EncryptData(row[0].toByteArray(), w.PasswdPrivate);
    db.run("update BinObj set binSize=:binSize, binData=:binData where binID=:DBID",
           {{"binSize", data.size()}, {"binData", data}, {"DBID", DBID}});
}

void Image::CreateFromSelection(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    message(w, 3062);
    const QPixmap window = w.grab();
    gui.tabMainR->setCurrentWidget(gui.tabImages);
    for (QWidget *bar : std::initializer_list<QWidget *>{gui.mnuKavetta, gui.tabMainL, gui.fraHButtonBar,
                                                         gui.fraVButtonBar, gui.fraImageTools})
        bar->hide();
    gui.tabMainR->show();
    const QRect page(gui.areaImageView->mapTo(&w, QPoint()), roomForPicture(gui));
    const double scale = window.devicePixelRatio();
    gui.lblImageView->setPixmap(window.copy(QRect(page.topLeft() * scale, page.size() * scale)));  // all stays in place
    w.SlideShowTimer.stop();  // the next slide would take its place
    w.flgRubberBand = true;
}
