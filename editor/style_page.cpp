// The page of Setup that shows one style by an example
#include <QTextList>

#include "core/database.h"
#include "core/ids.h"
#include "editor/styles.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

using namespace StyleMngr;

namespace {

// Signals are blocked so that one box can clear the other. Say Lower is ticked and the user ticks
// Upper: showCase() comes here and unticks Lower, whose slot would otherwise call showCase() with
// MixedCase and untick Upper again. MixedCase clears both.
void tickCase(const Ui_Kavetta &gui, QFont::Capitalization letters) {
    const QSignalBlocker quiet[] = {QSignalBlocker(gui.chkStyleMngrUpperCase),
                                    QSignalBlocker(gui.chkStyleMngrLowerCase)};
    gui.chkStyleMngrUpperCase->setChecked(letters == QFont::AllUppercase);
    gui.chkStyleMngrLowerCase->setChecked(letters == QFont::AllLowercase);
}

void showCase(const Ui_Kavetta &gui, QFont::Capitalization letters) {
    tickCase(gui, letters);
    QTextCursor all(gui.txtStyleMngrPreview->document());
    all.select(QTextCursor::Document);
    // Holds nothing but the capitalization, so the merge leaves font and colors of the preview
    // alone.
    QTextCharFormat format;
    format.setFontCapitalization(letters);
    all.mergeCharFormat(format);
}

void showChosen(const Ui_Kavetta &gui) {
    gui.cbxStyleMngrName->setCurrentIndex(gui.cbxStyleMngrName->findData(openObject(gui.stabStyleMngr)));
}

// Does what can fail before the page is touched: a missing style throws here, and the returned
// function merely fills the fields, from its own copy of the style. Number 0 stands for no style
// and just empties the choice.
Fill read(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    if (DBID == 0) return [&gui] { gui.cbxStyleMngrName->setCurrentIndex(-1); };
    const auto style = readStyle(w, DBID);
    if (!style) throw Failure("This style is no longer in the database.");
    return [&gui, DBID, style = *style] {
        gui.cbxStyleMngrName->setCurrentIndex(gui.cbxStyleMngrName->findData(DBID));
        gui.txtStyleMngrName->setText(style.smDisplayName);
        tickCase(gui, style.characters.fontCapitalization());
        // Without a font of its own it shows that of the editors, and has none when it is saved.
        gui.txtStyleMngrPreview->setHtml("<body><p>This is a preview of the Style settings.</p></body>");
        // With the text selected, apply() formats the letters that are there, not just what is
        // typed next.
        gui.txtStyleMngrPreview->selectAll();
        apply(gui.txtStyleMngrPreview, style);
    };
}

// Takes letters and alignment from the end of the preview, margin and list from its first
// paragraph, and upper or lower case from the boxes.
int save(KavettaM &w, int DBID) {
    const Ui_Kavetta &gui = w.KVGui;
    QTextCursor first(gui.txtStyleMngrPreview->document()), last = first;
    last.movePosition(QTextCursor::End);
    const QTextCharFormat characters = last.charFormat();
    const QFont font = characters.font();
    // font() has a family and size even where the format names none, so the properties are asked.
    // An empty family and size 0 tell readStyle() to set neither.
    const bool hasFamily = characters.hasProperty(QTextFormat::FontFamily),
               hasSize = characters.hasProperty(QTextFormat::FontPointSize);
    const int margin = int(first.blockFormat().leftMargin());
    const QTextList *list = first.currentList();
    const auto flag = [](bool on) { return on ? "Y" : "N"; };
    const auto flagOrNone = [](bool on) { return on ? "Y" : none; };

    Database db(w.DBName);
    // The alignment is stored without AlignAbsolute, which readStyle() adds for right and centered
    // text: 18 becomes 2, AlignRight.
    db.update("StyleMngr", {"smID", DBID},
              {{"smDisplayName", gui.txtStyleMngrName->text()},
               {"smFontName", hasFamily ? font.family() : QString()},
               {"smFontSize", hasSize ? font.pointSize() : 0},
               {"smFontBold", flag(font.bold())},
               {"smFontItalic", flag(font.italic())},
               {"smFontUnderline", flag(font.underline())},
               {"smFontBColor", colorOf(characters.background())},
               {"smFontFColor", colorOf(characters.foreground())},
               {"smPageBColor", none},
               {"smPageFColor", none},
               {"smHorAlignment", int(last.blockFormat().alignment() & ~Qt::AlignAbsolute)},
               {"smVerAlignment", int(characters.verticalAlignment())},
               {"smLowerCase", flag(gui.chkStyleMngrLowerCase->isChecked())},
               {"smUpperCase", flag(gui.chkStyleMngrUpperCase->isChecked())},
               {"smIndent", flagOrNone(margin > 0)},
               {"smIndentLevel", margin},
               {"smListFormat", flagOrNone(list)},
               {"smListStyle", int(list ? list->format().style() : QTextListFormat::ListDisc)}});
    StyleMngr::ReadInStyles(w);
    return DBID;
}

const HoldsObject page([](const Ui_Kavetta &gui) -> Page {
    return {.widget = gui.stabStyleMngr,
            .title = gui.txtStyleMngrName,
            .read = read,
            .save = save,
            .besides = {gui.cbxStyleMngrName},
            .table = "StyleMngr",
            .key = "smID"};
});

}  // namespace

void StyleMngr::CreateNewStyle(KavettaM &w) {
    const auto ask = [&] { return prompt(w, GetMsgText(3105)); };
    turnToNew(w, w.KVGui.stabStyleMngr, ask, [&](const QString &name) {
        const QFont font = w.KVGui.txtStyleMngrPreview->font();
        Database db(w.DBName);
        const int smID = SetIDToUse(db);
        // The colors are stored as none because brush() would make a solid brush of an empty
        // string.
        db.insert("StyleMngr", {{"smID", smID},
                                {"smDisplayName", name},
                                {"smFontName", font.family()},
                                {"smFontSize", font.pointSize()},
                                {"smFontBColor", none},
                                {"smFontFColor", none}});
        // The box must list the new row before read() can select it there.
        ReadInStyles(w);
        return Object{smID, 0, 0, name};
    });
}

void StyleMngr::Save(KavettaM &w) { savePage(w, w.KVGui.stabStyleMngr); }

void StyleMngr::Delete(KavettaM &w) {
    const int DBID = openObject(w.KVGui.stabStyleMngr);
    if (DBID < 0) return;
    // Row first, then page, then lists: ReadInStyles() asks openObject() what to select, and by
    // then the style is neither in the table nor open.
    Database(w.DBName).run("delete from StyleMngr where smID=:DBID", {{"DBID", DBID}});
    closePages(w, {DBID});
    ReadInStyles(w);
}

void StyleMngr::GetStyle(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    // The user's choice has already changed the box, so when turnTo() gives false it is set back
    // to the style that is open.
    if (!turnTo(w, gui.stabStyleMngr, gui.cbxStyleMngrName->currentData().toInt())) showChosen(gui);
}

void KavettaM::on_btnCreateNewStyle_clicked(bool) { StyleMngr::CreateNewStyle(*this); }
void KavettaM::on_btnSaveStyleMngr_clicked(bool) { StyleMngr::Save(*this); }
void KavettaM::on_btnStyleMngrDelete_clicked(bool) { StyleMngr::Delete(*this); }
void KavettaM::on_cbxStyleMngrName_activated(int) { StyleMngr::GetStyle(*this); }

// Unticking gives mixed case. Changes that tickCase() makes don't come here.
void KavettaM::on_chkStyleMngrUpperCase_stateChanged() {
    showCase(KVGui, KVGui.chkStyleMngrUpperCase->isChecked() ? QFont::AllUppercase : QFont::MixedCase);
}

void KavettaM::on_chkStyleMngrLowerCase_stateChanged() {
    showCase(KVGui, KVGui.chkStyleMngrLowerCase->isChecked() ? QFont::AllLowercase : QFont::MixedCase);
}
