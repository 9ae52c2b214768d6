#pragma once

#include <QString>
#include <QVector>

// A kind of file that the program knows.
struct Format {
    QString FormatData;  // what objects store as their format: "image/jpeg,jpg,502,1"
    QString MimeType;
    QString extension;  // "jpg", "docx", "_kvpackage"
    QString FileExt;    // what files get, three letters at most: ".jpg", ".doc", "._kvpackage"
    int EntryType;
    bool flgCIDSearch;  // documents can show or play it by reference
};

const QVector<Format> &formatTable();

// The first row for an extension, a file name or path, or a media type; "unknown/binary" (900) when there is none.
// Stored objects rely on its every habit: names are looked up by the first three letters of their extension.
Format GetFormatType(const QString &TargetType);

// ".odt": what a stored file is called outside. Its format tells; files of a kind that the program doesn't know keep
// the ending of the name that they came with, or of their own. All of it comes with other people's packages too, so
// nothing but letters and digits gets into a path.
QString fileEnding(const QString &binFormatType, const QString &binOrgFileName, const QString &binDisplayName);

QString GetFileExtension(const QString &FileName);  // "jpg"; ".bin" for a name without a dot
