// Fonts are changed format by format, not in the HTML: undo, the caret, pictures and the user's words stay.
#include <QFontInfo>
#include <QTextBlock>
#include <QTextEdit>
#include <functional>

#include "core/database.h"
#include "core/names.h"
#include "editor/edit.h"
#include "editor/font_settings.h"
#include "mainwindow/kavettam.h"

namespace {

// HTML has ways of its own to name a font and its size. They would win over what is set here, or come back with the
// stored page.
void setFamily(QTextCharFormat &format, const QString &family) {
    format.clearProperty(QTextFormat::FontFamilies);
    format.setFontFamily(family);
}

void setSize(QTextCharFormat &format, double points) {
    format.clearProperty(QTextFormat::FontPixelSize);
    format.clearProperty(QTextFormat::FontSizeAdjustment);
    format.setFontPointSize(points);
}

bool hasOtherSize(const QTextCharFormat &format) {
    return format.hasProperty(QTextFormat::FontPixelSize) || format.hasProperty(QTextFormat::FontSizeAdjustment);
}

// Of every piece of the selected text
void changeFormats(QTextCursor cursor, const std::function<void(QTextCharFormat &)> &change) {
    struct Piece {
        int start, end;
        QTextCharFormat format;
    };
    QVector<Piece> pieces;
    const int start = cursor.selectionStart(), end = cursor.selectionEnd();
    cursor.beginEditBlock();
    QTextBlock block = cursor.document()->findBlock(start);
    for (; block.isValid() && block.position() <= end; block = block.next()) {
        QTextCharFormat ofBlock = block.charFormat();  // what is typed into an empty paragraph
        change(ofBlock);
        if (ofBlock != block.charFormat()) {
            cursor.setPosition(block.position());
            cursor.setBlockCharFormat(ofBlock);
        }
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            const int from = qMax(start, i.fragment().position());
            const int to = qMin(end, i.fragment().position() + i.fragment().length());
            QTextCharFormat format = i.fragment().charFormat();
            change(format);
            if (from < to && format != i.fragment().charFormat()) pieces << Piece{from, to, format};
        }
    }
    for (const Piece &piece : pieces) {
        cursor.setPosition(piece.start);
        cursor.setPosition(piece.end, QTextCursor::KeepAnchor);
        cursor.setCharFormat(piece.format);
    }
    cursor.endEditBlock();
}

QTextCursor wholeText(QTextDocument *document) {
    QTextCursor all(document);
    all.select(QTextCursor::Document);
    return all;
}

// The font that the user's list names for this one
QString replacementFor(const KavettaM &w, QString family) {
    for (const QString &entry : w.FontReplacements) {
        const QStringList pair = entry.split("->");
        if (pair.size() == 2 && !pair[0].trimmed().isEmpty())
            family.replace(pair[0].trimmed(), pair[1].trimmed(), Qt::CaseInsensitive);
    }
    return family;
}

// Web pages name sizes in place of giving them.
void sizeInPoints(QTextCharFormat &format) {
    const int points[] = {9, 10, 12};  // small, medium, large
    const int adjustment = format.intProperty(QTextFormat::FontSizeAdjustment) + 1;
    if (!format.hasProperty(QTextFormat::FontSizeAdjustment) || adjustment < 0 || adjustment > 2) return;
    setSize(format, points[adjustment]);
}

// Web pages spread their lines; ours stand close.
void tightenParagraphs(QTextDocument *document) {
    QTextCursor cursor(document);
    for (QTextBlock block = document->begin(); block.isValid(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        format.clearProperty(QTextFormat::LineHeight);
        format.clearProperty(QTextFormat::LineHeightType);
        if (format.topMargin() == 12 && format.bottomMargin() == 12) {
            format.setTopMargin(1);
            format.setBottomMargin(1);
        }
        if (format == block.blockFormat()) continue;
        cursor.setPosition(block.position());
        cursor.setBlockFormat(format);
    }
}

}  // namespace

void Edit::useFontSettings(KavettaM &w) {
    Database db(w.DBName);
    w.FontReplacements = db.value("select ReplacementList from FontDefaults").toString().split(',');
    const FontSettings fonts = readFontSettings(db);
    for (QTextEdit *editor : w.findChildren<QTextEdit *>()) editor->setFont({fonts.family, fonts.size});
    w.KVGui.txtScratchPad->setFont({fonts.family, fonts.size});
}

void Edit::mergeFormat(QTextEdit *editor, const QTextCharFormat &change) {
    const auto makeRoom = [&](QTextCharFormat &format) {  // text looks the same after it
        if (change.hasProperty(QTextFormat::FontFamily)) setFamily(format, format.font().family());
        if (change.hasProperty(QTextFormat::FontPointSize) && hasOtherSize(format))
            setSize(format, QFontInfo(format.font()).pointSizeF());
    };
    QTextCursor cursor = editor->textCursor();
    cursor.beginEditBlock();
    if (cursor.hasSelection()) {
        changeFormats(cursor, makeRoom);
    } else {
        QTextCharFormat typing = editor->currentCharFormat();
        makeRoom(typing);
        editor->setCurrentCharFormat(typing);
    }
    editor->mergeCurrentCharFormat(change);
    cursor.endEditBlock();
}

void Edit::EnforceFontSettings(KavettaM &w, QTextEdit *editor) {
    if (!editor) return;
    Database db(w.DBName);
    const FontSettings fonts = readFontSettings(db);
    const double size = fonts.size, monospaceSize = fonts.monospaceSize;

    QTextDocument *document = editor->document();
    const bool untouched = document->isEmpty() && !document->isUndoAvailable();
    // Text without a font of its own has that of the editor or, in a stored page, the one that was usual at that time.
    const QTextCharFormat first = document->begin().charFormat();
    const QFont own = document->defaultFont();
    const QFont stored = hasOtherSize(first) || isMonospace(first.fontFamily()) ? own : first.font();
    QTextCursor step(document);
    step.beginEditBlock();
    tightenParagraphs(document);
    changeFormats(wholeText(document), [&](QTextCharFormat &format) {
        sizeInPoints(format);
        const QString family = format.fontFamily();
        const double points = format.fontPointSize();
        const QStringList usualFamilies = {"", own.family(), stored.family(), fonts.family};
        const QVector<double> usualSizes = {0, own.pointSizeF(), stored.pointSizeF(), size};
        const bool usualFamily = usualFamilies.contains(family);
        const bool usualSize = !hasOtherSize(format) && usualSizes.contains(points);
        if (usualFamily) {  // headings keep their size
            setFamily(format, fonts.family);
            if (usualSize) setSize(format, size);
        } else if (!usualSize) {  // a font chosen for a few words stays, what came with a size of its own does not
            const bool fixed = family == fonts.monospace || isMonospace(family);
            setFamily(format, fixed ? fonts.monospace : fonts.family);
            setSize(format, fixed ? monospaceSize : size);
        }
        if (const QString other = replacementFor(w, family); other != family) setFamily(format, other);
    });
    step.endEditBlock();
    if (untouched) document->clearUndoRedoStacks();  // nothing of the user's to take back
}

QString Edit::newText(KavettaM &w, const QString &html) {
    QTextEdit page;
    page.setFont(w.KVGui.txtDocEditor->font());
    page.setHtml(html);
    EnforceFontSettings(w, &page);
    return page.toHtml();
}

void Edit::ApplyFontReplacement(KavettaM &w) {
    QTextEdit *editor = editorToFormat(w);
    if (!editor) return;
    changeFormats(wholeText(editor->document()), [&](QTextCharFormat &format) {
        sizeInPoints(format);
        if (format.hasProperty(QTextFormat::FontPixelSize))
            setSize(format, format.intProperty(QTextFormat::FontPixelSize));
        const QString family = format.fontFamily(), other = replacementFor(w, family);
        if (other != family) setFamily(format, other);
    });
}
