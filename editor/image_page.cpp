// What the image page shows, and the commands that change it
#include <QBuffer>
#include <QCoreApplication>
#include <QTimer>

#include "core/camera_notes.h"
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

QSize Image::roomForPicture(const Ui_Kavetta &gui) {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);  // of panes that were just shown
    if (gui.tabMainR->currentWidget() != gui.tabImages) {
        gui.tabImages->resize(gui.tabMainR->currentWidget()->size());
        gui.tabImages->layout()->activate();
    }
    return gui.areaImageView->size();
}

namespace {

QImage shown(KavettaM &w) { return w.KVGui.lblImageView->pixmap(Qt::ReturnByValue).toImage(); }

void showPicture(KavettaM &w, const QImage &picture) {
    w.flgRubberBand = false;  // the frame that the user was to draw has nothing to lie on
    w.rubberband->hide();
    w.ImageFits = {};
    w.KVGui.lblImageView->setPixmap(QPixmap::fromImage(picture));
}

QImage scaled(const QImage &picture, QSize size) {
    const qint64 mostPixels = 200'000'000;  // beyond this, memory runs out
    if (qint64(size.width()) * size.height() > mostPixels) throw Failure("The picture would become too large to show.");
    return picture.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

QImage openPicture(KavettaM &w) { return decodePicture(Image::GetImageDataOnly(w, openObject(w.KVGui.tabImages))); }

QImage turned(KavettaM &w, const QImage &picture) {
    return w.ImageIsRotated ? picture.transformed(QTransform().rotate(90 * w.ImageIsRotated)) : picture;
}

// The open picture as "Apply" stores it: turned and resized as the user wants it, from the points of the stored one.
// How large the page shows it doesn't matter. Null when there is none, or no size for it.
QImage edited(KavettaM &w) {
    const QImage picture = openPicture(w);
    const double percent = int(w.KVGui.txtImageResizeValue->text().toDouble());
    const QSize size(int(picture.width() * percent / 100), int(picture.height() * percent / 100));
    if (size.isEmpty()) return {};
    return turned(w, size == picture.size() ? picture : scaled(picture, size));
}

void showSize(const Ui_Kavetta &gui, const QImage &picture) {
    const auto text = [&](int points) { return picture.isNull() ? QString() : QString::number(points); };
    gui.txtImageResizeWidth->setText(text(picture.width()));
    gui.txtImageResizeHeight->setText(text(picture.height()));
}

// How much a picture has to shrink to lie on the page. The side that sticks out more decides, and when the other one
// then still sticks out by more than a trifle, that one does.
double fittingFactor(QSize picture, QSize page) {
    const double width = double(page.width()) / picture.width(), height = double(page.height()) / picture.height();
    if (width >= 1 && height >= 1) return 1;
    const bool wide = picture.width() - page.width() > picture.height() - page.height();
    const double factor = wide ? width : height, other = wide ? height : width;
    return factor > other * 1.01 ? other : factor;
}

void showFitted(KavettaM &w, const QImage &picture) {
    const QSize room = Image::roomForPicture(w.KVGui);
    const double factor = fittingFactor(picture.size(), room);
    const QSize size(int(picture.width() * factor), int(picture.height() * factor));
    showPicture(w, factor < 1 ? scaled(picture, size) : picture);
    w.ImageFits = room;
}

// A picture that was fitted to the page follows it: to the full screen, into a larger window, beside a closed tree.
class FollowsPage : public QTimer {
public:
    explicit FollowsPage(KavettaM &w) : QTimer(&w), w(w) {
        setSingleShot(true);
        setInterval(100);  // until the user lets go of the frame
        callOnTimeout(this, [this] { guard(this->w, [this] { fit(); }); });
        w.KVGui.areaImageView->installEventFilter(this);
    }
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::Resize) start();
        return false;
    }

private:
    void fit() {
        if (w.flgRubberBand || w.ImageFits.isEmpty() || w.ImageFits == w.KVGui.areaImageView->size()) return;
        if (const QImage picture = edited(w); !picture.isNull()) showFitted(w, picture);
    }

    KavettaM &w;
};

}  // namespace

void Image::connectPage(KavettaM &w) {
    new FollowsPage(w);
    QObject::connect(w.KVGui.txtImageResizeValue, &QLineEdit::returnPressed, w.KVGui.btnImageResizePreview,
                     &QPushButton::click);
}

namespace {

// As it is stored; a null one says that none is open.
void showStored(KavettaM &w, const QImage &picture) {
    const Ui_Kavetta &gui = w.KVGui;
    w.ImageIsRotated = 0;
    const QSignalBlocker quiet(gui.ImageResizeSlider);
    gui.ImageResizeSlider->setValue(100);
    gui.txtImageResizeValue->setText("100");
    showSize(gui, picture);
    if (!picture.isNull()) return showFitted(w, picture);
    showPicture(w, {});
    gui.lblImageView->setText(GetMsgText(2790));
}

void showTurned(KavettaM &w, int quarters) {
    const int before = std::exchange(w.ImageIsRotated, quarters % 4);
    const QImage picture = edited(w);
    if (picture.isNull()) {
        w.ImageIsRotated = before;
        return;
    }
    showFitted(w, picture);
    showSize(w.KVGui, picture);
    std::function<void()> again;
    if (w.ImageIsRotated) again = [&w, quarters] { showTurned(w, quarters); };
    setChanged(w.KVGui.tabImages, again);
}

Fill read(KavettaM &w, int DBID) {
    QImage picture;
    if (DBID > 0) {
        const BinData file = GetBinData(w, DBID);
        if (file.unreadable) return {};
        picture = decodePicture(file.binData);
        const bool isTiny = picture.width() <= 2 || picture.height() <= 2;  // no more than traces of who reads a page
        if (isTiny)
            throw Failure("This picture can't be shown. " +
                          (picture.isNull() ? whyNoPicture(file.binData) : "It is too small to be seen."));
    }
    return [&w, picture] { showStored(w, picture); };
}

const Opens images({Entry::Image, {500, 508}, 540}, Image::GetImageData);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.tabImages,
            .read = read,
            .save = [](KavettaM &w, int DBID) { return Image::RotateApply(w), DBID; },
            .besides = {gui.txtImageResizeValue, gui.txtImageResizeWidth, gui.txtImageResizeHeight},
            .type = Entry::Image};
});

}  // namespace

void Image::GetImageData(KavettaM &w, int DBID) {
    EndSlideShow(w);
    turnTo(w, w.KVGui.tabImages, DBID);
}

void Image::DialogResize(KavettaM &w) {
    const QTreeWidgetItem *item = w.KVGui.tvKavetta->currentItem();
    if (!item) return;
    GetImageData(w, itemId(item));
    w.KVGui.fraImageTools->show();
}

void Image::ResizePreview(KavettaM &w) {
    const QImage picture = edited(w);
    if (picture.isNull()) return;
    showPicture(w, picture);
    showSize(w.KVGui, picture);
}

void Image::ResizeToPaper(KavettaM &w) {
    const QSize size = openPicture(w).size();
    if (size.isEmpty()) return;
    QString percent = "100";
    if (size.width() > 800 || size.height() > 1000) {
        percent = QString::number(qMin(100 / (size.width() / 750.0), 100 / (size.height() / 950.0)), 'g', 12);
        if (!percent.contains('.')) percent += ".0";
    }
    w.KVGui.txtImageResizeValue->setText(percent);
    ResizePreview(w);
}

void Image::Rotate(KavettaM &w) { showTurned(w, w.ImageIsRotated + 1); }

void Image::Zoom(KavettaM &w, int percent) {
    const QSize size = shown(w).size() * (percent / 100.0);
    const QImage picture = size.isEmpty() ? QImage() : edited(w);
    if (!picture.isNull()) showPicture(w, scaled(picture, size));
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

// In place of the open one
static void store(KavettaM &w, const QImage &picture) {
    const int DBID = openObject(w.KVGui.tabImages);
    Database db(w.DBName);
    const Row row = db.row("select binDisplayName, binData from binObj where binID=:binID", {{"binID", DBID}});
    if (row.isEmpty()) throw Failure("This picture is no longer in the database.");
    QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, DBID);
    const Target target = targetFor(item ? item->text(0) : row["binDisplayName"].toString());
    const int quality = target.format == QByteArray("JPG") ? 92 : -1;
    QBuffer encoded;
    if (!picture.save(&encoded, target.format, quality) || encoded.data().isEmpty())
        throw Failure("There is no picture to store. The stored one stays as it was.");
    const QByteArray before = row["binData"].toByteArray();
    const QByteArray photo = withCameraNotes(encoded.data(), Image::GetImageDataOnly(w, DBID));
    const QByteArray data =
        Encrypt::isEncrypted(before) ? Encrypt::EncryptData(photo, Encrypt::passwordOf(w, before)) : photo;
    db.update("binObj", {"binID", DBID},
              {{"binDisplayName", target.name},
               {"binOrgFileName", target.name},
               {"binFormatType", target.formatData},
               {"binSize", photo.size()},
               {"binData", data}});
    if (item) item->setText(0, target.name);
    showPicturesAnew(w, {DBID});
}

void Image::ResizeApply(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.tabImages) < 0) return;
    const double percent = gui.txtImageResizeValue->text().toDouble();
    // Written anew, a photo would lose a little each time.
    if (w.ImageIsRotated || percent != 100) {
        const QImage picture = edited(w);
        // The user may only have wanted to see all of it.
        if (!picture.isNull() && percent < 100 && !askToDelete(w, GetMsgHTML(4711), 4712)) return;
        store(w, picture);
        showStored(w, picture);
        setChanged(gui.tabImages, nullptr);
        showAnew(w);
    }
    tellSaved(w, titleOf(w, gui.tabImages));
}

void Image::RotateApply(KavettaM &w) {
    store(w, turned(w, openPicture(w)));
    w.ImageIsRotated = 0;
}

void Image::EncryptImage(KavettaM &w, int DBID) {
    if (DBID <= 0) return;
    Database db(w.DBName);
    const Row row = db.row("select binData from BinObj where binID=:DBID limit 1", {{"DBID", DBID}});
    if (row.isEmpty() || Encrypt::isEncrypted(row["binData"].toByteArray())) return;
    const QByteArray data = Encrypt::EncryptData(row["binData"].toByteArray(), w.PasswdPrivate);
    db.update("binObj", {"binID", DBID}, {{"binData", data}});
}
