/*
 * Turns rows of the table StyleMngr into Qt formats, gives these to text, and finds the style that
 * text looks like. ReadInStyles() fills both boxes with the names and ids and keeps the letters of
 * each style beside its entry in cbxStyleSelect. styleOf() compares text with those, without the
 * database, for showStyle(), endHeading() and findHeadings(), so the boxes must be filled before
 * these can find a style, and again after the table changes. SetStyle() reads the whole row
 * instead, as paragraph and list aren't kept in the box, and hands it to apply().
 */
#include "editor/styles.h"

#include <QColorDialog>
#include <QRegularExpression>
#include <QTextBlock>

#include "core/database.h"
#include "core/names.h"
#include "core/schema.h"
#include "editor/edit.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"

using StyleMngr::none, StyleMngr::Style;

namespace {

// The reverse of colorOf(): "_none_" becomes a brush that paints nothing, "#ff0000" a solid red
// one.
QBrush brush(const QVariant &color) { return color == none ? QBrush(Qt::NoBrush) : QBrush(QColor(color.toString())); }

// "Heading 2" makes paragraphs that other programs know as headings of that level; 0 for other styles.
int levelOf(const QString &style) {
    static const QRegularExpression heading("^Heading ([1-6])$");
    // Without a match the captured text is empty and toInt() gives 0, as for "Heading 7" or "My
    // Heading 2".
    return heading.match(style).capturedRef(1).toInt();
}

Style readStyle(const Row &row) {
    const auto yes = [&](const char *column) { return row[column] == "Y"; };
    Style style;
    style.smDisplayName = row["smDisplayName"].toString();

    // All that text can have is set, on or off: the format is merged into whatever the text had before.
    QTextCharFormat &characters = style.characters;
    // Family and size are left out when not stored, so that text keeps its own and lookAlike()
    // doesn't compare them.
    if (const QString family = row["smFontName"].toString(); !family.isEmpty()) characters.setFontFamily(family);
    if (row["smFontSize"].toInt() > 0) characters.setFontPointSize(row["smFontSize"].toInt());
    characters.setFontWeight(yes("smFontBold") ? QFont::Bold : QFont::Normal);
    characters.setFontItalic(yes("smFontItalic"));
    characters.setFontUnderline(yes("smFontUnderline"));
    characters.setFontStrikeOut(false);
    characters.setAnchor(false);
    characters.setBackground(brush(row["smFontBColor"]));
    characters.setForeground(brush(row["smFontFColor"]));
    characters.setVerticalAlignment(QTextCharFormat::VerticalAlignment(qMax(0, row["smVerAlignment"].toInt())));
    // Lower case wins if a row has both.
    characters.setFontCapitalization(yes("smLowerCase")   ? QFont::AllLowercase
                                     : yes("smUpperCase") ? QFont::AllUppercase
                                                          : QFont::MixedCase);

    // Right and centered are made absolute, so that they don't swap sides in text written from
    // right to left: 2 becomes 2 + 16 = 18. Other values, such as 8 for justified, become left.
    const int alignment = row["smHorAlignment"].toInt();
    const bool known = alignment == Qt::AlignRight || alignment == Qt::AlignCenter;
    style.paragraph.setAlignment(known ? Qt::Alignment(alignment) | Qt::AlignAbsolute : Qt::AlignLeft);
    // Indent 0 and heading level 0 are set too, since the merge would otherwise leave those of the
    // old paragraph.
    style.paragraph.setIndent(0);
    style.paragraph.setLeftMargin(qMax(0, row["smIndentLevel"].toInt()));
    style.paragraph.setHeadingLevel(levelOf(style.smDisplayName));
    if (yes("smListFormat")) style.list = QTextListFormat::Style(row["smListStyle"].toInt());
    return style;
}

// Text doesn't remember its style: it has one as long as its letters look like that. A heading remembers its level.
constexpr int LettersRole = Qt::UserRole + 1;

// For entry -1 this is an empty format, with point size 0.
QTextCharFormat lettersOf(const QComboBox &styles, int entry) {
    return styles.itemData(entry, LettersRole).value<QTextFormat>().toCharFormat();
}

// Strikeout and links don't count. Sizes are rounded, so text of 11.6 points fits a style of 12.
bool lookAlike(const QTextCharFormat &text, const QTextCharFormat &style) {
    const auto look = [](const QTextCharFormat &format) {
        const QFont font = format.font();
        return std::tuple(font.bold(), font.italic(), font.underline(), font.capitalization(),
                          format.verticalAlignment(), StyleMngr::colorOf(format.foreground()),
                          StyleMngr::colorOf(format.background()));
    };
    const auto has = [&](QTextFormat::Property property) { return style.hasProperty(property); };
    return (!has(QTextFormat::FontFamily) || text.font().family() == style.fontFamily()) &&
           (!has(QTextFormat::FontPointSize) || qRound(text.font().pointSizeF()) == style.fontPointSize()) &&
           look(text) == look(style);
}

// The level of a heading decides before its look: level 3 gives "Heading 3" even when the letters
// differ. If no style has that name, the look decides, and -1 means that none fits.
int styleOf(const QComboBox &styles, const QTextCharFormat &text, int headingLevel) {
    if (headingLevel > 0)
        if (const int entry = styles.findText("Heading " + QString::number(headingLevel)); entry >= 0) return entry;
    // An empty choice must not count as a fit: its format is empty, plain text would look like it,
    // and the search below would be skipped.
    const auto fits = [&](int entry) { return entry >= 0 && lookAlike(text, lettersOf(styles, entry)); };
    if (fits(styles.currentIndex())) return styles.currentIndex();  // of two that look the same
    for (int entry = 0; entry < styles.count(); ++entry)
        if (fits(entry)) return entry;
    return -1;
}

}  // namespace

QString StyleMngr::colorOf(const QBrush &brush) { return brush.style() == Qt::NoBrush ? none : brush.color().name(); }

std::optional<StyleMngr::Style> StyleMngr::readStyle(KavettaM &w, const QVariant &smID) {
    // An invalid id, as from a box without a choice, needs no query.
    const Row row =
        smID.isValid() ? Database(w.DBName).row("select * from StyleMngr where smID=:DBID", {{"DBID", smID}}) : Row();
    // The :: is needed to reach the function above that takes a row; the plain name means this
    // one.
    return row.isEmpty() ? std::nullopt : std::optional(::readStyle(row));
}

void StyleMngr::apply(QTextEdit *editor, const Style &style) {
    const QTextCursor caret = editor->textCursor();
    QTextCursor cursor = Edit::paragraphs(editor);
    // Puts all changes up to endEditBlock() into one step of undo.
    cursor.beginEditBlock();
    // A heading is a whole paragraph, also when it ends. All others count for what is typed next.
    const bool isHeading = style.paragraph.headingLevel() > 0 || caret.blockFormat().headingLevel() > 0;
    // An empty paragraph has length 1, its separator. With the caret in "Intro", length 6,
    // "Heading 1" changes the letters of the whole paragraph; in an empty one it waits for what is
    // typed.
    const bool isForTyping = !caret.hasSelection() && (caret.block().length() == 1 || !isHeading);
    if (caret.hasSelection()) {
        Edit::mergeFormat(editor, style.characters);
    } else if (!isForTyping) {
        QTextCursor paragraph = caret;
        paragraph.movePosition(QTextCursor::StartOfBlock);
        paragraph.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
        editor->setTextCursor(paragraph);
        QTextCharFormat characters = style.characters;
        characters.clearProperty(QTextFormat::IsAnchor);  // links stay
        Edit::mergeFormat(editor, characters);
        editor->setTextCursor(caret);
    }
    Edit::leaveLists(cursor);
    const QTextDocument *text = editor->document();
    const QTextBlock last = text->findBlock(cursor.selectionEnd());
    // A paragraph at position 10 with five letters has length 6, so a selection of it must end at
    // 10 + 6 - 1 = 15.
    const bool isWhole =
        !caret.hasSelection() || (cursor.selectionStart() == text->findBlock(cursor.selectionStart()).position() &&
                                  cursor.selectionEnd() == last.position() + last.length() - 1);
    QTextBlockFormat paragraph = style.paragraph;
    // Cleared and not set to 0, so the paragraph keeps the level that it has.
    if (!isWhole) paragraph.clearProperty(QTextFormat::HeadingLevel);  // a few large words make no heading
    cursor.mergeBlockFormat(paragraph);
    if (style.list) cursor.createList(Edit::listFormat(*style.list));
    if (isForTyping) Edit::mergeFormat(editor, style.characters);  // last: changed paragraphs forget it
    cursor.endEditBlock();
}

void StyleMngr::ReadInStyles(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    // The id is kept, not the index, because a new name can move the entry. A deleted style leaves
    // the box without a choice.
    const QVariant inUse = gui.cbxStyleSelect->currentData();
    gui.cbxStyleSelect->clear();
    gui.cbxStyleMngrName->clear();
    Database db(w.DBName);
    createTable(db, "StyleMngr");
    QVector<Row> rows = db.rows("select * from StyleMngr");
    std::sort(rows.begin(), rows.end(), [](const Row &style, const Row &other) {
        return goesBefore(style["smDisplayName"].toString(), other["smDisplayName"].toString());
    });
    int slot = 0;
    for (const Row &style : qAsConst(rows)) {
        for (const QVariant &color : {style["smFontBColor"], style["smFontFColor"]})
            if (!color.toString().isEmpty() && slot < QColorDialog::customCount())
                QColorDialog::setCustomColor(slot++, brush(color).color());
        gui.cbxStyleSelect->addItem(style["smDisplayName"].toString(), style["smID"]);
        // Only this box gets the letters, as styleOf() searches no other.
        gui.cbxStyleSelect->setItemData(gui.cbxStyleSelect->count() - 1, ::readStyle(style).characters, LettersRole);
        gui.cbxStyleMngrName->addItem(style["smDisplayName"].toString(), style["smID"]);
    }
    gui.cbxStyleSelect->setCurrentIndex(gui.cbxStyleSelect->findData(inUse));
    gui.cbxStyleMngrName->setCurrentIndex(gui.cbxStyleMngrName->findData(openObject(gui.stabStyleMngr)));
}

void StyleMngr::SetStyle(KavettaM &w) {
    QTextEdit *editor = Edit::editorToFormat(w, -1);
    // Without an editor, a choice or a row for it, nothing happens.
    const auto style = editor ? readStyle(w, w.KVGui.cbxStyleSelect->currentData()) : std::nullopt;
    if (style) apply(editor, *style);
}

void StyleMngr::showStyle(KavettaM &w, const QTextEdit &editor) {
    QComboBox &styles = *w.KVGui.cbxStyleSelect;
    const int headingLevel = editor.textCursor().blockFormat().headingLevel();
    styles.setCurrentIndex(styleOf(styles, Edit::formatOf(editor), headingLevel));
}

// False means that nothing was inserted.
bool StyleMngr::endHeading(KavettaM &w, QTextEdit &editor) {
    QTextCursor caret = editor.textCursor();
    if (caret.hasSelection() || !caret.atBlockEnd() || caret.currentList()) return false;
    const QComboBox &styles = *w.KVGui.cbxStyleSelect;
    const QTextCharFormat heading = editor.currentCharFormat();
    QTextBlockFormat paragraph = caret.blockFormat();
    // The size and weight tested are those of the style, not of the text. If none fits, the size
    // is 0 and only a heading level can still make it a heading.
    const QTextCharFormat style = lettersOf(styles, styleOf(styles, heading, paragraph.headingLevel()));
    const bool isLarge = style.fontPointSize() > editor.document()->defaultFont().pointSizeF();
    if (paragraph.headingLevel() == 0 && !(isLarge && style.font().bold())) return false;

    // The rest of the paragraph's format, such as its margin, goes on in the next one.
    for (const int property : {QTextFormat::HeadingLevel, QTextFormat::BlockAlignment, QTextFormat::PageBreakPolicy})
        paragraph.clearProperty(property);
    QTextCharFormat text;
    // The family was then the text's own, so the new paragraph keeps it.
    if (!style.hasProperty(QTextFormat::FontFamily)) text.setFontFamily(heading.font().family());
    caret.insertBlock(paragraph, text);
    editor.setTextCursor(caret);
    editor.ensureCursorVisible();
    return true;
}

void StyleMngr::findHeadings(const KavettaM &w, QTextDocument &text) {
    const QComboBox &styles = *w.KVGui.cbxStyleSelect;
    for (QTextBlock block = text.begin(); block.isValid(); block = block.next()) {
        const bool isPart = block.textList() || QTextCursor(block).currentTable();
        // Empty paragraphs must be left out here, or levels would have no first element below.
        if (isPart || block.begin().atEnd() || block.blockFormat().headingLevel() > 0) continue;
        // The pieces must agree: one like "Heading 1" beside a plain one gives {1, 0}, and the
        // paragraph stays as it is.
        QSet<int> levels;
        for (auto i = block.begin(); !i.atEnd(); ++i)
            levels << levelOf(styles.itemText(styleOf(styles, i.fragment().charFormat(), 0)));
        QTextBlockFormat heading;
        heading.setHeadingLevel(*levels.begin());
        if (levels.size() == 1) QTextCursor(block).mergeBlockFormat(heading);
    }
}

// activated() comes from the user's choice alone, so showStyle() and ReadInStyles() can set the
// index without formatting text.
void KavettaM::on_cbxStyleSelect_activated(int) { StyleMngr::SetStyle(*this); }
