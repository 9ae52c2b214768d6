#include "core/copied_text.h"

#include <QCoreApplication>
#include <QMimeDatabase>
#include <QRegularExpression>

#include "core/failure.h"

static const QString mark = "application/x-kavetta-text";

// Another window has another database, with other numbers.
static QByteArray here() { return QByteArray::number(QCoreApplication::applicationPid()) + '\n'; }

std::optional<QString> CopiedText::fromHere(const QMimeData &copied) {
    const QByteArray own = copied.data(mark);
    if (!own.startsWith(here())) return {};
    return QString::fromUtf8(own.mid(here().size()));
}

QStringList CopiedText::formats() const { return {"text/html", "text/plain", mark}; }

QVariant CopiedText::retrieveData(const QString &format, QVariant::Type) const {
    if (format == mark) return here() + text.toHtml().toUtf8();
    if (format == "text/plain") return text.toPlainText().remove(QChar::ObjectReplacementCharacter);
    return format == "text/html" ? withPictures() : QVariant();
}

static QByteArray dataOf(const std::function<QByteArray()> &picture) {
    try {
        return picture ? picture() : QByteArray();
    } catch (const Failure &) {  // it has gone since
        return {};
    }
}

QString CopiedText::withPictures() const {
    static const QRegularExpression stored("(?<= src=\")cid:\\d+(?=\")");
    const QString html = text.toHtml();
    qint64 room = 50'000'000;  // the program that asks waits for them, and some ask for all that is copied
    QString whole;
    int copied = 0;
    for (auto found = stored.globalMatch(html); found.hasNext() && room > 0;) {
        const QRegularExpressionMatch match = found.next();
        const QByteArray data = dataOf(pictures.value(QUrl(match.captured())));
        room -= data.size();
        if (data.isEmpty() || room < 0) continue;
        whole += html.midRef(copied, match.capturedStart() - copied) +
                 "data:" + QMimeDatabase().mimeTypeForData(data).name() + ";base64," + data.toBase64();
        copied = match.capturedEnd();
    }
    return whole + html.midRef(copied);
}
