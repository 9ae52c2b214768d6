/*
 * Commands that strip a character from the scratch pad, change its case or sort its lines. Each
 * one hands rewrite a function from the old text to the new, and rewrite alone touches the
 * document.
 */
#include <algorithm>

#include "core/names.h"
#include "core/richtext.h"
#include "mainwindow/kavettam.h"

// Every command rewrites the whole text, and undo brings it back.
static void rewrite(const KavettaM &w, const std::function<QString(const QString &)> &change) {
    QTextCursor all(w.KVGui.txtScratchPad->document());
    all.select(QTextCursor::Document);
    // Inserted over the selection, the new text is a single step for undo; setPlainText would
    // clear the history.
    all.insertText(change(lettersOf(*all.document())));
}

static void remove(const KavettaM &w, QChar character) {
    rewrite(w, [&](QString text) { return text.remove(character); });
}

// Only the plain space goes; tabs and line feeds stay.
void KavettaM::on_actionStripSpaces_triggered(bool) { remove(*this, ' '); }
void KavettaM::on_actionStripDots_triggered(bool) { remove(*this, '.'); }
void KavettaM::on_actionStripDashes_triggered(bool) { remove(*this, '-'); }
void KavettaM::on_actionStripDasges_triggered(bool) { remove(*this, '-'); }
void KavettaM::on_actionStripUnderscores_triggered(bool) { remove(*this, '_'); }

// Letter by letter: the text keeps its length, and a letter without a counterpart stays.
void KavettaM::on_actionConvertToLowerCase_triggered(bool) {
    rewrite(*this, [](QString text) {
        for (QChar &letter : text) letter = letter.toLower();
        return text;
    });
}
void KavettaM::on_actionConvertToUpperCase_triggered(bool) {
    rewrite(*this, [](QString text) {
        for (QChar &letter : text) letter = letter.toUpper();
        return text;
    });
}

static void sortLines(const KavettaM &w, bool descending) {
    rewrite(w, [&](const QString &text) {
        QStringList lines = text.split('\n');
        // "b\na\n" splits into "b", "a" and an empty piece, which would otherwise be sorted as a
        // line.
        if (lines.size() > 1 && lines.last().isEmpty())
            lines.removeLast();  // the last line feed only ends the last line
        std::stable_sort(lines.begin(), lines.end(), [&](const QString &line, const QString &other) {
            // Swapped, not negated: equal lines keep their order both ways, and none goes before
            // its equal.
            return descending ? goesBefore(other, line) : goesBefore(line, other);
        });
        // The text ends with a line feed even if it had none.
        return lines.join('\n') + '\n';
    });
}
void KavettaM::on_actionSortAZ_triggered(bool) { sortLines(*this, false); }
void KavettaM::on_actionSortZA_triggered(bool) { sortLines(*this, true); }
