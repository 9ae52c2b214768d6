// Gives all documents and notes of a database new fonts, from the console.
#include <QCoreApplication>
#include <QRegularExpression>
#include <QTextStream>

#include "core/database.h"
#include "core/journal.h"
#include "core/names.h"

namespace {

const char usage[] = R"(
Command line util to change all documents and notes
to specified fontname and fontsize.

Usage is:
    Taskfonts DBName NewPropFontName NewPropFontSize NewMonoFontName NewMonoFontSize

Note:
    Use surrounding double quotes if fontname contains spaces.



)";

// Each member is a complete replacement for what the pattern in applyTo matches, final semicolon
// included.
struct Fonts {
    QString proportional, monospace;  // "font-family:'Arial'; font-size:10pt;"

    // Tags only, without any text of the user's
    QString applyTo(QString tags) const {
        // Named sizes become points first, because the blank line rule below looks for 10pt: an
        // empty paragraph of medium size only matches it after this step.
        tags.replace("font-size:small;", "font-size:9pt;");
        tags.replace("font-size:medium;", "font-size:10pt;");
        tags.replace("font-size:large;", "font-size:12pt;");
        tags.replace("10pt;\"><br /></span></p>", "0pt;\"><br /></span></p>");
        // Renaming the property leaves its value in place but makes it one that no renderer knows,
        // so the line spacing lapses.
        tags.replace("line-height", "dummytag");
        tags.replace("margin-top:12px; margin-bottom:12px;", "margin-top:1px; margin-bottom:1px;");

        // Both declarations must stand together in this order with one space between; a lone
        // family or size stays as it is. The captured family keeps its quotes, as in 'Arial'.
        static const QRegularExpression pair("font-family:([^;<>]*); font-size:[^;<>]*;");
        QString restyled;
        int copied = 0;
        for (auto found = pair.globalMatch(tags); found.hasNext();) {
            const QRegularExpressionMatch old = found.next();
            restyled += tags.midRef(copied, old.capturedStart() - copied);
            restyled += isMonospace(old.captured(1)) ? monospace : proportional;
            copied = old.capturedEnd();
        }
        return restyled + tags.midRef(copied);
    }

    // Splits the page at each run of text between > and <, so that a user who wrote "line-height"
    // in a note keeps those words. In <p>a</p> the match is >a<, from 2 to 5: applyTo gets <p>,
    // the a is copied as it is, and copying resumes at 4 with </p>.
    QString applyToPage(const QString &html) const {
        static const QRegularExpression userText(">[^<>]+<");
        QString restyled;
        int copied = 0;
        for (auto found = userText.globalMatch(html); found.hasNext();) {
            const QRegularExpressionMatch text = found.next();
            restyled += applyTo(html.mid(copied, text.capturedStart() + 1 - copied));
            restyled += text.capturedRef().mid(1, text.capturedLength() - 2);
            // The match has consumed the < of the next tag, so step back one to hand it over with
            // that tag.
            copied = text.capturedEnd() - 1;
        }
        return restyled + applyTo(html.mid(copied));
    }
};

}  // namespace

int main(int argc, char **argv) {
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments().mid(1);
    QTextStream out(stdout), in(stdin);
    if (arguments.size() != 5) {
        out << usage;
        return 0;
    }
    // Writes the same form that applyTo searches for, so a later run can replace these fonts
    // again.
    const auto pair = [](const QString &family, const QString &size) {
        return "font-family:'" + family + "'; font-size:" + size + "pt;";
    };
    const Fonts fonts{pair(arguments[1], arguments[2]), pair(arguments[3], arguments[4]) + ' '};

    // Flushed because the program now waits for the reply and the question could otherwise remain
    // in the buffer.
    out << "This will modify your DB and you should have made a copy first. \n"
           "Reply with Yes to continue (anything else will quit):"
        << Qt::flush;
    const QString answer = in.readLine();
    // Null means the input ended without a reply, which counts as failure; an empty line is not
    // null and quits normally.
    if (answer.isNull()) return 1;
    if (answer != "Yes") return 0;

    out << "Loading/setting specified defaults into : " << arguments[0] << Qt::endl;
    // Set once the first query has succeeded, so the hint about a wrong name or permissions is
    // left out when a later step fails.
    bool opened = false;
    try {
        leaveJournalOfAnother(arguments[0]);
        Database db(arguments[0]);
        db.distrust();
        // Lists just ids and names; each page is loaded in its own turn, which keeps one at a time
        // in memory.
        const QVector<Row> documents = db.rows("select rowid as row, docDisplayName from DocObj");
        opened = true;
        for (const Row &document : documents) {
            out << "Updating:  " << document["docDisplayName"].toString() << Qt::endl;
            const QVariant old = db.value("select docData from DocObj where rowid=:row", {{"row", document["row"]}});
            const QString html = old.toString(), restyled = fonts.applyToPage(html);
            if (restyled == html) continue;
            // Text stays text and bytes stay bytes, as the program stored them.
            const bool bytes = old.type() == QVariant::ByteArray;
            // toString decoded stored bytes as UTF-8, so toUtf8 is the matching way back.
            db.run("update DocObj set docData=:docData where rowid=:row",
                   {{"docData", bytes ? QVariant(restyled.toUtf8()) : QVariant(restyled)}, {"row", document["row"]}});
        }
    } catch (const Failure &failure) {
        if (!opened)
            out << "Error opening DB: Might be wrong DB name, no permissions or the DB just does not exist."
                << Qt::endl;
        QTextStream(stderr) << failure.what() << Qt::endl;
        return 1;
    }
    out << "Done!" << Qt::endl;
    return 0;
}
