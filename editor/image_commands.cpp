// The image page: its buttons and its menu
#include <QClipboard>
#include <QGuiApplication>

#include "editor/images.h"
#include "editor/insert_images.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/pages.h"
#include "tree/removal.h"
#include "tree/tree.h"

// The preview is made from the stored picture, not from the one on the page, so repeated previews
// don't add up.
void KavettaM::on_btnImageResizePreview_clicked(bool) {
    KVTree::WhereAmI(*this);
    Image::ResizePreview(*this);
}
// Fills in the percentage and shows a preview, but stores nothing. A picture of 1600 by 1000 gets
// 750 / 1600, which is 46.875.
void KavettaM::on_btnImageResizeToPaper_clicked(bool) {
    KVTree::WhereAmI(*this);
    Image::ResizeToPaper(*this);
}
void KavettaM::on_btnImageResizeApply_clicked(bool) {
    KVTree::WhereAmI(*this);
    Image::ResizeApply(*this);
}
// Adds a quarter turn to ImageIsRotated; the fourth brings it back to 0.
void KavettaM::on_btnImageRotate_clicked(bool) {
    KVTree::WhereAmI(*this);
    Image::Rotate(*this);
}
void KavettaM::on_btnImageDelete_clicked(bool) { deleteShown(*this, KVGui.tabImages); }
// The text has to be set first, because the preview takes its percentage from there and not from
// the slider.
void KavettaM::on_ImageResizeSlider_valueChanged() {
    KVGui.txtImageResizeValue->setText(QString::number(KVGui.ImageResizeSlider->value()));
    Image::ResizePreview(*this);
}

void KavettaM::on_actionImageResize_triggered(bool) { Image::DialogResize(*this); }
void KavettaM::on_actionImageResizeToFitOnPaper_triggered(bool) { Image::ResizeToPaper(*this); }
void KavettaM::on_actionImageRotate_triggered(bool) { Image::Rotate(*this); }
// Relative to the size shown now: zooming in and then out gives 125 * 0.75, about 94 percent of
// the start.
void KavettaM::on_actionImageZoomIn_triggered(bool) { Image::Zoom(*this, 125); }
void KavettaM::on_actionImageZoomOut_triggered(bool) { Image::Zoom(*this, 75); }
void KavettaM::on_actionImageEncrypt_triggered(bool) { Image::EncryptImage(*this, openObject(KVGui.tabImages)); }
// isHidden() tells the frame's own state, even while its page isn't on the screen.
void KavettaM::on_actionImageToggleHideShowTools_triggered(bool) {
    KVGui.fraImageTools->setVisible(KVGui.fraImageTools->isHidden());
}
// Copies the picture at the size shown; without one, the clipboard keeps its content.
void KavettaM::on_actionImageCopy_triggered(bool) {
    const QPixmap picture = KVGui.lblImageView->pixmap(Qt::ReturnByValue);
    if (!picture.isNull()) QGuiApplication::clipboard()->setPixmap(picture);
}
void KavettaM::on_actionImageOpenWithExtApp_triggered(bool) {
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->find(openObject(KVGui.tabImages)))
        ShowOrPlayData(itemType(item), itemId(item));
}

// Pictures in texts
void KavettaM::on_actionInsertImage_triggered(bool) { Edit::InsertImage(*this); }
void KavettaM::on_actionEditPasteImage_triggered(bool) { Edit::PasteImage(*this); }
void KavettaM::on_xbtnEditPasteImage_clicked(bool) { Edit::PasteImage(*this); }

void KavettaM::on_actionShow_triggered(bool) {
    if (const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem()) Image::GetImageData(*this, itemId(item));
}
