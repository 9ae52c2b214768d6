#pragma once

class KavettaM;

void takeOverPasting(KavettaM &w);  // the paste key of the editors does what the menu does
