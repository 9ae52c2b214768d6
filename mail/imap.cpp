/*
 * Speaks IMAP one command at a time: run() sends a tagged command and gathers the untagged lines
 * until the line with its tag ends it. readLine() joins a line with its literals, and the public
 * methods pick numbers and contents out of what was gathered. Callers log in, then select a
 * folder, then search or fetch, since UIDs hold for one folder only.
 */
#include "mail/imap.h"

#include <algorithm>

namespace {

// Line ends, NUL and bytes beyond ASCII mustn't stand in an IMAP quoted string, so run() sends
// such texts as literals.
bool isQuotable(const QByteArray &text) {
    return text.size() < 1000 && std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c < 127; });
}

// Backslashes go first: the other way round, those put before the quotes would be doubled.
QByteArray quoted(QByteArray text) { return '"' + text.replace('\\', "\\\\").replace('"', "\\\"") + '"'; }

// Gives 0 when the word is missing, no digit follows or the number is too large. IMAP has no UID
// 0, so callers take 0 as none.
uint numberAfter(const QByteArray &text, const char *word) {
    const int at = text.indexOf(word);
    if (at < 0) return 0;
    int end = at + int(qstrlen(word));
    const int start = end;
    while (end < text.size() && isdigit(uchar(text.at(end)))) ++end;
    return text.mid(start, end - start).toUInt();
}

}  // namespace

ImapClient::ImapClient(const QString &host, int port, int seconds) : connection(host, port, LineClient::Tls, seconds) {
    const QByteArray greeting = connection.readLine();
    if (!greeting.startsWith("* OK")) connection.lost("No IMAP service: " + serverWords(greeting));
}

void ImapClient::login(const QString &name, const QString &password) {
    if (password.isEmpty()) throw Refused(passwordMissing);
    const QByteArray secret = password.toUtf8();
    // A server may repeat the password raw or as it was sent: pa"ss goes out as "pa\"ss", in which
    // the raw form isn't found. So both count as secrets.
    const Answer answer = run("LOGIN", {name.toUtf8(), secret}, {secret, quoted(secret)});
    if (!answer.ok) throw Refused("The IMAP login was refused. " + serverWords(answer.words, {secret, quoted(secret)}));
}

bool ImapClient::select(const QString &folder) {
    const Answer answer = run("SELECT", {folder.toUtf8()});
    // Reset first, so that a refused folder doesn't keep the number of the one before.
    uidValidity = 0;
    for (const Line &line : answer.lines)
        if (const uint number = numberAfter(line.text, "[UIDVALIDITY ")) uidValidity = number;
    return answer.ok;
}

bool ImapClient::create(const QString &folder) { return run("CREATE", {folder.toUtf8()}).ok; }

void ImapClient::append(const QString &folder, const QByteArray &message) {
    expectOk(run("APPEND", {folder.toUtf8(), message}));
}

QVector<uint> ImapClient::search(const QByteArray &criteria) {
    QVector<uint> uids;
    // In "SEARCH 4 17" the position goes from the space at 6 to the one at 8, giving 4 and 17.
    // Twelve characters hold a space and the ten digits of the largest uint.
    for (const Line &line : expectOk(run("UID SEARCH " + criteria)).lines)
        for (int at = line.text.startsWith("SEARCH") ? 6 : -1; at >= 0; at = line.text.indexOf(' ', at + 1))
            if (const uint uid = numberAfter(line.text.mid(at, 12), " ")) {
                uids << uid;
                connection.expectMails(uids.size());
            }
    return uids;
}

QByteArray ImapClient::fetch(uint uid, const QByteArray &item) {
    // A server may slip in lines on other mails, so the UID is compared. For a UID that is gone it
    // answers OK without a line, which ends in the Refused below.
    const Answer answer = expectOk(run("UID FETCH " + QByteArray::number(uid) + " (" + item + ")"));
    for (const Line &line : answer.lines)
        if (const auto content = contentOf(line); content && numberAfter(line.text, "UID ") == uid) return *content;
    throw Refused("The server no longer has this mail.");
}

QHash<uint, QByteArray> ImapClient::fetchHeader(const QByteArray &name) {
    QHash<uint, QByteArray> headers;
    for (const Line &line : expectOk(run("UID FETCH 1:* (BODY.PEEK[HEADER.FIELDS (" + name + ")])")).lines)
        if (const auto content = contentOf(line)) headers[numberAfter(line.text, "UID ")] = *content;
    return headers;
}

void ImapClient::logout() noexcept {
    try {
        if (isOpen()) run("LOGOUT");
    } catch (const Failure &) {
    }
}

// What a FETCH line brings: mostly a literal, from some servers a short text in quotes.
std::optional<QByteArray> ImapClient::contentOf(const Line &line) {
    if (!line.text.contains(" FETCH ")) return {};
    if (!line.literals.isEmpty()) return line.literals.first();
    int start = line.text.indexOf('"');
    const int bracket = line.text.indexOf('[');
    // The section may hold quotes of its own, as in BODY[HEADER.FIELDS ("Message-ID")] "text", so
    // the search starts again behind the bracket.
    if (bracket >= 0 && bracket < start) start = line.text.indexOf('"', line.text.indexOf("] ", bracket));
    if (start < 0) return {};
    QByteArray content;
    for (int i = start + 1; i < line.text.size() && line.text.at(i) != '"'; ++i)
        content += line.text.at(i) == '\\' && i + 1 < line.text.size() ? line.text.at(++i) : line.text.at(i);
    return content;
}

// Sends a command and reads all that the server says to it. An argument that can't stand in quotes is sent on its own
// once the server asks for it.
ImapClient::Answer ImapClient::run(const QByteArray &command, const QVector<QByteArray> &arguments,
                                   const QList<QByteArray> &secrets) {
    const QByteArray tag = "k" + QByteArray::number(++commands) + ' ';
    Answer answer;
    // True when the server asks for the next argument, false when the command is over.
    const auto readAnswer = [&] {
        for (;;) {
            const Line line = readLine();
            if (line.text.startsWith('+')) return true;
            if (line.text.startsWith("* ")) {
                if (line.text.startsWith("* BYE") && command != "LOGOUT")
                    connection.lost("The server ended: " + serverWords(line.text.mid(5), secrets));
                answer.lines << Line{line.text.mid(2), line.literals};
                continue;
            }
            if (!line.text.startsWith(tag)) connection.lost(connection.server + " answers what is no IMAP.");
            // "k3 NO No such folder" gives the words "No such folder". BAD is neither OK nor NO
            // and is thrown as a plain Failure, which leaves the connection open.
            const QByteArray result = line.text.mid(tag.size());
            answer.ok = result.startsWith("OK");
            answer.words = result.mid(3);
            if (!answer.ok && !result.startsWith("NO"))
                throw Failure("The IMAP server failed: " + serverWords(answer.words, secrets));
            return false;
        }
    };

    QByteArray text = tag + command;
    for (const QByteArray &argument : arguments) {
        if (isQuotable(argument)) {
            text += ' ' + quoted(argument);
            continue;
        }
        connection.writeLine(text + " {" + QByteArray::number(argument.size()) + '}');
        // A tagged answer instead of "+" ends the command early, so the remaining arguments
        // mustn't be sent.
        if (!readAnswer()) return answer;
        connection.write(argument);
        text.clear();
    }
    // Ends the command, also with an empty text when the last argument was a literal.
    connection.writeLine(text);
    if (readAnswer()) connection.lost(connection.server + " answers what is no IMAP.");
    return answer;
}

// Returned by value, so that loops over its lines stay valid when the temporary from run() is
// gone.
ImapClient::Answer ImapClient::expectOk(const Answer &answer) {
    if (!answer.ok) throw Refused("The IMAP server refused: " + serverWords(answer.words));
    return answer;
}

ImapClient::Line ImapClient::readLine() {
    const int longest = 32 * 1024 * 1024;  // one line lists all mails of a folder
    Line line;
    for (;;) {
        // A line that ends in {12} goes on after 12 raw bytes, which may hold line ends
        // themselves, so pieces are joined until one ends without a size.
        line.text += connection.readLine(longest);
        const int brace = line.text.endsWith('}') ? line.text.lastIndexOf('{') : -1;
        bool isNumber = false;
        const int size = brace < 0 ? 0 : line.text.mid(brace + 1, line.text.size() - brace - 2).toInt(&isNumber);
        if (!isNumber || size < 0) return line;
        line.literals << connection.read(size);
    }
}
