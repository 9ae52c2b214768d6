#include "mail/mails.h"

#include <QLocale>
#include <QSqlQuery>

#include "core/database.h"
#include "core/package_file.h"
#include "core/schema.h"
#include "mail/addresses.h"

// Gives how many are left out.
static int cutPeople(QString &list) {
    const int all = list.count(';') + 1;
    if (all <= mostPeople) return 0;
    list = list.section(';', 0, mostPeople - 1);
    return all - mostPeople;
}

std::optional<MailRecord> readMail(Database &db, int DBID) {
    const Row row = db.row(
        "select moID, moMStatus, moSubject, moDateSend, moDateReceived, moToList, moCcList, moSendByID, "
        "moReceivedByID, moTextBody, moHTMLBody, moMsgID, (select mcNickName from MailContacts where "
        "mcID=moBelongsToID) as owner "
        "from MailObj where moID=:DBID limit 1",
        {{"DBID", DBID}});
    if (row.isEmpty()) return {};
    MailRecord mail{row["moID"].toInt(),
                    row["moMStatus"].toString(),
                    row["moSubject"].toString(),
                    row["moDateSend"].toString(),
                    row["moDateReceived"].toString(),
                    row["moToList"].toString(),
                    row["moCcList"].toString(),
                    row["moSendByID"].toString(),
                    row["moReceivedByID"].toString(),
                    row["moTextBody"].toString(),
                    row["moHTMLBody"].toString(),
                    row["owner"].toString(),
                    row["moMsgID"] == cameInPackage};
    if (mail.isReceived()) {
        mail.otherTo = cutPeople(mail.moToList);
        mail.otherCc = cutPeople(mail.moCcList);
    }
    return mail;
}

void setReadStatus(Database &db, int DBID, const QString &status) {
    db.run("update MailObj set moRStatus=:RStatus where moID=:DBID", {{"RStatus", status}, {"DBID", DBID}});
}

static const QString handedOver = "handed over";

bool mayHaveArrived(Database &db, int DBID) {
    if (!db.hasTable("MsgIDs")) return false;
    return db
        .value("select 1 from MsgIDs where kvMsgID = :name and MessgeID = :id", {{"name", handedOver}, {"id", DBID}})
        .isValid();
}

void setMayHaveArrived(Database &db, int DBID, bool may) {
    createTable(db, "MsgIDs");
    db.run("delete from MsgIDs where kvMsgID = :name and MessgeID = :id", {{"name", handedOver}, {"id", DBID}});
    if (may) db.insert("MsgIDs", {{"kvMsgID", handedOver}, {"MessgeID", DBID}});
}

static QVector<ListedMail> listed(Database &db, const MailList &list, const QString &columns, const QString &table,
                                  const QString &date, const QString &condition = {}, Values values = {}) {
    // Stored dates are texts with English months.
    const QString days = QLocale::c().toString(list.date, list.wholeMonth ? "yyyy_MMM_" : "yyyy_MMM_dd");
    values << Values::value_type{"from", days} << Values::value_type{"to", days + QChar(0xffff)};
    QVector<ListedMail> found;
    const QString sql = QString("select %1, %3 as date from %2 where %3 between :from and :to%4 order by %3");
    db.each(sql.arg(columns, table, date, condition), values, [&](const QSqlQuery &row) {
        Address person{row.value("name").toString(), row.value("address").toString()};
        if (list.box == MailList::Outbox)  // "Ann,ann@x.org"
            person = {person.address.section(',', 0, -2), person.address.section(',', -1)};
        person.address = person.address.trimmed();
        const QString subject = row.value("subject").toString().remove('\n').trimmed();
        found << ListedMail{row.value("id").toInt(), subject, person, row.value("date").toString().left(11)};
    });
    return found;
}

QVector<ListedMail> listMails(Database &db, const MailList &list) {
    const Values packed = {{"packed", cameInPackage}};
    const QString isOwn = " and moMsgID is not :packed and moMStatus=";
    if (list.box == MailList::Outbox)
        return listed(db, list, "moID as id, moSubject as subject, moReceivedByID as address, '' as name", "MailObj",
                      "moDateSend", isOwn + "'S'", packed);
    const QString date = list.byDateOfSender ? "moDateSend" : "moDateReceived";
    const QString from =
                      "moID as id, iif(moSubject = '', moDisplayName, moSubject) as subject, moSendByID as address, "
                      "mcNickName as name",
                  table = "MailObj left join MailContacts on mcID=moBelongsToID";
    if (list.readStatus.isEmpty()) return listed(db, list, from, table, date, isOwn + "'R'", packed);
    return listed(db, list, from, table, date, isOwn + "'R' and moRStatus=:status",
                  packed + Values{{"status", list.readStatus}});
}

QVector<ListedMail> listTimeItems(Database &db, const MailList &list) {
    if (list.box == MailList::Outbox)
        return listed(db, list, "timID as id, timSubject as subject, timReceivedByID as address", "TIMObj",
                      "timDateSend", " and timToList like '%@%'");
    // Those that the user has planned for himself were received from nobody.
    return listed(db, list, "timID as id, timSubject as subject, timSendByID as address, mcNickName as name",
                  "TIMObj left join MailContacts on mcID=timBelongsToID", "timDateReceived",
                  " and trim(timSendByID)!=''");
}
