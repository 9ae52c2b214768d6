#include "editor/dont_forget.h"

#include <QStatusBar>
#include <QTimer>

#include "core/names.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "editor/show_html.h"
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

static QString readPage(Database &db, const QString &table) {
    if (!db.hasTable(table)) return {};
    const QVector<Row> rows = db.rows("select * from " + table);
    return rows.isEmpty() ? QString() : rows.last().first().toString();
}

static void writePage(Database &db, const QString &table, const QString &column, const QString &text) {
    db.transaction([&] {
        createTable(db, table);
        db.run("delete from " + table);
        db.insert(table, {{column, text}});
    });
}

void DFMngr::GetDontForget(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    Database db(w.DBName);
    showHtml(w, gui.txtDF, readPage(db, "DontForget"));
    gui.txtScratchPad->setPlainText(tamedText(readPage(db, "ScratchPad")));
    for (const QTextEdit *read : std::initializer_list<QTextEdit *>{gui.txtDF, gui.txtScratchPad})
        read->document()->setModified(false);
    w.dontForgetFrom = w.DBName;
}

void DFMngr::SaveDontForget(KavettaM &w) {
    if (w.dontForgetFrom != w.DBName) return;
    QTextDocument *page = w.KVGui.txtDF->document(), *scratchPad = w.KVGui.txtScratchPad->document();
    if (page->isModified()) {
        Database db(w.DBName);
        writePage(db, "DontForget", "dfData", page->toHtml());
        page->setModified(false);
    }
    if (scratchPad->isModified()) {
        Database db(w.DBName);
        writePage(db, "ScratchPad", "spText", scratchPad->toPlainText());
        scratchPad->setModified(false);
    }
}

void DFMngr::saveWhileWriting(KavettaM &w) {
    auto *soon = new QTimer(&w);
    soon->setSingleShot(true);
    soon->setInterval(2000);
    QObject::connect(soon, &QTimer::timeout, &w, [&w] {
        try {
            SaveDontForget(w);
        } catch (const Failure &failure) {  // no box for somebody who writes; the next word tries again, and quitting
            w.statusBar()->showMessage(QString::fromUtf8(failure.what()), 10000);
        }
    });
    for (QTextEdit *editor : std::initializer_list<QTextEdit *>{w.KVGui.txtDF, w.KVGui.txtScratchPad})
        QObject::connect(editor->document(), &QTextDocument::contentsChanged, soon, [soon, editor] {
            if (editor->document()->isModified() && !soon->isActive()) soon->start();
        });
}

void KavettaM::on_actionAddDontForget_triggered(bool) { DFMngr::AddDontForget(*this); }
