#pragma once

#include <QStringList>
#include <QVector>

// The entry types that are no file formats; those are in the format table. Both are stored with objects and tree items.
namespace Entry {
enum {
    DatabaseFile = 0,
    Contact = 1,
    Email = 2,
    Document = 3,  // and folder
    Image = 4,
    Track = 5,
    Note = 6,
    WebAddress = 7,
    Dictionary = 8,
    TimeItem = 9,
    Invoice = 10,
    RadioStream = 11,
    Movie = 12,
    Package = 13,
    MovieStream = 14,
    Playlist = 15,
    Bookmark = 17,
    StreamPlaylist = 450,
    AnyFile = 900,
};
}

// The fixed identifiers of the tree's root items.
namespace Root {
enum {
    Contacts = 1,
    Documents = 3,
    Images = 4,
    Tracks = 5,
    Binaries = 6,
    Bookmarks = 7,
    TimeItems = 9,
    Invoices = 10,
    Streams = 11,
    Movies = 12,
    Trash = 15,
    New = 16,
};
}
inline bool isRoot(int id) { return id >= 0 && id < 1000; }

// How the objects of a kind are stored: the table and what its columns mean. Columns that a table lacks are empty.
struct Kind {
    QString table;
    QString key;
    QString type;
    QString owner;
    QStringList names{};      // what a new name is written to; an invoice can't be renamed
    QString html{};           // rich text whose references to other objects follow them
    QString original{};       // the name that the file came with
    QString format{};         // its row of the format table
    QString data{};           // the bytes of the file
    QString size{};           // how many they are, or were before they were encrypted here
    QStringList encrypted{};  // what encryption covers; the first one tells whether the object is encrypted
    QStringList alsoHtml{};   // further rich text with references
    QStringList links{};      // the numbers of other objects that it goes with
};

// Where the objects of a type belong in the tree, unless they have an owner, and how they look there
struct TreePlace {
    QString icon;  // a file of images/treeview; empty where the name tells more
    int root;      // 0 for types that have none
};
TreePlace placeOf(int EntryType);
QString iconOfFile(const QString &name);             // by its ending; empty for most
QString iconOf(int EntryType, const QString &name);  // that of its kind, its ending, or just a file

const Kind &kindOf(int EntryType);
const QVector<Kind> &allKinds();  // one for each object table, binObj last

inline bool isImage(int type) { return type == Entry::Image || (type >= 500 && type <= 508) || type == 540; }
inline bool isTrack(int type) { return type == Entry::Track || (type >= 400 && type <= 420); }
inline bool isMovie(int type) { return type == Entry::Movie || (type >= 700 && type <= 716); }

// As what a file is stored that came from outside, by the type of its format. A bookmark would lead to whatever object
// its sender names, and a film among the files opens in its program.
inline int typeOfFile(int type) { return isMovie(type) || type == Entry::Bookmark ? int(Entry::AnyFile) : type; }
