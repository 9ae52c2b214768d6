#include "mail/vcard_reader.h"

#include <QRegularExpression>
#include <QTextCodec>

#include "mail/addresses.h"

namespace {

struct Property {
    QString name;
    QStringList parameters;  // in capitals, types without "TYPE="
    QString value;
};

Property readProperty(const QString &line) {
    // Some programs group their properties: "item1.TEL;type=CELL;type=pref:+49 30 1234"
    static const QRegularExpression form(R"(^(?:[\w-]+\.)?([\w-]+)((?:;(?:[^":]|"[^"]*")*)?):(.*)$)",
                                         QRegularExpression::DotMatchesEverythingOption);
    const QRegularExpressionMatch match = form.match(line);
    Property property{match.captured(1).toUpper(), {}, match.captured(3)};
    for (QString parameter : match.captured(2).toUpper().remove('"').split(';', Qt::SkipEmptyParts))
        property.parameters << parameter.remove("TYPE=").split(',');
    if (property.parameters.contains("ENCODING=QUOTED-PRINTABLE") || property.parameters.contains("QUOTED-PRINTABLE")) {
        const QString charset = property.parameters.filter("CHARSET=").value(0).mid(8);
        const QTextCodec *codec = QTextCodec::codecForName(charset.toLatin1());
        const QByteArray bytes = QByteArray::fromPercentEncoding(property.value.toUtf8(), '=');
        property.value = codec ? codec->toUnicode(bytes) : QString::fromUtf8(bytes);
    }
    return property;
}

// Long values go on in the next line.
QVector<Property> readProperties(const QString &card) {
    QStringList lines;
    bool quoted = false;
    for (const QString &line : card.split('\n')) {
        if (!lines.isEmpty() && (line.startsWith(' ') || line.startsWith('\t'))) {
            lines.last() += line.midRef(1);
        } else if (quoted && lines.last().endsWith('=')) {
            lines.last().chop(1);
            lines.last() += line;
        } else {
            lines << line;
            quoted = line.section(':', 0, 0).contains("QUOTED-PRINTABLE", Qt::CaseInsensitive);
        }
    }
    QVector<Property> properties;
    for (const QString &line : qAsConst(lines)) properties << readProperty(line);
    return properties;
}

// The parts of a value, which semicolons separate unless a backslash stands before them
QStringList components(const QString &value) {
    QStringList parts = {""};
    for (int i = 0; i < value.size(); ++i) {
        if (value[i] == ';')
            parts << "";
        else if (value[i] == '\\' && i + 1 < value.size())
            parts.last() += value[++i].toLower() == 'n' ? QChar(' ') : value[i];
        else
            parts.last() += value[i];
    }
    return parts;
}
QString text(const Property &property) { return components(property.value).join(';').trimmed(); }

QString cleaned(QString name) { return name.remove('\'').remove('"').trimmed(); }

ContactRecord readCard(const QString &card) {
    const QVector<Property> properties = readProperties(card);
    ContactRecord person;
    QString notes;
    const auto each = [&](const char *name, auto use) {
        for (const Property &property : properties)
            if (property.name == name) use(property);
    };
    const auto note = [&](const QString &caption, const QString &value) {
        if (!value.isEmpty()) notes += caption + value.toHtmlEscaped() + "<br>";
    };

    each("FN", [&](const Property &property) {
        if (!person.NickName.isEmpty()) return;
        person.NickName = cleaned(text(property));
        notes += "<b>" + person.NickName.toHtmlEscaped() + "</b><br>";
    });
    each("N", [&](const Property &property) {
        if (!person.LastName.isEmpty() || !person.FirstName.isEmpty()) return;
        const QStringList parts = components(property.value);
        person.FirstName = cleaned(parts.value(1));
        person.LastName = (cleaned(parts.value(2)) + ' ' + cleaned(parts.value(0))).trimmed();
        note({}, (person.FirstName + (property.parameters.isEmpty() ? " " : ", ") + person.LastName).trimmed());
        if (person.NickName.isEmpty()) person.NickName = (person.FirstName + ' ' + person.LastName).trimmed();
    });
    for (const bool hasType : {false, true}) {  // one with a type is the better one
        bool first = true;
        each("EMAIL", [&](const Property &property) {
            if (property.parameters.isEmpty() == hasType) return;
            if (std::exchange(first, false)) person.MailAddress = text(property);
            note({}, text(property));
        });
    }
    each("URL", [&](const Property &property) { note({}, text(property)); });

    const std::pair<const char *, const char *> phones[] = {
        {"", "<b>Phone:</b>"}, {"WORK", "<b>Work:</b>"}, {"CELL", "<b>Mobile:</b>"}, {"HOME", "<b>Private:</b> "}};
    for (const auto &[kind, caption] : phones)
        each("TEL", [&, kind = QString(kind), caption = caption](const Property &property) {
            QString itsKind;
            for (const QString &parameter : property.parameters)
                if (itsKind.isEmpty() && (parameter == "WORK" || parameter == "CELL" || parameter == "HOME"))
                    itsKind = parameter;
            if (itsKind != kind) return;
            if (person.Phone.isEmpty()) person.Phone = text(property);
            note(caption, text(property));
        });
    each("ORG", [&](const Property &property) { note("<b>Organisation:</b> ", text(property)); });
    each("TITLE", [&](const Property &property) { note("<b>Title:</b> ", text(property)); });
    each("ROLE", [&](const Property &property) { note("<b>Role:</b> ", text(property)); });
    each("PHOTO", [&](const Property &property) {
        for (const char *base64 : {"ENCODING=B", "ENCODING=BASE64", "BASE64"})
            if (person.Image.isEmpty() && property.parameters.contains(base64))
                person.Image = QByteArray::fromBase64(property.value.toLatin1());
    });

    if (!isContactAddress(person.MailAddress) || person.MailAddress.size() <= 5) {
        const QString name = person.FirstName.isEmpty() && person.LastName.isEmpty()
                                 ? person.NickName
                                 : person.FirstName + "." + person.LastName;
        static const QRegularExpression separators(R"([\s,;"<>@]+)");
        person.MailAddress = QString(name).replace(separators, ".") + "@no-address.invalid";
    }
    person.Organisation = person.NickName;
    person.Notes = notes.toUtf8();
    return person;
}

}  // namespace

QVector<ContactRecord> readCards(const QByteArray &file) {
    QVector<ContactRecord> people;
    for (const QString &card : QString::fromUtf8(file).replace("\r\n", "\n").split("BEGIN:VCARD")) {
        const ContactRecord person = readCard(card);
        if (person.NickName.size() >= 2) people << person;
    }
    return people;
}
