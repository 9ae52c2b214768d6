// "mailto:" links, in texts as on web pages: they begin a letter here and not in the system's mail program.
#include <QDesktopServices>
#include <QTimer>
#include <QUrlQuery>

#include "editor/edit.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

static void writeLetter(KavettaM &w, const QUrl &link) {
    QHash<QString, QString> wanted;
    for (const auto &[name, value] : QUrlQuery(link).queryItems(QUrl::FullyDecoded)) wanted[name.toLower()] = value;
    const QString to = link.path(QUrl::FullyDecoded) + ',' + wanted["to"];
    const auto subject = wanted["subject"].isEmpty() ? std::nullopt : std::optional(wanted["subject"].simplified());
    const auto people = [](const QString &list) { return typedAddresses(list).mid(0, mostPeople); };
    const QString words = wanted["body"].remove('\r').toHtmlEscaped().replace('\n', "<br>");
    Mail::CreateNewEmail(
        w, {.subject = subject, .to = people(to), .cc = people(wanted["cc"]), .html = Edit::newText(w, words)});
}

class MailLinks : public QObject {
    Q_OBJECT

public:
    explicit MailLinks(KavettaM &w) : QObject(&w), w(w) { QDesktopServices::setUrlHandler("mailto", this, "open"); }

public slots:
    void open(const QUrl &link) {  // by a web page, perhaps, which can't wait for the user
        QTimer::singleShot(0, this, [this, link] { guard(w, [&] { writeLetter(w, link); }); });
    }

private:
    KavettaM &w;
};

void Mail::takeMailLinks(KavettaM &w) { new MailLinks(w); }

#include "mail_links.moc"
