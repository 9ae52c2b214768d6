/*
 * Formats the rich text in the editor that the user works in and keeps the format buttons and
 * boxes in step with the text at its caret. The slots of the window get their editor from
 * Edit::editorToFormat or Edit::editorToWrite and change no text when that gives null; the helpers
 * above them do the lists, scripts, alignment and colors. The way back is separate:
 * connectFormatTools ties clicks, caret moves, text changes, focus and page changes to showFormat,
 * which reads the state from the document, so a command needn't set its button. Changes of several
 * steps stand in one edit block, so that a single undo takes them back.
 */
#include "editor/format_commands.h"

#include <QFontInfo>
#include <QIntValidator>
#include <QTextBlock>
#include <QTextLayout>
#include <QTextList>

#include "core/database.h"
#include "core/tags.h"
#include "editor/edit.h"
#include "editor/font_settings.h"
#include "editor/show_html.h"
#include "editor/styles.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"

namespace {

// Where its lines begin or end on the screen. By itself, a paragraph in Arabic or Hebrew is at the right.
Qt::Alignment sideOf(const QTextBlock &paragraph) {
    const QTextLayout *lines = paragraph.layout();  // the paragraph itself can't tell while its text changes
    const Qt::LayoutDirection direction = lines ? lines->textOption().textDirection() : Qt::LeftToRight;
    // Mirrors the alignment for right-to-left text unless it carries AlignAbsolute: a plain
    // AlignLeft in a Hebrew paragraph comes out as AlignRight, while a side set by align() stays
    // as it is.
    return QStyle::visualAlignment(direction, paragraph.blockFormat().alignment());
}

// Without an editor, the empty format, alignment and list turn all ten buttons off, and the boxes
// keep what they showed last.
void showFormat(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QTextEdit *editor = Edit::editorAbove(w);
    const QTextCharFormat format = editor ? Edit::formatOf(*editor) : QTextCharFormat();
    const Qt::Alignment alignment = editor ? sideOf(editor->textCursor().block()) : Qt::Alignment();
    const QTextList *list = editor ? editor->textCursor().currentList() : nullptr;
    // Qt numbers the list styles downwards: disc, circle and square are -1 to -3, decimal is -4,
    // letters and Roman numerals come below. So this covers all styles that count, not just the
    // decimal one.
    const bool numbered = list && list->format().style() <= QTextListFormat::ListDecimal;
    // setChecked() doesn't emit clicked(), so showing a state here never runs the command of a
    // button.
    for (const auto &[button, on] : std::initializer_list<std::pair<QToolButton *, bool>>{
             {gui.btnBold, format.fontWeight() != QFont::Normal},
             {gui.btnItalic, format.fontItalic()},
             {gui.btnUnderline, format.fontUnderline()},
             {gui.btnSubScript, format.verticalAlignment() == QTextCharFormat::AlignSubScript},
             {gui.btnSuperScript, format.verticalAlignment() == QTextCharFormat::AlignSuperScript},
             {gui.btnAlignLeft, alignment.testFlag(Qt::AlignLeft)},
             {gui.btnAlignCenter, alignment.testFlag(Qt::AlignHCenter)},
             {gui.btnAlignRight, alignment.testFlag(Qt::AlignRight)},
             {gui.btnListOrded, numbered},
             {gui.btnListUnorded, list && !numbered}})
        button->setChecked(on);
    if (!editor) return;

    StyleMngr::showStyle(w, *editor);
    const QFont font = format.font();
    if (gui.cbxFontSelect->currentText() != font.family()) {
        // When neither name is in the box, the index is -1 and no entry is chosen. Setting the
        // index in code doesn't emit activated(), so the font isn't written back into the text.
        int entry = gui.cbxFontSelect->findText(font.family());
        if (entry < 0) entry = gui.cbxFontSelect->findText(QFontInfo(font).family());  // what stands in for it
        gui.cbxFontSelect->setCurrentIndex(entry);
    }
    gui.cbxFontSizeSelect->setCurrentIndex(gui.cbxFontSizeSelect->findText(QString::number(font.pointSize())));
}

// The list that an item of this depth, standing here, goes on with
QTextList *listAbove(QTextBlock item, int depth) {
    // A cell begins with a frame character instead of a paragraph separator. Without that test,
    // the first item in a cell would join the list in the cell before it.
    const auto followsItem = [](const QTextBlock &block) {  // and is not the first in the cell of a table
        return block.previous().textList() &&
               block.document()->characterAt(block.position() - 1) == QChar::ParagraphSeparator;
    };
    // Deeper items are passed over, and the first one at this depth or above it decides. With
    // items of depth 1, 2 and 3 above, depth 2 skips the last and joins the second. With only 1
    // and 2 above, depth 3 meets a 2 and gets null, so the caller has to begin a new list.
    while (followsItem(item)) {
        item = item.previous();
        const int found = item.textList()->format().indent();
        if (found <= depth) return found == depth ? item.textList() : nullptr;
    }
    return nullptr;
}

void toggleList(KavettaM &w, QTextListFormat::Style style) {
    QTextEdit *editor = Edit::editorToFormat(w);
    if (!editor) return;
    QTextCursor cursor = Edit::paragraphs(editor);
    const QTextBlock first = editor->document()->findBlock(cursor.selectionStart());
    // Looked up from the first selected paragraph, as only what stands before the selection can be
    // continued. Depth 1 passes over nested items, so a paragraph below them goes on with the
    // outer list.
    QTextList *above = listAbove(first, 1);
    cursor.beginEditBlock();
    // The list is asked for before the style: a click on either list button takes paragraphs out
    // of a list of any kind and doesn't convert it. In a mixed selection, the paragraph at the
    // cursor's position decides.
    if (cursor.currentList()) {
        Edit::leaveLists(cursor);
    } else if (above && above->format().style() == style) {  // goes on counting
        for (const QTextBlock &block : Edit::blocks(cursor)) above->add(block);
    } else {
        cursor.createList(Edit::listFormat(style));
    }
    cursor.endEditBlock();
}

// The size of the words that stand on the line before the caret, or else behind it
double sizeOnLine(const QTextEdit &editor) {
    const QTextCursor caret = editor.textCursor();
    double size = 0;
    for (auto i = editor.document()->findBlock(caret.selectionStart()).begin(); !i.atEnd(); ++i) {
        // Up to the caret, each later fragment on the line replaces the size found so far, so the
        // nearest one wins. Behind the caret the search goes on only while nothing was found.
        if (size > 0 && i.fragment().position() >= caret.selectionStart()) break;
        const QTextCharFormat format = i.fragment().charFormat();
        // Raised and lowered fragments don't count, because toggleScript gave them a reduced size.
        // With H at 12 points and a lowered 2 at 8, the 2 goes back to 12.
        if (format.verticalAlignment() == QTextCharFormat::AlignNormal) size = format.font().pointSizeF();
    }
    return size > 0 ? size : editor.document()->defaultFont().pointSizeF();
}

// Sub- and superscript
void toggleScript(KavettaM &w, QTextCharFormat::VerticalAlignment alignment) {
    QTextEdit *editor = Edit::editorToFormat(w);
    if (!editor) return;
    // Text that is already raised or lowered returns to the line whichever of the two buttons was
    // clicked. Going from subscript to superscript therefore takes two clicks.
    const bool onLine = Edit::formatOf(*editor).verticalAlignment() == QTextCharFormat::AlignNormal;
    QTextCharFormat format;
    format.setFontPointSize(onLine ? 8 : sizeOnLine(*editor));
    format.setVerticalAlignment(onLine ? alignment : QTextCharFormat::AlignNormal);
    Edit::mergeFormat(editor, format);
}

// Merging sets nothing but the alignment, so margins, lists and page breaks of the paragraphs
// stay. Because of AlignAbsolute, sideOf() later reports the same side, and the clicked button is
// the one that shows as on.
void align(KavettaM &w, Qt::Alignment alignment) {
    QTextEdit *editor = Edit::editorToFormat(w);
    if (!editor) return;
    QTextBlockFormat format;
    format.setAlignment(alignment | Qt::AlignAbsolute);  // the side that the button shows, in every script
    Edit::paragraphs(editor).mergeBlockFormat(format);
}

// The color chosen last shows beside its button.
QColor chooseColor(KavettaM &w, const QString &title, const QBrush &now, QLabel *swatch) {
    const QColor color = Edit::askColor(w, title, now);
    // An invalid color leaves the swatch alone and is still returned, so that the callers can
    // leave the text alone too.
    if (color.isValid())
        swatch->setStyleSheet(
            QString("background-color: rgb(%1, %2, %3);").arg(color.red()).arg(color.green()).arg(color.blue()));
    return color;
}

}  // namespace

// Plain paragraphs move by their left margin, list items by the depth of their list. A selection
// may hold both, so each block is treated by its own kind.
void Edit::indent(QTextEdit *editor, int direction) {
    if (!editor) return;
    QTextCursor cursor = paragraphs(editor);
    QTextBlockFormat margin;
    // Counted once, from the paragraph at the cursor, and given to all plain ones, which thereby
    // line up. With an indent width of 40, a margin of 20 becomes 60 to the right; to the left it
    // would be -20 and is held at 0.
    const double moved = cursor.blockFormat().leftMargin() + direction * editor->document()->indentWidth();
    margin.setLeftMargin(qBound(0.0, moved, 800.0));
    cursor.beginEditBlock();
    for (const QTextBlock &block : blocks(cursor)) {
        QTextCursor paragraph(block);
        if (!block.textList()) {
            QTextBlockFormat format = block.blockFormat();
            // Has to look at the margin before the merge below overwrites it. A paragraph with
            // margin 40 and indent 1 first loses the margin, and only the next step to the left
            // takes the indent.
            if (direction < 0 && format.leftMargin() == 0 && format.indent() > 0)
                format.setIndent(format.indent() - 1);  // it was taken out of a list, or came from a web page
            format.merge(margin);
            paragraph.setBlockFormat(format);
            continue;
        }
        QTextListFormat format = block.textList()->format();  // an item begins or joins a list below its own
        format.setIndent(format.indent() + direction);
        // An item at depth 1 that is moved left stays in its list; leaving it is the work of the
        // list buttons.
        if (format.indent() < 1 || format.indent() > 20) continue;
        // If the item above was moved just before, its new list is found here, so neighbours that
        // are moved together share one list and count on. A new list takes over the style of the
        // old one.
        if (QTextList *list = listAbove(block, format.indent()))
            list->add(block);
        else
            paragraph.createList(format);
    }
    cursor.endEditBlock();
}

// Call it once, after the widgets exist and their own slots are connected: findChildren() finds
// only what is there by now, and a second call would double the connections.
void connectFormatTools(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const auto show = [&w] {
        if (w.isVisible()) guard(w, [&w] { showFormat(w); });  // the focus still moves while the window is deleted
    };
    for (QToolButton *button :
         {gui.btnBold, gui.btnItalic, gui.btnUnderline, gui.btnSubScript, gui.btnSuperScript, gui.btnAlignLeft,
          gui.btnAlignCenter, gui.btnAlignRight, gui.btnListOrded, gui.btnListUnorded}) {
        // A checkable button flips by itself when clicked, even if the command found no editor.
        // The refresh that follows puts it back to what the text says.
        button->setCheckable(true);
        QObject::connect(button, &QToolButton::clicked, &w, show);  // after the command, which was connected first
    }
    for (QPushButton *shortcut : {gui.xbtnBold, gui.xbtnItalic, gui.xbtnUnderline})
        QObject::connect(shortcut, &QPushButton::clicked, &w, show);
    for (QTextEdit *editor : w.findChildren<QTextEdit *>()) {
        QObject::connect(editor, &QTextEdit::cursorPositionChanged, &w, show);
        QObject::connect(editor, &QTextEdit::textChanged, &w, show);
        // With the editor as context, the connection ends when the editor is deleted, so the
        // captured pointer can't outlive it.
        QObject::connect(editor, &QTextEdit::textChanged, editor, [editor] { Edit::keepOffLine(editor); });
        connectCellKeys(editor);
        Edit::connectInput(w, editor);
    }
    // setValidator() doesn't take ownership, so the box is made the parent and deletes its
    // validator.
    for (QComboBox *size : {gui.cbxFontsPropFSize, gui.cbxFontsNonPropFSize})
        size->setValidator(new QIntValidator(4, 72, size));  // digits typed beside the old ones would make a giant
    const auto showOther = [&w, show] {
        forgetOfText(w);
        show();
    };
    for (QTabWidget *pages : w.findChildren<QTabWidget *>())
        QObject::connect(pages, &QTabWidget::currentChanged, &w, showOther);
    QObject::connect(qApp, &QApplication::focusChanged, &w, show);
    QObject::connect(&w, &KavettaM::pageSettled, &w, showOther);
}

// Choosing bold without a selection may change only the format of the letters typed next. Neither
// the caret nor the text changes then, so this signal has to bring the refresh.
void KavettaM::on_txtDocEditor_currentCharFormatChanged() { showFormat(*this); }
void KavettaM::on_txtEmailEditor_currentCharFormatChanged() { showFormat(*this); }
void KavettaM::on_txtTIMEditor_currentCharFormatChanged() { showFormat(*this); }
void KavettaM::on_txtTrackNotes_currentCharFormatChanged() { showFormat(*this); }

// Characters
void KavettaM::on_btnBold_clicked(bool) { on_xbtnBold_clicked(); }
void KavettaM::on_btnItalic_clicked(bool) { on_xbtnItalic_clicked(); }
void KavettaM::on_btnUnderline_clicked(bool) { on_xbtnUnderline_clicked(); }
void KavettaM::on_btnSubScript_clicked(bool) { toggleScript(*this, QTextCharFormat::AlignSubScript); }
void KavettaM::on_btnSuperScript_clicked(bool) { toggleScript(*this, QTextCharFormat::AlignSuperScript); }

// Any weight other than Normal counts as bold, as in showFormat. A half-bold word therefore
// becomes normal at the first click, not bolder.
void KavettaM::on_xbtnBold_clicked(bool) {
    if (QTextEdit *editor = Edit::editorToFormat(*this))
        editor->setFontWeight(Edit::formatOf(*editor).fontWeight() == QFont::Normal ? 85 : QFont::Normal);
}

void KavettaM::on_xbtnItalic_clicked(bool) {
    if (QTextEdit *editor = Edit::editorToFormat(*this)) editor->setFontItalic(!Edit::formatOf(*editor).fontItalic());
}

void KavettaM::on_xbtnUnderline_clicked(bool) {
    if (QTextEdit *editor = Edit::editorToFormat(*this))
        editor->setFontUnderline(!Edit::formatOf(*editor).fontUnderline());
}

// activated() comes only from a choice by the user. The format holds nothing but the family, so
// merging it leaves size, weight and color as they are.
void KavettaM::on_cbxFontSelect_activated(int) {
    QTextEdit *editor = DBOpenWentFine ? Edit::editorToFormat(*this) : nullptr;
    QTextCharFormat font;
    font.setFontFamily(KVGui.cbxFontSelect->currentText());
    if (editor) Edit::mergeFormat(editor, font);
}

void KavettaM::on_cbxFontSizeSelect_activated(int) {
    QTextEdit *editor = DBOpenWentFine ? Edit::editorToFormat(*this) : nullptr;
    QTextCharFormat font;
    font.setFontPointSize(KVGui.cbxFontSizeSelect->currentText().toDouble());
    if (editor) Edit::mergeFormat(editor, font);
}

void KavettaM::on_btnADMF_clicked(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    if (!editor) return;
    // Read at each click, so a change of the settings counts from the next click on.
    Database db(DBName);
    const FontSettings fonts = readFontSettings(db);
    QTextCharFormat monospace;
    monospace.setFontFamily(fonts.monospace);
    monospace.setFontPointSize(fonts.monospaceSize);
    Edit::mergeFormat(editor, monospace);
}

void KavettaM::on_btnADFS_clicked(bool) { Edit::EnforceFontSettings(*this, Edit::editorToFormat(*this)); }
void KavettaM::on_actionEnforceSelectedFontSettings_triggered(bool) {
    Edit::EnforceFontSettings(*this, Edit::editorToFormat(*this));
}

// Colors
void KavettaM::on_btnForeColor_clicked(bool) {
    // The color can be chosen without an editor too: the dialog then starts from black, and only
    // the swatch changes.
    QTextEdit *editor = Edit::editorToFormat(*this);
    const QColor now = editor ? Edit::formatOf(*editor).foreground().color() : Qt::black;
    const QColor color = chooseColor(*this, "Change text foreground color", now, KVGui.lblForeColor);
    if (editor && color.isValid()) editor->setTextColor(color);
}

void KavettaM::on_btnBackColor_clicked(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    // Handed on as a brush, since text without a background has one of style NoBrush, whose color
    // alone would read as black.
    const QBrush now = editor ? Edit::formatOf(*editor).background() : QBrush();
    const QColor color = chooseColor(*this, "Change text background color", now, KVGui.lblBackColor);
    if (editor && color.isValid()) editor->setTextBackgroundColor(color);
}

void KavettaM::on_actionChangeTextColor_triggered(bool) { Edit::ChangeTextColor(*this); }
void KavettaM::on_actionChangeTextBackgroundColor_triggered(bool) { Edit::ChangeTextBackgroundColor(*this); }
void KavettaM::on_actionChangePageBackgroundColor_triggered(bool) { Edit::ChangePageBackgroundColor(*this); }

// Paragraphs
void KavettaM::on_btnAlignLeft_clicked(bool) { align(*this, Qt::AlignLeft); }
void KavettaM::on_btnAlignRight_clicked(bool) { align(*this, Qt::AlignRight); }
void KavettaM::on_btnAlignCenter_clicked(bool) { align(*this, Qt::AlignCenter); }
void KavettaM::on_btnIndentLess_clicked(bool) { Edit::indent(Edit::editorToFormat(*this), -1); }
void KavettaM::on_btnIndentMore_clicked(bool) { Edit::indent(Edit::editorToFormat(*this), +1); }
void KavettaM::on_btnListOrded_clicked(bool) { toggleList(*this, QTextListFormat::ListDecimal); }
void KavettaM::on_btnListUnorded_clicked(bool) { toggleList(*this, QTextListFormat::ListSquare); }

// What is put in at the caret
void KavettaM::on_actionInsertAsLink_triggered(bool) { Edit::InsertAsLink(*this); }
void KavettaM::on_xbtnInsertAsLink_clicked(bool) { Edit::InsertAsLink(*this); }
void KavettaM::on_actionInsertURL_triggered(bool) { Edit::InsertAsURL(*this); }
void KavettaM::on_xbtnInsertURL_clicked(bool) { Edit::InsertAsURL(*this); }
void KavettaM::on_actionInsertDateTimeStamp_triggered(bool) { Edit::InsertDateTimeStamp(*this); }

// textCursor() returns a copy, but it edits the same document, so nothing has to be set back.
void KavettaM::on_actionInsertHorizontalLine_triggered(bool) {
    if (QTextEdit *editor = Edit::editorToFormat(*this)) Edit::insertLine(editor->textCursor());
}

void KavettaM::on_actionInsertPageBreak_triggered(bool) {
    QTextEdit *editor = Edit::editorToFormat(*this);
    if (!editor) return;
    // It belongs to the paragraph that it stands before, which keeps its look.
    QTextCursor caret = editor->textCursor();
    QTextBlockFormat newPage;
    newPage.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
    caret.beginEditBlock();
    // A new paragraph is needed in three cases: within a paragraph, which is split; at the very
    // start, where no page would come before the break; and where a break already stands, so that
    // a second one adds an empty page.
    if (!caret.atBlockStart() || caret.atStart() || caret.blockFormat().pageBreakPolicy()) caret.insertBlock();
    caret.mergeBlockFormat(newPage);
    caret.endEditBlock();
}

void KavettaM::on_actionInsertSignature_triggered(bool) {
    QTextEdit *editor = Edit::editorToWrite(*this);
    if (!editor) return;
    // toString() makes a copy, and the temporary Database is gone at the end of this statement,
    // before the signature is put into the text.
    const QString signature = Database(DBName)
                                  .value("select maSignature from MailAccounts where maID=:maID",
                                         {{"maID", KVGui.cbxEmailSender->currentData()}})
                                  .toString();
    if (signature.isEmpty()) return;
    showHtml(*this, editor->textCursor(), signature);
}

// The page as HTML with its paragraphs close together, for mails
QString KavettaM::RemoveEmptyLinesFromDoc(QTextDocument *pDocument) {
    QString html = pDocument->toHtml();
    // A paragraph with nothing in it would collapse once its margins are 0; the no-break space
    // gives it the height of a line.
    html.replace("></p>", ">&nbsp;</p>").replace("><br /></span>", "> </span>");
    // toHtml() writes the weight times 8: Bold, 75, becomes 600, and the 85 set by
    // on_xbtnBold_clicked becomes 680. Both turn into 700, the usual bold of CSS.
    return withTags(html, [](QString &tag) {
        tag.replace("margin-bottom:12px;", "margin-bottom:0px;")
            .replace("margin-top:12px;", "margin-top:0px;")
            .replace("font-weight:600", "font-weight:700")
            .replace("font-weight:680", "font-weight:700");
    });
}
