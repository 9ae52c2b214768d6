#include <gmime/gmime.h>
// GMime comes first: Qt takes the word "signals" for itself.
#include <QMimeDatabase>
#include <QRegularExpression>
#include <QSet>
#include <QTextCodec>
#include <QTextDocument>
#include <memory>

#include "core/kinds.h"
#include "core/long_text.h"
#include "core/names.h"
#include "mail/attachments.h"
#include "mail/message.h"

namespace {

struct Unref {
    void operator()(void *object) const { g_object_unref(object); }
};
template <class T>
using Held = std::unique_ptr<T, Unref>;

GMimeParserOptions *options() {
    static GMimeParserOptions *const lenient = [] {
        g_mime_init();
        GMimeParserOptions *options = g_mime_parser_options_new();
        const char *charsets[] = {"utf-8", "windows-1252", nullptr};
        g_mime_parser_options_set_fallback_charsets(options, charsets);
        return options;
    }();
    return lenient;
}

QString taken(char *text) {
    const QString copy = QString::fromUtf8(text);
    g_free(text);
    return copy;
}

// Text of an unknown kind: no letter of it is dropped.
QString readable(const QByteArray &bytes) {
    QTextCodec::ConverterState state;
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(bytes.constData(), bytes.size(), &state);
    if (state.invalidChars == 0 && state.remainingChars == 0) return text;
    return QTextCodec::codecForName("windows-1252")->toUnicode(bytes);
}

// What `write` puts into a stream
template <class Write>
QByteArray written(Write write) {
    const Held<GMimeStream> memory(g_mime_stream_mem_new());
    write(memory.get());
    const GByteArray *bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory.get()));
    return QByteArray(reinterpret_cast<const char *>(bytes->data), int(bytes->len));
}

QByteArray contentOf(GMimeObject *part) {
    GMimeDataWrapper *content = GMIME_IS_PART(part) ? g_mime_part_get_content(GMIME_PART(part)) : nullptr;
    if (!content) return {};
    if (g_mime_data_wrapper_get_encoding(content) == GMIME_CONTENT_ENCODING_BASE64) {
        GMimeStream *stored = g_mime_data_wrapper_get_stream(content);
        g_mime_stream_reset(stored);
        const QByteArray encoded = written([&](GMimeStream *to) { g_mime_stream_write_to_stream(stored, to); });
        if (encoded.left(60).trimmed().contains(' ')) return encoded;  // it only says that it is encoded
        // Without the "=" that should end it, GMime drops the last bytes.
        if (!encoded.contains('=')) return QByteArray::fromBase64(encoded);
    }
    return written([&](GMimeStream *to) { g_mime_data_wrapper_write_to_stream(content, to); });
}

// A header as it stands, on one line; a null text when there is none
QString headerOf(GMimeHeader *header) {
    static const QRegularExpression fold("\\s*\n\\s*");
    const char *const value = g_mime_header_get_raw_value(header);
    const uint longest = 256 * 1024;  // thousands of recipients
    return readable(QByteArray(value, int(qstrnlen(value, longest)))).trimmed().replace(fold, " ");
}
QString headerOf(GMimeObject *part, const char *name) {
    GMimeHeader *header = g_mime_header_list_get_header(g_mime_object_get_header_list(part), name);
    return header ? headerOf(header) : QString();
}

QVector<Address> mailboxesOf(GMimeObject *mail, const QString &name) {
    QVector<Address> all;
    GMimeHeaderList *headers = g_mime_object_get_header_list(mail);
    for (int i = 0; i < g_mime_header_list_get_count(headers); ++i) {
        GMimeHeader *header = g_mime_header_list_get_header_at(headers, i);
        if (name.compare(g_mime_header_get_name(header), Qt::CaseInsensitive) == 0)
            all += readMailboxes(headerOf(header));
    }
    return all;
}

// The headers of some mails end without an empty line, or there are none at all: GMime would drop what follows.
QByteArray withHeaderEnd(QByteArray mail) {
    static const QRegularExpression field("^([!-9;-~]+[ \\t]*:|[ \\t])");
    int start = 0;
    while (start < mail.size() && isspace(uchar(mail[start]))) ++start;
    // In front of them may stand what separates the mails of a file.
    while (mail.mid(start, 5) == "From " || mail.mid(start, 6) == ">From ") {
        const int end = mail.indexOf('\n', start);
        if (end < 0) break;
        start = end + 1;
    }
    mail.remove(0, start);
    for (int line = 0; line < mail.size();) {
        const int end = mail.indexOf('\n', line);
        const QByteArray text = mail.mid(line, qMin(end < 0 ? mail.size() - line : end - line, 200));
        if (text.trimmed().isEmpty()) break;
        if (!field.match(QString::fromLatin1(text)).hasMatch()) return mail.insert(line, '\n');
        if (end < 0) break;
        line = end + 1;
    }
    return mail;
}

struct Body {
    QString text, html;
    bool endsWithHtml = false;

    bool isEmpty() const { return text.isEmpty() && html.isEmpty(); }
    QString asHtml() const {
        return html.isEmpty() && !text.isEmpty() ? Qt::convertFromPlainText(text.trimmed(), Qt::WhiteSpaceNormal)
                                                 : html;
    }
    void append(const Body &next) {
        if (next.isEmpty()) return;
        if (!html.isEmpty() || !next.html.isEmpty()) html = asHtml() + next.asHtml();
        text += next.text;
        endsWithHtml = next.endsWithHtml;
    }
    // Another form of the same words; the later one is the better one.
    void replace(const Body &next) {
        if (next.isEmpty()) return;
        if (!next.html.isEmpty()) html = next.html;
        if (next.html.isEmpty() || text.isEmpty()) text = next.text;
        endsWithHtml = next.endsWithHtml;
    }
};

class Reader {
public:
    explicit Reader(Message &message) : message(message) {}

    Body read(GMimeObject *part) {
        if (GMIME_IS_MESSAGE_PART(part)) return readAttachedMail(GMIME_MESSAGE_PART(part));
        if (GMIME_IS_MULTIPART(part)) return readContainer(GMIME_MULTIPART(part));
        return readLeaf(part);
    }

private:
    Body readContainer(GMimeMultipart *container) {
        const int count = g_mime_multipart_get_count(container);
        if (count == 0) {
            const QByteArray words = g_mime_multipart_get_prologue(container);
            return wordsOf(readable(words), words);
        }
        GMimeContentType *type = g_mime_object_get_content_type(GMIME_OBJECT(container));
        const bool isChoice = g_mime_content_type_is_type(type, "multipart", "alternative");
        Body all;
        for (int i = 0; i < count; ++i) {
            const Body next = read(g_mime_multipart_get_part(container, i));
            isChoice ? all.replace(next) : all.append(next);
        }
        return all;
    }

    // Its words are those of somebody else; it is kept as a file, and so are its files.
    Body readAttachedMail(GMimeMessagePart *part) {
        message.holdsMail = true;
        GMimeMessage *mail = g_mime_message_part_get_message(part);
        if (mail && depth == 0) {
            QString name = nameOf(GMIME_OBJECT(part));
            if (name.isEmpty()) name = cutName(decodeHeader(headerOf(GMIME_OBJECT(mail), "Subject"))).trimmed();
            if (name.isEmpty()) name = "Attached email";
            if (!name.endsWith(".eml", Qt::CaseInsensitive)) name += ".eml";
            const auto write = [&](GMimeStream *to) { g_mime_object_write_to_stream(GMIME_OBJECT(mail), nullptr, to); };
            message.attachments.append({name, "message/rfc822", contentID(GMIME_OBJECT(part)), written(write)});
        }
        GMimeObject *content = mail ? g_mime_message_get_mime_part(mail) : nullptr;
        if (!content) return {};
        ++depth;
        read(content);
        --depth;
        return {};
    }

    Body readLeaf(GMimeObject *part) {
        ++leaves;
        QString type = taken(g_mime_content_type_get_mime_type(g_mime_object_get_content_type(part))).toLower();
        // GMime's word for "text" without a kind
        if (GMIME_IS_TEXT_PART(part) && !type.startsWith("text/")) type = "text/plain";
        static const QSet<QString> calendars = {"application/ics", "application/vcs", "application/ifb",
                                                "text/calendar", "text/x-vcalendar"};
        const bool isCalendar = calendars.contains(type);
        const bool isContainer = type.startsWith("multipart/") || type == "message/external-body";
        const QString name = isContainer ? QString() : nameOf(part);
        const bool isText = type.startsWith("text/") || type.startsWith("message/") || isContainer;

        const QByteArray content = contentOf(part);
        const char *charset = g_mime_object_get_content_type_parameter(part, "charset");
        const auto text = [&] { return decodeText(content, charset).replace("\r\n", "\n").remove(QChar(0)); };
        if (!name.isEmpty() || (!isText && !isCalendar) || (isCalendar && depth > 0)) {
            const Attachment file{name.isEmpty() ? nameFor(type) : name, type, contentID(part), content};
            static const QSet<QString> extensions = {"ics", "ifb", "vcs"};
            if (depth == 0 && extensions.contains(Received::GetFormatType(type, file.name).extension))
                message.calendar = text();
            message.attachments << file;
            return {};
        }
        if (depth > 0) return {};
        if (isCalendar) {
            message.calendar = text();
            return {};
        }
        if (isContainer) return wordsOf(text(), content);
        return shown(text(), type == "text/html" ? TextForm::Html : TextForm::Plain, content);
    }

    // What stands where a container should have parts
    Body wordsOf(const QString &text, const QByteArray &content) {
        if (depth > 0) return {};
        return shown(text, text.trimmed().startsWith('<') ? TextForm::Html : TextForm::Plain, content);
    }

    // A long text is a file, and the mail shows how it begins.
    Body shown(QString text, TextForm form, const QByteArray &content) {
        const bool isPage = form == TextForm::Html;
        qint64 &before = isPage ? pageLetters : plainLetters;
        // What is encrypted opens only whole.
        const bool isSealed = !isPage && text.contains("-----BEGIN PGP MESSAGE-----");
        const qint64 left = qMax<qint64>(0, (isSealed ? 10 : 1) * longText - before);
        if (lengthOf(text, form) > left) {
            const QString name = QString("part %1.%2").arg(leaves).arg(isPage ? "htm" : "txt");
            message.attachments.append({name, isPage ? "text/html" : "text/plain", {}, content});
            text = beginningOf(text, form, int(qMin<qint64>(left, longText / 10)));
        }
        before += lengthOf(text, form);
        return isPage ? Body{{}, text, true} : Body{text, {}};
    }

    static QString nameOf(GMimeObject *part) {
        // GMime's own way with encoded words ends at the first "=". Where there are none, nobody looks twice: a header
        // can be "name=name=name=..." for as long as the mail.
        static const QRegularExpression encoded(
            "\\b(?:file)?name\\s*=\\s*\"?(?:([^\";]*=\\?[^\";]*)|[^\";]*(*SKIP)(*FAIL))",
            QRegularExpression::CaseInsensitiveOption);
        for (const char *header : {"Content-Disposition", "Content-Type"})
            if (const auto found = encoded.match(headerOf(part, header)); found.hasMatch())
                return cutName(decodeHeader(found.captured(1))).trimmed();
        const char *name = g_mime_object_get_content_disposition_parameter(part, "filename");
        if (!name || !*name) name = g_mime_object_get_content_type_parameter(part, "name");
        return cutName(decodeHeader(QString::fromUtf8(name))).trimmed();
    }

    QString nameFor(const QString &type) const {
        const Format known = GetFormatType(type);
        const QString suffix = QMimeDatabase().mimeTypeForName(type).preferredSuffix();
        const QString extension = known.EntryType == Entry::AnyFile && !suffix.isEmpty() ? suffix : known.extension;
        return QString("part %1.%2").arg(leaves).arg(extension);
    }

    static QString contentID(GMimeObject *part) {
        static const QRegularExpression brackets("^<+|>+$");
        return cutName(headerOf(part, "Content-ID")).remove(brackets);
    }

    Message &message;
    int leaves = 0;
    qint64 pageLetters = 0, plainLetters = 0;  // that are shown
    int depth = 0;                             // in attached mails
};

// The first address that is one; a name alone, as in "MAILER-DAEMON", is better than none.
Address senderOf(GMimeObject *mail, const QString &from) {
    const QVector<Address> candidates = readMailboxes(from) + readMailboxes(decodeHeader(from)) +
                                        mailboxesOf(mail, "Sender") + mailboxesOf(mail, "Return-Path");
    for (const Address &mailbox : candidates)
        if (mailbox.address.contains('@')) return mailbox;
    for (const Address &mailbox : candidates)
        if (!mailbox.address.isEmpty()) return mailbox;
    return {};
}

}  // namespace

QString decodeText(const QByteArray &bytes, const QByteArray &charset) {
    const QByteArray name = charset.trimmed().toLower();
    // Many programs write one of these names, whatever the text holds.
    static const QSet<QByteArray> unsure = {"", "us-ascii", "ascii", "utf-8", "utf8", "unicode"};
    const auto isControl = [](char c) { return uchar(c) >= 0x80 && uchar(c) < 0xa0; };
    const bool isNoLatin = name == "iso-8859-1" && std::any_of(bytes.begin(), bytes.end(), isControl);
    const QTextCodec *codec = unsure.contains(name) || isNoLatin ? nullptr : QTextCodec::codecForName(name);
    return codec ? codec->toUnicode(bytes) : readable(bytes);
}

QString decodeHeader(const QString &text) {
    QString whole;
    QByteArray bytes, charset;  // of words that follow each other: some cut a letter in two
    const auto endWords = [&] { whole += decodeText(std::exchange(bytes, {}), charset); };
    int end = 0;
    for (int start = 0; (start = text.indexOf("=?", start)) >= 0;) {
        const int kind = text.indexOf('?', start + 2) + 1, content = kind + 2;
        const QString letters = text.mid(start + 2, kind - start - 3).section('*', 0, 0).toLower();
        const QChar code = text.midRef(kind + 1, 1) == '?' ? text[kind].toLower() : QChar();
        if (kind == 0 || letters.contains(' ') || (code != 'b' && code != 'q')) {
            start += 2;
            continue;
        }
        const int close = text.indexOf("?=", content);
        if (close < 0) break;
        const QStringRef between = text.midRef(end, start - end);
        const bool goesOn = end > 0 && between.trimmed().isEmpty();
        if (!goesOn || letters != charset) endWords();
        if (!goesOn) whole += between;
        charset = letters.toUtf8();
        // Each is decoded by itself: a "=" ends only its own bytes.
        const QByteArray word = text.mid(content, close - content).toUtf8();
        bytes += code == 'b' ? QByteArray::fromBase64(word)
                             : QByteArray::fromPercentEncoding(QByteArray(word).replace('_', ' '), '=');
        start = end = close + 2;
    }
    endWords();
    return whole + text.midRef(end);
}

QVector<Address> readMailboxes(const QString &wholeHeader) {
    const QChar opens = 0xE000, closes = 0xE001;  // around the number of an encoded word
    const QString header = QString(wholeHeader).remove(opens).remove(closes);
    // An encoded word may hold commas and brackets of its own.
    static const QRegularExpression encodedWord("=\\?[^?\\s]+\\?[bqBQ]\\?[^?]*\\?=");
    QStringList words;
    QString plain;
    int end = 0;
    for (auto found = encodedWord.globalMatch(header); found.hasNext();) {
        const auto match = found.next();
        plain += header.midRef(end, match.capturedStart() - end) + opens + QString::number(words.size()) + closes;
        words << match.captured();
        end = match.capturedEnd();
    }
    plain += header.midRef(end);
    if (plain.count(':') > 1000) plain.replace(':', ' ');  // GMime would read groups in groups until it falls
    const auto restored = [&](const char *text) {
        QString whole;
        for (const QString &piece : QString::fromUtf8(text).split(opens)) {
            const int length = piece.indexOf(closes);
            if (length >= 0) whole += words.value(piece.left(length).toInt());
            whole += piece.midRef(length + 1);
        }
        return cutName(whole).trimmed();
    };

    QVector<Address> mailboxes;
    const std::function<void(InternetAddressList *)> add = [&](InternetAddressList *list) {
        for (int i = 0; i < internet_address_list_length(list); ++i) {
            InternetAddress *address = internet_address_list_get_address(list, i);
            if (INTERNET_ADDRESS_IS_GROUP(address))
                add(internet_address_group_get_members(INTERNET_ADDRESS_GROUP(address)));
            else
                mailboxes.append({restored(internet_address_get_name(address)),
                                  restored(internet_address_mailbox_get_addr(INTERNET_ADDRESS_MAILBOX(address)))});
        }
    };
    const Held<InternetAddressList> list(internet_address_list_parse(options(), plain.toUtf8().constData()));
    if (list) add(list.get());
    return mailboxes;
}

Message readMessage(const QByteArray &mail) {
    GMimeParserOptions *const lenient = options();  // before anything else of GMime
    Message message;
    const QByteArray whole = withHeaderEnd(mail);
    GByteArray bytes{reinterpret_cast<guint8 *>(const_cast<char *>(whole.constData())), guint(whole.size())};
    const Held<GMimeStream> stream(g_mime_stream_mem_new());
    g_mime_stream_mem_set_byte_array(GMIME_STREAM_MEM(stream.get()), &bytes);  // which stays ours
    const Held<GMimeParser> parser(g_mime_parser_new_with_stream(stream.get()));
    // As a part: in a message GMime would read all addresses at once, and fall over what some of them hold.
    const Held<GMimeObject> parsed(g_mime_parser_construct_part(parser.get(), lenient));
    if (!parsed) {
        message.text = readable(mail);
        return message;
    }

    GMimeObject *const headers = parsed.get();
    const QString subject = headerOf(headers, "Subject");
    message.messageID = headerOf(headers, "Message-ID");
    message.hasSubject = g_mime_header_list_get_header(g_mime_object_get_header_list(headers), "Subject");
    message.subject = cutName(decodeHeader(subject)).trimmed();
    message.from = headerOf(headers, "From");
    message.sender = senderOf(headers, message.from);
    message.to = mailboxesOf(headers, "To");
    message.cc = mailboxesOf(headers, "Cc");
    message.replyTo = headerOf(headers, "Reply-To");
    const QByteArray date = headerOf(headers, "Date").toLatin1();
    if (GDateTime *time = g_mime_utils_header_decode_date(date.constData())) {
        message.date = QDateTime::fromSecsSinceEpoch(g_date_time_to_unix(time));
        g_date_time_unref(time);
    }
    const Body body = Reader(message).read(parsed.get());
    message.text = body.text;
    message.html = body.html;
    message.endsWithHtml = body.endsWithHtml;
    return message;
}
