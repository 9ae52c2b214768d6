#pragma once

class Database;
class KavettaM;

// What is written on the pages and not saved yet is stored every few seconds, so that it outlives a crash: encrypted
// where the page is to be.
void storeUnsavedText(KavettaM &w);
// Makes documents of what an earlier run left. They are new to the tree.
void bringBackUnsavedText(KavettaM &w);
void forgetUnsavedText(Database &db);  // whoever quits has saved or discarded it
