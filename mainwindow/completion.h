#pragma once

#include <QAbstractItemView>
#include <QCompleter>
#include <QLineEdit>

// The click that closes the list of offers does what it does without one, such as pressing a button.
void passClosingClick(QCompleter *completer);

// Whether the Return key picks what a field offers: then the completer tells it once more, with that one.
inline bool picksOffered(const QLineEdit *field) {
    const QCompleter *completer = field->completer();
    return completer && completer->popup()->isVisible() && completer->popup()->currentIndex().isValid() &&
           field->hasFocus();
}
