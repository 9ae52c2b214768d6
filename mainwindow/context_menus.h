#pragma once

struct Ui_Kavetta;

void fillEditMenu(const Ui_Kavetta &gui);  // with the commands, in place of suggestions for a word
