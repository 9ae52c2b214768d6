#include "core/names.h"

#include <QLocale>
#include <QRegularExpression>

namespace {

QString replaced(const QString &text, const char *characters) {
    QString safe = withoutTurns(text.trimmed());
    for (const char *c = characters; *c; ++c) safe.replace(QLatin1Char(*c), QLatin1Char('_'));
    return safe;
}

}  // namespace

QString withoutTurns(QString name) {
    static const QRegularExpression marks("[\\x{202a}-\\x{202e}\\x{2066}-\\x{2069}]");
    return name.remove(marks);
}

QString FileSanatize(const QString &xData) { return replaced(xData, ",<>*;:|&$%()[]{}\\/'\""); }

QString NameSanatize(const QString &xData) { return replaced(xData, "*;'\""); }

QString shortFileName(const QString &name) {
    const int dot = name.lastIndexOf('.');
    const QString extension = dot > 0 && name.size() - dot <= 16 ? name.mid(dot) : QString();
    QString base = name.left(name.size() - extension.size());
    while (base.toUtf8().size() > 200) {
        base.chop(1);
        if (!base.isEmpty() && base.at(base.size() - 1).isHighSurrogate()) base.chop(1);
    }
    return base + extension;
}

QString CUTTime(int tzHour, int tzMinute, int CUTHourOffset, int CUTMinuteOffset) {
    const int day = 24 * 60;
    const int minutes = ((tzHour - CUTHourOffset) * 60 + tzMinute - CUTMinuteOffset) % day;
    const int inDay = (minutes + day) % day;
    return QString("%1%2").arg(inDay / 60, 2, 10, QChar('0')).arg(inDay % 60, 2, 10, QChar('0'));
}

QString timeStamp(const QDateTime &time) { return QLocale::c().toString(time, "yyyy_MMM_dd_HH:mm"); }

bool isMonospace(const QString &fontFamily) {
    for (const char *word :
         {"mono", "menlo", "monaco", "osaka", "pcmyung", "courier", "console", "consolas", "typewriter"})
        if (fontFamily.contains(QLatin1String(word), Qt::CaseInsensitive)) return true;
    return false;
}
