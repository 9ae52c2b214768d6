// The page of Setup that tells what new invoices start with
#include "core/invoice.h"
#include "editor/show_html.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "planning/invoice_page.h"
#include "planning/number_typing.h"

static void exchange(const Exchange &with, const Ui_Kavetta &gui, InvoiceDefaults &start) {
    with(gui.txtDefaultCurrency, start.currency);
    with(gui.txtDefaultPPU, start.price);
    with(gui.txtDefaultUnits, start.units);
    with(gui.txtDefaultVATPerc, start.VAT);
}

static Fill readDefaults(KavettaM &w, int DBID) {
    if (DBID <= 0) return [] {};
    Database db(w.DBName);
    const InvoiceDefaults stored = readInvoiceDefaults(db);
    return [&gui = w.KVGui, start = stored, introduction = readPictures(w, stored.introduction)]() mutable {
        exchange({Exchange::ToPage}, gui, start);
        showHtml(gui.txtDefaultIntroText, introduction);
    };
}

static int saveDefaults(KavettaM &w, int) {
    for (const auto &question : {questionAbout(w.KVGui.txtDefaultPPU), questionAbout(w.KVGui.txtDefaultUnits),
                                 questionAbout(w.KVGui.txtDefaultVATPerc, Typed::Percent)})
        if (question) return askThere(w, *question), 0;
    InvoiceDefaults start = {.introduction = w.KVGui.txtDefaultIntroText->toHtml()};
    exchange({Exchange::FromPage}, w.KVGui, start);
    Database db(w.DBName);
    saveInvoiceDefaults(db, start);
    return TheSettings;
}

static const HoldsObject defaults([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabSetupInvoices, .read = readDefaults, .save = saveDefaults, .table = "InvoiceDefaults"};
});

void Invoice::SaveInvoiceDefaults(KavettaM &w) {
    if (savePage(w, w.KVGui.stabSetupInvoices)) w.KVGui.stabInvoices->setCurrentIndex(2);
}

void KavettaM::on_btnSaveInvoiceDefaults_clicked(bool) { Invoice::SaveInvoiceDefaults(*this); }
