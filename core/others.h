#pragma once

class QString;

// Other people with an account on this computer

// Whether one of them can put files into this folder. In those that all share, such as /tmp, the system keeps each from
// using what another has put there.
bool othersCanWriteIn(const QString &folder);
// Whether a link that one of them has made leads to it. He can change that at any time.
bool isLedByOthers(const QString &folder);
