#pragma once

#include <QMap>
#include <QVector>
#include <optional>

#include "core/objects.h"

class QTextDocument;

// An invoice as it is shown and stored. All amounts are texts: what the user typed, and what was calculated from it.
struct InvoiceLine {
    QString description, price, units;
    QString base;       // calculated
    QString VAT;        // in percent
    QString VATAmount;  // calculated
};
struct InvoiceRecord {
    int invID = -1;
    QString invInvoiceID{}, invCrDate{}, invDueDate{};
    bool isNew = true;        // never saved: only the three above are known
    int invBelongsToID = -1;  // the customer's contact
    int invTemplateID = -1;   // a document
    QString invForMailID{}, invContactData{};
    QString invYourRef{}, invIntroText{}, invStatus{}, invCurrency{};
    QVector<InvoiceLine> lines = QVector<InvoiceLine>(4);
    QString invBaseTotal{}, invVATTotal{}, invTotal{};
    QString invHTMLBody{};
};

Object addInvoice(Database &db, int parent);
std::optional<InvoiceRecord> readInvoice(Database &db, int DBID);
void saveInvoice(Database &db, const InvoiceRecord &invoice);

// Fills in the amounts and the totals. A line without price or units doesn't count. Throws a Failure where something is
// no number; what was calculated before stays in the invoice.
void calculate(InvoiceRecord &invoice);

QString packLine(const InvoiceLine &line);
InvoiceLine unpackLine(const QString &stored);

// Puts values in the place of names such as "_InvoiceID_", in the look that the name has there. What comes in is not
// looked at again.
struct TemplateValue {
    QString text{};
    const QTextDocument *formatted = nullptr;  // keeps its own look
};
void fillTemplate(QTextDocument &document, const QMap<QString, TemplateValue> &values);
QMap<QString, TemplateValue> templateValues(const InvoiceRecord &invoice);

// A copy of another one is a new invoice: it has a number, dates and a look of its own, nobody has paid it, and it goes
// where the customer lives now. Gives its number.
QString beginAnew(Database &db, int copy, int customer);
QString inBrackets(const QString &notes);  // what invoices show of a contact's notes, as HTML too

// What new invoices start with
struct InvoiceDefaults {
    QString currency{}, price{}, units{}, VAT{}, introduction{};  // the last one is HTML
};
InvoiceDefaults readInvoiceDefaults(Database &db);
void saveInvoiceDefaults(Database &db, const InvoiceDefaults &defaults);
// The document that they take their look from: the one chosen last, or that of the newest invoice; -1 for none
int templateForNew(Database &db);
void setTemplateForNew(Database &db, int document);
