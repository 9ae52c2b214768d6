#include <QRegularExpression>

#include "core/database.h"
#include "core/references.h"
#include "core/richtext.h"
#include "encryption/encryption.h"
#include "encryption/gnupg.h"
#include "mainwindow/kavettam.h"

static const QString begin = "-----BEGIN PGP MESSAGE-----", end = "-----END PGP MESSAGE-----";

// The message as GnuPG reads it. On its way through HTML it has lost its lines, which a blank stands for now.
static QByteArray inLines(const QString &messageHtml) {
    static const QRegularExpression space("\\s+");
    const int shortestFullLine = 60;
    const QStringList words = wordsOf(messageHtml).remove(begin).remove(end).split(space, Qt::SkipEmptyParts);
    const auto isData = [&](const QString &word) { return word.size() >= shortestFullLine; };
    const int data = int(std::find_if(words.begin(), words.end(), isData) - words.begin());  // behind "Version: ..."
    return (begin + "\n\n" + words.mid(data).join('\n') + '\n' + end + '\n').toUtf8();
}

bool Decrypt::holdsPGPMessage(const QString &HTMLBody) {
    const int from = HTMLBody.indexOf(begin);
    return from >= 0 && HTMLBody.indexOf(end, from) > from;  // and doesn't only speak of one
}

std::optional<Decrypt::Text> Decrypt::DecryptPGPMessage(KavettaM &w, int moID, const QString &HTMLBody,
                                                        OnFailure onFailure) {
    const int from = HTMLBody.indexOf(begin), to = HTMLBody.indexOf(end);
    if (to <= 0) return {};
    const QString message = HTMLBody.mid(from, qMax(0, to + end.size() - from));
    const auto opened = openMessage(w, inLines(message), onFailure);
    if (!opened) return {};

    // The page names its pictures by their numbers in the sender's database. They came along in their order.
    const QString page = QString::fromUtf8(opened->plain);
    if (!Qt::mightBeRichText(page)) return Text{page, opened->password};
    const QVector<int> sent = namedIn(page);
    const auto received =
        Database(w.DBName).rows("select binID from binObj where binBelongsToID=:moID order by binID", {{"moID", moID}});
    QHash<int, int> newIDs;
    for (int i = 0; i < qMin(sent.size(), received.size()); ++i) newIDs[sent[i]] = received[i]["binID"].toInt();
    return Text{renumbered(page, newIDs, Others::Go), opened->password};
}
