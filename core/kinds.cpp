#include "core/kinds.h"

namespace {

const Kind contacts{.table = "MailContacts",
                    .key = "mcID",
                    .type = "mcType",
                    .owner = "mcBelongsToID",
                    .names = {"mcNickName"},
                    .html = "mcNotes",
                    .encrypted = {"mcNotes"}};

const Kind mails{.table = "MailObj",
                 .key = "moID",
                 .type = "moType",
                 .owner = "moBelongsToID",
                 .names = {"moDisplayName", "moSubject"},
                 .html = "moHTMLBody",
                 .encrypted = {"moHTMLBody"},
                 .ownsFiles = true};

const Kind documents{.table = "DocObj",
                     .key = "docID",
                     .type = "docType",
                     .owner = "docBelongsToID",
                     .names = {"docDisplayName"},
                     .html = "docData",
                     .encrypted = {"docData"},
                     .ownsFiles = true};

const Kind tracks{.table = "TrackObj",
                  .key = "toID",
                  .type = "toType",
                  .owner = "toBelongsToID",
                  .names = {"toDisplayName"},
                  .html = "toNotes",
                  .format = "toFormat",
                  .data = "toData",
                  .encrypted = {"toNotes", "toData"},
                  .ownsFiles = true};

const Kind movies{.table = "VideoObj",
                  .key = "voID",
                  .type = "voType",
                  .owner = "voBelongsToID",
                  .names = {"voDisplayName"},
                  .html = "voNotes",
                  .format = "voFormat",
                  .data = "voData",
                  .encrypted = {"voNotes", "voData"},
                  .ownsFiles = true};

const Kind timeItems{.table = "TIMObj",
                     .key = "timID",
                     .type = "timType",
                     .owner = "timBelongsToID",
                     .names = {"timSubject"},
                     .html = "timHTMLBody"};

const Kind invoices{.table = "Invoices",
                    .key = "invID",
                    .type = "invType",
                    .owner = "invBelongsToID",
                    .html = "invIntroText",
                    .ownsFiles = true};

const Kind radioStreams{.table = "OnlineRadioStreams",
                        .key = "orsID",
                        .type = "orsType",
                        .owner = "orsBelongsToID",
                        .names = {"orsDisplayName"},
                        .html = "orsNotes"};

const Kind files{.table = "binObj",
                 .key = "binID",
                 .type = "binType",
                 .owner = "binBelongsToID",
                 .names = {"binDisplayName"},
                 .format = "binFormatType",
                 .data = "binData",
                 .encrypted = {"binData"}};

}  // namespace

const QVector<Kind> &allKinds() {
    static const QVector<Kind> kinds = {contacts,  mails,    documents,    tracks, movies,
                                        timeItems, invoices, radioStreams, files};
    return kinds;
}

const Kind &kindOf(int EntryType) {
    if (isTrack(EntryType)) return tracks;
    if (isMovie(EntryType)) return movies;
    switch (EntryType) {
        case Entry::Contact:
            return contacts;
        case Entry::Email:
            return mails;
        case Entry::Document:
        case Entry::Note:
            return documents;
        case Entry::TimeItem:
            return timeItems;
        case Entry::Invoice:
            return invoices;
        case Entry::RadioStream:
            return radioStreams;
        default:
            return files;
    }
}
