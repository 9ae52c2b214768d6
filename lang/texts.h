#pragma once

#include <QString>

#include "core/database.h"

// Texts that may be translated have a number. The language pack KavettaLM.dat in the working directory holds the words,
// as plain text, as HTML or both; it is made from lang/texts.tsv. A number without a text shows as the number.
//
// Write the number into the call, as in message(w, saved ? 3010 : 3011): the build looks there for numbers that the
// list lacks. So a table holds texts, not their numbers. GetMsgText needs a plain text; GetMsgHTML, message and ask
// need an HTML one.

// These read the pack anew at each call, so that a replaced pack speaks at once, and never throw.
QString GetMsgText(int number);
QString GetMsgHTML(int number);

// One open pack for many lookups in a row. Throws a Failure when there is no usable one.
class LanguagePack {
public:
    LanguagePack();
    QString GetGUIText(int number);
    QString GetGUIHTML(int number);

private:
    Database db;
};
