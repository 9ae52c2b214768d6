#include "mainwindow/saver.h"

#include <QFileInfo>
#include <QScopedValueRollback>
#include <QTemporaryFile>
#include <QThread>

#include "core/database.h"
#include "mainwindow/hand.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/pages.h"

static constexpr int rest = 2000;  // milliseconds

static Saver::Shown store(const QString &file, Database::Mode mode, const Saver::Write &write) {
    Database db(file, mode);
    return db.transaction([&] { return write(db); });
}

// Takes as long as the disk does.
static void writeBeside(const QString &database) {
    QTemporaryFile(QFileInfo(QFileInfo(database).canonicalFilePath()).path() + "/_tmpKV_XXXXXX").open();
}

template <class Result>
static bool isOver(const std::future<Result> &work, int milliseconds = 0) {
    return !work.valid() || work.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
}

static void tellWaiting(KavettaM &w) {
    w.statusBar()->showMessage("Waiting until no other program uses this database\u2026", 3000);
}

Saver::Saver(KavettaM &w) : QTimer(&w), w(w) {
    setInterval(rest);
    callOnTimeout([this] { look(); });
    Database::showWaiting = [&w] {
        tellWaiting(w);
        w.statusBar()->repaint();
    };
}

Saver::~Saver() { Database::showWaiting = {}; }

void Saver::add(Part part, Source source) {
    parts[part].source = std::move(source);
    setStored(part);
}

void Saver::setStored(Part part) { parts[part].stored = parts[part].source.state(); }

bool Saver::isAllStored() const {
    const auto isStored = [this](Part part) {
        const QVariantList state = parts[part].source.state();
        return state.isEmpty() || state == parts[part].stored;
    };
    return isStored(Tree) && isStored(DontForget) && isStored(ScratchPad);
}

void Saver::soon(Part part) {
    parts[part].pause = {};
    if (isActive()) start(0);
}

bool Saver::savesLater(QWidget *page) {
    if (isAwaited || !w.DBOpenWentFine || isFree()) return false;
    waiting[page] = openObject(page);
    w.statusBar()->showMessage("\u201c" + titleOf(w, page) + "\u201d is being saved\u2026", 3000);
    start(1000);
    return true;
}

bool Saver::saveNow(QWidget *page) {
    waitUntilFree();
    const QScopedValueRollback<bool> awaited(isAwaited, true);
    return savePage(w, page);
}

void Saver::saveLate() {
    if (isTurning()) return;  // after the question that the user is being asked
    const auto now = std::exchange(waiting, {});
    for (auto page = now.begin(); page != now.end(); ++page) {
        if (openObject(page.key()) != *page || !isChanged(w, page.key())) continue;
        const QTreeWidgetItem *marked = w.KVGui.tvKavetta->currentItem();
        std::optional<ObjectTree::ComesBack> back;
        if (!marked || itemId(marked) != *page) back.emplace(*w.KVGui.tvKavetta);  // the user is somewhere else by now
        byItself(w, [&] { savePage(w, page.key()); });
    }
}

bool Saver::answers() {
    const Database::ComesFirst first;
    const auto comes = [this](const auto &answer) {
        isSilent = !isOver(answer, isSilent ? 0 : 1000);  // nobody waits in vain again and again
        return !isSilent;
    };
    if (writing && !comes(writing->done)) return false;
    finish();
    if (!question.valid()) question = std::async(std::launch::async, writeBeside, w.DBName);
    if (!comes(question)) return false;
    question.get();
    return true;
}

bool Saver::isFree() { return answers() && Database::isFree(w.DBName); }

void Saver::waitUntilFree() {
    finish();
    const auto waitFor = [&](int time) {
        const QDeadlineTimer end(time);
        while (!Database::isFree(w.DBName)) {
            if (end.hasExpired()) return false;
            QThread::msleep(100);  // in which others can begin to read
        }
        return true;
    };
    LongWork work(w);
    bool isFree = false;
    work.run([&] { isFree = waitFor(qMin(500, Database::patience)); });
    if (isFree) return;
    tellWaiting(w);
    work.run([&] { waitFor(Database::patience); });
}

void Saver::look() {
    if ((!writing || isOver(writing->done)) && isOver(question)) saveLate();
    try {
        if (writing && isOver(writing->done)) end();
        for (const Part part : {Tree, DontForget, ScratchPad, UnsavedText})
            if (!writing && parts[part].pause.hasExpired()) begin(part);
    } catch (const Failure &) {  // it comes again, as it still differs; saving by hand tells the reason
    }
    start(writing ? 100 : waiting.isEmpty() ? rest : 1000);
}

void Saver::begin(Part part) {
    Kept &kept = parts[part];
    QElapsedTimer needed;
    needed.start();
    const QVariantList state = kept.source.state();
    if (!state.isEmpty() && state != kept.stored)
        writing = {part, state, needed,
                   std::async(std::launch::async, store, w.DBName, Database::GivesWay, kept.source.copy())};
    kept.pause.setRemainingTime(qMax<qint64>(rest, 50 * needed.elapsed()));  // nobody waits for a huge tree
}

void Saver::end() {
    Writing ended = *std::exchange(writing, {});
    Kept &kept = parts[ended.part];
    // Nor do other programs, and a disk that was away for an hour is back.
    const QDeadlineTimer pause(qMin<qint64>(60000, 5 * ended.needed.elapsed()));
    if (kept.pause < pause) kept.pause = pause;
    const Shown shown = ended.done.get();
    kept.stored = ended.state;
    if (shown) shown();
}

void Saver::finish() {
    if (!writing) return;
    const Database::ComesFirst first;
    try {
        end();
    } catch (const Failure &) {  // as above
    }
}

void Saver::save(Part part) {
    finish();
    Kept &kept = parts[part];
    for (;;) {
        const QVariantList state = kept.source.state();
        if (state.isEmpty() || state == kept.stored) return;
        waitUntilFree();
        const Write write = kept.source.copy();
        Shown shown;
        LongWork(w).run([&] { shown = store(w.DBName, Database::ReadWrite, write); });
        kept.stored = state;
        if (shown) shown();
    }
}
