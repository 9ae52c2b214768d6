// A time item goes to other people as an email with a calendar text, which their calendar programs read.
#include <QCalendarWidget>

#include "core/html.h"
#include "core/ical.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "editor/show_html.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "planning/attachment.h"
#include "planning/time_page.h"
#include "tree/copy.h"
#include "tree/tree.h"

namespace {

QString startOf(const TimeItem &item) { return QLocale::c().toString(item.starts, "dd MMM yyyy, HH:mm"); }

bool isAnswer(const QString &timEntryType, const QString &timStatus) {
    return timEntryType == "MeetingRequest" && (timStatus == "Accepted" || timStatus == "Declined");
}
bool isAnswer(const Ui_Kavetta &gui) {
    return isAnswer(gui.cbxTIMType->currentData().toString(), gui.cbxTIMStatus->currentData().toString());
}

// Requests go to the invited people. An answer goes to the organizer alone, whose calendar waits for it.
CalendarEvent eventOf(const TimeItem &item, const Address &sender) {
    CalendarEvent event;
    event.UID = item.timUID;
    event.summary = item.timSubject;
    event.location = item.timLocation;
    event.organizer = item.timOrganizer;
    event.start = item.starts;
    event.end = item.ends;
    event.stamp = QDateTime::currentDateTime();
    const bool isMeeting = item.timEntryType == "MeetingRequest";
    const bool answers = isAnswer(item.timEntryType, item.timStatus);
    if (answers) event.method = CalendarEvent::Reply;
    const QString status = answers ? item.timStatus.toUpper() : isMeeting ? "NEEDS-ACTION" : "ACCEPTED";
    event.attendees << Attendee{sender.name, sender.address, status, isMeeting};
    if (isMeeting && !answers)
        for (const Address &person : readAddresses(item.timToList))
            if (person.address.compare(sender.address, Qt::CaseInsensitive) != 0)
                event.attendees << Attendee{person.name, person.address, "NEEDS-ACTION"};
    return event;
}

// An organizer who has moved the meeting takes no answer to what was before.
int answeredChange(Database &db, const TimeItem &item, const Zone &zone) {
    const QString invitation =
        db.value("select timData from TIMObj where timUID = :UID and timProjectID = timID", {{"UID", item.timUID}})
            .toString();
    try {
        return readCalendar(invitation, zone).sequence;
    } catch (const Failure &) {
        return 0;  // it came from no calendar program
    }
}

QVector<Address> recipients(Database &db, const TimeItem &item, const CalendarEvent &event, const Address &sender) {
    const auto organizer = GetContactByEmailAddress(db, item.timOrganizer);
    const Address person{organizer ? organizer->NickName : item.timOrganizer, item.timOrganizer};
    if (event.method == CalendarEvent::Reply) return {person};
    QVector<Address> people = readAddresses(item.timToList);
    if (organizer && item.timOrganizer.compare(sender.address, Qt::CaseInsensitive) != 0) people << person;
    return people;
}

}  // namespace

void TIM::SendAndSaveTIM(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.stabTIMCreateEdit);
    if (DBID < 0) return message(w, 3002);
    if (!Mail::takeTyped(gui.txtTIMInvite)) return gui.txtTIMInvite->setFocus();
    if (!isOrganizer(gui) && !isAnswer(gui) && !ask(w, 3351)) return;
    SaveTIM(w);
    if (isChanged(w, gui.stabTIMCreateEdit)) return;  // it could not be saved, and the user knows why
    const Address sender{gui.cbxTIMSender->currentText(), gui.cbxTIMSender->currentData(TypeRole).toString()};
    if (sender.address.size() < 6) return message(w, 3117);
    Database db(w.DBName);
    const auto item = readTimeItem(db, DBID, zoneOf(gui));
    if (!item) return;
    if (item->ends < item->starts)
        throw Failure("This item ends before it starts, so no invitation was made. Correct the end, then try again.");

    CalendarEvent event = eventOf(*item, sender);
    if (item->timEntryType == "MeetingRequest" && event.method == CalendarEvent::Request &&
        !item->timToList.contains('@'))
        return message(w, 3004);
    if (event.method == CalendarEvent::Reply) event.sequence = answeredChange(db, *item, zoneOf(gui));
    const QString zone = gui.txtOSEnvTZLocation->text();
    // What is encrypted here is not for others. They learn when and where.
    const bool isSecret = gui.chkTIMEncrypt->isChecked();
    const QString body = isSecret ? QString() : gui.txtTIMEditor->toHtml();
    event.description = "When: " + startOf(*item) + "\nWhere: " + item->timLocation + "\nTime zone: " + zone + "\n\n" +
                        (isSecret ? QString() : wordsOf(*gui.txtTIMEditor->document()));

    const QString answer = event.method == CalendarEvent::Reply ? item->timStatus : QString();
    const int mail = Mail::CreateNewEmail(w, (answer.isEmpty() ? "" : answer + ": ") + item->timSubject,
                                          recipients(db, *item, event, sender), DBID);
    if (mail < 0) return;
    gui.cbxEmailSender->setCurrentIndex(gui.cbxTIMSender->currentIndex());
    showHtml(w, gui.txtEmailEditor, withOwnPictures(w, mail, body));
    QTextCursor top(gui.txtEmailEditor->document());
    if (!answer.isEmpty()) top.insertHtml("<b>" + answer + " by " + sender.name.toHtmlEscaped() + "</b>");
    top.insertHtml(QString("<hr size=2 width=\"100%\" align=left><b>  When: </b>%1<br><b>  Where: </b>%2<br>"
                           "<b>Time zone: </b>%3<hr size=2 width=\"100%\" align=left><br>")
                       .arg(startOf(*item), item->timLocation.toHtmlEscaped(), zone.toHtmlEscaped()));
    attachToMail(w, mail, "KavettaMeetingRequest.ics", "text/calendar", calendarText(event).toUtf8());
    Mail::SaveEmail(w);
}

void TIM::connectPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    for (QComboBox *choice : {gui.cbxTIMType, gui.cbxTIMStatus})
        QObject::connect(choice, qOverload<int>(&QComboBox::currentIndexChanged), gui.btnSendAndSaveTIM,
                         [&gui] { gui.btnSendAndSaveTIM->setText(GetMsgText(isAnswer(gui) ? 3350 : 2798)); });
}

void KavettaM::on_btnSendAndSaveTIM_clicked(bool) { TIM::SendAndSaveTIM(*this); }
