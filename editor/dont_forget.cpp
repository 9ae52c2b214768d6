#include "editor/dont_forget.h"

#include "core/names.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "editor/show_html.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/saver.h"

void DFMngr::AddDontForget(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const auto title = prompt(w, GetMsgText(3150), timeStamp() + "  ");
    if (!title) return;
    w.KVGui.txtDF->insertHtml("<hr size=\"1\"><b>" + title->toHtmlEscaped() + "</b><hr size=\"1\">...");
    w.KVGui.txtDF->ensureCursorVisible();
}

static QString readPage(Database &db, const QString &table) {
    if (!db.hasTable(table)) return {};
    const QVector<Row> rows = db.rows("select * from " + table);
    return rows.isEmpty() ? QString() : rows.last().first().toString();
}

void DFMngr::GetDontForget(KavettaM &w) {
    Database db(w.DBName);
    showHtml(w.KVGui.txtDF, readPictures(w, readPage(db, "DontForget")));
    w.KVGui.txtScratchPad->setPlainText(readPage(db, "ScratchPad"));
    w.dontForgetFrom = w.DBName;
    for (const Saver::Part part : {Saver::DontForget, Saver::ScratchPad}) w.Saves->setStored(part);
}

void DFMngr::SaveDontForget(KavettaM &w) {
    for (const Saver::Part part : {Saver::DontForget, Saver::ScratchPad}) w.Saves->save(part);
}

void DFMngr::saveWhileWriting(KavettaM &w) {
    const auto add = [&w](Saver::Part part, const QTextDocument *page, const QString &table, const QString &column,
                          const std::function<QString(const QTextDocument &)> &textOf) {
        const auto state = [&w, page]() -> QVariantList {
            if (w.dontForgetFrom != w.DBName) return {};
            return {w.DBName, page->isModified() ? page->revision() : 0};
        };
        const auto copy = [=]() -> Saver::Write {
            return [=, text = textOf(*page)](Database &db) -> Saver::Shown {
                createTable(db, table);
                db.run("delete from " + table);
                db.insert(table, {{column, text}});
                return {};
            };
        };
        w.Saves->add(part, {state, copy});
    };
    const auto html = [](const QTextDocument &page) { return page.toHtml(); };
    add(Saver::DontForget, w.KVGui.txtDF->document(), "DontForget", "dfData", html);
    add(Saver::ScratchPad, w.KVGui.txtScratchPad->document(), "ScratchPad", "spText", lettersOf);
}

void KavettaM::on_actionAddDontForget_triggered(bool) { DFMngr::AddDontForget(*this); }
