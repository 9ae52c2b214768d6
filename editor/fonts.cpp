// Fonts are changed format by format, not in the HTML: undo, the caret, pictures and the user's words stay.
#include <QTextBlock>
#include <QTextEdit>
#include <functional>

#include "editor/edit.h"
#include "mainwindow/kavettam.h"

namespace {

void changeFormats(QTextDocument *document, const std::function<void(QTextCharFormat &)> &change) {
    struct Piece {
        int position, length;
        QTextCharFormat format;
    };
    QVector<Piece> pieces;
    QTextCursor cursor(document);
    cursor.beginEditBlock();
    for (QTextBlock block = document->begin(); block.isValid(); block = block.next()) {
        QTextCharFormat ofBlock = block.charFormat();  // what is typed into an empty paragraph
        change(ofBlock);
        if (ofBlock != block.charFormat()) {
            cursor.setPosition(block.position());
            cursor.setBlockCharFormat(ofBlock);
        }
        for (auto i = block.begin(); !i.atEnd(); ++i) {
            QTextCharFormat format = i.fragment().charFormat();
            change(format);
            if (format != i.fragment().charFormat())
                pieces << Piece{i.fragment().position(), i.fragment().length(), format};
        }
    }
    for (const Piece &piece : pieces) {
        cursor.setPosition(piece.position);
        cursor.setPosition(piece.position + piece.length, QTextCursor::KeepAnchor);
        cursor.setCharFormat(piece.format);
    }
    cursor.endEditBlock();
}

// Web pages name sizes in place of giving them.
void sizeInPoints(QTextCharFormat &format) {
    const int points[] = {9, 10, 12};  // small, medium, large
    const int adjustment = format.intProperty(QTextFormat::FontSizeAdjustment) + 1;
    if (!format.hasProperty(QTextFormat::FontSizeAdjustment) || adjustment < 0 || adjustment > 2) return;
    format.clearProperty(QTextFormat::FontSizeAdjustment);
    format.setFontPointSize(points[adjustment]);
}

bool isMonospace(const QString &family) {
    for (const char *word :
         {"mono", "menlo", "monaco", "osaka", "pcmyung", "courier", "console", "consolas", "typewriter"})
        if (family.contains(QLatin1String(word), Qt::CaseInsensitive)) return true;
    return false;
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
    const int size = w.KVGui.cbxFontsPropFSize->currentText().toInt();
    if (size > 0)
        for (QTextEdit *editor : w.findChildren<QTextEdit *>())
            editor->setFont({w.KVGui.cbxFontsPropFName->currentText(), size});
}

void Edit::EnforceFontSettings(KavettaM &w, QTextEdit *editor) {
    if (!editor) return;
    const Ui_Kavetta &gui = w.KVGui;
    const QString proportional = gui.cbxFontsPropFName->currentText(),
                  monospace = gui.cbxFontsNonPropFName->currentText();
    const double size = gui.cbxFontsPropFSize->currentText().toDouble();
    const double monospaceSize = gui.cbxFontsNonPropFSize->currentText().toDouble();
    if (size <= 0 || monospaceSize <= 0) return;

    QTextDocument *document = editor->document();
    const bool untouched = document->isEmpty() && !document->isUndoAvailable();
    const QFont own = document->defaultFont();
    QTextCursor step(document);
    step.beginEditBlock();
    tightenParagraphs(document);
    changeFormats(document, [&](QTextCharFormat &format) {
        sizeInPoints(format);
        const QString family = format.fontFamily();
        const double points = format.fontPointSize();
        const bool usualFamily = family.isEmpty() || family == own.family() || family == proportional;
        const bool usualSize = points <= 0 || points == own.pointSizeF() || points == size;
        if (usualFamily) {  // headings keep their size
            format.setFontFamily(proportional);
            if (usualSize) format.setFontPointSize(size);
        } else if (!usualSize) {  // a font chosen for a few words stays, what came with a size of its own does not
            const bool fixed = family == monospace || isMonospace(family);
            format.setFontFamily(fixed ? monospace : proportional);
            format.setFontPointSize(fixed ? monospaceSize : size);
        }
    });
    step.endEditBlock();
    if (untouched) document->clearUndoRedoStacks();  // nothing of the user's to take back
}

void Edit::ApplyFontReplacement(KavettaM &w) {
    QTextEdit *editor = editorAbove(w);
    if (!editor) return;
    QVector<QStringList> pairs;
    for (const QString &entry : w.FontReplacements) {
        const QStringList pair = entry.split("->");
        if (pair.size() == 2 && !pair[0].trimmed().isEmpty())
            pairs << QStringList{pair[0].trimmed(), pair[1].trimmed()};
    }
    changeFormats(editor->document(), [&](QTextCharFormat &format) {
        sizeInPoints(format);
        if (format.hasProperty(QTextFormat::FontPixelSize)) {
            format.setFontPointSize(format.intProperty(QTextFormat::FontPixelSize));
            format.clearProperty(QTextFormat::FontPixelSize);
        }
        for (const QStringList &pair : pairs)
            if (format.fontFamily().contains(pair[0], Qt::CaseInsensitive))
                format.setFontFamily(format.fontFamily().replace(pair[0], pair[1], Qt::CaseInsensitive));
    });
}
