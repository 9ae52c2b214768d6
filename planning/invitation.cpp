// A time item goes to other people as an email with a calendar text, which their calendar programs read.
#include <QRegularExpression>

#include "core/ical.h"
#include "core/richtext.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "planning/older_drafts.h"
#include "planning/time_page.h"
#include "tree/tree.h"

namespace {

QString written(const QDateTime &start) { return QLocale::c().toString(start, "dd MMM yyyy, HH:mm"); }

// What the item on the page tells others when it is sent. Whoever declines a meeting of his own calls it off.
CalendarEvent::Method methodOf(const Ui_Kavetta &gui) {
    if (gui.cbxTIMType->currentData() != "MeetingRequest") return CalendarEvent::Request;
    const bool isDeclined = gui.cbxTIMStatus->currentData() == "Declined";
    if (isOrganizer(gui)) return isDeclined ? CalendarEvent::Cancel : CalendarEvent::Request;
    return isDeclined || gui.cbxTIMStatus->currentData() == "Accepted" ? CalendarEvent::Reply : CalendarEvent::Request;
}

// An answer goes to the organizer alone, whose calendar waits for it, and all else to the invited people.
CalendarEvent eventOf(Database &db, const TimeItem &item, CalendarEvent::Method method, const Address &sender) {
    CalendarEvent event;
    event.method = method;
    event.UID = item.timUID;
    event.sequence = countMoves(db, item);
    event.summary = item.timSubject;
    event.location = item.timLocation;
    event.organizer = item.timOrganizer;
    event.start = item.starts;
    event.end = item.ends;
    event.allDay = item.starts.time() == QTime(0, 0) && item.ends.time() == QTime(23, 59);
    event.stamp = QDateTime::currentDateTime();
    const bool isMeeting = item.timEntryType == "MeetingRequest";
    const bool answers = method == CalendarEvent::Reply;
    const QString status = answers ? item.timStatus.toUpper() : isMeeting ? "NEEDS-ACTION" : "ACCEPTED";
    event.attendees << Attendee{sender.name, sender.address, status, isMeeting};
    if (isMeeting && !answers)
        for (const Address &person : readAddresses(item.timToList))
            if (person.address.compare(sender.address, Qt::CaseInsensitive) != 0)
                event.attendees << Attendee{person.name, person.address, "NEEDS-ACTION"};
    return event;
}

QVector<Address> recipients(Database &db, const TimeItem &item, const CalendarEvent &event, const Address &sender) {
    const auto organizer = GetContactByEmailAddress(db, item.timOrganizer);
    const Address person{organizer ? organizer->NickName : item.timOrganizer, item.timOrganizer};
    if (event.method == CalendarEvent::Reply) return {person};
    QVector<Address> people = readAddresses(item.timToList);
    if (organizer && item.timOrganizer.compare(sender.address, Qt::CaseInsensitive) != 0) people << person;
    return people;
}

// "Accepted", "Cancelled"; empty for an invitation
QString newsOf(const CalendarEvent &event) {
    if (event.method == CalendarEvent::Cancel) return "Cancelled";
    const QString status = event.attendees.value(0).status;  // of the one who sends it
    return event.method == CalendarEvent::Reply ? status.left(1) + status.mid(1).toLower() : "";
}

// It says what its calendar says, to the same people.
bool isAsMade(const Row &mail, const Zone &zone) {
    if (Encrypt::isEncrypted(mail["binData"].toByteArray())) return false;
    const CalendarEvent event = readCalendar(mail["binData"].toString(), zone);
    const QString news = newsOf(event);
    const QString head = news.isEmpty() ? news : news + " by " + event.attendees.value(0).name + '\n';
    if (mail["moTextBody"].toString().simplified() != (head + event.description).simplified()) return false;
    QSet<QString> invited = {event.organizer.toLower()};
    for (const Attendee &person : event.attendees) invited << person.address.toLower();
    const QVector<Address> people = readAddresses(mail["moToList"].toString());
    return std::all_of(people.begin(), people.end(),
                       [&](const Address &person) { return invited.contains(person.address.toLower()); });
}

// Behind "When: " or "Where: ", in words or HTML
void correct(QString &text, const QString &label, const QString &before, const QString &now) {
    const QRegularExpression told(label + ": (?:</?(?:b|span)\\b[^>]*>)*(" + QRegularExpression::escape(before) + ')');
    const QRegularExpressionMatch found = told.match(text);
    if (found.hasMatch()) text.replace(found.capturedStart(1), before.size(), now);
}

}  // namespace

void TIM::renewInvitations(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const Zone zone = Zone::of(db);
    auto item = readTimeItem(db, DBID, zone);
    if (!item) return;
    item->timSubject = calledOff(item->timSubject, false);
    for (const Row &mail : unsentMails(w, DBID, calendarFile)) {
        QString words = mail["moTextBody"].toString(), html = mail["moHTMLBody"].toString();
        if (Encrypt::isEncrypted(mail["binData"].toByteArray()) || Encrypt::isEncrypted(html.toUtf8())) continue;
        const CalendarEvent before = readCalendar(mail["binData"].toString(), zone);
        if (before.method != CalendarEvent::Request) continue;
        const Attendee sender = before.attendees.value(0);
        CalendarEvent event = eventOf(db, *item, before.method, {sender.name, sender.address});
        event.description = before.description;
        for (QString *text : {&event.description, &words, &html}) {
            const auto spelled = [&](const QString &said) { return text == &html ? said.toHtmlEscaped() : said; };
            correct(*text, "When", written(before.start), written(event.start));
            correct(*text, "Where", spelled(before.location), spelled(event.location));
        }
        const QByteArray calendar = calendarText(event).toUtf8();
        db.update("binObj", {"binID", mail["binID"]}, {{"binData", calendar}, {"binSize", calendar.size()}});
        Values changed = {{"moTextBody", words}, {"moHTMLBody", html}};
        QVector<Address> invited;
        for (const Attendee &person : before.attendees.mid(1)) invited << Address{person.name, person.address};
        if (mail["moToList"] == writeAddresses(invited))
            changed += {{"moToList", item->timToList}, {"moReceivedByID", item->timToList.section(';', 0, 0)}};
        if (mail["moSubject"] == before.summary) {
            changed += {{"moSubject", event.summary}, {"moDisplayName", event.summary}};
            KVTree::TreeViewNodeSearchByID(w, mail["moID"].toInt())->setText(0, event.summary);
        }
        db.update("MailObj", {"moID", mail["moID"]}, changed);
    }
}

void TIM::SendAndSaveTIM(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabTIMCreateEdit) < 0) return message(w, 3002);
    if (!Mail::takeTyped(gui.txtTIMInvite)) return gui.txtTIMInvite->setFocus();
    const CalendarEvent::Method method = methodOf(gui);
    if (!isOrganizer(gui) && method == CalendarEvent::Request && !ask(w, 3351)) return;
    const Address sender{gui.cbxTIMSender->currentText(), gui.cbxTIMSender->currentData(TypeRole).toString()};
    if (gui.lblTIMOrganizerData->text() == "None" && !sender.address.isEmpty())  // it was made before the account
        gui.lblTIMOrganizerData->setText(sender.address);
    if (!w.Saves->saveNow(gui.stabTIMCreateEdit)) return;
    const int DBID = openObject(gui.stabTIMCreateEdit);
    if (sender.address.size() < 6) return message(w, 3117);
    Database db(w.DBName);
    const Zone zone = Zone::of(db);
    auto item = readTimeItem(db, DBID, zone);
    if (!item) return;
    item->timSubject = calledOff(item->timSubject, false);  // the guests' calendars say so themselves
    if (item->ends < item->starts)
        throw Failure("This item ends before it starts, so no invitation was made. Correct the end, then try again.");

    const bool answers = method == CalendarEvent::Reply;
    if (!answers) tellApart(db, *item);
    CalendarEvent event = eventOf(db, *item, method, sender);
    if (item->timEntryType == "MeetingRequest" && !answers && !item->timToList.contains('@')) return message(w, 3004);
    const QString place = Zone::locationIn(db);
    // What is encrypted here is not for others. They learn when and where.
    const bool isSecret = gui.chkTIMEncrypt->isChecked();
    const QString body = isSecret ? QString() : gui.txtTIMEditor->toHtml();
    event.description = "When: " + written(item->starts) + "\nWhere: " + item->timLocation + "\nTime zone: " + place +
                        "\n\n" + (isSecret ? QString() : wordsOf(*gui.txtTIMEditor->document()));

    const QString news = newsOf(event);
    // Words that are added begin above, on a line of their own.
    const QString answer = news.isEmpty() ? news : "<b>" + news + " by " + sender.name.toHtmlEscaped() + "</b>";
    const QString header =
        QString(
            "<br>%1<hr size=2 width=\"100%\" align=left><b>  When: </b>%2<br><b>  Where: </b>%3<br>"
            "<b>Time zone: </b>%4<hr size=2 width=\"100%\" align=left><br>")
            .arg(answer, written(item->starts), item->timLocation.toHtmlEscaped(), place.toHtmlEscaped());
    const int mail =
        Mail::CreateNewEmail(w, {.subject = (news.isEmpty() ? "" : news + ": ") + item->timSubject,
                                 .to = recipients(db, *item, event, sender),
                                 .parent = DBID,
                                 .sender = sender.address,
                                 .header = header,
                                 .html = body,
                                 .files = {{calendarFile, "text/calendar", calendarText(event).toUtf8()}}});
    if (!mail) return;
    dropOlderDrafts(w, DBID, mail, calendarFile, [&](const Row &older) { return isAsMade(older, zone); });
}

void TIM::nameSending(const Ui_Kavetta &gui) {
    const CalendarEvent::Method method = methodOf(gui);
    const bool isOwnMeeting = gui.cbxTIMType->currentData() == "MeetingRequest" && isOrganizer(gui);
    gui.cbxTIMStatus->setItemText(gui.cbxTIMStatus->findData("Declined"), isOwnMeeting ? GetMsgText(4503) : "Declined");
    gui.btnSendAndSaveTIM->setText(method == CalendarEvent::Reply    ? GetMsgText(3350)
                                   : method == CalendarEvent::Cancel ? GetMsgText(4304)
                                                                     : GetMsgText(2798));
}

void KavettaM::on_btnSendAndSaveTIM_clicked(bool) { TIM::SendAndSaveTIM(*this); }

void KavettaM::on_actionInvite_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item || itemType(item) != Entry::Contact) return;
    const bool isMail = shownPage(*this) == KVGui.stabEmailSend;
    if (!isMail && KVGui.tabMainR->currentWidget() != KVGui.tabTIM) return;
    if (openObject(isMail ? KVGui.stabEmailSend : KVGui.stabTIMCreateEdit) < 0) return message(*this, 3002);
    QLineEdit *people = isMail ? KVGui.txtEmailSendTo : KVGui.txtTIMInvite;
    const int DBID = itemId(item);
    if (!saveFirst(*this, {DBID})) return;
    Database db(DBName);
    const auto contact = readContact(db, DBID);
    if (!contact || !Mail::canGetMail(*this, {{contact->NickName, contact->MailAddress}})) return;
    const QString typed = people->text();  // half a name of somebody else
    people->setText(contactName(contact->NickName) + " <" + contact->MailAddress + '>');
    Mail::takeTyped(people);
    people->setText(typed);
}
