#include "planning/time_page.h"

#include <QCalendarWidget>
#include <QTimer>
#include <chrono>

#include "core/ical.h"
#include "core/kinds.h"
#include "core/long_text.h"
#include "core/names.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "editor/edit.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "planning/older_drafts.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

// A field that shows no date stands at its first one.
QDateTime shown(const QDateTimeEdit *field) {
    return field->dateTime() == field->minimumDateTime() ? QDateTime() : field->dateTime();
}
QDateTime entered(const Zone &zone, const QDateTimeEdit *field) {
    const QDateTime moment = shown(field);
    return moment.isValid() ? zone.at(moment.date(), moment.time()) : moment;
}
void enter(QDateTimeEdit *field, const QDateTime &moment) {
    // What nobody can read shows as no date, and not as that of the item before.
    if (moment.date() <= field->minimumDate()) return field->setDateTime(field->minimumDateTime());
    field->setDateTime(moment);
}

// When it began before the user typed; the fields themselves don't know.
constexpr char Began[] = "began";

// An appointment that is moved to another day keeps its length.
void takeEndAlong(const Ui_Kavetta &gui) {
    const QDateTime starts = shown(gui.dteTIMStarts), began = gui.dteTIMStarts->property(Began).toDateTime();
    gui.dteTIMStarts->setProperty(Began, starts);
    if (!starts.isValid()) return;
    QDateTime ends = gui.dteTIMEnds->dateTime().addDays(began.date().daysTo(starts.date()));
    if (ends <= starts && began.time() < starts.time()) {  // whoever moves it past its end means all of it
        const QDateTime moved = ends.addSecs(began.time().secsTo(starts.time()));
        ends = moved > starts && moved.date() == starts.date() ? moved : starts.addSecs(3600);
    }
    enter(gui.dteTIMEnds, ends);
}

void show(KavettaM &w, const TimeItem &item) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.lblTIMOrganizerData->setText(item.timOrganizer);
    // Whoever sends an invitation can name anybody as its organizer.
    const QString sender = Database(w.DBName)
                               .value(
                                   "select mcMailAddress from MailContacts join TIMObj on timBelongsToID=mcID "
                                   "where timID=:DBID",
                                   {{"DBID", item.timID}})
                               .toString();
    gui.lblTIMSentByData->setText(withAddress({}, sender));
    for (QLabel *label : {gui.lblTIMSentBy, gui.lblTIMSentByData})
        label->setVisible(!sender.isEmpty() && sender.compare(item.timOrganizer, Qt::CaseInsensitive) != 0);
    gui.cbxTIMType->setCurrentIndex(gui.cbxTIMType->findData(item.timEntryType));
    gui.cbxTIMStatus->setCurrentIndex(gui.cbxTIMStatus->findData(item.timStatus));
    // An invitation is answered by the address that it came to.
    for (const QString &own : {item.timReceivedByID, item.timOrganizer})
        if (const int account = gui.cbxTIMSender->findData(own, TypeRole); account >= 0)
            gui.cbxTIMSender->setCurrentIndex(account);
    gui.txtTIMSubject->setText(item.timSubject);
    enter(gui.dteTIMStarts, item.starts);
    enter(gui.dteTIMEnds, item.ends);
    gui.txtTIMLocation->setText(item.timLocation);
    w.ComboBoxFill(gui.cbxTIMInvited, item.timToList);
    gui.chkTIMEncrypt->setChecked(Encrypt::isEncrypted(item.timHTMLBody.toUtf8()));
    TIM::nameSending(gui);
}

// The user may change his time zone while the page shows the clock of the one before.
const char Clock[] = "clock";
Zone clockOf(const Ui_Kavetta &gui, Database &db) {
    return Zone::of(db).named(gui.stabTIMCreateEdit->property(Clock).toString());
}

Fill read(KavettaM &w, int DBID) {
    if (DBID == 0) return [&w] { w.KVGui.lblTIMOrganizerData->clear(); };
    Database db(w.DBName);
    const Zone zone = Zone::of(db);
    const auto item = readTimeItem(db, DBID, zone);
    if (!item) throw Failure("This item is no longer in the database.");
    auto body = Decrypt::DecryptText(w, DBID, item->timHTMLBody.toUtf8());
    if (!body) return {};
    // Earlier versions took in descriptions of any length. One in which the user has written stays whole.
    if (item->timHTMLBody == Qt::convertFromPlainText(item->timTextBody, Qt::WhiteSpaceNormal))
        body->html = withoutFlood(body->html, TextForm::Html);
    const bool isPlain = !body->html.contains("<html>") && !Qt::mightBeRichText(body->html);
    const TextWithPictures text = isPlain ? TextWithPictures{body->html, {}} : readPictures(w, body->html);
    const QDate day = item->starts.isValid() ? item->starts.date() : w.KVGui.calTIMEdit->selectedDate();
    const QSet<QDate> busy = daysWithItems(db, day.year(), day.month(), zone);
    return [&w, item = *item, isPlain, text, clock = zone.name(), day, busy] {
        show(w, item);
        isPlain ? setWords(w.KVGui.txtTIMEditor, text.html) : showHtml(w.KVGui.txtTIMEditor, text);
        w.KVGui.calTIMEdit->setSelectedDate(day);
        TIM::mark(w.KVGui.calTIMEdit, busy);  // it may show another month now
        w.KVGui.stabTIMCreateEdit->setProperty(Clock, clock);
    };
}

void showDays(KavettaM &w, const ChangedDays &days) {
    for (const Object &day : days.added) showNew(w, day, "_tim.png");
    for (const Object &day : days.renamed)
        if (QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, day.id)) item->setText(0, day.name);
    QVector<Object> empty;
    for (const Object &day : days.left) {
        const QTreeWidgetItem *item = KVTree::TreeViewNodeSearchByID(w, day.id);
        if (!item || item->childCount() == 0) empty << day;
    }
    if (!empty.isEmpty()) KVObject::Remove(w, empty);
}

// To any of its days, as all of them may move
QSet<int> unsentInvitations(KavettaM &w, int DBID) {
    Database db(w.DBName);
    QSet<int> mails;
    for (const int day : daysOf(db, DBID))
        for (const Row &mail : unsentMails(w, day, calendarFile)) mails << mail["moID"].toInt();
    return mails;
}

int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!saveFirst(w, unsentInvitations(w, DBID))) return 0;
    const QDateTime now = QDateTime::currentDateTime();
    enter(gui.dteTIMCurrentDateTime, now);
    takeEndAlong(gui);
    const QDateTime starts = shown(gui.dteTIMStarts), ends = shown(gui.dteTIMEnds);
    if (starts.isValid() && ends.isValid() && ends.date() < starts.date())  // it is stored on its first day
        enter(gui.dteTIMEnds, {starts.date(), ends.time(), Qt::UTC});

    Database db(w.DBName);
    const Zone zone = clockOf(gui, db);
    TimeItem item;
    item.timID = DBID;
    item.timEntryType = gui.cbxTIMType->currentData().toString();
    item.timStatus =
        gui.cbxTIMStatus->currentIndex() < 0 ? "RequestNeedsAction" : gui.cbxTIMStatus->currentData().toString();
    item.starts = entered(zone, gui.dteTIMStarts);
    item.ends = entered(zone, gui.dteTIMEnds);
    item.timSubject = gui.txtTIMSubject->text();
    item.timLocation = gui.txtTIMLocation->text();
    item.timOrganizer = gui.lblTIMOrganizerData->text();
    item.timSendByID = gui.cbxTIMSender->currentData(TypeRole).toString();
    item.timToList = w.ComboBox2List(gui.cbxTIMInvited);
    item.timDateSend = timeStamp(now);
    auto before = readTimeItem(db, DBID, zone);
    const bool isSecret = gui.chkTIMEncrypt->isChecked();
    const auto wasSecret = [&] { return before && Encrypt::isEncrypted(before->timHTMLBody.toUtf8()); };
    bool isClosed = true;
    if (isSecret && !wasSecret() && daysOf(db, DBID).size() > 1) {  // whoever closes one day means all
        const QString password = Encrypt::passwordOf(w, db, DBID, Entry::TimeItem);
        isClosed = Encrypt::EncryptTreeItem(w, DBID, Entry::TimeItem, password);
        before = readTimeItem(db, DBID, zone);
    }
    const Encrypt::PageText text = Encrypt::textOf(w, db, gui.stabTIMCreateEdit);  // tells when there is no password
    if (!isClosed) throw Failure(GetMsgHTML(3023), Failure::Html);
    // A text that nobody has touched stays that of all days.
    const bool isSame = before && isSecret == wasSecret() && !gui.txtTIMEditor->document()->isModified();
    item.timTextBody = isSame ? before->timTextBody : text.words;
    item.timHTMLBody = isSame ? before->timHTMLBody : text.html;
    const bool isOff = item.timStatus == "Declined";
    const bool wasOff = before && before->timStatus == "Declined";
    if (isOrganizer(gui) && item.timEntryType == "MeetingRequest" && (isOff || wasOff))
        item.timSubject = calledOff(item.timSubject, isOff);
    const auto days = db.transaction([&] {
        text.storeFiles();
        return saveTimeItem(db, item, zone).value_or(ChangedDays());
    });
    gui.txtTIMSubject->setText(item.timSubject);
    // Whoever only looks at another day stays there.
    if (before && before->starts.date() != item.starts.date()) gui.calTIMEdit->setSelectedDate(item.starts.date());
    QTreeWidgetItem *shown = KVTree::TreeViewNodeSearchByID(w, item.timID);
    if (!shown) {
        const Object object{item.timID, Root::TimeItems, Entry::TimeItem, item.timSubject};
        journal(db, object);
        shown = showNew(w, object, "_tim.png");
    }
    shown->setText(0, item.timSubject);
    gui.tvKavetta->goTo(shown);
    showDays(w, days);
    for (const int day : daysOf(db, item.timID)) TIM::renewInvitations(w, day);
    fillAgain(w, {Entry::TimeItem});
    return item.timID;
}

const Opens timeItems({Entry::TimeItem}, TIM::ShowTIM);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabTIMCreateEdit,
            .editor = gui.txtTIMEditor,
            .title = gui.txtTIMSubject,
            .read = read,
            .save = save,
            .besides = {gui.cbxTIMSender, gui.dteTIMCurrentDateTime},
            .lists = {gui.cbxTIMInvited},
            .waiting = {gui.txtTIMInvite},
            .encrypt = gui.chkTIMEncrypt,
            .type = Entry::TimeItem};
});

}  // namespace

void TIM::connectPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    for (QComboBox *choice : {gui.cbxTIMType, gui.cbxTIMStatus})
        QObject::connect(choice, qOverload<int>(&QComboBox::currentIndexChanged), gui.btnSendAndSaveTIM,
                         [&gui] { nameSending(gui); });
    QObject::connect(&w, &KavettaM::pageSettled, gui.stabTIMCreateEdit, [&gui](const QWidget *page) {
        if (page != gui.stabTIMCreateEdit) return;
        gui.dteTIMStarts->setProperty(Began, shown(gui.dteTIMStarts));
        nameSending(gui);
    });
}

bool isOrganizer(const Ui_Kavetta &gui) {
    const QString organizer = gui.lblTIMOrganizerData->text();
    return organizer.isEmpty() || organizer == "None" ||
           gui.cbxTIMSender->findData(organizer, TypeRole, Qt::MatchFixedString) >= 0;
}

void TIM::ShowTIM(KavettaM &w, int DBID) {
    Database db(w.DBName);
    const auto item = readTimeItem(db, DBID, {});  // an answer leads to its invitation
    turnTo(w, w.KVGui.stabTIMCreateEdit, item ? item->timID : DBID);
}

void TIM::changeZone(KavettaM &w) {
    QWidget *page = w.KVGui.stabTIMCreateEdit;
    const int open = openObject(page);
    if (open > 0 && follow(w, page, 0)) follow(w, page, open);  // what is being written keeps the clock that it shows
    fillAgain(w, {Entry::TimeItem});
}

void TIM::CreateNewTIM(KavettaM &w, const QDate &day) {
    const Ui_Kavetta &gui = w.KVGui;
    const QDateTime now = QDateTime::currentDateTime();
    const auto ask = [&] { return prompt(w, GetMsgText(3106)); };
    const auto make = [&](const QString &typed) {
        const QString name = NameSanatize(typed);
        const auto microseconds =
            std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch());
        Database db(w.DBName);
        const Zone zone = Zone::of(db);
        TimeItem item;
        item.starts = zone.at(day, QTime(8, 0));
        item.ends = zone.at(day, QTime(17, 0));
        item.timSubject = datedName(day, name);
        item.timOrganizer = gui.cbxTIMSender->currentData(TypeRole).toString();
        if (item.timOrganizer.isEmpty()) item.timOrganizer = "None";
        item.timSendByID = item.timReceivedByID = item.timOrganizer;
        item.timDateSend = timeStamp(QDateTime(day, now.time()));
        item.timTextBody = name;
        item.timHTMLBody = Edit::newText(w, name.toHtmlEscaped());
        item.timUID = "KavettaTIM" + QLocale::c().toString(now, "yyyyMMMddHHmm") +
                      QString::number(microseconds.count() % 1000000).rightJustified(6, '0');
        const int root = KVTree::TreeViewNodeSearchByID(w, Root::TimeItems) ? Root::TimeItems : Root::New;
        const Object added = addTimeItem(db, root, item);
        showMade(w, added, "_tim.png");
        return added;
    };
    if (!turnToNew(w, gui.stabTIMCreateEdit, ask, make)) return;
    enter(gui.dteTIMCurrentDateTime, QDateTime(day, now.time(), Qt::UTC));
    fillAgain(w, {Entry::TimeItem});
    // The window gets the keyboard only later, and with the first one it gets, Qt would go on to the year.
    QFocusEvent first(QEvent::FocusIn);
    QCoreApplication::sendEvent(gui.dteTIMStarts, &first);
    gui.dteTIMStarts->setFocus();
    gui.dteTIMStarts->setSelectedSection(QDateTimeEdit::HourSection);  // the next thing that a person knows
}

// From another page, nobody sees which day is chosen.
static QDate dayInView(const Ui_Kavetta &gui) {
    for (const QCalendarWidget *calendar : {gui.calTIMEdit, gui.calTIMView})
        if (calendar->isVisible()) return calendar->selectedDate();
    return QDate::currentDate();
}
void KavettaM::on_actionNewTIM_triggered(bool) { TIM::CreateNewTIM(*this, dayInView(KVGui)); }
void KavettaM::on_xbtnNewTIM_clicked(bool) { TIM::CreateNewTIM(*this, dayInView(KVGui)); }
void KavettaM::on_btnNewTIM_clicked(bool) { TIM::CreateNewTIM(*this, KVGui.calTIMView->selectedDate()); }
void KavettaM::on_btnCreateNewTIM_clicked(bool) { TIM::CreateNewTIM(*this, KVGui.calTIMEdit->selectedDate()); }
void KavettaM::on_btnSaveTIM_clicked(bool) { savePage(*this, KVGui.stabTIMCreateEdit); }
void KavettaM::on_btnTIMDelete_clicked(bool) { deleteShown(*this, KVGui.stabTIMCreateEdit); }

void KavettaM::on_cbxTIMSender_activated(int) {
    if (openObject(KVGui.stabTIMCreateEdit) < 0) return;
    // Whoever answers an invitation doesn't become its organizer.
    if (isOrganizer(KVGui)) KVGui.lblTIMOrganizerData->setText(KVGui.cbxTIMSender->currentData(TypeRole).toString());
}

void KavettaM::on_btnGetCurrentDateTime_clicked(bool) {
    KVGui.calTIMEdit->showToday();
    enter(KVGui.dteTIMCurrentDateTime, QDateTime::currentDateTime());
    if (openObject(KVGui.stabTIMCreateEdit) < 0) return;
    Database db(DBName);
    const QDateTime now = clockOf(KVGui, db).local(QDateTime::currentDateTime());
    enter(KVGui.dteTIMStarts, now);  // the end goes along, so it comes afterwards
    KVGui.dteTIMStarts->setProperty(Began, shown(KVGui.dteTIMStarts));
    enter(KVGui.dteTIMEnds, now);
}
void KavettaM::on_btnTIMGetCurrentDateTime_clicked(bool) {
    enter(KVGui.dteTIMCurrentDateTime, QDateTime::currentDateTime());
    KVGui.calTIMEdit->showToday();
}
void KavettaM::on_dteTIMStarts_dateChanged() {
    if (!KVGui.dteTIMStarts->hasFocus()) takeEndAlong(KVGui);  // there, half of a date may have been typed
}
void KavettaM::on_dteTIMStarts_editingFinished() { takeEndAlong(KVGui); }
