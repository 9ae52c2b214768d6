#include "mail/mails.h"

#include <QLocale>
#include <QSqlQuery>

#include "core/database.h"

std::optional<MailRecord> readMail(Database &db, int DBID) {
    const Row row = db.row(
        "select moID, moMStatus, moSubject, moDateSend, moDateReceived, moToList, moCcList, moSendByID, "
        "moReceivedByID, moTextBody, moHTMLBody from MailObj where moID=:DBID limit 1",
        {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    return MailRecord{row[0].toInt(),    row[1].toString(), row[2].toString(), row[3].toString(),
                      row[4].toString(), row[5].toString(), row[6].toString(), row[7].toString(),
                      row[8].toString(), row[9].toString(), row[10].toString()};
}

void setReadStatus(Database &db, int DBID, const QString &status) {
    db.run("update MailObj set moRStatus=:RStatus where moID=:DBID", {{"RStatus", status}, {"DBID", DBID}});
}

static QVector<ListedMail> listed(Database &db, const MailList &list, const QString &columns, const QString &table,
                                  const QString &date, const QString &condition = {}, Values values = {}) {
    // Stored dates are texts with English months.
    const QString days = QLocale::c().toString(list.date, list.wholeMonth ? "yyyy_MMM_" : "yyyy_MMM_dd");
    values << Values::value_type{"from", days} << Values::value_type{"to", days + QChar(0xffff)};
    QVector<ListedMail> found;
    const QString sql = QString("select %1, %3 from %2 where %3 between :from and :to%4 order by %3");
    db.each(sql.arg(columns, table, date, condition), values, [&](const QSqlQuery &row) {
        QString address = row.value(2).toString();
        if (list.box == MailList::Outbox) address = address.section(',', -1);  // "Ann,ann@x.org"
        const QString subject = row.value(1).toString().remove('\n').trimmed();
        found << ListedMail{row.value(0).toInt(), subject, address.trimmed(), row.value(3).toString().left(11)};
    });
    return found;
}

QVector<ListedMail> listMails(Database &db, const MailList &list) {
    if (list.box == MailList::Outbox)
        return listed(db, list, "moID, moSubject, moReceivedByID", "MailObj", "moDateSend", " and moMStatus='S'");
    const QString date = list.byDateOfSender ? "moDateSend" : "moDateReceived";
    const QString from = "moID, moSubject, moSendByID";
    if (list.readStatus.isEmpty()) return listed(db, list, from, "MailObj", date, " and moMStatus='R'");
    return listed(db, list, from, "MailObj", date, " and moMStatus='R' and moRStatus=:status",
                  {{"status", list.readStatus}});
}

QVector<ListedMail> listTimeItems(Database &db, const MailList &list) {
    if (list.box == MailList::Outbox)
        return listed(db, list, "timID, timProjectName, timReceivedByID", "TIMObj", "timDateSend",
                      " and timToList like '%@%'");
    // Those that the user has planned for himself were received from nobody.
    return listed(db, list, "timID, timProjectName, timSendByID", "TIMObj", "timDateReceived",
                  " and trim(timSendByID)!=''");
}
