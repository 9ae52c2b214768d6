#pragma once

class KavettaM;

// The menu "Edit" holds its commands, whatever a context menu has shown in it last. Commands for a table, a picture or
// a slide show are offered when there is one.
void connectMenus(KavettaM &w);
void listPages(KavettaM &w);  // in the menu "View"
