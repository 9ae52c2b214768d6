#pragma once

class QString;

// The file in which SQLite keeps what a killed program has overwritten, to put it back at the next start

// Why no database with this journal can be used, or nothing. SQLite would wait for ever for a pipe, write where a link
// leads, and delete another file that the journal names. Kavetta writes into one database at a time, so only a stranger
// can have put such a journal there.
QString refusalOf(const QString &journal);
// Comes before a database is opened for the first time. When a backup has taken the place of a file that was left half
// written, that one's journal would destroy it: it goes out of the way. So does a log that isn't the database's own.
void leaveJournalOfAnother(const QString &database);
