// make_language_pack PACK TEXTS WIDGET_TEXTS SOURCE...
//
// Makes the language pack from the list of texts, or fails when the sources or the widgets ask for a text that the list
// lacks.

#include <QFile>
#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <cstdio>
#include <filesystem>

#include "core/database.h"

namespace {

using Asked = std::pair<int, QString>;  // number and form

QString read(const QString &name) {
    QFile file(name);
    if (!file.open(QFile::ReadOnly)) throw Failure(name + " cannot be read: " + file.errorString());
    return QString::fromUtf8(file.readAll());
}

QVector<QStringList> table(const QString &name) {
    QVector<QStringList> rows;
    for (const QString &line : read(name).split('\n', Qt::SkipEmptyParts)) rows << line.split('\t');
    const int columns = rows.value(0).size();
    for (int i = 0; i < rows.size(); ++i)
        if (rows[i].size() != columns)
            throw Failure(QString("%1:%2: error: there must be %3 columns").arg(name).arg(i + 1).arg(columns));
    return rows;
}

// Calls use(number, form, offset) for each number that stands as an argument of a call that shows a text.
template <class Use>
void eachNumber(const QString &source, Use use) {
    static const QHash<QString, QString> formOfCall{{"GetMsgText", "plain"}, {"GetGUIText", "plain"},
                                                    {"GetMsgHTML", "html"},  {"GetGUIHTML", "html"},
                                                    {"message", "html"},     {"ask", "html"}};
    // Comments and strings come first, so that nothing inside them is taken for code.
    static const QRegularExpression token(
        R"re(//[^\n]*|/\*.*?\*/|R"(\w*)\(.*?\)\1"|"(?:\\.|[^"\\])*"|\d[\w.']*|'(?:\\.|[^'\\])+'|\w+|\S)re",
        QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression word("^[A-Za-z_]"), number("^[1-9]\\d{3}$");
    QStringList forms{""};  // of the calls around the current place; empty for a call that shows no text
    QString before;
    for (auto tokens = token.globalMatch(source); tokens.hasNext();) {
        const QRegularExpressionMatch match = tokens.next();
        const QString now = match.captured();
        if (now.startsWith("//") || now.startsWith("/*")) continue;
        if (now == "(")
            forms << (before.contains(word) ? formOfCall.value(before) : forms.last());
        else if (now == ")" && forms.size() > 1)
            forms.removeLast();
        else if (!forms.last().isEmpty() && now.contains(number))
            use(now.toInt(), forms.last(), match.capturedStart());
        before = now;
    }
}

void make(const QStringList &files) {
    const QString pack = files[0], texts = files[1], widgetTexts = files[2];
    const QVector<QStringList> list = table(texts);
    QSet<Asked> known;
    for (const QStringList &row : list) known << Asked(row[0].toInt(), row[1]);

    QStringList errors;
    const auto check = [&](const QString &file, int line, int number, const QString &form) {
        if (!known.contains({number, form}))
            errors << QString("%1:%2: error: %3 has no %4 text in %5").arg(file).arg(line).arg(number).arg(form, texts);
    };
    const QVector<QStringList> widgets = table(widgetTexts);
    for (int i = 1; i < widgets.size(); ++i)
        if (widgets[i][3] != "fixed") check(widgetTexts, i + 1, widgets[i][4].toInt(), widgets[i][3]);
    for (const QString &file : files.mid(3)) {
        const QString source = read(file);
        eachNumber(source, [&](int number, const QString &form, int offset) {
            check(file, source.leftRef(offset).count('\n') + 1, number, form);
        });
    }
    if (!errors.isEmpty()) throw Failure(errors.join('\n'));

    // Written beside the old pack and put in its place, since a running program may be reading that one.
    const QString fresh = pack + ".new";
    QFile::remove(fresh);
    {
        Database db(fresh, Database::Create);
        db.transaction([&] {
            db.run("create table BinObj(binID integer primary key, BinData text)");
            db.run("create table DocObj(docID integer primary key, DocData text)");
            for (const QStringList &row : list.mid(1))
                row[1] == "html" ? db.insert("DocObj", {{"docID", row[0].toInt()}, {"DocData", row[2]}})
                                 : db.insert("BinObj", {{"binID", row[0].toInt()}, {"BinData", row[2]}});
        });
    }
    std::filesystem::rename(fresh.toStdString(), pack.toStdString());
}

}  // namespace

int main(int argc, char **argv) {
    QStringList files;
    for (int i = 1; i < argc; ++i) files << QFile::decodeName(argv[i]);
    if (files.size() < 3) {
        std::fputs("Usage: make_language_pack PACK TEXTS WIDGET_TEXTS SOURCE...\n", stderr);
        return 2;
    }
    try {
        make(files);
    } catch (const std::exception &failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
    return 0;
}
