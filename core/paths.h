#pragma once

#include <QString>
#include <functional>

class QFile;

// All folders end with a separator.

QString GetKavettaPath();  // the program folder, which is the working directory

// Whether two paths lead to one file or folder, perhaps by a link
bool isSame(const QString &path, const QString &other);

// The running program's own temporary folder: "_kvtmp..." once CreateTempDir has made it, the system's before. It is
// kept here and not in TMPDIR, which the programs that we start would inherit.
QString tmpDir();
QString CreateTempDir();                // a later one lies inside the former
void RemoveTempDir();                   // all that CreateTempDir has made in this run, with the contents
bool isTempDir(const QString &folder);  // of any run, perhaps one that crashed
QString CreateTempFile(const QString &FilePrefix, const QString &FileExt);  // a new, empty file; its path
bool isOwnTemporary(const QString &fileName);  // one that this program made for itself, and nobody's document
inline const QString recordingMark = "_tmpKV_Recording_";  // begins the name of a track while it is recorded

// Makes a file whole or not at all: `make` writes to a temporary one beside the target, which takes its place at the
// end. An existing target is an error unless it is to be replaced; then the new one gets its permissions, or those of
// another file. Where others may write, one of them can put a link in the place of any name, so what is possible goes
// through the open file.
enum class Existing { Refuse, Replace };
void makeFile(const QString &target, const std::function<void(QFile &temporary)> &make,
              Existing existing = Existing::Refuse, const QString &withPermissionsOf = {});
void fillFile(QFile &open, const QByteArray &contents);  // the whole contents, or throws
void fillFile(const QString &name, const QByteArray &contents);

// A file of the user's, open to others as far as the system's settings let new files be.
void writeFile(const QString &target, const QByteArray &contents, Existing existing = Existing::Refuse);
