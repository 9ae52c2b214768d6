#include "lang/widget_texts.h"
#include "tests/window.h"

// Objects as a person makes, saves, opens and follows them
class Objects : public QObject, protected Program {
    Q_OBJECT

private slots:
    void theWindowIsWhole();
};

// A slot whose widget or signal has another name is never called, and a text that is missing shows as its number.
void Objects::theWindowIsWhole() {
    static QStringList warnings;
    const auto before =
        qInstallMessageHandler([](QtMsgType, const QMessageLogContext &, const QString &text) { warnings << text; });
    KavettaM window;
    qInstallMessageHandler(before);
    QCOMPARE(warnings.filter("No matching signal").join('\n'), QString());
    QCOMPARE(SetLang(window).join('\n'), QString());

    QStringList numbers;
    const QRegularExpression number("^(<[^>]*>)*[0-9]{4}(<[^>]*>)*$");
    for (const QObject *object : window.findChildren<QObject *>(QRegularExpression("^(?!qt_)")))  // years of calendars
        for (const char *property : {"text", "title", "toolTip", "placeholderText"}) {
            if (qobject_cast<const QLineEdit *>(object) && !qstrcmp(property, "text")) continue;  // ports and the like
            if (object->property(property).toString().contains(number))
                numbers << object->objectName() + '.' + property;
        }
    for (const QTabWidget *tabs : window.findChildren<QTabWidget *>())
        for (int i = 0; i < tabs->count(); ++i)
            if (tabs->tabText(i).contains(number)) numbers << tabs->objectName();
    QCOMPARE(numbers.join('\n'), QString());
}

JOURNEY(Objects)

#include "objects.moc"
