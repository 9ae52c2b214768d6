#pragma once

#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QHash>
#include <QTimer>
#include <QVariant>
#include <functional>
#include <future>
#include <optional>

class Database;
class KavettaM;

// Stores soon after each change what a crash would take: in a thread, and only while nobody else here writes. It begins
// to look when it is started, which comes after what an earlier run left has been brought back.
class Saver : public QTimer {
public:
    enum Part { Tree, DontForget, ScratchPad, UnsavedText };
    using Shown = std::function<void()>;             // in the window's thread, after the commit; may be empty
    using Write = std::function<Shown(Database &)>;  // in one transaction; touches neither widgets nor the window
    struct Source {
        // Differs from the last one when there is something to store, and is empty when nothing may be stored, as
        // another file is open. Asked often.
        std::function<QVariantList()> state;
        std::function<Write()> copy;  // in the window's thread: takes along all that will be written
    };

    explicit Saver(KavettaM &w);
    ~Saver() override;
    void add(Part part, Source source);  // as it is now, it counts as stored
    void setStored(Part part);           // it was just read from the file
    void save(Part part);                // by hand: at once, patiently, until nothing is left; throws the reason
    void soon(Part part);                // not only after its pause
    void finish();                       // what is being written gives way; returns when nothing is
    bool isAllStored() const;            // but for the words on pages, which the user is asked about

    // While another program reads or writes for long, or the disk doesn't answer, the user goes on writing. Then this
    // is true, he is told, and the page is saved as soon as it can be.
    bool savesLater(QWidget *page);
    // For who goes on with what was saved, such as sending it: waits, and throws when that takes too long
    bool saveNow(QWidget *page);
    // For who can't go on before. Any write waits, but here the window goes on showing itself, and others can read.
    void waitUntilFree();
    bool isFree();   // for who does it later otherwise
    bool answers();  // whether the disk does, within a second

private:
    struct Kept {
        Source source;
        QVariantList stored;
        QDeadlineTimer pause;
    };
    struct Writing {
        Part part;
        QVariantList state;
        QElapsedTimer needed;
        std::future<Shown> done;
    };
    void look();
    void saveLate();
    void begin(Part part);
    void end();

    KavettaM &w;
    Kept parts[UnsavedText + 1];
    std::optional<Writing> writing;
    std::future<void> question;  // to the disk
    bool isSilent = false;       // is the disk
    bool isAwaited = false;
    QHash<QWidget *, int> waiting;  // pages that are still to be saved, and what they held then
};
