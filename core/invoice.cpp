/*
 * Stores invoices as rows of mostly text, calculates their amounts and writes them into a template
 * document. A new row holds "_none_" where nothing is known yet, and readInvoice goes by that to
 * tell an invoice that was never saved. Each invoice line is packed into one column. For the
 * finished look, templateValues turns a record into names with values, and fillTemplate puts these
 * into the document. It needs the amounts from calculate, because a line without a base amount is
 * taken as unused.
 */
#include "core/invoice.h"

#include <QLocale>
#include <QRegularExpression>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextDocumentFragment>
#include <QUrl>
#include <memory>

#include "core/belongings.h"
#include "core/decimal.h"
#include "core/ids.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "core/schema.h"
#include "core/secrets.h"

// The number comes first.
static Values numberAndDates(int invoice) {
    // One moment serves all the columns, so that the number and the dates can't fall on two sides
    // of midnight.
    const QDateTime now = QDateTime::currentDateTime();
    // The C locale keeps the month names the same on every computer: invoice 17 of 5 January 2024
    // is "2024_Jan_05_17".
    const auto text = [&now](const char *form) { return QLocale::c().toString(now, form); };
    return {{"invInvoiceID", text("yyyy_MMM_dd_") + QString::number(invoice)},
            {"invCrDate", timeStamp(now)},
            {"invDueDate", timeStamp(now.addDays(28))},
            {"invCrYear", text("yyyy")},
            {"invCrMonth", text("MM")},
            {"invCrDay", text("dd")}};
}

Object addInvoice(Database &db, int parent) {
    // The identifier and the row that uses it belong to one transaction. SetIDToUse opens its own
    // inside this one.
    return db.transaction([&] {
        const int id = SetIDToUse(db);
        const Values own = numberAndDates(id);
        Values row = own + Values{{"invID", id},
                                  {"invBelongsToID", Root::Invoices},
                                  {"invEntryType", Entry::Invoice},
                                  {"invFormat", "KavettaInvoice"}};
        // readInvoice looks for this mark in invForMailID and invHTMLBody. Both must start with
        // it, or the empty invoice would pass for a saved one.
        for (const char *column :
             {"invProjectID", "invTemplateID", "invForMailID", "invContactData", "invYourRef", "invIntroText",
              "invStatus", "invCurrency", "invCalcRow1", "invCalcRow2", "invCalcRow3", "invCalcRow4", "invCalcRow5",
              "invCalcRow6", "invBaseTotal", "invVATTotal", "invTotal", "invHTMLBody"})
            row << std::pair(QString(column), QVariant("_none_"));
        // The number is taken by its position, so it has to stay the first entry of
        // numberAndDates.
        return addObject(db, parent, Entry::Invoice, own[0].second.toString(), row);
    });
}

std::optional<InvoiceRecord> readInvoice(Database &db, int DBID) {
    const Row row = db.row(
        "select invInvoiceID, invCrDate, invDueDate, invForMailID, invBelongsToID, invTemplateID, invContactData, "
        "invYourRef, invIntroText, invStatus, invCurrency, invCalcRow1, invCalcRow2, invCalcRow3, invCalcRow4, "
        "invBaseTotal, invVATTotal, invTotal, invHTMLBody from Invoices where invID=:DBID",
        {{"DBID", DBID}});
    // No such row at all, which is different from a row that was never filled in.
    if (row.isEmpty()) return {};
    InvoiceRecord invoice;
    invoice.invID = DBID;
    invoice.invInvoiceID = row["invInvoiceID"].toString();
    invoice.invCrDate = row["invCrDate"].toString();
    invoice.invDueDate = row["invDueDate"].toString();
    // Earlier versions took the address out of the invoices of a contact that was deleted.
    const bool hasCustomer = row["invForMailID"] != "_none_";
    // An invoice without an address still counts as saved when it has a body, even an empty one.
    invoice.isNew = !hasCustomer && row["invHTMLBody"] == "_none_";
    // The other fields keep their defaults here, so that no "_none_" gets into the record.
    if (invoice.isNew) return invoice;
    if (hasCustomer) invoice.invForMailID = row["invForMailID"].toString();
    invoice.invBelongsToID = row["invBelongsToID"].toInt();
    bool hasTemplate = false;
    // A text such as "_none_" is no number. The flag keeps invTemplateID at -1 then, where toInt
    // alone would give 0.
    const int document = row["invTemplateID"].toInt(&hasTemplate);
    if (hasTemplate) invoice.invTemplateID = document;
    invoice.invContactData = row["invContactData"].toString();
    invoice.invYourRef = row["invYourRef"].toString();
    invoice.invIntroText = row["invIntroText"].toString();
    invoice.invStatus = row["invStatus"].toString();
    invoice.invCurrency = row["invCurrency"].toString();
    for (int i = 0; i < 4; ++i) invoice.lines[i] = unpackLine(row["invCalcRow" + QString::number(i + 1)].toString());
    invoice.invBaseTotal = row["invBaseTotal"].toString();
    invoice.invVATTotal = row["invVATTotal"].toString();
    invoice.invTotal = row["invTotal"].toString();
    invoice.invHTMLBody = row["invHTMLBody"].toString();
    return invoice;
}

// Leaves the invoice's number as it is in the database. Once invForMailID and invHTMLBody are
// written over, readInvoice no longer sees the invoice as new.
void saveInvoice(Database &db, const InvoiceRecord &invoice) {
    Values row = {{"invBelongsToID", invoice.invBelongsToID},
                  {"invTemplateID", invoice.invTemplateID},
                  {"invForMailID", invoice.invForMailID},
                  {"invContactData", invoice.invContactData},
                  {"invCrDate", invoice.invCrDate},
                  {"invDueDate", invoice.invDueDate},
                  {"invYourRef", invoice.invYourRef},
                  {"invIntroText", invoice.invIntroText},
                  {"invStatus", invoice.invStatus},
                  {"invCurrency", invoice.invCurrency},
                  {"invBaseTotal", invoice.invBaseTotal},
                  {"invVATTotal", invoice.invVATTotal},
                  {"invTotal", invoice.invTotal},
                  {"invHTMLBody", invoice.invHTMLBody}};
    for (int i = 0; i < 4; ++i)
        row << std::pair(QString("invCalcRow%1").arg(i + 1), QVariant(packLine(invoice.lines[i])));
    db.update("Invoices", {"invID", invoice.invID}, row);
}

void calculate(InvoiceRecord &invoice) {
    Decimal base, VAT;
    for (InvoiceLine &line : invoice.lines) {
        if (line.price.isEmpty() || line.units.isEmpty()) {
            // Old amounts must go, since templateValues takes an empty base as the sign of an
            // unused line.
            line.base.clear();
            line.VATAmount.clear();
            continue;
        }
        const Decimal amount = (Decimal(line.price) * Decimal(line.units)).toCents();
        line.base = amount.text();
        // VAT is brought to cents line by line, so that the total is the sum of the amounts shown.
        // Three lines of 59.97 at 19 percent have 11.39 each, together 34.17; taken from the sum
        // of 179.91 it would be 34.18.
        const Decimal part = amount.percent(Decimal(line.VAT)).toCents();
        line.VATAmount = part.text();
        base = base + amount;
        VAT = VAT + part;
    }
    invoice.invBaseTotal = base.text();
    invoice.invVATTotal = VAT.text();
    invoice.invTotal = (base + VAT).text();
}

QString packLine(const InvoiceLine &line) {
    // unpackLine counts on this order, with exactly five fields after the description. Only the
    // description may contain a ";".
    return QStringList{line.description, line.price, line.units, line.base, line.VAT, line.VATAmount}.join(';');
}

InvoiceLine unpackLine(const QString &stored) {
    // The last five are numbers. Whatever stands before them is the description, a ";" included.
    const auto field = [&](int i) { return stored.section(';', i, i); };
    // Of "A;B;10;2;20;19;3.80", last is 6, the description is "A;B" and the price is field 2. With
    // fewer than five separators, last stays 5: the text becomes the description and missing
    // fields are empty. A smaller number would make section() count from the right.
    const int last = qMax(5, stored.count(';'));
    return {stored.section(';', 0, last - 5),
            field(last - 4),
            field(last - 3),
            field(last - 2),
            field(last - 1),
            field(last)};
}

// The text with all that its own look leaves open taken from another one
static QTextDocumentFragment over(const QTextCharFormat &look, const QTextDocument &text) {
    // The changes go into a copy while the loop walks through the original. Only formats change,
    // so positions are the same in both.
    const std::unique_ptr<QTextDocument> copy(text.clone());
    QTextCursor cursor(copy.get());
    for (QTextBlock block = text.begin(); block.isValid(); block = block.next())
        for (auto it = block.begin(); !it.atEnd(); ++it) {
            QTextCharFormat format = look;
            // Merged second, the fragment's own properties win over those of the look.
            format.merge(it.fragment().charFormat());
            cursor.setPosition(it.fragment().position());
            cursor.setPosition(it.fragment().position() + it.fragment().length(), QTextCursor::KeepAnchor);
            cursor.setCharFormat(format);
        }
    return QTextDocumentFragment(copy.get());
}

// Of "_Desc3_: _Units3_ x _PricePerUnit3_", an invoice of two lines would show ":  x ". Words are there for a purpose,
// but those of a table, such as "_BasePrice3_ EUR", go with their line.
static void removeUnusedLines(QTextDocument &document, const QMap<QString, TemplateValue> &values) {
    // Only names with a line number count here, so "_InvoiceID_" isn't one of them. Two letters or
    // digits in a row make a word; the "x" between units and price doesn't.
    static const QRegularExpression names("_[A-Za-z]+[1-4]_"), words("[\\p{L}\\d]{2}");
    const auto isEmpty = [&](const QString &name) {
        const TemplateValue value = values.value(name);
        // A name without a value counts as filled, which keeps its paragraph.
        return values.contains(name) && (value.formatted ? value.formatted->isEmpty() : value.text.isEmpty());
    };
    // Goes from the last paragraph to the first, because removing one changes the numbers of those
    // after it.
    for (int number = document.blockCount() - 1; number >= 0; --number) {
        QTextCursor paragraph(document.findBlockByNumber(number));
        const QString text = paragraph.block().text(), rest = QString(text).remove(names);
        const bool isCell = paragraph.currentTable();
        // A paragraph may go if it has names of lines and something besides them, but no other
        // underscore, which could belong to another name. One with nothing but "_Desc3_" stays and
        // is merely emptied later.
        bool isUnused =
            rest != text && !rest.trimmed().isEmpty() && !rest.contains('_') && (isCell || !rest.contains(words));
        // One filled name is enough to keep the paragraph.
        for (auto name = names.globalMatch(text); isUnused && name.hasNext();)
            isUnused = isEmpty(name.next().captured());
        if (!isUnused) continue;
        paragraph.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
        paragraph.removeSelectedText();
        // A cell loses its text only, so the table keeps its shape.
        if (isCell) continue;
        const QTextBlock above = paragraph.block().previous();  // one more step would take a table along
        // Takes away the break before the emptied paragraph, which would otherwise remain as a
        // blank line. The first paragraph of the document has none before it and stays.
        if (above.isValid() && !QTextCursor(above).currentTable()) paragraph.deletePreviousChar();
    }
}

static const QRegularExpression placeholder("_[A-Za-z]+[1-4]?_");

static QString filledAddress(const QString &address, const QMap<QString, TemplateValue> &values) {
    QString filled;
    int from = 0;
    for (auto names = placeholder.globalMatch(address); names.hasNext();) {
        const QRegularExpressionMatch name = names.next();
        const auto value = values.constFind(name.captured());
        // The position in from doesn't move, so an unknown name is copied as it stands with the
        // next piece.
        if (value == values.constEnd()) continue;
        const QString text = value->formatted ? value->formatted->toPlainText() : value->text;
        // Encoded, a value can't break up the address: "A&B 7" becomes "A%26B%207" and remains one
        // parameter.
        filled += address.mid(from, name.capturedStart() - from) + QUrl::toPercentEncoding(text);
        from = name.capturedEnd();
    }
    return filled + address.mid(from);
}

// Of "https://pay.example/?ref=_InvoiceID_"
static void fillLinks(QTextDocument &document, const QMap<QString, TemplateValue> &values) {
    // All links are collected before the first is changed, since a new format can split or join
    // the fragments that the loop walks through.
    QVector<QTextCursor> links;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next())
        for (auto it = block.begin(); !it.atEnd(); ++it)
            if (it.fragment().charFormat().anchorHref().contains('_')) {
                links << QTextCursor(&document);
                links.last().setPosition(it.fragment().position());
                links.last().setPosition(it.fragment().position() + it.fragment().length(), QTextCursor::KeepAnchor);
            }
    for (QTextCursor &link : links) {
        // Has nothing but the address, so merging it leaves the rest of the link's look alone.
        QTextCharFormat filled;
        filled.setAnchorHref(filledAddress(link.charFormat().anchorHref(), values));
        link.mergeCharFormat(filled);
    }
}

// The lines of an address stand together, and where the template has its name.
static void standAs(const QTextBlockFormat &paragraph, const QTextBlock &first, const QTextBlock &last) {
    for (QTextBlock block = first; block.isValid(); block = block.next()) {
        QTextBlockFormat format = paragraph;
        // What the inserted paragraph sets itself wins over the template; the margins below are
        // the exception. With 12 above and below in the template, an address of three lines gets
        // 12 before the first, 12 after the last and 0 between.
        format.merge(block.blockFormat());
        format.setTopMargin(block == first ? paragraph.topMargin() : 0);
        format.setBottomMargin(block == last ? paragraph.bottomMargin() : 0);
        QTextCursor(block).setBlockFormat(format);
        // Without this, the loop would go on to the end of the document.
        if (block == last) return;
    }
}

void fillTemplate(QTextDocument &document, const QMap<QString, TemplateValue> &values) {
    // Unused lines are found by their names, so they must go before the names are replaced. Links
    // come next: the look taken from a name then has the finished address, and links within
    // inserted values aren't touched.
    removeUnusedLines(document, values);
    fillLinks(document, values);
    for (QTextCursor name = document.find(placeholder); !name.isNull();) {
        const auto value = values.constFind(name.selectedText());
        if (value == values.constEnd()) {  // of "__Total_", the second underscore may begin one
            name = document.find(placeholder, name.selectionStart() + 1);
            continue;
        }
        // Has to be read before the name is removed, as the cursor would then report the format of
        // the text before it.
        const QTextCharFormat look = name.charFormat();
        name.removeSelectedText();
        if (value->formatted) {
            // Kept from before the insertion, because the fragment brings paragraph formats of its
            // own.
            const QTextBlockFormat paragraph = name.blockFormat();
            const int begin = name.position();
            name.insertFragment(over(look, *value->formatted));
            // The cursor now stands behind the inserted text, so its block is the last one and the
            // block at begin the first.
            standAs(paragraph, document.findBlock(begin), name.block());
        } else {
            name.insertText(value->text, look);
        }
        name = document.find(placeholder, name.position());
    }
}

// People read no time stamps.
static QString asDate(const QString &written) {
    // "2024_Jan_05_14:30" becomes "5 Jan 2024". A text of another form, such as one typed by hand,
    // comes back unchanged.
    const QDateTime stamp = QLocale::c().toDateTime(written, "yyyy_MMM_dd_HH:mm");
    return stamp.isValid() ? QLocale::c().toString(stamp.date(), "d MMM yyyy") : written;
}

QMap<QString, TemplateValue> templateValues(const InvoiceRecord &invoice) {
    QMap<QString, TemplateValue> values = {{"_ContactData_", {invoice.invContactData}},
                                           {"_YourRef_", {invoice.invYourRef}},
                                           {"_CrDate_", {asDate(invoice.invCrDate)}},
                                           {"_DueDate_", {asDate(invoice.invDueDate)}},
                                           {"_Currency_", {invoice.invCurrency}},
                                           {"_InvoiceID_", {invoice.invInvoiceID}},
                                           {"_IntroText_", {wordsOf(invoice.invIntroText)}},
                                           {"_BaseTotal_", {invoice.invBaseTotal}},
                                           {"_VATTotal_", {invoice.invVATTotal}},
                                           {"_InvoiceTotal_", {invoice.invTotal}}};
    for (int i = 0; i < invoice.lines.size(); ++i) {
        InvoiceLine line = invoice.lines[i];
        // With these empty as well, removeUnusedLines can drop the paragraph. The description
        // stays, so a line of words alone is still shown.
        if (line.base.isEmpty()) line.price = line.units = line.VAT = QString();  // only the defaults stand there
        // Names count from 1: the line at index 0 fills "_Desc1_".
        const auto name = [&](const char *text) { return QString("_%1%2_").arg(text).arg(i + 1); };
        values[name("Desc")] = {line.description};
        values[name("PricePerUnit")] = {line.price};
        values[name("Units")] = {line.units};
        values[name("BasePrice")] = {line.base};
        values[name("VAT")] = {line.VAT};
        values[name("VATAmount")] = {line.VATAmount};
    }
    return values;
}

QString inBrackets(const QString &notes) {
    // Adding 1 turns "not found" into 0, hence the test for begin > 0. In "Old [A B] x", begin is
    // 5 and end is 8, which gives "A B". If "]" is missing or comes before "[", the length is 0
    // and the result empty.
    const int begin = notes.indexOf('[') + 1, end = notes.indexOf(']');
    return begin > 0 ? notes.mid(begin, qMax(0, end - begin)) : QString();
}

QString beginAnew(Database &db, int copy, int customer) {
    Values own = numberAndDates(copy) + Values{{"invBelongsToID", customer}};
    // A copy of an invoice that was never saved gets only number, dates and customer. It keeps its
    // "_none_" marks and so remains new.
    if (!readInvoice(db, copy)->isNew) {
        // The body becomes empty rather than "_none_", so that readInvoice still reads the copied
        // lines when there is no mail address.
        own += {{"invStatus", ""}, {"invTemplateID", templateForNew(db)}, {"invHTMLBody", ""}};
        const QByteArray notes =
            db.value("select mcNotes from MailContacts where mcID=:id", {{"id", customer}}).toByteArray();
        // Encrypted notes give no address here. Then, as with notes without brackets, the copy
        // keeps the contact data of the invoice it was made from.
        const QString address = Encrypt::isEncrypted(notes) ? QString() : wordsOf(inBrackets(QString::fromUtf8(notes)));
        if (!address.isEmpty()) own += {{"invContactData", address}};
    }
    db.update("Invoices", {"invID", copy}, own);
    // Later entries were added behind the number, so it is still the first.
    return own[0].second.toString();
}

InvoiceDefaults readInvoiceDefaults(Database &db) {
    const Row row = db.row("select * from InvoiceDefaults");
    return {row["invDefCurrency"].toString(), asNumber(row["invDefPricePerUnit"].toString()),
            asNumber(row["invDefUnits"].toString()), asNumber(row["invDefVATPerc"].toString(), Typed::Percent),
            row["invDefIntroText"].toString()};
}

void saveInvoiceDefaults(Database &db, const InvoiceDefaults &defaults) {
    db.transaction([&] {
        // The table is emptied first so that it holds one row, the one that readInvoiceDefaults
        // reads. The transaction keeps both steps together.
        db.run("delete from InvoiceDefaults");
        db.insert("InvoiceDefaults", {{"invDefCurrency", defaults.currency},
                                      {"invDefPricePerUnit", defaults.price},
                                      {"invDefUnits", defaults.units},
                                      {"invDefVATPerc", defaults.VAT},
                                      {"invDefIntroText", defaults.introduction}});
    });
}

int templateForNew(Database &db) {
    const QString
        chosen = "select itDocID from InvoiceTemplate join DocObj on docID=itDocID",
        newest = "select invTemplateID from Invoices join DocObj on docID=invTemplateID order by invID desc limit 1";
    // A database may not have this table yet, and the query would fail there.
    QVariant document = db.hasTable("InvoiceTemplate") ? db.value(chosen) : QVariant();
    if (document.isNull()) document = db.value(newest);
    return document.isNull() ? -1 : document.toInt();
}

void setTemplateForNew(Database &db, int document) { saveSettings(db, "InvoiceTemplate", {{"itDocID", document}}); }
