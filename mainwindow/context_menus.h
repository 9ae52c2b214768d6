#pragma once

class KavettaM;

// The menu "Edit" holds its commands, whatever a context menu has shown in it last, and "Table" offers its own in tables.
void connectEditMenus(KavettaM &w);
