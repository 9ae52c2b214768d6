#pragma once

class KavettaM;

// What everybody's hands do without thinking: the usual keys in the tree, a click too many, the wheel above a field
void connectKeysAndClicks(KavettaM &w);
