/*
 * Turns the bytes of a vCard file into contact records. linesIn joins what was folded into one
 * line for each property, readProperty decodes such a line, cardsIn gathers the properties between
 * BEGIN and END, and readCard shares them out among the fields and the notes. There each property
 * is taken off the card once it is used, so what is left at the end can be listed without
 * repeating anything. Cards that yield no name are dropped.
 */
#include "mail/vcard_reader.h"

#include <QRegularExpression>
#include <QSet>
#include <QTextCodec>

#include "core/long_text.h"
#include "core/names.h"
#include "mail/addresses.h"
#include "mail/message.h"

namespace {

// Either value or data is filled, not both. The group is what stands before the dot of the name
// and ties a label to its property.
struct Property {
    QString name, group;  // in capitals, as are the kinds
    QStringList kinds{};  // WORK, CELL ...
    QHash<QString, QString> parameters{};
    QString value{};
    QByteArray data{};  // in its place, of a picture and the like
};
using Card = QVector<Property>;

// Where a character stands outside of quotes, or the end
int find(const QByteArray &text, char character, int from) {
    // A quote that is not closed makes the search run to the end. The size of the text, given when
    // nothing is found, still works as a length for left and mid.
    bool quoted = false;
    for (; from < text.size() && (quoted || text.at(from) != character); ++from)
        if (text.at(from) == '"') quoted = !quoted;
    return from;
}

QList<QByteArray> split(const QByteArray &text, char separator) {
    QList<QByteArray> parts;
    // The end itself counts as a beginning, so "a;" gives "a" and "". Even an empty text gives one
    // part, which readProperty relies on when it takes the first.
    for (int begin = 0; begin <= text.size(); begin += parts.last().size() + 1)
        parts << text.mid(begin, find(text, separator, begin) - begin);
    return parts;
}

bool isProperty(const QByteArray &line) {
    // The name ends at the first colon or semicolon, whichever comes sooner. A line without
    // either, or with a space before it, is the rest of another value.
    const int end = qMin(find(line, ':', 0), find(line, ';', 0));
    const auto belongsToName = [](char c) { return isalnum(uchar(c)) || c == '-' || c == '_' || c == '.'; };
    return end > 0 && end < line.size() && std::all_of(line.begin(), line.begin() + end, belongsToName);
}

// "item1.TEL;type=CELL;type=pref:+49 30 1234"
Property readProperty(const QByteArray &line) {
    const int colon = find(line, ':', 0);
    QList<QByteArray> parameters = split(line.left(colon), ';');
    const QString name = parameters.takeFirst().toUpper();
    // "ITEM1.TEL" gives the name TEL and the group ITEM1. Without a dot the group is empty.
    Property property{name.section('.', -1), name.section('.', 0, -2)};
    for (const QByteArray &parameter : qAsConst(parameters)) {
        // Older cards write "TEL;CELL:" without a key. Then equals is -1, the key is empty and
        // mid(0) takes the whole word as a kind, just like "TYPE=CELL".
        const int equals = parameter.indexOf('=');
        const QString key = parameter.left(qMax(0, equals)).trimmed().toUpper(),
                      value = decodeText(parameter.mid(equals + 1)).remove('"').trimmed().toUpper();
        key.isEmpty() || key == "TYPE" ? void(property.kinds << value.split(','))
                                       : void(property.parameters[key] = value);
    }
    const QString encoding = property.parameters.value("ENCODING");
    // The encoding may stand among the kinds. It is taken out there, or it would show up in the
    // caption of the notes.
    const auto isEncoded = [&](const char *as) { return property.kinds.removeAll(as) > 0 || encoding == as; };
    QByteArray value = line.mid(colon + 1);
    if (isEncoded("QUOTED-PRINTABLE")) value = QByteArray::fromPercentEncoding(value, '=');
    const bool isLink = value.startsWith("data:");
    // In "data:image/png;base64,AAAA" only what follows the comma is encoded.
    if (isEncoded("BASE64") || isEncoded("B") || isLink)
        value = QByteArray::fromBase64(isLink ? value.mid(value.indexOf(',') + 1) : value);
    static const QSet<QString> files = {"PHOTO", "LOGO", "SOUND", "KEY"};
    // A picture given as a web link stays text, and its link gets into the notes.
    if (files.contains(property.name) && !value.startsWith("http"))
        property.data = value;
    else
        property.value = decodeText(value, property.parameters.value("CHARSET").toLatin1()).remove('\r');
    return property;
}

// One property in each, with all of its value
QList<QByteArray> linesIn(QByteArray file) {
    // Some address books write two bytes for each letter.
    if (QTextCodec *codec = QTextCodec::codecForUtfText(file, nullptr)) file = codec->toUnicode(file).toUtf8();
    QList<QByteArray> lines;
    bool isQuoted = false, isBase64 = false;
    // CR LF must go first. Otherwise its CR would become a line feed of its own and put an empty
    // line after each.
    for (const QByteArray &line : file.replace("\r\n", "\n").replace('\r', '\n').split('\n')) {
        // Comes before the test for folding: a space at the start of such a line belongs to the
        // text and must stay.
        if (isQuoted && lines.last().endsWith('=')) {
            lines.last().chop(1);
            lines.last() += line;
        } else if (!lines.isEmpty() && (line.startsWith(' ') || line.startsWith('\t'))) {
            // Only the one character that marks the folding goes. A second space is part of the
            // value.
            lines.last() += line.mid(1);
        } else if (isProperty(line)) {
            lines << line;
            const QByteArray head = line.left(find(line, ':', 0)).toUpper();
            // Both flags hold until the next property begins, since further lines depend on how it
            // was encoded.
            isQuoted = head.contains("QUOTED-PRINTABLE");
            isBase64 = head.contains("BASE64") || head.contains("ENCODING=B");
        } else if (!lines.isEmpty() && !line.isEmpty()) {  // against the rules, but often seen
            // Text gets the escaped line break that components turns into a real one. In Base64
            // the pieces simply follow each other.
            lines.last() += isBase64 ? line : "\\n" + line;
        }
    }
    return lines;
}

QVector<Card> cardsIn(const QByteArray &file) {
    QVector<Card> cards;
    // Indexes into cards, the innermost last. Pointers would not last, as cards grows while some
    // are open.
    QVector<int> open;           // a card can hold that of an assistant
    const int mostLines = 2000;  // of one: for each the others are looked through
    for (const QByteArray &line : linesIn(file)) {
        const Property property = readProperty(line);
        const bool isCard = property.value.trimmed().toUpper() == "VCARD";
        if (isCard && property.name == "BEGIN") {
            // A card inside another is expected only right after AGENT. After its END the
            // properties go to the outer card again, and both are in the result.
            if (!open.isEmpty() && (cards[open.last()].isEmpty() || cards[open.last()].last().name != "AGENT"))
                open.clear();  // its end is missing
            open << cards.size();
            cards << Card();
        } else if (isCard && property.name == "END") {
            if (!open.isEmpty()) open.removeLast();
        } else if (!open.isEmpty() && cards[open.last()].size() < mostLines) {
            // Of a longer card the further properties are dropped, but its END is still noticed
            // above.
            cards[open.last()] << property;
        }
    }
    return cards;
}

// The parts of a value, which semicolons separate unless a backslash stands before them
QStringList components(const QString &value) {
    // Begins with one empty part, so that last() has something to add to. "a\;b;c" gives "a;b" and
    // "c", and a single backslash at the very end stays.
    QStringList parts = {""};
    for (int i = 0; i < value.size(); ++i) {
        if (value[i] == ';')
            parts << "";
        else if (value[i] == '\\' && i + 1 < value.size())
            parts.last() += value[++i].toLower() == 'n' ? QChar('\n') : value[i];
        else
            parts.last() += value[i];
    }
    return parts;
}

QString text(const Property &property) {
    QStringList parts = components(property.value);
    const bool isAddress = property.name == "ADR";
    // ";;Main St 1;Berlin;;10115;" becomes "Main St 1, Berlin, 10115". Other values are joined
    // with the semicolon again, so one in plain text survives.
    if (isAddress || property.name == "ORG") parts.removeAll("");
    const QString text = parts.join(isAddress ? ", " : ";").trimmed();
    const bool isLink = text.startsWith("tel:") || text.startsWith("mailto:");
    return isLink ? text.mid(text.indexOf(':') + 1) : text;
}

QString cleaned(const QString &name) { return cutName(name).remove('"').simplified(); }

// What tells programs something, and nobody about the person
bool isTechnical(const Property &property) {
    static const QSet<QString> names = {"VERSION", "PRODID", "REV",   "UID",         "CLASS",     "MAILER",
                                        "SOURCE",  "KIND",   "AGENT", "SORT-STRING", "X-ABLABEL", "X-ABADR",
                                        "PROFILE", "XML",    "NAME",  "X-ABUID",     "MEMBER",    "CLIENTPIDMAP"};
    // Decoded files have no text to show.
    return !property.data.isEmpty() || names.contains(property.name);
}

// "ADR;type=HOME" -> "Address (home)"
QString captionOf(const Property &property, const QString &label) {
    static const QHash<QString, QString> captions = {{"ADR", "Address"},   {"LABEL", "Address"},
                                                     {"BDAY", "Birthday"}, {"TEL", "Phone"},
                                                     {"FN", "Name"},       {"N", "Name"},
                                                     {"IMPP", "Chat"},     {"X-ABDATE", "Date"},
                                                     {"TZ", "Time zone"},  {"X-ABRELATEDNAMES", "Related"}};
    QString words = property.name.startsWith("X-") ? property.name.mid(2) : property.name;
    // Without an entry above, "X-WEDDING-DAY" becomes "Wedding day".
    words = captions.value(property.name, words.left(1) + words.mid(1).toLower().replace('-', ' '));
    QStringList kinds = property.kinds;
    for (const char *known : {"PREF", "VOICE", "INTERNET"}) kinds.removeAll(known);
    // A label of the user's own replaces the kinds: "TEL;TYPE=VOICE,HOME" is "Phone (home)"
    // without one.
    const QString more = label.isEmpty() ? kinds.join(", ").toLower() : label;
    return more.isEmpty() ? words : words + " (" + more + ")";
}

// The card comes as a copy, because take removes from it. The order of the calls to take is also
// the order of the lines in the notes.
ContactRecord readCard(Card card) {
    ContactRecord person;
    QString notes;
    const auto note = [&](const QString &caption, const QString &value) {
        // Captions come in as HTML, values as text, so only the values are escaped here. bold
        // escapes captions that stem from the card.
        if (!value.isEmpty()) notes += caption + value.toHtmlEscaped().replace('\n', "<br>") + "<br>";
    };
    const auto bold = [](const QString &caption) { return "<b>" + caption.toHtmlEscaped() + ":</b> "; };
    QHash<QString, QString> labels;  // of the user's own, for all properties of a group
    // Collected before anything is taken, since a label may stand after the property it belongs
    // to. "_$!<Anniversary>!$_" becomes "Anniversary".
    for (const Property &property : qAsConst(card))
        if (property.name == "X-ABLABEL") labels[property.group] = text(property).remove("_$!<").remove(">!$_");
    // The first one that is left of them. What nobody takes stands at the end of the notes.
    const auto take = [&](const char *name, auto isWanted) -> std::optional<Property> {
        for (int i = 0; i < card.size(); ++i)
            if (card[i].name == name && isWanted(card[i])) return card.takeAt(i);
        return {};
    };
    const auto any = [](const Property &) { return true; };

    if (const auto name = take("FN", any)) {
        person.NickName = cleaned(text(*name));
        notes += "<b>" + person.NickName.toHtmlEscaped() + "</b><br>";
    }
    if (const auto name = take("N", any)) {
        // The family name comes first, then the given and the middle one: "Smith;Anna;Maria" gives
        // "Anna" and "Maria Smith". value() gives an empty text for parts that are missing.
        const QStringList parts = components(name->value);
        person.FirstName = cleaned(parts.value(1));
        person.LastName = (cleaned(parts.value(2)) + ' ' + cleaned(parts.value(0))).trimmed();
        const bool isPlain = name->kinds.isEmpty() && name->parameters.isEmpty();
        note({}, (person.FirstName + (isPlain ? " " : ", ") + person.LastName).trimmed());
        if (person.NickName.isEmpty()) person.NickName = (person.FirstName + ' ' + person.LastName).trimmed();
    }
    int best = -1;  // one with a kind is better than one without, and one that the user prefers the best
    for (const bool hasKind : {false, true})
        while (const auto address = take("EMAIL", [&](const Property &it) { return it.kinds.isEmpty() != hasKind; })) {
            const int preference = address->parameters.value("PREF", "100").toInt();
            // Without PREF an address gets 0, or 1 with a kind. "PREF=1" gives 99 or 100, and the
            // kind PREF 100. Of equals the first stays, as only a higher rank replaces it.
            const int rank = address->kinds.contains("PREF") ? 100 : 100 - preference + hasKind;
            if (rank > best) person.MailAddress = text(*address);
            best = qMax(best, rank);
            note({}, text(*address));
        }
    while (const auto page = take("URL", any)) note({}, text(*page));

    // The order matters: the first number found becomes the contact's phone, so one without any of
    // these kinds goes before work, mobile and private.
    const std::pair<const char *, const char *> phones[] = {
        {"", "<b>Phone:</b>"}, {"WORK", "<b>Work:</b>"}, {"CELL", "<b>Mobile:</b>"}, {"HOME", "<b>Private:</b> "}};
    for (const auto &[kind, caption] : phones) {
        const auto isOne = [kind = QString(kind)](const Property &phone) {
            if (phone.kinds.contains("FAX") || phone.kinds.contains("PAGER")) return false;
            // The first of the three kinds decides, so that a number for both work and mobile is
            // listed once. Fax and pager are left for the loop at the end.
            for (const QString &itsKind : phone.kinds)
                if (itsKind == "WORK" || itsKind == "CELL" || itsKind == "HOME") return itsKind == kind;
            return kind.isEmpty();
        };
        while (const auto phone = take("TEL", isOne)) {
            if (person.Phone.isEmpty()) person.Phone = cutName(text(*phone));
            const QString label = labels.value(phone->group);
            note(label.isEmpty() ? caption : bold(label), text(*phone));
        }
    }
    // Without an organisation the empty property gives an empty text, and note writes nothing.
    const QString organisation = text(take("ORG", any).value_or(Property()));
    note("<b>Organisation:</b> ", organisation);
    while (const auto title = take("TITLE", any)) note("<b>Title:</b> ", text(*title));
    while (const auto role = take("ROLE", any)) note("<b>Role:</b> ", text(*role));
    // One that is only a link is not taken, and appears with the remaining properties.
    const auto photo = take("PHOTO", [](const Property &it) { return !it.data.isEmpty(); });
    if (photo) person.Image = photo->data;
    for (const Property &property : qAsConst(card))
        if (!isTechnical(property)) note(bold(captionOf(property, labels.value(property.group))), text(property));

    // Must come before the address is invented, which may need the name. If all three are empty
    // too, readCards leaves the person out.
    for (const QString &name : {cleaned(organisation), person.MailAddress, person.Phone})
        if (person.NickName.isEmpty()) person.NickName = name;
    if (!isContactAddress(person.MailAddress) || person.MailAddress.size() <= 5)
        person.MailAddress = inventedAddress(person);
    person.Organisation = person.NickName;
    person.Notes = shortened(notes, TextForm::Html).toUtf8();
    return person;
}

}  // namespace

QString inventedAddress(const ContactRecord &person) {
    static const QRegularExpression separators(R"([\s\p{C},;"<>@]+)", QRegularExpression::UseUnicodePropertiesOption);
    // The names "Anna" and "Maria Smith" give "Anna.Maria.Smith" before noAddress. Nothing here is
    // random: the same person gets the same address again, by which a later import finds the
    // contact.
    const bool hasNames = !person.FirstName.isEmpty() || !person.LastName.isEmpty();
    QString name = hasNames ? person.FirstName + "." + person.LastName : person.NickName;
    return name.replace(separators, ".").left(longestName / 2) + noAddress;
}

QVector<ContactRecord> readCards(const QByteArray &file) {
    QVector<ContactRecord> people;
    for (const Card &card : cardsIn(file)) {
        const ContactRecord person = readCard(card);
        if (!person.NickName.isEmpty()) people << person;
    }
    return people;
}
