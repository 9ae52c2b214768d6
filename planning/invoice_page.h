#pragma once

class KavettaM;

// The page with one invoice
namespace Invoice {

void CreateNewInvoice(KavettaM &w);
void GetInvoiceData(KavettaM &w, int DBID);
void SaveInvoice(KavettaM &w);
void RecalcInvoice(KavettaM &w);  // the amounts, and the preview with them
void SaveInvoiceDefaults(KavettaM &w);
void connectPage(KavettaM &w);

}  // namespace Invoice
