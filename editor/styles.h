#pragma once

#include <QTextListFormat>
#include <QVariant>
#include <optional>

class KavettaM;
class QTextDocument;
class QTextEdit;

// Named text formats. The user defines one by example: the preview on the setup page is formatted as text of that style
// shall look.
namespace StyleMngr {

void CreateNewStyle(KavettaM &w);
void Save(KavettaM &w);  // the style that the page shows
void Delete(KavettaM &w);
void ReadInStyles(KavettaM &w);                        // fills the lists of styles
void GetStyle(KavettaM &w);                            // shows the chosen style on the page
void SetStyle(KavettaM &w);                            // gives it to the text in the active editor
void showStyle(KavettaM &w, const QTextEdit &editor);  // that of the text at the caret

struct Style {
    QString smDisplayName;
    QTextCharFormat characters;
    QTextBlockFormat paragraph;
    std::optional<QTextListFormat::Style> list;
};
std::optional<Style> readStyle(KavettaM &w, const QVariant &smID);
void apply(QTextEdit *editor, const Style &style);
inline const QString none = "_none_";  // stored where a style sets no color, indent or list
QString colorOf(const QBrush &brush);

// Begins a paragraph of plain text if the caret stands at the end of a heading: larger than text, and bold.
bool endHeading(KavettaM &w, QTextEdit &editor);
// Makes headings of paragraphs that only look like one: older versions didn't store more.
void findHeadings(const KavettaM &w, QTextDocument &text);

}  // namespace StyleMngr
