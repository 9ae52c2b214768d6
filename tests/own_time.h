#pragma once

#include <ctime>

// The time that this program has worked, in milliseconds: the same on a busy computer.
class OwnTime {
public:
    void start() { begin = std::clock(); }
    int elapsed() const { return int((std::clock() - begin) * 1000 / CLOCKS_PER_SEC); }

private:
    std::clock_t begin = std::clock();
};
