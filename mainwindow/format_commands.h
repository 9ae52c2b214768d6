#pragma once

class KavettaM;

// From now on the format buttons and boxes show the format at the caret of the editor in which the user works.
void connectFormatTools(KavettaM &w);
