/*
 * Makes an invoice's number and dates, the last due after 28 days, from one reading of the clock,
 * so that midnight can't part them.
 */
#include "core/invoice_number.h"

#include <QLocale>

#include "core/names.h"

Values numberAndDates(int invoice) {
    const QDateTime now = QDateTime::currentDateTime();
    const auto text = [&now](const char *form) { return QLocale::c().toString(now, form); };
    return {{"invInvoiceID", text("yyyy_MMM_dd_") + QString::number(invoice)},
            {"invCrDate", timeStamp(now)},
            {"invDueDate", timeStamp(now.addDays(28))},
            {"invCrYear", text("yyyy")},
            {"invCrMonth", text("MM")},
            {"invCrDay", text("dd")}};
}
