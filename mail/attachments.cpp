#include "mail/attachments.h"

#include <algorithm>

Format Received::GetFormatType(const QString &mediaType, const QString &fileName) {
    const int dot = fileName.lastIndexOf('.');
    QString extension = dot > 0 ? fileName.mid(dot + 1).trimmed().toLower() : QString();
    if (extension == "jpeg") extension = "jpg";

    QVector<Format> found;
    const auto search = [&](const auto &matches) {
        if (found.isEmpty())
            std::copy_if(formatTable().begin(), formatTable().end(), std::back_inserter(found), matches);
    };
    if (!mediaType.isEmpty()) search([&](const Format &format) { return format.FormatData.contains(mediaType); });
    search([&](const Format &format) { return format.extension == extension; });
    // A part of an extension, but never one letter: "Invoice 1.3" is no film of the kind "3gp".
    if (extension.size() >= 3) search([&](const Format &format) { return format.extension.contains(extension); });
    if (found.isEmpty()) return ::GetFormatType({});

    // Several kinds of file share a media type. A stranger's notes must not become a script.
    const auto named = [&](const QString &name) {
        return std::find_if(found.rbegin(), found.rend(), [&](const Format &row) { return row.extension == name; });
    };
    auto best = named(extension);
    if (best == found.rend() && mediaType == "text/plain") best = named("txt");
    Format format = best == found.rend() ? found.last() : *best;
    format.flgCIDSearch = std::any_of(found.begin(), found.end(), [](const Format &row) { return row.flgCIDSearch; });
    return format;
}
