#include "core/encoded_words.h"

#include <QRegularExpression>
#include <QTextCodec>

static std::optional<QByteArray> decodeBase64(QByteArray text) {
    while (text.size() % 4) text += '=';
    const auto result = QByteArray::fromBase64Encoding(text, QByteArray::AbortOnBase64DecodingErrors);
    if (!result) return {};
    return result.decoded;
}

static std::optional<QByteArray> decodeQuoted(const QByteArray &text) {
    QByteArray bytes;
    for (int i = 0; i < text.size(); ++i) {
        if (text[i] != '=') {
            bytes += text[i] == '_' ? ' ' : text[i];
            continue;
        }
        bool ok = false;
        const int code = text.mid(i + 1, 2).toInt(&ok, 16);
        if (!ok || i + 2 >= text.size()) return {};
        bytes += char(code);
        i += 2;
    }
    return bytes;
}

std::optional<QString> decodeEncodedWords(const QString &text) {
    static const QRegularExpression word(R"(=\?([^?*\s]+)(?:\*[^?\s]*)?\?([bq])\?([^?]*)\?=)",
                                         QRegularExpression::CaseInsensitiveOption);
    struct Run {
        QByteArray charset;  // empty for plain text
        QByteArray bytes;
    };
    QVector<Run> runs;
    bool plain = true;
    const auto addPlain = [&](int from, int to) {
        const QString between = text.mid(from, to - from).trimmed();
        for (QChar c : between) plain = plain && c.unicode() < 128;
        if (!between.isEmpty()) runs << Run{"", between.toLatin1()};
    };
    int end = 0;
    for (auto found = word.globalMatch(text); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        addPlain(end, match.capturedStart());
        end = match.capturedEnd();
        const QByteArray charset = match.captured(1).toLatin1().toLower(), encoded = match.captured(3).toLatin1();
        const auto bytes = match.captured(2).toLower() == "b" ? decodeBase64(encoded) : decodeQuoted(encoded);
        if (!bytes) return {};
        // Senders break long names wherever the word is full, also in the middle of a letter.
        if (!runs.isEmpty() && runs.last().charset == charset)
            runs.last().bytes += *bytes;
        else
            runs << Run{charset, *bytes};
    }
    if (end == 0) return text;
    addPlain(end, text.size());
    if (!plain) return {};

    QString decoded;
    for (int i = 0; i < runs.size(); ++i) {
        if (i > 0 && (runs[i].charset.isEmpty() || runs[i - 1].charset.isEmpty())) decoded += ' ';
        if (runs[i].charset.isEmpty()) {
            decoded += runs[i].bytes;
            continue;
        }
        const QTextCodec *codec = QTextCodec::codecForName(runs[i].charset);
        if (!codec) return {};
        QTextCodec::ConverterState state;
        decoded += codec->toUnicode(runs[i].bytes.constData(), runs[i].bytes.size(), &state);
        if (state.invalidChars || state.remainingChars) return {};
    }
    return decoded;
}
