#pragma once

#include <QByteArray>
#include <QString>
#include <QVector>

// A mail or a part of it, for writing (message.h reads them). Names, subjects and types may come from strangers: none
// of them can add a header.
//
//     MimePart mail = multipart("mixed");
//     mail.add("Subject", "Grüße").add("To", "Ben <ben@example.org>");
//     mail.parts << textPart("plain", text) << filePart("application/pdf", pdf, "Report.pdf");
//     const QByteArray bytes = mail.toBytes();
struct MimePart {
    QVector<std::pair<QByteArray, QByteArray>> headers{};  // in their order; one name may stand twice
    QByteArray content{};                                  // in base64 lines
    QVector<MimePart> parts{};                             // of a multipart, which has no content of its own
    QByteArray boundary{}, preamble{};

    MimePart &add(const QByteArray &name, const QString &value);  // as it stands, on one line
    QByteArray toBytes() const;                                   // lines end with CR LF
};

MimePart multipart(const QByteArray &subtype);  // "mixed", "alternative"
MimePart textPart(const QByteArray &subtype, const QString &text);
// The name may be empty. "inline" in place of "attachment" is for what the text shows.
MimePart filePart(const QString &type, const QByteArray &data, const QString &name,
                  const char *disposition = "attachment");

// "=?utf-8?B?R3LDvMOfZQ==?= " for what is not ASCII or would be read as such a word, everything else as it is. The
// blank belongs to it. Control characters become blanks.
QString encodedName(const QString &text, const char *end = "?= ");
// The same for the part of an address behind the "@"
QString encodedDomain(const QString &name);
// A parameter of a header: name="value"
QString parameter(const char *name, const QString &value);
