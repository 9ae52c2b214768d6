#pragma once

class KavettaM;
class QTextEdit;

// From now on the format buttons and boxes show the format at the caret of the editor in which the user works.
void connectFormatTools(KavettaM &w);
// Tab and Shift+Tab lead from cell to cell in a table.
void connectCellKeys(QTextEdit *editor);
