/*
 * Tells whether a text occurs in stored values, plain or HTML, with little work for each value.
 * The constructor prepares the spellings of the target and a byte matcher for the longest plain
 * piece of each. isIn() reduces the stored bytes in one pass to small letters and single blanks,
 * then looks for that piece. A hit that proves too little goes on to isWordIn(), which compares
 * whole Unicode spellings. The table of decoded entities is shared by all threads under a lock.
 */
#include "core/readable_text.h"

#include <QHash>
#include <QMutex>
#include <QRegularExpression>
#include <QSet>
#include <QTextDocumentFragment>

#include "core/names.h"
#include "core/secrets.h"

namespace {

// Changes A to Z alone, so the bytes of longer UTF-8 letters pass through whole.
char small(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter | 0x20) : letter; }

QByteArray smallLetters(QByteArray text) {
    for (char &letter : text) letter = small(letter);
    return text;
}

// "&uuml;" -> "ü"
QByteArray decoded(const QByteArray &entity) {
    static QMutex mutex;
    static QHash<QByteArray, QByteArray> known;
    const QMutexLocker lock(&mutex);
    auto found = known.constFind(entity);
    if (found == known.cend()) {
        // Keeps texts full of different numbered entities from growing the table without end.
        if (known.size() > 5000) known.clear();
        found = known.insert(entity, QTextDocumentFragment::fromHtml(QString::fromUtf8(entity)).toPlainText().toUtf8());
    }
    return *found;
}

// The words of a value with small letters and single blanks. They need no more room than the value itself.
class Words {
public:
    // One byte more than the value, for the blank in front, which lets next[-1] be read from the
    // start. Writing doesn't look for the end of the room, so callers may add no more than "most"
    // bytes in all.
    explicit Words(int most) : text(most + 1, Qt::Uninitialized), next(text.data()) { *next++ = ' '; }

    // Compares the bytes of UTF-8 directly. next[-1] also sees what an earlier call wrote, so an i
    // and a dot that came as an entity still become one letter.
    void add(const char *at, const char *end) {
        for (; at != end; ++at) {
            const char letter = *at;
            if (letter == '\xc2' && at + 1 != end && at[1] == '\xa0') {  // a blank that keeps words together
                ++at;
                addBlank();
            } else if (letter == '\xc4' && at + 1 != end && (at[1] == '\xb0' || at[1] == '\xb1')) {  // İ and ı
                ++at;
                *next++ = 'i';
            } else if (letter == '\xcc' && next[-1] == 'i' && at + 1 != end && at[1] == '\x87') {  // its dot alone
                ++at;
            } else if (letter == ' ' || (letter >= '\t' && letter <= '\r')) {
                addBlank();
            } else {
                *next++ = small(letter);
            }
        }
    }
    void addBlank() {
        if (next[-1] != ' ') *next++ = ' ';
    }
    // Gives the buffer away, so it is the last call on an object.
    QByteArray take() {
        text.truncate(int(next - text.constData()));
        return std::move(text);
    }

private:
    QByteArray text;
    char *next;
};

// The name has to be in small letters and to end there: "b" fits "<b>" and "<B class=...>", but
// not "<br>".
bool isName(const char *at, const char *end, const char *name) {
    for (; *name; ++name, ++at)
        if (at == end || small(*at) != *name) return false;
    return at == end || !isalnum(uchar(*at));
}

// Gives end when there is none, also when it starts at or behind the end.
const char *find(const char *at, const char *end, char letter) {
    const void *found = at < end ? memchr(at, letter, end - at) : nullptr;
    return found ? static_cast<const char *>(found) : end;
}

// Behind the tag that begins here
const char *skipTag(const char *at, const char *end, Words &words, QByteArray &links) {
    const char *name = at + 1;
    if (end - name >= 3 && qstrncmp(name, "!--", 3) == 0) {
        // A ">" ends a comment only behind "--". Looking two bytes back stays inside the text, as
        // "!--" comes before.
        for (at = name + 3; (at = find(at, end, '>')) != end; ++at)
            if (at[-1] == '-' && at[-2] == '-') return at + 1;
        return end;
    }
    // A ">" in a quoted value doesn't end the tag. A quote opens only right behind "=", so that a
    // stray apostrophe doesn't swallow the text that follows.
    const char *close = name;
    for (char quote = 0; close != end && (quote || *close != '>'); ++close)
        if (*close == quote)
            quote = 0;
        else if (!quote && (*close == '"' || *close == '\'') && close[-1] == '=')
            quote = *close;
    const char *next = close == end ? end : close + 1;

    // What stands in these is for programs.
    for (const char *hidden : {"style", "script", "title"}) {
        if (!isName(name, close, hidden)) continue;
        while ((next = find(next, end, '<')) != end)
            if (++next != end && *next == '/' && isName(next + 1, end, hidden)) break;
        // find() gives end when the closing tag has no ">", and one more would lie behind the
        // text.
        return next == end ? end : qMin(find(next, end, '>') + 1, end);
    }
    if (isName(name, close, "a")) {
        static const QByteArrayMatcher address("href=");
        const int found = address.indexIn(name, int(close - name));
        // Takes all that follows "href=" in the tag, quotes included: <a href="cid:12"> adds
        // "cid:12" with its quotes and a blank.
        if (found >= 0) links += smallLetters(QByteArray(name + found + 5, int(close - name) - found - 5)) + ' ';
    }
    // These stand within a word. All others end it.
    if (name != end && *name == '/') ++name;
    // "Mo<b>n</b>day" stays "monday", while "one<br>two" becomes "one two".
    for (const char *inWord :
         {"span", "b", "i", "u", "a", "font", "em", "strong", "s", "sub", "sup", "small", "big", "wbr"})
        if (isName(name, close, inWord)) return next;
    words.addBlank();
    return next;
}

QByteArray wordsOfHtml(const QByteArray &html) {
    Words words(html.size());
    QByteArray links;
    const char *at = html.constBegin(), *end = html.constEnd();
    while (at != end) {
        const char *next = at;
        while (next != end && *next != '<' && *next != '&') ++next;
        words.add(at, next);
        at = next;
        if (at == end) break;
        // In "a < b" the sign is followed by a blank, so it is a letter like others.
        const bool isTag = *at == '<' && at + 1 != end && (isalpha(uchar(at[1])) || strchr("/!?", at[1]));
        if (isTag) {
            at = skipTag(at, end, words, links);
            continue;
        }
        const char *close = at + 1;
        while (close != end && close - at < 12 && (isalnum(uchar(*close)) || *close == '#')) ++close;
        if (close != end && *close == ';') {
            const QByteArray letter = decoded(QByteArray(at, int(close + 1 - at)));
            // What is longer than its entity is left out, or the room in Words might not suffice.
            // "&uuml;" has six bytes and gives two.
            if (letter.size() <= close - at) words.add(letter.constBegin(), letter.constEnd());
            at = close + 1;
        } else {
            // An "&" that begins no entity, as in "AT&T", is kept, and reading goes on right
            // behind it.
            words.add(at, at + 1);
            ++at;
        }
    }
    // Addresses stand behind all words, or they would part those before a link from those after
    // it.
    return links.isEmpty() ? words.take() : words.take() + ' ' + links;
}

// The longest piece of plain letters. Others have more than one form, so they are compared later.
QByteArray plainPiece(const QString &target) {
    // "ss" splits as well, since the stored text may have "ß" there: "Strasse" gives "stra". A
    // target without plain letters gives an empty piece, which is found everywhere and leaves the
    // decision to isWordIn().
    static const QRegularExpression others("[^\\x20-\\x7e]|ss", QRegularExpression::CaseInsensitiveOption);
    QString longest;
    for (const QString &piece : target.split(others))
        if (piece.size() > longest.size()) longest = piece;
    return smallLetters(longest.toLatin1());
}

}  // namespace

QString plainSpelling(const QString &text) {
    return text.normalized(QString::NormalizationForm_C)
        .replace(QChar(0xdf), "ss")
        .replace(QChar(0x1e9e), "ss")
        .replace(QChar(0x130), 'i')
        .replace(QChar(0x131), 'i')
        .replace("i\u0307", "i");
}

bool isWordIn(const QString &text, const QString &words) {
    const QString plain = plainSpelling(text), typed = plainSpelling(words);
    return plain.contains(typed, Qt::CaseInsensitive) ||
           (plain.contains('_') && plain.contains(asInNames(typed), Qt::CaseInsensitive));
}

ReadableText::ReadableText(const QString &target) {
    const QString typed = plainSpelling(target.simplified());
    // The set drops the second spelling when both are the same, which spares a search in each
    // value.
    for (const QString &words : QSet<QString>{typed, asInNames(typed)}) {
        const QByteArray letters = plainPiece(words);
        // When the piece is as long as the words, finding its bytes is proof enough. For "Strasse"
        // it has 4 letters of 7, so a hit must be checked.
        targets << Target{words, QByteArrayMatcher(letters), letters.size() == words.size()};
    }
}

bool ReadableText::isIn(const QByteArray &stored, Form form) const {
    if (Encrypt::isEncrypted(stored)) return false;
    QByteArray text;
    if (form == Html) {
        text = wordsOfHtml(stored);
    } else {
        Words words(stored.size());
        words.add(stored.constBegin(), stored.constEnd());
        text = words.take();
    }
    // The cheap search comes first; only values that have the piece are converted to a QString.
    return std::any_of(targets.begin(), targets.end(), [&](const Target &target) {
        return target.letters.indexIn(text) >= 0 && (target.areAll || isWordIn(QString::fromUtf8(text), target.words));
    });
}
