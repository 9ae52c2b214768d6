#pragma once

#include <QSet>

class KavettaM;

// Whoever reads, sends, copies or uses objects that may be changed elsewhere calls this first. They are then stored
// with all that belongs to them as the user has them by now: what other programs have just saved comes in, and he may
// save what he has typed on their pages. False when he stays.
bool readyToRead(KavettaM &w, const QSet<int> &objects);
bool readyToRead(KavettaM &w);  // the whole database

// What is newer elsewhere than in the database. Its subject tells it beside its own code:
//
//     static const HoldsNewer files(storeEditsOf);
class HoldsNewer {
public:
    explicit HoldsNewer(void (*store)(KavettaM &, const QSet<int> &objects));
};
