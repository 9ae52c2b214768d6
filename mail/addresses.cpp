#include "mail/addresses.h"

#include <QRegularExpression>

#include "core/names.h"
#include "mail/message.h"

bool isNameless(const Address &person) {
    const QString piece = person.address.section('@', 0, 0);
    for (const QString &name : {piece, QString(piece).replace('.', ' '), person.address, QString()})
        if (person.name.compare(name, Qt::CaseInsensitive) == 0) return true;
    return false;
}

bool isMailAddress(const QString &text) {
    static const QRegularExpression form(R"(\A[^\s\p{C}@,;:"<>()]+@[^\s\p{C}@,;:"<>().]+(\.[^\s\p{C}@,;:"<>().]+)+\z)",
                                         QRegularExpression::UseUnicodePropertiesOption);
    return form.match(text).hasMatch();
}

bool isContactAddress(const QString &text) {
    static const QRegularExpression separators(R"([\s\p{C},;"<>])", QRegularExpression::UseUnicodePropertiesOption);
    return text.size() <= longestName && text.indexOf('@') > 0 && !text.contains(separators);
}

QVector<Address> readAddresses(const QString &list) {
    static const QRegularExpression around("^'+|'+$"), commas("^,+|,+$");
    QVector<Address> people;
    for (const QString &record : QString(list).remove(around).remove(commas).split(';')) {
        if (record.size() <= 4) continue;
        // The last separator: a name can hold commas, an address can't.
        const int comma = record.lastIndexOf(','), bracket = record.lastIndexOf('<'), at = record.indexOf('@');
        Address person;
        if (comma > 0)
            person = {record.left(comma), record.mid(comma + 1)};
        else if (bracket > 0)
            person = {record.left(bracket), record.mid(bracket)};
        else if (at > 0)
            person = {record.left(at), record};
        else
            continue;
        person.name.remove(',');
        person.address = person.address.remove('<').remove('>').trimmed();
        person.name = decodeHeader(person.name);
        people << person;
    }
    return people;
}

QString writeAddresses(const QVector<Address> &people) {
    QStringList records;
    for (const Address &person : people) {
        const QString name = QString(person.name).remove(',').remove(';');
        records << (name.isEmpty() ? person.address : name) + "," + person.address;
    }
    return records.join(';');
}

QVector<Address> typedAddresses(const QString &text) {
    static const QRegularExpression separators("[,;]");
    QVector<Address> people;
    QString name;
    for (QString part : text.split(separators)) {
        part = part.trimmed();
        if (!part.contains('@')) {  // the name of the address that follows
            name = (name + " " + part).trimmed();
            if (name.size() > longestName) return {};  // joining goes on for ever in a text without an address
            continue;
        }
        const int bracket = part.indexOf('<');
        if (bracket >= 0) {
            name = QString(name + " " + part.left(bracket)).remove('"').trimmed();
            part = part.mid(bracket + 1);
            if (part.endsWith('>')) part.chop(1);
        }
        if (!isMailAddress(part)) return {};
        if (name.isEmpty()) name = part.left(part.indexOf('@'));
        // A contact without a name is offered as "ann@x.org, ann@x.org".
        if (people.isEmpty() || people.last().address.compare(part, Qt::CaseInsensitive) != 0)
            people << Address{name.replace('.', ' '), part.toLower()};
        name.clear();
    }
    return name.isEmpty() ? people : QVector<Address>();
}
