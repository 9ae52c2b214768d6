// The open object or the current item of the tree as files outside the database, or as a PDF
#include "editor/pdf.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "packages/export.h"
#include "tree/tree.h"

void KavettaM::on_actionExport_triggered(bool) { KVObject::SaveAs(*this); }
void KavettaM::on_xbtnExport_clicked(bool) { KVObject::SaveAs(*this); }
void KavettaM::on_actionSaveImageAs_triggered(bool) {
    if (openObject(KVGui.tabImages) < 0) return;
    KVTree::WhereAmI(*this);
    KVObject::SaveAs(*this);
}

static void saveDocumentAs(KavettaM &w, const QString &format) {
    const int DBID = openObject(w.KVGui.stabDocEdit);
    if (DBID > 0) SaveAs(w, *w.KVGui.txtDocEditor->document(), w.KVGui.txtDocEditTitle->text(), DBID, format);
}
void KavettaM::on_btnSaveDocEditorAsHTML_clicked(bool) { saveDocumentAs(*this, "HTML"); }
void KavettaM::on_btnSaveDocEditorAsODF_clicked(bool) { saveDocumentAs(*this, "ODF"); }

static void saveMailAs(KavettaM &w, const QString &format) {
    const int DBID = openObject(w.KVGui.stabEmailSend);
    if (DBID > 0) SaveAs(w, *w.KVGui.txtEmailEditor->document(), w.KVGui.txtEmailSendSubject->text(), DBID, format);
}
void KavettaM::on_btnSaveEmailEditorAsHTML_clicked(bool) { saveMailAs(*this, "HTML"); }
void KavettaM::on_btnSaveEmailEditorAsODF_clicked(bool) { saveMailAs(*this, "ODF"); }

void KavettaM::on_btnPDFGenerate_clicked(bool) { PDF::Writer(*this, "_none_"); }
void KavettaM::on_actionPDFA1_triggered(bool) { PDF::Writer(*this, "A1"); }
void KavettaM::on_actionPDFA2_triggered(bool) { PDF::Writer(*this, "A2"); }
void KavettaM::on_actionPDFA3_triggered(bool) { PDF::Writer(*this, "A3"); }
void KavettaM::on_actionPDFA3Extra_triggered(bool) { PDF::Writer(*this, "A3Extra"); }
void KavettaM::on_actionPDFA4_triggered(bool) { PDF::Writer(*this, "A4"); }
void KavettaM::on_actionPDFA4Plus_triggered(bool) { PDF::Writer(*this, "A4Plus"); }
void KavettaM::on_actionPDFA4Extra_triggered(bool) { PDF::Writer(*this, "A4Extra"); }
void KavettaM::on_actionPDFB1_triggered(bool) { PDF::Writer(*this, "B1"); }
void KavettaM::on_actionPDFB2_triggered(bool) { PDF::Writer(*this, "B2"); }
void KavettaM::on_actionPDFB3_triggered(bool) { PDF::Writer(*this, "B3"); }
void KavettaM::on_actionPDFB4_triggered(bool) { PDF::Writer(*this, "B4"); }
void KavettaM::on_actionPDFFolio_triggered(bool) { PDF::Writer(*this, "Folio"); }
void KavettaM::on_actionPDFLegal_triggered(bool) { PDF::Writer(*this, "Legal"); }
void KavettaM::on_actionPDFLegalExtra_triggered(bool) { PDF::Writer(*this, "LegalExtra"); }
void KavettaM::on_actionPDFUSLetter_triggered(bool) { PDF::Writer(*this, "USLetter"); }
void KavettaM::on_actionPDFUSLetterPlus_triggered(bool) { PDF::Writer(*this, "USLetterPlus"); }
void KavettaM::on_actionPDFUSLetterExtra_triggered(bool) { PDF::Writer(*this, "USLetterExtra"); }
void KavettaM::on_actionPDFLedger_triggered(bool) { PDF::Writer(*this, "Ledger"); }
void KavettaM::on_actionPDFTabloid_triggered(bool) { PDF::Writer(*this, "Tabloid"); }
void KavettaM::on_actionPDFTabloidExtra_triggered(bool) { PDF::Writer(*this, "TabloidExtra"); }
