#pragma once

#include <functional>

class KavettaM;

// A click or a key does only what the user could see before it. So nobody but he turns a page, moves the keyboard,
// marks an item or opens a box, and what has just come under his hand takes nothing.

// `guard` for what he hasn't just asked for, such as the work of timers. Boxes then wait in the line at the bottom
// until he opens them there, questions and prompts get no answer, and pages stay where they are.
void byItself(KavettaM &w, const std::function<void()> &body);
// Whether such work is going on. What the user asks for meanwhile, in a loop inside it, is not.
bool isByItself();

// Made where a command begins that takes its time. Its end is the user's if he has pressed nothing since, and else
// comes by itself.
class WhenDone {
public:
    explicit WhenDone(KavettaM &w);
    void operator()(const std::function<void()> &body) const;

private:
    KavettaM &w;
    const int presses;
};

void watchHand(KavettaM &w);  // once, when all is there that can be pressed
