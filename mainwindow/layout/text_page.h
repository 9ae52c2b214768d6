#pragma once

#include <QMimeData>
#include <QPlainTextEdit>
#include <QTextBrowser>
#include <functional>

#include "core/text_piece.h"

// What one text gives to another, or to another program. It tells that it comes from here: only then does "cid:7" in it
// mean a picture of the user's. Qt's own would open any file that the text names as a picture.
class CopiedText : public QMimeData {
public:
    explicit CopiedText(const QTextDocumentFragment &text) : text(text) {}
    static bool isFromHere(const QMimeData &copied) { return copied.data(mark) == here(); }

    QStringList formats() const override { return {"text/html", "text/plain", mark}; }

protected:
    QVariant retrieveData(const QString &format, QVariant::Type) const override {
        if (format == mark) return here();
        return format == "text/html" ? text.toHtml() : format == "text/plain" ? text.toPlainText() : QVariant();
    }

private:
    const QTextDocumentFragment text;
    static inline const QString mark = "application/x-kavetta-text";
    // Another window has another database, with other numbers.
    static QByteArray here() { return QByteArray::number(QCoreApplication::applicationPid()); }
};

// A text of the window. However something gets into it (keys, menu, mouse), it comes through `take`.
struct TakesText {
    std::function<void(const QMimeData *)> take;
};

template <class Editor>
class TextPage : public Editor, public TakesText {
public:
    using Editor::Editor;

protected:
    QMimeData *createMimeDataFromSelection() const override { return new CopiedText(pieceOf(this->textCursor())); }
    void insertFromMimeData(const QMimeData *copied) override {
        if (!this->isReadOnly()) take(copied);
    }
};

class TextEdit : public TextPage<QTextEdit> {
    using TextPage::TextPage;
};
class PlainTextEdit : public TextPage<QPlainTextEdit> {  // of any length
    using TextPage::TextPage;
};
class TextBrowser : public TextPage<QTextBrowser> {
    using TextPage::TextPage;
};
