#pragma once

#include "core/objects.h"

// What belongs to objects and goes where they go: the pictures that their texts show, also those of encrypted texts,
// and the files of mails. No icon, no name and no place in the tree decides that. The `parent` of each is its owner as
// it is stored: a picture can be shown by one text and belong to another, which then needs it too.
QVector<Object> belongingsOf(Database &db, const QVector<Object> &objects);

// What playlists play. It isn't theirs and stays when they go, but who gets a playlist needs it. The `parent` of each
// is the playlist.
QVector<Object> playedBy(Database &db, const QVector<Object> &objects);

// All objects that these texts name: what they show, and where their links lead.
QSet<int> namedBy(Database &db, const QVector<Object> &objects);

// Who would miss these pictures: the texts that show any of them. Those that are no objects, such as the signature of a
// mail account, have the identifier 0.
QVector<Object> textsThatShow(Database &db, const QSet<int> &pictures);

// The text for an object, which gets copies of the pictures of others that are shown in it, so that the others can go.
// What it has already isn't copied again.
struct OwnText {
    QString html;
    QVector<Copy> pictures;
};
OwnText withOwnPictures(Database &db, int owner, const QString &html);
OwnText withOwnFiles(Database &db, int owner, const QString &html);  // also those that it links

// These identifiers as a set that a statement can name, however many they are. It holds until the name is used again.
QString idSet(Database &db, const QString &name, const QSet<int> &ids);
