#include "planning/time_page.h"

#include <QCalendarWidget>
#include <QListWidget>
#include <QTextCharFormat>
#include <QTimer>
#include <chrono>

#include "core/kinds.h"
#include "core/names.h"
#include "core/time_item.h"
#include "core/zone.h"
#include "editor/edit.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/addresses.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "tree/objects.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

const Opens timeItems({Entry::TimeItem}, [](KavettaM &w, int DBID) {
    showPage(w, w.KVGui.stabTIMCreateEdit);
    TIM::ShowTIM(w, DBID);
});
const ShowsAll editorCalendar(Entry::TimeItem, TIM::RefreshEditorView);
const ShowsAll viewerCalendar(Entry::TimeItem, TIM::RefreshViewerView);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabTIMCreateEdit,
            .editor = gui.txtTIMEditor,
            .title = gui.txtTIMSubject,
            .savesItself = TIM::SaveTIM,
            .clear = [](KavettaM &w) { w.KVGui.lblTIMOrganizerData->clear(); },
            .besides = {gui.txtTIMInvite, gui.cbxTIMSender, gui.dteTIMCurrentDateTime},
            .lists = {gui.cbxTIMInvited},
            .encrypt = gui.chkTIMEncrypt,
            .type = Entry::TimeItem};
});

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

void enterTimes(const Ui_Kavetta &gui, const QDateTime &starts, const QDateTime &ends) {
    enter(gui.dteTIMStarts, starts);  // the end goes along, so it comes afterwards
    gui.dteTIMStarts->setProperty(Began, shown(gui.dteTIMStarts));
    enter(gui.dteTIMEnds, ends);
}

// An appointment that is moved to another day keeps its length.
void takeEndAlong(const Ui_Kavetta &gui) {
    const QDateTime starts = shown(gui.dteTIMStarts), began = gui.dteTIMStarts->property(Began).toDateTime();
    gui.dteTIMStarts->setProperty(Began, starts);
    if (!starts.isValid()) return;
    QDateTime ends = gui.dteTIMEnds->dateTime().addDays(began.date().daysTo(starts.date()));
    if (ends < starts && began.time() < starts.time()) {  // whoever moves it past its end means all of it
        const QDateTime moved = ends.addSecs(began.time().secsTo(starts.time()));
        ends = moved > starts && moved.date() == starts.date() ? moved : starts.addSecs(3600);
    }
    enter(gui.dteTIMEnds, ends);
}

void showBody(KavettaM &w, const QString &body) {
    QTextEdit *editor = w.KVGui.txtTIMEditor;
    if (!body.contains("<html>") && !Qt::mightBeRichText(body)) return setWords(editor, body);
    showHtml(w, editor, body);
}

void fillPage(KavettaM &w, const TimeItem &item) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.lblTIMOrganizerData->setText(item.timOrganizer);
    gui.cbxTIMType->setCurrentIndex(gui.cbxTIMType->findData(item.timEntryType));
    gui.cbxTIMStatus->setCurrentIndex(gui.cbxTIMStatus->findData(item.timStatus));
    // An invitation is answered by the address that it came to.
    for (const QString &own : {item.timReceivedByID, item.timOrganizer})
        if (const int account = gui.cbxTIMSender->findData(own, TypeRole); account >= 0)
            gui.cbxTIMSender->setCurrentIndex(account);
    gui.txtTIMSubject->setText(item.timSubject);
    gui.txtTIMSubject->home(false);  // of a long one, the beginning shows
    gui.calTIMEdit->setSelectedDate(item.starts.date());
    enterTimes(gui, item.starts, item.ends);
    gui.txtTIMLocation->setText(item.timLocation);
    gui.txtTIMInvite->clear();
    gui.cbxTIMInvited->clear();
    w.ComboBoxFill(gui.cbxTIMInvited, item.timToList);
    TIM::nameSending(gui);
}

// Its organizer may have moved the open item behind the page. What the user is writing there stays.
const char Stored[] = "stored";  // when that was, as the page knows it
const ShowsAll openItem(Entry::TimeItem, [](KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    Database db(w.DBName);
    const auto item = readTimeItem(db, openObject(gui.stabTIMCreateEdit), zoneOf(gui));
    if (!item || item->timDateSend == gui.stabTIMCreateEdit->property(Stored)) return;
    if (!isChanged(w, gui.stabTIMCreateEdit)) return TIM::ShowTIM(w, item->timID);
    gui.stabTIMCreateEdit->setProperty(Stored, item->timDateSend);
    gui.txtTIMSubject->setText(item->timSubject);
    gui.txtTIMLocation->setText(item->timLocation);
    enterTimes(gui, item->starts, item->ends);
});

void mark(KavettaM &w, QCalendarWidget *calendar) {
    calendar->setDateTextFormat(QDate(), QTextCharFormat());  // takes all marks away
    QTextCharFormat busy;
    busy.setFontItalic(calendar->locale().zeroDigit() == '0');  // many fonts have no other digits in italics
    busy.setFontStrikeOut(true);
    Database db(w.DBName);
    for (const QDate &day : daysWithItems(db, calendar->yearShown(), calendar->monthShown(), zoneOf(w.KVGui)))
        calendar->setDateTextFormat(day, busy);
}

QString clockText(const QTime &time) { return QLocale::c().toString(time, "HHmm"); }

void listDay(KavettaM &w, const QVector<DayEntry> &entries) {
    QListWidget *list = w.KVGui.lstTIMView;
    list->clear();
    QFont bold;
    bold.setBold(true);
    for (const DayEntry &entry : entries) {
        const QString starts = clockText(entry.starts), ends = clockText(entry.ends);
        for (const QString &text : {starts, "    " + entry.timSubject, ends, QString(91, '_')}) {
            auto *row = new QListWidgetItem(text, list);
            row->setData(IdRole, entry.timID);
            if (text == starts || text == ends) row->setFont(bold);
        }
    }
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

}  // namespace

bool isOrganizer(const Ui_Kavetta &gui) {
    const QString organizer = gui.lblTIMOrganizerData->text();
    return organizer.isEmpty() || organizer == "None" ||
           gui.cbxTIMSender->findData(organizer, TypeRole, Qt::MatchFixedString) >= 0;
}

Zone zoneOf(const Ui_Kavetta &gui) {
    return Zone(gui.txtOSEnvTZLocation->text(), gui.txtOSEnvTZHourOffset->text().toInt(),
                gui.txtOSEnvTZMinuteOffset->text().toInt());
}

void TIM::RefreshEditorView(KavettaM &w) { mark(w, w.KVGui.calTIMEdit); }
void TIM::RefreshViewerView(KavettaM &w) {
    mark(w, w.KVGui.calTIMView);
    // The list stands beside the chosen day, also when nobody has clicked on it.
    Database db(w.DBName);
    listDay(w, timeItemsOf(db, w.KVGui.calTIMView->selectedDate(), zoneOf(w.KVGui)));
}

void TIM::ShowTIM(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!mayLeave(w, gui.stabTIMCreateEdit)) return;
    Database db(w.DBName);
    const auto item = readTimeItem(db, DBID, zoneOf(gui));
    const auto body = item ? Decrypt::DecryptText(w, DBID, item->timHTMLBody.toUtf8()) : std::nullopt;
    if (!body) return;
    fillPage(w, *item);
    gui.chkTIMEncrypt->setChecked(!body->password.isEmpty());
    showBody(w, body->html);
    gui.stabTIMCreateEdit->setProperty(Stored, item->timDateSend);
    setOpenObject(gui.stabTIMCreateEdit, item->timID);
}

void TIM::CreateNewTIM(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const auto typed = prompt(w, GetMsgText(3106));
    if (!typed || !mayLeave(w, gui.stabTIMCreateEdit)) return;
    const QString name = NameSanatize(*typed);
    const QDate day = gui.calTIMEdit->selectedDate();
    const QDateTime now = QDateTime::currentDateTime();
    const auto microseconds =
        std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch());
    const Zone zone = zoneOf(gui);

    showPage(w, gui.stabTIMCreateEdit);
    setOpenObject(gui.stabTIMCreateEdit, 0);  // first: if the new one can't be stored, the old one isn't an empty page
    gui.txtTIMEditor->clear();
    gui.txtTIMEditor->setAcceptRichText(true);
    setWords(gui.txtTIMEditor, name);
    Edit::EnforceFontSettings(w, gui.txtTIMEditor);
    enter(gui.dteTIMCurrentDateTime, QDateTime(day, now.time()));
    TimeItem item;
    item.starts = zone.at(day, QTime(8, 0));
    item.ends = zone.at(day, QTime(17, 0));
    item.timSubject = datedName(day, name);
    item.timOrganizer = gui.cbxTIMSender->currentData(TypeRole).toString();
    if (item.timOrganizer.isEmpty()) item.timOrganizer = "None";
    item.timSendByID = item.timReceivedByID = item.timOrganizer;
    item.timDateSend = timeStamp(QDateTime(day, now.time()));
    item.timTextBody = gui.txtTIMEditor->toPlainText();
    item.timHTMLBody = gui.txtTIMEditor->toHtml();
    item.timUID = "KavettaTIM" + QLocale::c().toString(now, "yyyyMMMddHHmm") +
                  QString::number(microseconds.count() % 1000000).rightJustified(6, '0');
    const int root = KVTree::TreeViewNodeSearchByID(w, Root::TimeItems) ? Root::TimeItems : Root::New;
    Database db(w.DBName);
    const Object added = addTimeItem(db, root, item);
    showMade(w, added, "_tim.png");
    setOpenObject(gui.stabTIMCreateEdit, added.id);
    ShowTIM(w, added.id);
    RefreshEditorView(w);
    RefreshViewerView(w);
    QTimer::singleShot(100, gui.dteTIMStarts, [start = gui.dteTIMStarts] {  // once the window is active again
        start->setFocus();
        start->setSelectedSection(QDateTimeEdit::HourSection);  // the next thing that a person knows
    });
}

void TIM::SaveTIM(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const int DBID = openObject(gui.stabTIMCreateEdit);
    if (DBID < 0) return message(w, 3002);
    const Zone zone = zoneOf(gui);
    const QDateTime now = QDateTime::currentDateTime();
    enter(gui.dteTIMCurrentDateTime, now);
    takeEndAlong(gui);

    Mail::takeTyped(gui.txtTIMInvite);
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
    Database db(w.DBName);
    const Encrypt::PageText text = Encrypt::textOf(w, db, gui.stabTIMCreateEdit);
    item.timTextBody = text.words;
    item.timHTMLBody = text.html;
    const auto before = readTimeItem(db, DBID, zone);
    const bool isOff = item.timStatus == "Declined";
    const bool wasOff = before && before->timStatus == "Declined";
    if (isOrganizer(gui) && item.timEntryType == "MeetingRequest" && (isOff || wasOff))
        item.timSubject = calledOff(item.timSubject, isOff);
    const auto days = db.transaction([&] {
        text.storeFiles();
        const auto changed = saveTimeItem(db, item, zone);
        if (!changed)
            throw Failure(
                "This item is no longer in the database, so it was not saved. Copy its text into a new time item.");
        return changed;
    });
    gui.txtTIMSubject->setText(item.timSubject);
    gui.stabTIMCreateEdit->setProperty(Stored, item.timDateSend);
    setOpenObject(gui.stabTIMCreateEdit, DBID);
    QTreeWidgetItem *shown = KVTree::TreeViewNodeSearchByID(w, DBID);
    if (!shown) {
        const Object object{DBID, Root::TimeItems, Entry::TimeItem, item.timSubject};
        journal(db, object);
        shown = showNew(w, object, "_tim.png");
    }
    shown->setText(0, item.timSubject);
    gui.tvKavetta->goTo(shown);
    showDays(w, *days);
    RefreshEditorView(w);
    RefreshViewerView(w);
    tellSaved(w, item.timSubject);
}

void TIM::GetTIMDataForSelectedDate(KavettaM &w, Calendar calendar) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    const QDate day = (calendar == Calendar::Editor ? gui.calTIMEdit : gui.calTIMView)->selectedDate();
    Database db(w.DBName);
    const QVector<DayEntry> entries = timeItemsOf(db, day, zoneOf(gui));
    if (calendar == Calendar::Viewer) listDay(w, entries);
    if (entries.isEmpty()) return;
    QTreeWidgetItem *last = KVTree::TreeViewNodeSearchByID(w, entries.last().timID);
    if (!last) return;
    gui.tabMainL->setCurrentWidget(gui.tabTreeView);
    gui.tvKavetta->goTo(last);
    gui.tvKavetta->scrollToItem(last);
    if (calendar == Calendar::Viewer) return;
    QStringList blocks;
    for (const DayEntry &entry : entries)
        blocks << clockText(entry.starts) + "<br>&nbsp;&nbsp;&nbsp;&nbsp;" + entry.timSubject.toHtmlEscaped() + "<br>" +
                      clockText(entry.ends) + "<br>" + QString(46, '_');
    const int most = 7;  // as many as a small screen holds
    QString html = blocks.mid(0, most).join("<br>");
    if (blocks.size() > most)
        html += QString("<br>and %1 more. The page View lists all of a day.").arg(blocks.size() - most);
    messageHtml(w, html, "TIM/Agenda event details");
}

void KavettaM::on_actionNewTIM_triggered(bool) { TIM::CreateNewTIM(*this); }
void KavettaM::on_xbtnNewTIM_clicked(bool) { TIM::CreateNewTIM(*this); }
void KavettaM::on_btnNewTIM_clicked(bool) {  // beside the viewer's calendar, so it means the day that is chosen there
    KVGui.calTIMEdit->setSelectedDate(KVGui.calTIMView->selectedDate());
    TIM::CreateNewTIM(*this);
}
void KavettaM::on_btnCreateNewTIM_clicked(bool) { TIM::CreateNewTIM(*this); }
void KavettaM::on_btnSaveTIM_clicked(bool) { TIM::SaveTIM(*this); }
void KavettaM::on_btnTIMDelete_clicked(bool) { deleteShown(*this, KVGui.stabTIMCreateEdit); }

void KavettaM::on_cbxTIMSender_activated(int) {
    if (!DBOpenWentFine) return;
    // Whoever answers an invitation doesn't become its organizer.
    if (isOrganizer(KVGui)) KVGui.lblTIMOrganizerData->setText(KVGui.cbxTIMSender->currentData(TypeRole).toString());
}

void KavettaM::on_btnGetCurrentDateTime_clicked(bool) {
    KVGui.calTIMEdit->showToday();
    const QDateTime now = QDateTime::currentDateTime();
    enterTimes(KVGui, now, now);
    enter(KVGui.dteTIMCurrentDateTime, now);
}
void KavettaM::on_btnTIMGetCurrentDateTime_clicked(bool) {
    enter(KVGui.dteTIMCurrentDateTime, QDateTime::currentDateTime());
    KVGui.calTIMEdit->showToday();
}
void KavettaM::on_dteTIMStarts_dateChanged() {
    if (!KVGui.dteTIMStarts->hasFocus()) takeEndAlong(KVGui);  // there, half of a date may have been typed
}
void KavettaM::on_dteTIMStarts_editingFinished() { takeEndAlong(KVGui); }

void KavettaM::on_calTIMEdit_clicked() {
    TIM::GetTIMDataForSelectedDate(*this, TIM::Calendar::Editor);
    // Looking at another day moves nothing, though whoever has just made an appointment may think so.
    const QDate day = KVGui.calTIMEdit->selectedDate();
    const bool isItsDay = day >= KVGui.dteTIMStarts->date() && day <= KVGui.dteTIMEnds->date();
    if (openObject(KVGui.stabTIMCreateEdit) > 0 && !isItsDay)
        statusBar()->showMessage(GetMsgText(5100).replace("_Title_", KVGui.txtTIMSubject->text()), 10000);
}
void KavettaM::on_calTIMView_clicked() { TIM::GetTIMDataForSelectedDate(*this, TIM::Calendar::Viewer); }
void KavettaM::on_calTIMEdit_currentPageChanged() {
    if (DBOpenWentFine) TIM::RefreshEditorView(*this);
}
void KavettaM::on_calTIMView_currentPageChanged() {
    if (DBOpenWentFine) TIM::RefreshViewerView(*this);
}
void KavettaM::on_lstTIMView_clicked() {
    const QListWidgetItem *row = KVGui.lstTIMView->currentItem();
    const int DBID = row ? row->data(IdRole).toInt() : 0;
    if (DBID <= 0) return;
    KVGui.stabTIM->setCurrentWidget(KVGui.stabTIMCreateEdit);
    TIM::ShowTIM(*this, DBID);
}

void KavettaM::on_actionInvite_triggered(bool) {
    const QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item || itemType(item) != Entry::Contact) return;
    const QWidget *shown = KVGui.tabMainR->currentWidget();
    QComboBox *people = shown == KVGui.tabTIM ? KVGui.cbxTIMInvited
                        : shown == KVGui.tabEmail && KVGui.stabEmail->currentWidget() == KVGui.stabEmailSend
                            ? KVGui.cbxEmailSendTo
                            : nullptr;
    if (!people) return;
    Database db(DBName);
    const auto contact = readContact(db, itemId(item));
    if (!contact || !Mail::canGetMail(*this, {{contact->NickName, contact->MailAddress}})) return;
    ComboBoxFill(people, ComboBox2List(people) + ';' + writeAddresses({{contact->NickName, contact->MailAddress}}));
}
