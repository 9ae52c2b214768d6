#include "planning/invoice_page.h"

#include <QDoubleValidator>
#include <QRegularExpression>

#include "core/kinds.h"
#include "core/names.h"
#include "editor/documents.h"
#include "editor/edit.h"
#include "editor/pdf.h"
#include "editor/show_html.h"
#include "lang/texts.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "planning/attachment.h"
#include "planning/date_typing.h"
#include "core/decimal.h"
#include "core/invoice.h"
#include "tree/copy.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

static void keep(KavettaM &w);

namespace {

const Opens invoices({Entry::Invoice}, [](KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.tabMainR->setTabEnabled(w.tabInvoicer, true);  // also for whoever only reads them
    gui.tabMainR->setTabVisible(w.tabInvoicer, true);
    showPage(w, gui.stabInvoices);
    gui.stabInvoices->setCurrentWidget(w.UseInvoicer ? gui.stabInvoiceHead : gui.stabInvoiceView);
    Invoice::GetInvoiceData(w, DBID);
});
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabInvoices,
            .editor = gui.txtCreateInvoiceIntroText,
            .title = gui.txtCreateInvoiceID,
            .savesItself = keep,
            .besides = {gui.txtCreateInvoiceFor},
            .lists = {gui.cbxCreateInvoiceFor}};
});

// While a number is typed, it can have thousands and decimals. Once it is complete, it is written as the calculation
// reads it.
class NumberValidator : public QDoubleValidator {
public:
    explicit NumberValidator(QObject *parent) : QDoubleValidator(-99999999.99, 99999999.99, 4, parent) {
        QLocale point = QLocale::c();
        point.setNumberOptions(QLocale::RejectGroupSeparator);
        setLocale(point);
    }
    State validate(QString &input, int &position) const override {
        static const QRegularExpression grouped("^[+-]?\\d{1,3}(([.,])\\d{3}(\\2\\d{3})*)?([.,]\\d{0,4})?$");
        QString plain = QString(input).replace(',', '.');
        const State state = QDoubleValidator::validate(plain, position);
        if (state == Acceptable && plain == input) return Acceptable;
        return state != Invalid || input.contains(grouped) ? Intermediate : Invalid;
    }
    void fixup(QString &input) const override {
        if (!canBeThousands(input)) input = typedNumber(input);
    }
};

struct LineFields {
    QTextEdit *description;
    QLineEdit *price, *units, *base, *VAT, *VATAmount;
};
QVector<LineFields> lineFields(const Ui_Kavetta &gui) {
    return {{gui.txtCreateInvoiceDesc_1, gui.txtCreateInvoicePricePerUnit_1, gui.txtCreateInvoiceUnits_1,
             gui.txtCreateInvoiceBasePrice_1, gui.txtCreateInvoiceVAT_1, gui.txtCreateInvoiceVATAmount_1},
            {gui.txtCreateInvoiceDesc_2, gui.txtCreateInvoicePricePerUnit_2, gui.txtCreateInvoiceUnits_2,
             gui.txtCreateInvoiceBasePrice_2, gui.txtCreateInvoiceVAT_2, gui.txtCreateInvoiceVATAmount_2},
            {gui.txtCreateInvoiceDesc_3, gui.txtCreateInvoicePricePerUnit_3, gui.txtCreateInvoiceUnits_3,
             gui.txtCreateInvoiceBasePrice_3, gui.txtCreateInvoiceVAT_3, gui.txtCreateInvoiceVATAmount_3},
            {gui.txtCreateInvoiceDesc_4, gui.txtCreateInvoicePricePerUnit_4, gui.txtCreateInvoiceUnits_4,
             gui.txtCreateInvoiceBasePrice_4, gui.txtCreateInvoiceVAT_4, gui.txtCreateInvoiceVATAmount_4}};
}

QString numberIn(const QLineEdit *field) { return typedNumber(field->text()); }

// The first field of which it can't be known which number the user means. What he didn't type here was clear before.
QLineEdit *unclearNumber(const Ui_Kavetta &gui) {
    for (const LineFields &line : lineFields(gui))
        for (QLineEdit *field : {line.price, line.units})
            if (field->isModified() && canBeThousands(field->text())) return field;
    return nullptr;
}

void goTo(KavettaM &w, QLineEdit *number) {
    showPage(w, w.KVGui.stabInvoices);
    w.KVGui.stabInvoices->setCurrentWidget(w.KVGui.stabInvoiceLines);
    number->setFocus();
    number->selectAll();
}

bool numbersAreClear(KavettaM &w) {
    QLineEdit *field = unclearNumber(w.KVGui);
    if (!field) return true;
    messageHtml(w, GetMsgHTML(3352).replace("_Number_", field->text()));
    goTo(w, field);
    return false;
}

InvoiceRecord readPage(const Ui_Kavetta &gui) {
    InvoiceRecord invoice;
    invoice.invID = openObject(gui.stabInvoices);
    invoice.invInvoiceID = gui.txtCreateInvoiceID->text();
    invoice.invCrDate = gui.txtCreateInvoiceCrDate->text();
    invoice.invDueDate = gui.txtCreateInvoiceDueDate->text();
    invoice.invTemplateID = openObject(gui.txtCreateInvoiceTemplate);
    invoice.invForMailID = gui.cbxCreateInvoiceFor->currentData(TypeRole).toString().trimmed();
    invoice.invContactData = gui.txtCreateInvoiceContactData->toPlainText();
    invoice.invYourRef = gui.txtCreateInvoiceYourRef->text();
    invoice.invIntroText = gui.txtCreateInvoiceIntroText->toHtml();
    invoice.invStatus = gui.txtCreateInvoiceStatus->text();
    invoice.invCurrency = gui.txtCreateInvoiceCurrency->text();
    invoice.lines.clear();
    for (const LineFields &line : lineFields(gui))
        invoice.lines << InvoiceLine{line.description->toPlainText(),
                                     numberIn(line.price),
                                     numberIn(line.units),
                                     line.base->text(),
                                     numberIn(line.VAT),
                                     line.VATAmount->text()};
    invoice.invBaseTotal = gui.txtCreateInvoiceBaseTotal->text();
    invoice.invVATTotal = gui.txtCreateInvoiceVATTotal->text();
    invoice.invTotal = gui.txtCreateInvoiceTotal->text();
    return invoice;
}

void showAmounts(const Ui_Kavetta &gui, const InvoiceRecord &invoice) {
    const QVector<LineFields> fields = lineFields(gui);
    for (int i = 0; i < fields.size(); ++i) {
        fields[i].base->setText(invoice.lines[i].base);
        fields[i].VATAmount->setText(invoice.lines[i].VATAmount);
    }
    for (QLineEdit *field : {gui.txtCreateInvoiceBaseAmount, gui.txtCreateInvoiceBaseTotal})
        field->setText(invoice.invBaseTotal);
    for (QLineEdit *field : {gui.txtCreateInvoiceVATAmount, gui.txtCreateInvoiceVATTotal})
        field->setText(invoice.invVATTotal);
    for (QLineEdit *field : {gui.txtCreateInvoiceTotalGeneral, gui.txtCreateInvoiceTotal})
        field->setText(invoice.invTotal);
}

// An invoice stays as it was issued, whatever becomes of its template, until it says something else itself.
const char Issued[] = "issued";  // what the stored page says

// The preview keeps the template that the next invoice begins with: the one chosen last, or that of the newest invoice.
int templateForNew(KavettaM &w) {
    const QWidget *viewer = w.KVGui.txtInvoiceViewer;
    if (openObject(viewer) > 0) return openObject(viewer);
    const QVariant newest = Database(w.DBName).value(
        "select invTemplateID from Invoices join DocObj on docID=invTemplateID order by invID desc limit 1");
    return newest.isNull() ? -1 : newest.toInt();
}

// Of the open invoice
void setTemplate(KavettaM &w, int document) {
    QLineEdit *field = w.KVGui.txtCreateInvoiceTemplate;
    const QString sql = "select docDisplayName from DocObj where docID=:document";
    field->setText(Database(w.DBName).value(sql, {{"document", document}}).toString());
    setOpenObject(field, document);  // also when it is gone: the invoice still names it
}

const char Written[] = "written";  // the last date of the invoice that could be read

// The customer has as many days to pay as before.
void takeDueDateAlong(const Ui_Kavetta &gui) {
    const QString typed = gui.txtCreateInvoiceCrDate->text();
    const auto from = readDate(gui.txtCreateInvoiceCrDate->property(Written).toString()), to = readDate(typed),
               due = readDate(gui.txtCreateInvoiceDueDate->text());
    if (from && to && due && from->date() != to->date())
        gui.txtCreateInvoiceDueDate->setText(timeStamp(due->addDays(from->daysTo(*to))));
    if (to) gui.txtCreateInvoiceCrDate->setProperty(Written, typed);
}

// All but the customer. A new invoice takes him over from the one before, and the template.
void fillPage(KavettaM &w, const InvoiceRecord &invoice) {
    const Ui_Kavetta &gui = w.KVGui;
    if (invoice.invTemplateID > 0) setOpenObject(gui.txtInvoiceViewer, invoice.invTemplateID);
    setTemplate(w, templateForNew(w));
    gui.txtInvoiceViewer->clear();
    gui.txtInvoiceViewer->setProperty(Issued, {});
    gui.txtCreateInvoiceID->setText(invoice.invInvoiceID);
    gui.txtCreateInvoiceFor->clear();
    setWords(gui.txtCreateInvoiceContactData, invoice.invContactData);
    gui.txtCreateInvoiceYourRef->setText(invoice.invYourRef);
    gui.txtCreateInvoiceCrDate->setText(invoice.invCrDate);
    gui.txtCreateInvoiceCrDate->setProperty(Written, invoice.invCrDate);
    gui.txtCreateInvoiceDueDate->setText(invoice.invDueDate);
    gui.txtCreateInvoiceStatus->setText(invoice.invStatus);
    gui.txtCreateInvoiceCurrency->setText(invoice.invCurrency);
    showHtml(w, gui.txtCreateInvoiceIntroText, invoice.invIntroText);
    const QVector<LineFields> fields = lineFields(gui);
    for (int i = 0; i < fields.size(); ++i) {
        setWords(fields[i].description, invoice.lines[i].description);
        fields[i].price->setText(invoice.lines[i].price);
        fields[i].units->setText(invoice.lines[i].units);
        fields[i].VAT->setText(invoice.lines[i].VAT);
        for (QLineEdit *number : {fields[i].price, fields[i].units, fields[i].VAT}) {
            if (!number->validator()) number->setValidator(new NumberValidator(number));
            number->setText(numberIn(number));  // a default or an old one may have a comma
        }
    }
    showAmounts(gui, invoice);
}

InvoiceDefaults defaults(const Ui_Kavetta &gui) {
    return {gui.txtDefaultCurrency->text(), gui.txtDefaultPPU->text(), gui.txtDefaultUnits->text(),
            gui.txtDefaultVATPerc->text(), gui.txtDefaultIntroText->toHtml()};
}

void startWithDefaults(const Ui_Kavetta &gui, InvoiceRecord &invoice) {
    const InvoiceDefaults start = defaults(gui);
    invoice.invCurrency = start.currency;
    invoice.invIntroText = start.introduction;
    for (InvoiceLine &line : invoice.lines) {
        line.price = start.price;
        line.units = start.units;
        line.VAT = start.VAT;
    }
}

QStringList contents(const InvoiceRecord &invoice) {
    QStringList all = {invoice.invInvoiceID, invoice.invCrDate,    invoice.invDueDate, invoice.invContactData,
                       invoice.invYourRef,   invoice.invIntroText, invoice.invCurrency};
    for (const InvoiceLine &line : invoice.lines) all << line.description << line.price << line.units << line.VAT;
    return all;
}
bool wasIssued(const Ui_Kavetta &gui) { return gui.txtInvoiceViewer->property(Issued).isValid(); }
bool isAsIssued(const Ui_Kavetta &gui) {
    return wasIssued(gui) && gui.txtInvoiceViewer->property(Issued) == contents(readPage(gui));
}

// False without a template.
bool preview(KavettaM &w, const InvoiceRecord &invoice) {
    const Ui_Kavetta &gui = w.KVGui;
    if (isAsIssued(gui)) {
        Database db(w.DBName);
        if (const auto stored = readInvoice(db, invoice.invID)) showHtml(w, gui.txtInvoiceViewer, stored->invHTMLBody);
        return true;
    }
    Doc::GetDocDataForView(w, openObject(gui.txtCreateInvoiceTemplate), true);
    if (gui.txtInvoiceViewer->document()->isEmpty()) return false;
    QMap<QString, TemplateValue> values = templateValues(invoice);
    // These can be formatted.
    values["_ContactData_"] = {{}, gui.txtCreateInvoiceContactData->document()};
    values["_Desc4_"] = {{}, gui.txtCreateInvoiceDesc_4->document()};
    fillTemplate(*gui.txtInvoiceViewer->document(), values);
    return true;
}

enum class Lacks { Nothing, Number, Template };

Lacks recalculate(KavettaM &w, InvoiceRecord &invoice) {
    if (unclearNumber(w.KVGui)) return Lacks::Number;
    try {
        calculate(invoice);
    } catch (const Failure &) {
        showAmounts(w.KVGui, invoice);  // as far as it came
        return Lacks::Number;
    }
    showAmounts(w.KVGui, invoice);
    return preview(w, invoice) ? Lacks::Nothing : Lacks::Template;
}

// No tax must be said: a tax that was forgotten is paid by the one who wrote the invoice.
QLineEdit *missingVAT(const Ui_Kavetta &gui) {
    for (const LineFields &line : lineFields(gui))
        if (line.VAT->text().isEmpty() && !line.price->text().isEmpty() && !line.units->text().isEmpty())
            return line.VAT;
    return nullptr;
}

void tell(KavettaM &w, Lacks lacks) {
    if (lacks == Lacks::Number && numbersAreClear(w)) {
        QLineEdit *field = missingVAT(w.KVGui);
        if (field) goTo(w, field);
        message(w, field ? 4500 : 3064);
    }
    if (lacks != Lacks::Template) return;
    w.KVGui.stabInvoices->setCurrentWidget(w.KVGui.stabInvoiceView);  // the preview tells how to make one
    message(w, 3065);
}

// As far as it is written. An issued page only goes when there is another one.
Lacks store(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    takeDueDateAlong(gui);
    InvoiceRecord invoice = readPage(gui);
    const Lacks lacks = recalculate(w, invoice);
    if (lacks != Lacks::Nothing && wasIssued(gui)) return lacks;
    if (lacks == Lacks::Nothing)  // its template may go, with the pictures
        invoice.invHTMLBody = withOwnPictures(w, invoice.invID, gui.txtInvoiceViewer->toHtml());
    Database db(w.DBName);
    const auto contact =
        invoice.invForMailID.isEmpty() ? std::nullopt : GetContactByEmailAddress(db, invoice.invForMailID);
    invoice.invBelongsToID = contact ? contact->DBID : -1;
    if (!saveInvoice(db, invoice))
        throw Failure("This invoice is no longer in the database, so it was not saved. Make a new one to keep it.");
    gui.txtInvoiceViewer->setProperty(Issued, lacks == Lacks::Nothing ? contents(invoice) : QVariant());
    setOpenObject(gui.stabInvoices, invoice.invID);
    tellSaved(w, invoice.invInvoiceID);
    return lacks;
}

}  // namespace

void Invoice::CreateNewInvoice(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    const Ui_Kavetta &gui = w.KVGui;
    if (!mayLeave(w, gui.stabInvoices)) return;
    Database db(w.DBName);
    const Object added = addInvoice(db, placeForNew(w, Root::Invoices));
    showMade(w, added, "_invoice.png");
    showPage(w, gui.stabInvoices);
    gui.stabInvoices->setCurrentIndex(0);
    InvoiceRecord invoice = *readInvoice(db, added.id);
    startWithDefaults(gui, invoice);
    if (gui.cbxCreateInvoiceFor->count() > 0)  // the last customer stays, with the address
        invoice.invContactData = gui.txtCreateInvoiceContactData->toPlainText();
    fillPage(w, invoice);
    const QString customer = gui.cbxCreateInvoiceFor->itemData(0, TypeRole).toString();  // who may have moved
    if (const QString address = Mail::postalAddress(w, customer); !address.isEmpty())
        showHtml(w, gui.txtCreateInvoiceContactData, address);
    setOpenObject(gui.stabInvoices, added.id);
    gui.txtCreateInvoiceFor->setFocus();
}

void Invoice::GetInvoiceData(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!mayLeave(w, gui.stabInvoices)) return;
    Database db(w.DBName);
    auto invoice = readInvoice(db, DBID);
    if (!invoice) return;
    if (invoice->isNew) startWithDefaults(gui, *invoice);
    fillPage(w, *invoice);
    gui.cbxCreateInvoiceFor->clear();
    gui.cbxCreateInvoiceFor->setWhatsThis("0");
    setOpenObject(gui.stabInvoices, DBID);
    if (invoice->isNew) return;
    // The customer may have another address by now, or be gone from the address book.
    auto contact = GetContactByEmailAddress(db, invoice->invForMailID);
    if (!contact && !isRoot(invoice->invBelongsToID)) contact = readContact(db, invoice->invBelongsToID);
    const int person = contact ? contact->DBID : -1;
    if (contact || !invoice->invForMailID.isEmpty())
        gui.cbxCreateInvoiceFor->addItem(contact ? contact->NickName : invoice->invForMailID, person);
    gui.cbxCreateInvoiceFor->setItemData(0, contact ? contact->MailAddress : invoice->invForMailID, TypeRole);
    gui.cbxCreateInvoiceFor->setWhatsThis(QString::number(person));
    showHtml(w, gui.txtInvoiceViewer, invoice->invHTMLBody);
    if (gui.txtInvoiceViewer->document()->isEmpty())
        RecalcInvoice(w);
    else
        gui.txtInvoiceViewer->setProperty(Issued, contents(readPage(gui)));
    setOpenObject(gui.stabInvoices, DBID);
}

void Invoice::RecalcInvoice(KavettaM &w) {
    InvoiceRecord invoice = readPage(w.KVGui);
    if (recalculate(w, invoice) == Lacks::Number) tell(w, Lacks::Number);
}

// For whoever leaves the page before there is a recipient or a template
static void keep(KavettaM &w) {
    const Lacks lacks = store(w);
    if (isChanged(w, w.KVGui.stabInvoices)) tell(w, lacks);
}

void Invoice::SaveInvoice(KavettaM &w) {
    const InvoiceRecord invoice = readPage(w.KVGui);
    if (invoice.invID < 0) return message(w, 3002);
    if (invoice.invForMailID.isEmpty()) return message(w, 3004);
    if (invoice.invTemplateID < 0 && !isAsIssued(w.KVGui)) return tell(w, Lacks::Template);
    if (numbersAreClear(w)) tell(w, store(w));
}

void Invoice::connectPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    for (auto *field : gui.stabInvoices->findChildren<QLineEdit *>())  // the Tab key goes to where one writes
        if (field->isReadOnly()) field->setFocusPolicy(Qt::ClickFocus);
    QObject::connect(gui.txtCreateInvoiceCrDate, &QLineEdit::editingFinished, gui.txtCreateInvoiceDueDate,
                     [&gui] { takeDueDateAlong(gui); });
    if (w.UseInvoicer) return;
    // Whoever writes none reads those that he got.
    gui.txtInvoiceViewer->setPlaceholderText(GetMsgText(4705));
    gui.lblIntroInvoiceDefaults->setText(GetMsgHTML(4850));
    for (QWidget *part : {gui.stabInvoiceHead, gui.stabInvoiceLines})
        gui.stabInvoices->setTabVisible(gui.stabInvoices->indexOf(part), false);
    for (QWidget *command : {gui.btnCreateNewInvoice, gui.btnSaveInvoice, gui.btnRecalcInvoice, gui.btnInvoiceMailTo})
        command->hide();
}

void Invoice::SaveInvoiceDefaults(KavettaM &w) {
    if (!databaseIsOpen(w)) return;
    Database db(w.DBName);
    saveInvoiceDefaults(db, defaults(w.KVGui));
    w.KVGui.stabInvoices->setCurrentIndex(2);
    tellSettingsSaved(w);
}

void KavettaM::on_actionNewInvoice_triggered(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_xbtnNewInvoice_clicked(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_btnCreateNewInvoice_clicked(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_btnSaveInvoice_clicked(bool) { Invoice::SaveInvoice(*this); }
void KavettaM::SaveInvoice() { Invoice::SaveInvoice(*this); }
void KavettaM::on_btnSaveInvoiceDefaults_clicked(bool) { Invoice::SaveInvoiceDefaults(*this); }
void KavettaM::on_btnRecalcInvoice_clicked(bool) { Invoice::RecalcInvoice(*this); }
void KavettaM::on_btnCreateInvoiceNext_clicked(bool) {
    KVGui.stabInvoices->setCurrentIndex(1);
    KVGui.txtCreateInvoiceDesc_1->setFocus();  // and not where the last invoice ended
}
void KavettaM::on_btnInvoiceDelete_clicked(bool) { deleteShown(*this, KVGui.stabInvoices); }

void KavettaM::on_btnInvoiceMailTo_clicked(bool) {
    if (!databaseIsOpen(*this)) return;
    const int invoice = openObject(KVGui.stabInvoices);
    if (invoice < 0) return message(*this, 3002);
    if (const Lacks lacks = store(*this); lacks != Lacks::Nothing) return tell(*this, lacks);
    const QString number = KVGui.txtCreateInvoiceID->text();
    QTextCursor all = KVGui.txtInvoiceViewer->textCursor();
    all.clearSelection();  // or only that would be printed
    KVGui.txtInvoiceViewer->setTextCursor(all);
    const QByteArray pdf = PDF::Render(*KVGui.txtInvoiceViewer, QPageSize::A4, number);
    const QString introduction = KVGui.txtCreateInvoiceIntroText->toHtml();
    const QVector<Address> customer = readAddresses(ComboBox2List(KVGui.cbxCreateInvoiceFor));
    const int mail = Mail::CreateNewEmail(*this, "New invoice " + number, customer, invoice);
    if (mail < 0) return;
    showHtml(*this, KVGui.txtEmailEditor->textCursor(), introduction);
    Edit::EnforceFontSettings(*this, KVGui.txtEmailEditor);
    const QString file = QString(number).replace('/', '_').replace('\\', '_') + ".pdf";
    attachToMail(*this, mail, file, "application/pdf", pdf);
    Mail::SaveEmail(*this);
    const Row made = Database(DBName).row("select * from MailObj where moID=:mail", {{"mail", mail}});
    dropOlderDrafts(*this, invoice, mail, file, [&](const Row &older) {
        const auto isSame = [&](const char *column) { return older[column].toString() == made[column].toString(); };
        return isSame("moToList") && isSame("moSubject") && isSame("moHTMLBody");
    });
}

void KavettaM::on_actionUseAsInvoice_triggered(bool) {
    QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    if (!isAsIssued(KVGui)) {
        setTemplate(*this, itemId(item));
        Doc::GetDocDataForView(*this, itemId(item), true);
    }
    setOpenObject(KVGui.txtInvoiceViewer, itemId(item));
    if (openObject(KVGui.stabInvoices) < 0) setOpenObject(KVGui.stabInvoices, 0);  // a template alone is no invoice
    KVGui.tvKavetta->goTo(item);  // chosen for this, and not as the place of the next invoice
    statusBar()->showMessage(GetMsgText(4301).replace("_Title_", item->text(0)), 10000);
}
