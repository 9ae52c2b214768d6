#include "editor/clipboard_commands.h"

#include <QClipboard>
#include <QMimeData>
#include <QTextBlock>
#include <QTextEdit>
#include <QTextList>

#include "core/long_text.h"
#include "core/references.h"
#include "core/richtext.h"
#include "core/text_piece.h"
#include "editor/edit.h"
#include "editor/insert_images.h"
#include "editor/show_html.h"
#include "lang/texts.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/layout/text_page.h"
#include "mainwindow/messages.h"

// Those of web pages and office programs lie elsewhere, and most of them can be copied one by one.
static void tellMissingPictures(KavettaM &w, const QString &from, const QString &taken) {
    static const QRegularExpression picture("<img\\b", QRegularExpression::CaseInsensitiveOption);
    const int missing = from.count(picture) - taken.count(picture);
    if (missing > 0) tellCount(w, 3401, missing);
}

// Word copies the items of a list as paragraphs that begin with a sign and blanks.
static QString withLists(const QString &html) {
    static const QRegularExpression item(
        "<p\\b((?:(?!mso-list)[^>])*+)mso-list:\\s*l(\\d+)\\s+level([1-9])[^>]*+>((?:(?!</?p\\b).)*+)</p>",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression sign(
        "<span\\b(?:(?!mso-list)[^>])*+mso-list:\\s*Ignore[^>]*+>"
        "([^<]*+)(?:<span\\b[^>]*+>[^<]*+</span>)?\\s*</span>",
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression look("\\bclass=(\"[^\"]*\"|'[^']*'|\\w+)");
    static const QRegularExpression number("^\\(?(?:(\\d)|(i)|(I)|([a-z])|([A-Z]))[\\w.]*[.)]$");
    const char *const numbers[] = {"disc", "decimal", "lower-roman", "upper-roman", "lower-alpha", "upper-alpha"};
    QString result;
    QStringList open;  // the number that Word gives to each list
    int done = 0;
    const auto closeTo = [&](int level) {
        for (; open.size() > level; open.removeLast()) result += "</ul>";
    };
    for (auto items = item.globalMatch(html); items.hasNext();) {
        const QRegularExpressionMatch found = items.next();
        const QStringRef between = html.midRef(done, found.capturedStart() - done);
        done = found.capturedEnd();
        const int level = found.captured(3).toInt();
        closeTo(!between.trimmed().isEmpty() ? 0 : open.value(level - 1) == found.captured(2) ? level : level - 1);
        result += between;
        QString words = found.captured(4);
        const int kind = number.match(sign.match(words).captured(1).trimmed()).lastCapturedIndex();
        for (; open.size() < level; open << found.captured(2))
            result += QString("<ul style=\"list-style-type:%1\">").arg(numbers[qMax(0, kind)]);
        result += QString("<li %1 style=\"margin:0px; text-indent:0px\">%2</li>")
                      .arg(look.match(found.captured(1)).captured(), words.remove(sign));
    }
    closeTo(0);
    return result + html.midRef(done);
}

// Items that are pasted into a list belong to it, and those of lists in them stay below them.
static void joinList(QTextList *list, const QTextCursor &pasted, int from) {
    if (!list) return;
    int outermost = 0;
    for (QTextBlock block = pasted.document()->findBlock(from).next();
         block.isValid() && block.position() <= pasted.position(); block = block.next()) {
        const QTextList *own = block.textList();
        if (!own || own == list) continue;
        if (!outermost) outermost = own->format().indent();
        if (own->format().indent() <= outermost) list->add(block);
    }
}

static bool isFile(const QMimeData &copied) {  // a file manager adds the address as text
    return !copied.urls().value(0).toLocalFile().isEmpty();
}

bool pasteText(KavettaM &w, QTextEdit *editor, const QMimeData *copied) {
    if (isFile(*copied)) return false;
    const bool isPage = copied->hasHtml() && editor->acceptRichText();
    const auto own = isPage ? CopiedText::fromHere(*copied) : std::nullopt;
    const bool isOwn = own.has_value();
    if (!isOwn && !canBePasted(isPage ? copied->html() : copied->text())) {
        w.statusBar()->showMessage(GetMsgText(4751), 10000);
        return true;
    }
    if (isPage) {
        // Browsers put a line break behind what they copy, which no other program shows.
        const QString whole = isOwn ? *own : copied->html().remove("<br class=\"Apple-interchange-newline\">");
        // A stranger's page can name any picture of the user's, and a mail would take it along.
        const QString html = isOwn ? whole : withoutObjects(withLists(whole), Pictures::Enclosed);
        QTextCursor caret = editor->textCursor();
        const auto piece = [&](const QString &html) {
            return pieceFor(caret, html, isOwn ? Pictures::Any : Pictures::Enclosed);
        };
        const std::unique_ptr<QTextDocument> text = piece(html);
        if (text->isEmpty()) return false;
        const int from = caret.selectionStart();
        QTextList *list = caret.currentList();
        showHtml(w, caret, html, [&](QTextCursor place, const QString &own) { insertPiece(place, *piece(own)); });
        caret.joinPreviousEditBlock();  // not earlier: the text knows its tables only when it is whole
        joinList(list, caret, from);
        Edit::fitColumns(editor->document());
        caret.endEditBlock();
        tellMissingPictures(w, whole, text->toHtml());
    } else if (copied->hasText()) {
        editor->insertPlainText(copied->text());
    } else {
        return false;
    }
    editor->ensureCursorVisible();
    return true;
}

void takeOverPasting(KavettaM &w) {
    for (auto *editor : w.findChildren<QTextEdit *>())
        if (auto *text = dynamic_cast<TakesText *>(editor))
            text->take = [&w, editor](const QMimeData *copied) {
                guard(w, [&] {
                    if (!pasteText(w, editor, copied) && editor == Edit::editorAbove(w))
                        Edit::PasteImageFromMime(w, copied);
                });
            };
    PlainTextEdit *pad = w.KVGui.txtScratchPad;
    pad->take = [pad](const QMimeData *copied) {
        if (!isFile(*copied)) pad->insertPlainText(copied->text());
    };
}

void KavettaM::on_actionCopySourceToClipboard_triggered(bool) {
    if (QTextEdit *editor = Edit::editorAbove(*this)) QApplication::clipboard()->setText(editor->toHtml());
}

// The scratch pad is no page, but its menu has these three commands too.
static bool isInScratchPad(const KavettaM &w) { return w.focusWidget() == w.KVGui.txtScratchPad; }

void KavettaM::on_actionEditCopy_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->copy();
    const Edit::ActiveEditor active = Edit::GetActiveEditor(*this);
    if (active.DBID == -2)
        GetActiveWeb().second->triggerPageAction(QWebEnginePage::Copy);
    else if (active.txtEditor)
        active.txtEditor->copy();
}

void KavettaM::on_actionEditCut_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->cut();
    if (QTextEdit *editor = Edit::GetActiveEditor(*this).txtEditor) editor->cut();
}

void KavettaM::on_actionEditPasteText_triggered(bool) {
    if (isInScratchPad(*this)) return KVGui.txtScratchPad->paste();
    if (QTextEdit *editor = Edit::editorToWrite(*this)) pasteText(*this, editor, QApplication::clipboard()->mimeData());
}
