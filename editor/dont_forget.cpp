#include "editor/dont_forget.h"

#include "core/html.h"
#include "core/names.h"
#include "core/references.h"
#include "core/schema.h"
#include "editor/images.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

void DFMngr::AddDontForget(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const auto title = prompt(w, GetMsgText(3150), timeStamp() + "  ");
    if (!title) return;
    w.KVGui.txtDF->insertHtml("<hr size=\"1\"><b>" + title->toHtmlEscaped() + "</b><hr size=\"1\">...");
    w.KVGui.txtDF->ensureCursorVisible();
}

void DFMngr::GetDontForget(KavettaM &w) {
    Database db(w.DBName);
    if (db.hasTable("DontForget")) {
        const QVector<Row> rows = db.rows("select dfData from DontForget");
        if (!rows.isEmpty()) {
            const QString page = rows.last()[0].toString();
            Image::InsertAsResource(w, ScanForCIDs(page), w.KVGui.txtDF->document());
            w.KVGui.txtDF->setHtml(tamed(page));
        }
    }
    w.dontForgetFrom = w.DBName;
}

void DFMngr::SaveDontForget(KavettaM &w) {
    if (w.dontForgetFrom != w.DBName) return;
    Database db(w.DBName);
    db.transaction([&] {
        createTable(db, "DontForget");
        db.run("delete from DontForget");
        db.insert("DontForget", {{"dfData", w.KVGui.txtDF->toHtml()}});
    });
}

void KavettaM::on_actionAddDontForget_triggered(bool) { DFMngr::AddDontForget(*this); }
