/*
 * Looks a text up by its number in the pack's tables, BinObj for plain text and DocObj for HTML.
 * The free functions open a pack for a single lookup and turn a Failure into a line on stderr and
 * the bare number, while the class lets the Failure through to its caller.
 */
#include "lang/texts.h"

#include <cstdio>

namespace {

template <class Lookup>
QString textOrNumber(int number, Lookup lookup) {
    try {
        LanguagePack pack;
        return lookup(pack);
    } catch (const Failure &failure) {
        std::fprintf(stderr, "Text %d: %s\n", number, failure.what());
        return QString::number(number);
    }
}

}  // namespace

LanguagePack::LanguagePack() : db("KavettaLM.dat", Database::ReadOnly) {}

QString LanguagePack::GetGUIText(int number) {
    const QVector<Row> found = db.rows("select BinData from BinObj where binID = :binID", {{"binID", number}});
    // The empty result is dealt with first, as last() needs a row: 3010 without one gives "3010".
    return found.isEmpty() ? QString::number(number) : found.last().first().toString().trimmed();
}

QString LanguagePack::GetGUIHTML(int number) {
    const QVector<Row> found = db.rows("select DocData from DocObj where docID = :docID", {{"docID", number}});
    return found.isEmpty() ? QString::number(number) : found.last().first().toString();
}

QString GetMsgText(int number) {
    return textOrNumber(number, [=](LanguagePack &pack) { return pack.GetGUIText(number); });
}

QString GetMsgHTML(int number) {
    return textOrNumber(number, [=](LanguagePack &pack) { return pack.GetGUIHTML(number); });
}
