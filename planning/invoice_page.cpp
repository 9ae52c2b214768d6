#include "planning/invoice_page.h"

#include <QCompleter>

#include "core/belongings.h"
#include "core/decimal.h"
#include "core/invoice.h"
#include "core/kinds.h"
#include "core/names.h"
#include "core/richtext.h"
#include "editor/edit.h"
#include "editor/pdf.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "mail/contacts.h"
#include "mail/mail_pages.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/page_fields.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "planning/older_drafts.h"
#include "planning/date_typing.h"
#include "planning/number_typing.h"
#include "tree/copy.h"
#include "tree/objects.h"
#include "tree/place.h"
#include "tree/removal.h"
#include "tree/tree.h"

namespace {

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

// The first number that isn't clear
std::optional<Question> questionAboutNumbers(const Ui_Kavetta &gui) {
    for (const LineFields &line : lineFields(gui))
        for (const auto &question :
             {questionAbout(line.price), questionAbout(line.units), questionAbout(line.VAT, Typed::Percent)})
            if (question) return question;
    return {};
}

// Of the whole invoice: the first thing that it lacks to be right. What was forgotten is paid by the one who wrote it:
// a tax, and a line without price or units, which doesn't count. The customer would pay for unused lines in which the
// usual price and units still stand.
std::optional<Question> questionAbout(KavettaM &w) {
    if (const auto question = questionAboutNumbers(w.KVGui)) return question;
    Database db(w.DBName);
    const InvoiceDefaults usual = readInvoiceDefaults(db);  // they stand in unused lines, too
    QLineEdit *unused = nullptr;
    bool hasOther = false;
    for (const LineFields &line : lineFields(w.KVGui)) {
        const QString price = line.price->text(), units = line.units->text();
        const bool hasWords = !line.description->document()->isEmpty();
        if (units.isEmpty() && !price.isEmpty() && (hasWords || price != usual.price))
            return Question{line.units, GetMsgHTML(4504)};
        if (price.isEmpty() && !units.isEmpty() && (hasWords || units != usual.units))
            return Question{line.price, GetMsgHTML(4506)};
        if (!price.isEmpty() && !units.isEmpty() && line.VAT->text().isEmpty())
            return Question{line.VAT, GetMsgHTML(4500)};
        if (price.isEmpty() || units.isEmpty()) continue;
        if (hasWords || price != usual.price || units != usual.units)
            hasOther = true;
        else if (!unused)
            unused = line.units;
    }
    if (unused && hasOther) return Question{unused, GetMsgHTML(4507)};
    return {};
}

// What its fields hold as it is stored
void exchange(const Exchange &with, const Ui_Kavetta &gui, InvoiceRecord &invoice) {
    with(gui.txtCreateInvoiceID, invoice.invInvoiceID);
    with(gui.txtCreateInvoiceCrDate, invoice.invCrDate);
    with(gui.txtCreateInvoiceDueDate, invoice.invDueDate);
    with(gui.txtCreateInvoiceYourRef, invoice.invYourRef);
    with(gui.txtCreateInvoiceStatus, invoice.invStatus);
    with(gui.txtCreateInvoiceCurrency, invoice.invCurrency);
    with(gui.txtCreateInvoiceBaseTotal, invoice.invBaseTotal);
    with(gui.txtCreateInvoiceVATTotal, invoice.invVATTotal);
    with(gui.txtCreateInvoiceTotal, invoice.invTotal);
    const QVector<LineFields> fields = lineFields(gui);
    for (int i = 0; i < fields.size(); ++i) {
        with(fields[i].price, invoice.lines[i].price);
        with(fields[i].units, invoice.lines[i].units);
        with(fields[i].VAT, invoice.lines[i].VAT);
        with(fields[i].base, invoice.lines[i].base);
        with(fields[i].VATAmount, invoice.lines[i].VATAmount);
    }
}

void readNumbers(InvoiceRecord &invoice) {
    for (InvoiceLine &line : invoice.lines) {
        for (QString *number : {&line.price, &line.units}) *number = asNumber(*number);
        line.VAT = asNumber(line.VAT, Typed::Percent);
    }
}

InvoiceRecord readPage(const Ui_Kavetta &gui) {
    InvoiceRecord invoice;
    exchange({Exchange::FromPage}, gui, invoice);
    readNumbers(invoice);
    invoice.invID = openObject(gui.stabInvoices);
    invoice.invTemplateID = openObject(gui.txtCreateInvoiceTemplate);
    invoice.invBelongsToID = openObject(gui.cbxCreateInvoiceFor);
    invoice.invForMailID = gui.cbxCreateInvoiceFor->currentData(TypeRole).toString().trimmed();
    invoice.invContactData = gui.txtCreateInvoiceContactData->toPlainText();
    invoice.invIntroText = gui.txtCreateInvoiceIntroText->toHtml();
    const QVector<LineFields> fields = lineFields(gui);
    for (int i = 0; i < fields.size(); ++i) invoice.lines[i].description = fields[i].description->toPlainText();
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

// Of the open invoice
void setTemplate(const Ui_Kavetta &gui, int document, const QString &name) {
    gui.txtCreateInvoiceTemplate->setText(name);
    gui.txtCreateInvoiceTemplate->setWhatsThis(QString::number(document));
}

const char Written[] = "written";  // the last date of the invoice that could be read

// The customer has as many days to pay as before.
void takeDueDateAlong(KavettaM &w) {
    QLineEdit *created = w.KVGui.txtCreateInvoiceCrDate, *end = w.KVGui.txtCreateInvoiceDueDate;
    const QString typed = created->text(), written = created->property(Written).toString();
    const auto from = readDate(written), to = readDate(typed), due = readDate(end->text());
    if (from && !to && !typed.trimmed().isEmpty()) {
        created->setText(written);
        return tellNoDate(w, typed);
    }
    if (from && to && due && from->date() != to->date()) end->setText(timeStamp(due->addDays(from->daysTo(*to))));
    if (to) created->setProperty(Written, typed);
}

// Whoever presses keys to save is still in a field.
void finishTyping(const Ui_Kavetta &gui) {
    emit gui.txtCreateInvoiceCrDate->editingFinished();
    for (const LineFields &line : lineFields(gui))
        for (QLineEdit *number : {line.price, line.units, line.VAT}) emit number->editingFinished();
}

void show(const Ui_Kavetta &gui, InvoiceRecord invoice) {
    readNumbers(invoice);
    exchange({Exchange::ToPage}, gui, invoice);
    setWords(gui.txtCreateInvoiceContactData, invoice.invContactData);
    const QVector<LineFields> fields = lineFields(gui);
    for (int i = 0; i < fields.size(); ++i) setWords(fields[i].description, invoice.lines[i].description);
    showAmounts(gui, invoice);
}

void startWithDefaults(KavettaM &w, Database &db, InvoiceRecord &invoice) {
    const InvoiceDefaults start = readInvoiceDefaults(db);
    invoice.invTemplateID = templateForNew(db);
    invoice.invCurrency = start.currency;
    invoice.invIntroText = Edit::newText(w, start.introduction);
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

// None when there is none, or the user can't open it
std::optional<TextWithPictures> readTemplate(KavettaM &w, int document) {
    const Row row = Database(w.DBName).row("select docData from DocObj where docID=:id", {{"id", document}});
    const auto text = row.isEmpty() ? std::nullopt : Decrypt::DecryptText(w, document, row[0].toByteArray());
    if (!text || text->html.isEmpty()) return {};
    return readPictures(w, text->html);
}

void showTemplate(const Ui_Kavetta &gui, const TextWithPictures &text) {
    showHtml(gui.txtInvoiceViewer, text);
    Edit::fitColumns(gui.txtInvoiceViewer->document());
}

void fillIn(const Ui_Kavetta &gui, const InvoiceRecord &invoice) {
    QMap<QString, TemplateValue> values = templateValues(invoice);
    // These can be formatted.
    values["_ContactData_"] = {{}, gui.txtCreateInvoiceContactData->document()};
    values["_Desc4_"] = {{}, gui.txtCreateInvoiceDesc_4->document()};
    fillTemplate(*gui.txtInvoiceViewer->document(), values);
}

// False without a template.
bool preview(KavettaM &w, const InvoiceRecord &invoice) {
    const Ui_Kavetta &gui = w.KVGui;
    if (isAsIssued(gui)) {
        Database db(w.DBName);
        if (const auto stored = readInvoice(db, invoice.invID)) showHtml(w, gui.txtInvoiceViewer, stored->invHTMLBody);
        return true;
    }
    const auto look = readTemplate(w, invoice.invTemplateID);
    if (!look && wasIssued(gui)) return false;  // that page only goes when there is another one
    showTemplate(gui, look.value_or(TextWithPictures()));
    if (look) fillIn(gui, invoice);
    return look.has_value();
}

// Calculates it, and shows the finished page. Gives what it lacks for that; one that was issued lacks nothing.
std::optional<Question> finish(KavettaM &w, InvoiceRecord &invoice) {
    const bool isIssued = isAsIssued(w.KVGui);
    if (const auto question = isIssued ? std::nullopt : questionAbout(w)) return question;
    try {
        calculate(invoice);
    } catch (const Failure &tooLarge) {
        showAmounts(w.KVGui, invoice);  // as far as it came
        if (!isIssued) return Question{w.KVGui.stabInvoiceLines, tooLarge.html};
    }
    showAmounts(w.KVGui, invoice);
    QTextCursor all = w.KVGui.txtInvoiceViewer->textCursor();
    all.clearSelection();  // or only that would be printed
    w.KVGui.txtInvoiceViewer->setTextCursor(all);
    if (preview(w, invoice)) return {};
    return Question{w.KVGui.txtInvoiceViewer, GetMsgHTML(3065)};  // the preview tells how to make one
}

struct Customer {
    Address person;
    int DBID = -1;  // of his contact
};
// He may have another address by now, and somebody else his old one; or be gone from the address book.
Customer customerOf(Database &db, const InvoiceRecord &invoice) {
    auto contact = isRoot(invoice.invBelongsToID) ? std::nullopt : readContact(db, invoice.invBelongsToID);
    if (!contact) contact = GetContactByEmailAddress(db, invoice.invForMailID);
    if (contact) return {{contact->NickName, contact->MailAddress}, contact->DBID};
    return {{invoice.invForMailID, invoice.invForMailID}};
}

void showCustomer(const KavettaM &w, const Customer &customer) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.cbxCreateInvoiceFor->setWhatsThis(QString::number(customer.DBID));
    if (customer.person.address.isEmpty()) return;
    gui.cbxCreateInvoiceFor->addItem(customer.person.name, customer.DBID);
    gui.cbxCreateInvoiceFor->setItemData(0, customer.person.address, TypeRole);
    gui.cbxCreateInvoiceFor->setItemData(0, w.Contacts->needsAddress(customer.person), NeedsAddressRole);
}

Fill read(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (DBID == 0)
        return [&] {
            gui.txtInvoiceViewer->setProperty(Issued, {});
            showAmounts(gui, {});
            setTemplate(gui, -1, {});
        };
    Database db(w.DBName);
    auto invoice = readInvoice(db, DBID);
    if (!invoice) throw Failure("This invoice is no longer in the database.");
    if (invoice->isNew) startWithDefaults(w, db, *invoice);
    const Customer customer = customerOf(db, *invoice);
    const bool isIssued = !invoice->invHTMLBody.isEmpty();
    const auto isThere = [&](int document) {
        return !db.row("select 1 from DocObj where docID=:id", {{"id", document}}).isEmpty();
    };
    if (!isIssued && !isThere(invoice->invTemplateID)) invoice->invTemplateID = templateForNew(db);  // chosen since
    const QString name = db.value("select docDisplayName from DocObj where docID=:id", {{"id", invoice->invTemplateID}})
                             .toString();  // empty when it is gone; the invoice still names it
    const TextWithPictures introduction = readPictures(w, invoice->invIntroText);
    const auto look = isIssued ? readPictures(w, invoice->invHTMLBody) : readTemplate(w, invoice->invTemplateID);
    try {
        if (!isIssued) calculate(*invoice);
    } catch (const Failure &) {  // the user will hear of it when he saves
    }
    return [&w, &gui, invoice = *invoice, customer, name, introduction, isIssued, look] {
        show(gui, invoice);
        showHtml(gui.txtCreateInvoiceIntroText, introduction);
        showCustomer(w, customer);
        setTemplate(gui, invoice.invTemplateID, name);
        gui.txtInvoiceViewer->setProperty(Issued, isIssued ? contents(readPage(gui)) : QVariant());
        if (isIssued) return showHtml(gui.txtInvoiceViewer, *look);
        showTemplate(gui, look.value_or(TextWithPictures()));
        if (look) fillIn(gui, invoice);
    };
}

QString pdfName(const QString &number) { return QString(number).replace('/', '_').replace('\\', '_') + ".pdf"; }

QByteArray pdfOf(const Ui_Kavetta &gui) {
    return PDF::Render(*gui.txtInvoiceViewer, QPageSize::A4, gui.txtCreateInvoiceID->text());
}

// Mails that haven't left yet take along what was corrected: the invoice, and who gets it.
void renew(KavettaM &w, Database &db, const QVector<Row> &mails, const QByteArray &pdf, const QString &before,
           const Address &customer) {
    for (const Row &mail : mails) {
        const QByteArray stored = mail["binData"].toByteArray();
        const bool isSecret = Encrypt::isEncrypted(stored);
        db.update("binObj", {"binID", mail["binID"]},
                  {{"binData", isSecret ? Encrypt::EncryptData(pdf, Encrypt::passwordOf(w, stored)) : pdf},
                   {"binSize", pdf.size()}});
        const QVector<Address> to = readAddresses(mail["moToList"].toString());
        if (customer.address != before && to.size() == 1 && to[0].address == before)
            db.update("MailObj", {"moID", mail["moID"]},
                      {{"moToList", writeAddresses({customer})}, {"moReceivedByID", customer.address}});
    }
}

// Words that name nobody must not leave it with the customer before.
bool takeRecipient(KavettaM &w) {
    QLineEdit *field = w.KVGui.txtCreateInvoiceFor;
    if (Mail::takeTyped(field)) return true;
    writeIn(w, field);
    const bool isOffered = field->completer()->completionCount() > 0;  // the list opens, and asks who is meant
    if (!isOffered) messageHtml(w, GetMsgHTML(4505).replace("_Name_", field->text().trimmed().toHtmlEscaped()));
    return false;
}

// As far as it is written
int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    finishTyping(gui);
    if (!takeRecipient(w)) return 0;
    InvoiceRecord invoice = readPage(gui);
    if (!isAsIssued(gui)) {
        if (!saveFirst(w, {invoice.invTemplateID})) return 0;
        if (const auto unclear = questionAboutNumbers(gui)) return askThere(w, *unclear), 0;  // nobody asks next time
    }
    const auto question = finish(w, invoice);
    if (question && wasIssued(gui)) return askThere(w, *question), 0;
    const bool isFinished = !question && (wasIssued(gui) || !invoice.invForMailID.isEmpty());
    const QVector<Row> mails = isFinished ? unsentMails(w, DBID, pdfName(invoice.invInvoiceID)) : QVector<Row>();
    const QByteArray pdf = mails.isEmpty() ? QByteArray() : pdfOf(gui);
    Database db(w.DBName);
    QVector<Copy> pictures;
    db.transaction([&] {
        if (isFinished) {  // its template may go, with the pictures
            const OwnText page = withOwnPictures(db, DBID, gui.txtInvoiceViewer->toHtml());
            invoice.invHTMLBody = page.html;
            pictures = page.pictures;
        }
        const Customer customer = customerOf(db, invoice);
        const QString before = readInvoice(db, DBID)->invForMailID;
        invoice.invBelongsToID = customer.DBID;
        invoice.invForMailID = customer.person.address;
        saveInvoice(db, invoice);
        renew(w, db, mails, pdf, before, customer.person);
    });
    showCopies(w, pictures);
    gui.cbxCreateInvoiceFor->setItemData(0, invoice.invForMailID, TypeRole);
    gui.txtInvoiceViewer->setProperty(Issued, isFinished ? contents(invoice) : QVariant());
    return DBID;
}

// What the open one lacks to be sent. The user has been told.
bool isComplete(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabInvoices) < 0) return message(w, 3002), false;
    finishTyping(gui);
    if (!takeRecipient(w)) return false;
    InvoiceRecord invoice = readPage(gui);
    if (invoice.invForMailID.isEmpty() && !isAsIssued(gui)) return message(w, 3004), false;
    const auto question = finish(w, invoice);
    if (question) askThere(w, *question);
    return !question;
}

// What leaves is the invoice as it is now.
QTextEdit *finished(KavettaM &w) {
    QWidget *page = w.KVGui.stabInvoices;
    if (!isComplete(w)) return nullptr;
    const bool isStored = isAsIssued(w.KVGui) && !isChanged(w, page);
    return isStored || w.Saves->saveNow(page) ? w.KVGui.txtInvoiceViewer : nullptr;
}

const Opens invoices({Entry::Invoice}, Invoice::GetInvoiceData);
const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    QVector<QWidget *> calculated = {gui.txtCreateInvoiceTemplate,  gui.txtCreateInvoiceBaseAmount,
                                     gui.txtCreateInvoiceVATAmount, gui.txtCreateInvoiceTotalGeneral,
                                     gui.txtCreateInvoiceBaseTotal, gui.txtCreateInvoiceVATTotal,
                                     gui.txtCreateInvoiceTotal};
    for (const LineFields &line : lineFields(gui)) calculated << line.base << line.VATAmount;
    return {.widget = gui.stabInvoices,
            .editor = gui.txtCreateInvoiceIntroText,
            .title = gui.txtCreateInvoiceID,
            .first = gui.txtCreateInvoiceFor,
            .read = read,
            .save = save,
            .finished = finished,
            .besides = calculated,
            .lists = {gui.cbxCreateInvoiceFor},
            .waiting = {gui.txtCreateInvoiceFor},
            .type = Entry::Invoice};
});

}  // namespace

void Invoice::CreateNewInvoice(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (!saveFirst(w, {openObject(gui.cbxCreateInvoiceFor)})) return;
    turnToNew(w, gui.stabInvoices, {}, [&](const QString &) {
        // The last customer stays. He may have moved.
        Database db(w.DBName);
        const Customer customer = customerOf(db, readPage(gui));
        const QString address = wordsOf(Mail::postalAddress(w, customer.person)),
                      before = gui.txtCreateInvoiceContactData->toPlainText();
        const int place = placeForNew(w, Root::Invoices);
        const Object added = db.transaction([&] {
            const Object object = addInvoice(db, place);
            InvoiceRecord invoice = *readInvoice(db, object.id);
            startWithDefaults(w, db, invoice);
            invoice.invForMailID = customer.person.address;
            invoice.invBelongsToID = customer.DBID;
            invoice.invContactData = address.isEmpty() ? before : address;
            saveInvoice(db, invoice);
            return object;
        });
        showMade(w, added, "_invoice.png");
        return added;
    });
}

void Invoice::GetInvoiceData(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    gui.tabMainR->setTabEnabled(w.tabInvoicer, true);  // also for whoever only reads them
    gui.tabMainR->setTabVisible(w.tabInvoicer, true);
    if (turnTo(w, gui.stabInvoices, DBID))
        gui.stabInvoices->setCurrentWidget(w.UseInvoicer ? gui.stabInvoiceHead : gui.stabInvoiceView);
}

// Also where the invoice says the same as before: its template may have been mended.
void Invoice::RecalcInvoice(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    if (openObject(gui.stabInvoices) < 0) return message(w, 3002);
    finishTyping(gui);
    if (!saveFirst(w, {openObject(gui.txtCreateInvoiceTemplate)})) return;
    const auto makeAnew = [&w, &gui] {
        const QVariant issued = gui.txtInvoiceViewer->property(Issued);
        if (wasIssued(gui)) gui.txtInvoiceViewer->setProperty(Issued, QStringList());
        InvoiceRecord invoice = readPage(gui);
        const auto question = finish(w, invoice);
        if (question) gui.txtInvoiceViewer->setProperty(Issued, issued);
        return question;
    };
    const auto question = makeAnew();
    if (!question && wasIssued(gui)) setChanged(gui.stabInvoices, makeAnew);
    // Without a template, there still are the amounts.
    if (question && (wasIssued(gui) || question->place != gui.txtInvoiceViewer)) askThere(w, *question);
}

void Invoice::SaveInvoice(KavettaM &w) {
    if (isComplete(w)) savePage(w, w.KVGui.stabInvoices);
}

void Invoice::connectPage(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    for (QLineEdit *amount : {gui.txtDefaultPPU, gui.txtDefaultUnits}) takeNumbers(amount);
    takeNumbers(gui.txtDefaultVATPerc, Typed::Percent);
    for (auto *field : gui.stabInvoices->findChildren<QLineEdit *>())  // the Tab key goes to where one writes
        if (field->isReadOnly()) field->setFocusPolicy(Qt::ClickFocus);
    for (const LineFields &line : lineFields(gui)) {
        for (QLineEdit *amount : {line.price, line.units}) takeNumbers(amount);
        takeNumbers(line.VAT, Typed::Percent);
    }
    QObject::connect(gui.txtCreateInvoiceCrDate, &QLineEdit::editingFinished, gui.txtCreateInvoiceDueDate,
                     [&w] { takeDueDateAlong(w); });
    QObject::connect(&w, &KavettaM::pageSettled, gui.stabInvoices, [&gui](const QWidget *page) {
        if (page == gui.stabInvoices)
            gui.txtCreateInvoiceCrDate->setProperty(Written, gui.txtCreateInvoiceCrDate->text());
    });
    if (w.UseInvoicer) return;
    // Whoever writes none reads those that he got.
    gui.txtInvoiceViewer->setPlaceholderText(GetMsgText(4705));
    gui.lblIntroInvoiceDefaults->setText(GetMsgHTML(4850));
    for (QWidget *part : {gui.stabInvoiceHead, gui.stabInvoiceLines})
        gui.stabInvoices->setTabVisible(gui.stabInvoices->indexOf(part), false);
    for (QWidget *command : {gui.btnCreateNewInvoice, gui.btnSaveInvoice, gui.btnRecalcInvoice, gui.btnInvoiceMailTo})
        command->hide();
}

void KavettaM::on_actionNewInvoice_triggered(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_xbtnNewInvoice_clicked(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_btnCreateNewInvoice_clicked(bool) { Invoice::CreateNewInvoice(*this); }
void KavettaM::on_btnSaveInvoice_clicked(bool) { Invoice::SaveInvoice(*this); }
void KavettaM::SaveInvoice() { Invoice::SaveInvoice(*this); }
void KavettaM::on_btnRecalcInvoice_clicked(bool) { Invoice::RecalcInvoice(*this); }
void KavettaM::on_btnCreateInvoiceNext_clicked(bool) {
    KVGui.stabInvoices->setCurrentIndex(1);
    KVGui.txtCreateInvoiceDesc_1->setFocus();  // and not where the last invoice ended
}
void KavettaM::on_btnInvoiceDelete_clicked(bool) { deleteShown(*this, KVGui.stabInvoices); }

void KavettaM::on_btnInvoiceMailTo_clicked(bool) {
    if (!databaseIsOpen(*this) || !finished(*this)) return;
    const int invoice = openObject(KVGui.stabInvoices);
    const QString number = KVGui.txtCreateInvoiceID->text(), file = pdfName(number);
    const QByteArray pdf = pdfOf(KVGui);
    const QString introduction = KVGui.txtCreateInvoiceIntroText->toHtml();
    const QVector<Address> customer = readAddresses(ComboBox2List(KVGui.cbxCreateInvoiceFor));
    const int mail = Mail::CreateNewEmail(*this, {.subject = "New invoice " + number,
                                                  .to = customer,
                                                  .parent = invoice,
                                                  .html = Edit::newText(*this, introduction),
                                                  .files = {{file, "application/pdf", pdf}}});
    if (!mail) return;
    const Row made = Database(DBName).row("select * from MailObj where moID=:mail", {{"mail", mail}});
    dropOlderDrafts(*this, invoice, mail, file, [&](const Row &older) {
        const auto isSame = [&](const char *column) { return older[column].toString() == made[column].toString(); };
        return isSame("moToList") && isSame("moSubject") && isSame("moHTMLBody");
    });
}

void KavettaM::on_actionUseAsInvoice_triggered(bool) {
    QTreeWidgetItem *item = KVGui.tvKavetta->currentItem();
    if (!item) return;
    const int document = itemId(item);
    Database db(DBName);
    setTemplateForNew(db, document);
    if (!isAsIssued(KVGui)) {  // that one stays as it is
        const auto use = [=, this, text = readTemplate(*this, document).value_or(TextWithPictures()),
                          name = item->text(0)] {
            showTemplate(KVGui, text);
            if (openObject(KVGui.stabInvoices) > 0) setTemplate(KVGui, document, name);
        };
        use();
        if (openObject(KVGui.stabInvoices) > 0) setChanged(KVGui.stabInvoices, use);
    }
    KVGui.tvKavetta->goTo(item);  // chosen for this, and not as the place of the next invoice
    statusBar()->showMessage(GetMsgText(4301).replace("_Title_", item->text(0)), 10000);
}
