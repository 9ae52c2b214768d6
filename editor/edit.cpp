#include "editor/edit.h"

#include "mainwindow/kavettam.h"

Edit::ActiveEditor Edit::GetActiveEditor(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;

    // The focus within the window, which stays where it is while a dialog is open or has just closed
    if (w.DBOpenWentFine && gui.tabMainL->currentIndex() == w.tabDontForget && w.focusWidget() == gui.txtDF)
        return {16, gui.txtDF};

    const auto shownOn = [](const QWidget *page, QTextEdit *editor) -> ActiveEditor {
        const QString DBID = page->whatsThis();
        return {DBID.isEmpty() ? -1 : DBID.toInt(), editor};
    };
    const int page = gui.tabMainR->currentIndex();
    if (page == w.tabContacts) return shownOn(gui.tabContacts, gui.txtContactsEditor);
    if (page == w.tabEmail) {
        if (gui.stabEmail->currentIndex() == 0) return shownOn(gui.stabEmailSend, gui.txtEmailEditor);
        if (gui.stabEmail->currentIndex() == 2) return shownOn(gui.stabEmailView, gui.txtEmailViewer);
    }
    if (page == w.tabDocs) {
        if (gui.stabDocs->currentIndex() == 0) return shownOn(gui.stabDocEdit, gui.txtDocEditor);
        if (gui.stabDocs->currentIndex() == 1) return shownOn(gui.stabDocView, gui.txtDocViewer);
    }
    if (page == w.tabTIM) return shownOn(gui.stabTIMCreateEdit, gui.txtTIMEditor);
    if (page == w.tabMultiMedia) {
        if (gui.stabMultiMedia->currentIndex() == 0) return shownOn(gui.stabAudioTracks, gui.txtTrackNotes);
        if (gui.stabMultiMedia->currentIndex() == 1)
            return shownOn(gui.stabOnlineRadioStreams, gui.txtOnlineRadioNotes);
        if (gui.stabMultiMedia->currentIndex() == 2) return shownOn(gui.stabMovieStreams, gui.txtMovieNotes);
    }
    if (page == w.tabInternet) return {-2, nullptr};
    if (page == w.tabInvoicer) {
        QTextEdit *const editors[] = {gui.txtCreateInvoiceIntroText, gui.txtCreateInvoiceDesc_4, gui.txtInvoiceViewer};
        const int part = gui.stabInvoices->currentIndex();
        return shownOn(gui.stabInvoices, part >= 0 && part < 3 ? editors[part] : nullptr);
    }
    if (page == w.tabSetup) {
        if (gui.stabSetup->currentIndex() == 0)
            return shownOn(gui.stabSetupEmailAccounts, gui.txtEmailAccountsSignature);
        if (gui.stabSetup->currentIndex() == 7) return {99, gui.txtStyleMngrPreview};
    }
    return {-1, nullptr};
}

QTextEdit *Edit::editorAbove(KavettaM &w, int limit) {
    const ActiveEditor active = GetActiveEditor(w);
    return active.DBID > limit ? active.txtEditor : nullptr;
}
