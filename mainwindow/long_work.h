#pragma once

#include <functional>
#include <future>

class KavettaM;
class QString;

// Work that takes longer than people wait without a sign. In its scope the window shows how far it is and goes on
// showing itself, but takes no input, runs no timers and doesn't close.
class LongWork {
public:
    explicit LongWork(KavettaM &w);
    ~LongWork();
    void show(double part);  // from 0 to 1

    // In a thread of its own, for work that touches no widget. What it throws is thrown here. Without a `part`, it
    // takes a second or two.
    void run(const std::function<void()> &work, const std::function<double()> &part = {});

private:
    KavettaM &w;
    class QObject *const staysOpen;
    bool isShown = false;
};

// For work that can take minutes: the window lives on, and shows a box that ends with it. False when the user has
// pressed "Stop" there; the work then still goes on. What it throws is thrown here.
bool waitOrStop(KavettaM &w, std::future<void> &work, const QString &text, const std::function<double()> &part = {});
