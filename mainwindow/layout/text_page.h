#pragma once

#include <QMimeData>
#include <QPlainTextEdit>
#include <QTextBrowser>
#include <functional>

#include "core/copied_text.h"
#include "core/richtext.h"
#include "core/text_piece.h"

// A text of the window. However something gets into it (keys, menu, mouse), it comes through `take`.
struct TakesText {
    std::function<void(const QMimeData *)> take;
};

template <class Editor>
class TextPage : public Editor, public TakesText {
public:
    using Editor::Editor;

protected:
    QMimeData *createMimeDataFromSelection() const override {
        const auto *text = qobject_cast<const RichText *>(this->document());
        return new CopiedText(pieceOf(this->textCursor()), text ? text->storedPictures() : CopiedText::Pictures());
    }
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
