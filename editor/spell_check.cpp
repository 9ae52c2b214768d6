#include <QDir>
#include <QTextBlock>
#include <QTextEdit>

#include "core/kinds.h"
#include "core/paths.h"
#include "editor/edit.h"
#include "editor/spell_check.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/long_work.h"
#include "mainwindow/messages.h"
#include "mainwindow/web.h"
#include "tree/objects.h"

namespace {

// A page with a .dic and an .aff file for most languages
const QUrl dictionaryPage("https://github.com/LibreOffice/dictionaries");

QString withLanguage(const QString &text, const QString &LangSpec) {
    return QString(text).replace("_LangSpec_", LangSpec);
}

// As most people get a dictionary: "en_US.dic" beside "en_US.aff"
bool isOneOfPair(const QString &name) { return name.endsWith(".dic") || name.endsWith(".aff"); }

// The part of a dictionary's name that tells the language: "en_US" of "English__en_US._kvdic". Objects come from others
// too, and it becomes part of file names.
std::optional<QString> languageOf(const QString &name) {
    const int start = name.indexOf("__") + 2, end = name.indexOf("._kvdic");
    if (!isOneOfPair(name) && (start <= 3 || end <= 8 || end < start)) return {};
    const QString LangSpec = isOneOfPair(name) ? name.chopped(4) : name.mid(start, end - start);
    if (LangSpec.contains('/') || LangSpec.contains('\\') || LangSpec.contains("..")) return {};
    return LangSpec;
}

QString dictionaryFolder() {
    const QString folder = tmpDir() + "_tmpKV_Dictionaries/";
    QDir().mkpath(folder);
    return folder;
}

// Throws when the other file of the two was not imported.
void writePair(KavettaM &w, const BinData &one, const QString &LangSpec) {
    const QString other = LangSpec + (one.binDisplayName.endsWith(".dic") ? ".aff" : ".dic");
    const QVariant DBID = Database(w.DBName).value(
        "select binID from binObj where binDisplayName=:name order by binID desc limit 1", {{"name", other}});
    if (!DBID.isValid()) throw Failure(GetMsgText(3403).replace("_File_", other));
    fillFile(dictionaryFolder() + one.binDisplayName, one.binData);
    fillFile(dictionaryFolder() + other, GetBinData(w, DBID.toInt()).binData);
}

// The same look with and without the mark of a word that the dictionary doesn't know. An underline of the user's own
// stays and turns red.
QTextCharFormat misspelled(QTextCharFormat format) {
    if (!format.fontUnderline()) format.setUnderlineStyle(QTextCharFormat::WaveUnderline);
    format.setUnderlineColor(Qt::red);
    return format;
}

QTextCharFormat wellSpelled(QTextCharFormat format) {
    if (format.underlineColor() != Qt::red) return format;
    if (format.underlineStyle() == QTextCharFormat::WaveUnderline)
        format.clearProperty(QTextFormat::TextUnderlineStyle);
    format.clearProperty(QTextFormat::TextUnderlineColor);
    return format;
}

const Opens dictionaries(
    {Entry::Dictionary}, [](KavettaM &w, int DBID) { w.SpellCheckSetLanguage(DBID); }, [](KavettaM &, int) {});

// Selects the word that the caret touches. Qt's own selection would take "isn" out of "isn't" and the pictures beside
// it.
QTextCursor wordAt(QTextCursor cursor) {
    const QTextDocument *document = cursor.document();
    const auto inWord = [&](int position) {
        const QChar character = document->characterAt(position);
        if (character == '\'' || character == QChar(0x2019))
            return document->characterAt(position - 1).isLetter() && document->characterAt(position + 1).isLetter();
        return character.isLetterOrNumber() || character.isMark() || character.isSurrogate();
    };
    int start = cursor.position(), end = start;
    while (inWord(start - 1)) --start;
    while (inWord(end)) ++end;
    cursor.setPosition(start);
    cursor.setPosition(end, QTextCursor::KeepAnchor);
    return cursor;
}

// Marks the word as wrong or takes the mark away. Each piece of it keeps its own look otherwise.
void mark(const QTextCursor &word, bool wrong) {
    struct Piece {
        int start, end;
        QTextCharFormat format;
    };
    QVector<Piece> changes;
    const QTextBlock block = word.document()->findBlock(word.selectionStart());
    for (auto it = block.begin(); !it.atEnd(); ++it) {
        const int start = qMax(it.fragment().position(), word.selectionStart());
        const int end = qMin(it.fragment().position() + it.fragment().length(), word.selectionEnd());
        const QTextCharFormat old = it.fragment().charFormat();
        const QTextCharFormat format = wrong ? misspelled(old) : wellSpelled(old);
        if (start < end && !old.isImageFormat() && format != old) changes.append({start, end, format});
    }
    if (changes.isEmpty()) return;

    // A mark is no change of the user's: undo takes it back with the last one, and saving needs no other reason.
    QTextDocument *document = word.document();
    QTextCursor cursor(document);
    cursor.beginEditBlock();
    cursor.endEditBlock();  // isModified() learns of the letter that was just written only now
    const bool modified = document->isModified(),
               nothingToUndo = document->isUndoRedoEnabled() && !document->isUndoAvailable();
    if (nothingToUndo) document->setUndoRedoEnabled(false);
    cursor.joinPreviousEditBlock();
    for (const Piece &piece : changes) {
        cursor.setPosition(piece.start);
        cursor.setPosition(piece.end, QTextCursor::KeepAnchor);
        cursor.setCharFormat(piece.format);
    }
    cursor.endEditBlock();
    if (nothingToUndo) document->setUndoRedoEnabled(true);
    document->setModified(modified);
}

}  // namespace

void KavettaM::SpellCheckSetLanguage(int DBID) {
    const BinData object = GetBinData(*this, DBID);
    if (object.unreadable) return;
    const auto LangSpec = languageOf(object.binDisplayName);
    if (!LangSpec) return message(*this, 3128);

    if (isOneOfPair(object.binDisplayName)) {
        writePair(*this, object, *LangSpec);
    } else {
        const QString archive = tmpDir() + "_tmpKV_LanguagePack_" + *LangSpec + ".tar";
        fillFile(archive, object.binData);
        LongWork(*this).run([&] { unpackDictionary(archive, *LangSpec, dictionaryFolder()); });
    }

    try {
        std::unique_ptr<SpellDictionary> dictionary;
        LongWork(*this).run([&] { dictionary = std::make_unique<SpellDictionary>(dictionaryFolder(), *LangSpec); });
        Dict = std::move(dictionary);
    } catch (const Failure &) {
        messageHtml(*this, withLanguage(GetMsgHTML(3130), LangSpec->toHtmlEscaped()));
        flgSpellCheck = false;
        KVGui.actionSpellCheckSwitch->setText(GetMsgText(3108));
        return;
    }
    messageHtml(*this, withLanguage(GetMsgHTML(3129), LangSpec->toHtmlEscaped()));
    flgSpellCheck = true;
    KVGui.actionSpellCheckSwitch->setText(withLanguage(GetMsgText(3109), *LangSpec));
}

void KavettaM::on_actionSpellCheckSwitch_triggered(bool) {
    if (!flgSpellCheck && !Dict) return message(*this, 2971);
    flgSpellCheck = !flgSpellCheck;
    KVGui.actionSpellCheckSwitch->setText(flgSpellCheck ? SpellCheckOnMsg : SpellCheckOffMsg);
}

void KavettaM::on_actionSpellCheckGetLanguage_triggered(bool) {
    KVGui.stabWeb->setCurrentIndex(3);
    showOnWebPage(*this, dictionaryPage, Whose::Users);
}

// What is written behind a word starts with its look, but the mark doesn't belong to it.
static void typeWithoutMark(QTextEdit *editor) {
    const QTextCharFormat typing = editor->currentCharFormat(), plain = wellSpelled(typing);
    if (!editor->textCursor().hasSelection() && plain != typing) editor->setCurrentCharFormat(plain);
}

void KavettaM::SpellCheck() {
    QTextEdit *editor = Edit::editorAbove(*this);
    if (!editor || editor->isReadOnly()) return;
    if (!flgSpellCheck) return typeWithoutMark(editor);
    if (editor->document()->isRedoAvailable()) return;  // it would be lost by any change of the document
    const QTextCursor caret = editor->textCursor();
    QTextCursor word = wordAt(caret);
    if (word.hasSelection()) mark(word, !Dict->knows(word.selectedText()));
    if (word.selectionStart() < caret.position()) return;

    // A word was written here, and now the caret stands behind it, perhaps before the next one.
    word = caret;
    if (word.movePosition(QTextCursor::PreviousWord)) word = wordAt(word);
    mark(word, !Dict->knows(word.selectedText()));

    word.setPosition(word.selectionEnd());
    const QTextBlock line = word.block();  // what reaches into another cell of a table would choose this one whole
    word.setPosition(qMin(caret.position(), line.position() + line.length() - 1), QTextCursor::KeepAnchor);
    mark(word, false);
    typeWithoutMark(editor);
}

void KavettaM::on_txtContactsEditor_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtCreateInvoiceIntroText_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtCreateInvoiceDesc_4_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtDocEditor_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtEmailEditor_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtMovieNotes_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtOnlineRadioNotes_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtTIMEditor_cursorPositionChanged() { SpellCheck(); }
void KavettaM::on_txtTrackNotes_cursorPositionChanged() { SpellCheck(); }

QStringList suggestionsAtCaret(KavettaM &w) {
    QTextEdit *editor = Edit::editorAbove(w);
    if (!w.flgSpellCheck || !editor) return {};
    const QString word = wordAt(editor->textCursor()).selectedText();
    if (word.size() < 2 || w.Dict->knows(word)) return {};
    return w.Dict->suggest(word).mid(0, 6);
}

void KavettaM::SpellCheckInsertAltWord(const QString &AltWord) {
    QTextEdit *editor = Edit::GetActiveEditor(*this).txtEditor;
    if (!editor) return;
    QTextCursor word = wordAt(editor->textCursor());
    word.insertText(AltWord, wellSpelled(word.charFormat()));
    editor->setTextCursor(word);
}

// The menu holds nothing but the suggestions, in their order.
static QString suggestion(const KavettaM &w, int number) {
    const QAction *action = w.KVGui.menuEdit->actions().value(number - 1);
    return action ? action->data().toString() : QString();
}
void KavettaM::SpellCheckInsertAltWord1() { SpellCheckInsertAltWord(suggestion(*this, 1)); }
void KavettaM::SpellCheckInsertAltWord2() { SpellCheckInsertAltWord(suggestion(*this, 2)); }
void KavettaM::SpellCheckInsertAltWord3() { SpellCheckInsertAltWord(suggestion(*this, 3)); }
void KavettaM::SpellCheckInsertAltWord4() { SpellCheckInsertAltWord(suggestion(*this, 4)); }
void KavettaM::SpellCheckInsertAltWord5() { SpellCheckInsertAltWord(suggestion(*this, 5)); }
void KavettaM::SpellCheckInsertAltWord6() { SpellCheckInsertAltWord(suggestion(*this, 6)); }
