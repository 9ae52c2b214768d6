#pragma once

#include <QTextCursor>
#include <QTextDocumentFragment>

// A piece of a text that is copied, moved or added to another looks as it did, and so do the paragraphs around it. Qt
// alone loses the look of the first paragraph, and gives that of the last one to the words behind it.

QTextDocumentFragment pieceOf(const QTextCursor &chosen);

void insertPiece(QTextCursor &place, const QTextDocument &piece);  // in place of what is selected there
