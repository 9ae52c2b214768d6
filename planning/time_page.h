#pragma once

#include <QDate>
#include <QSet>

class KavettaM;
class QCalendarWidget;
struct Ui_Kavetta;

// The page with one appointment, and the calendars
namespace TIM {

void CreateNewTIM(KavettaM &w, const QDate &day);  // asks for the name
void ShowTIM(KavettaM &w, int DBID);
void SendAndSaveTIM(KavettaM &w);  // and opens an email with the invitation, or with the answer to one
// Those that haven't left yet say when and where the item is now. What the user has written there stays.
void renewInvitations(KavettaM &w, int DBID);
void nameSending(const Ui_Kavetta &gui);  // on its button: whether it invites, answers or calls off
void connectPage(KavettaM &w);
void changeZone(KavettaM &w);  // after another one was stored

enum class Calendar { Editor, Viewer };
void GetTIMDataForSelectedDate(KavettaM &w, Calendar calendar);  // shows what the chosen day holds

void mark(QCalendarWidget *calendar, const QSet<QDate> &days);
// Mark the days that hold something in the month that is shown.
void RefreshEditorView(KavettaM &w);
void RefreshViewerView(KavettaM &w);

}  // namespace TIM

bool isOrganizer(const Ui_Kavetta &gui);  // whether the open item is the user's own, and not an invitation to him
