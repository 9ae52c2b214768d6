#pragma once

#include <QFuture>
#include <QHash>
#include <QImage>
#include <QTextCursor>
#include <QTextDocument>
#include <QUrl>
#include <atomic>
#include <functional>
#include <memory>

#include "core/html.h"

// Qt looks for the end of a word anew in each of its lines: one of a million letters takes minutes. While the page
// holds such words, all break where their line ends.
void wrapLongWords(QTextDocument &page);

// Every text whose HTML may come from anybody is one of these, and no other HTML is given to Qt than what was written
// anew here, without what keeps it busy for minutes. It opens no file that the HTML names: it shows the pictures that
// it was given and those that the HTML holds itself.
//
// They are decoded beside the window. The words show at once, with room for each picture, which comes when it is ready.
// All together never fill the memory: where there are very many, each is read smaller, and takes the same place.
class RichText : public QTextDocument {
    Q_OBJECT

public:
    explicit RichText(QObject *parent = nullptr);
    explicit RichText(const QString &html, Pictures pictures = Pictures::Any) : RichText() { setHtml(html, pictures); }
    ~RichText();
    void setHtml(const QString &html, Pictures pictures = Pictures::Any);
    static void insertHtml(QTextCursor place, const QString &html);  // in place of what is selected there
    void clear();                                                    // with the pictures

    struct Picture {
        QUrl name;
        QImage room;                       // as large as the picture
        std::function<QByteArray()> read;  // gives its data, in another thread
    };
    void addPicture(const Picture &picture);
    void readAnew(const QUrl &picture);  // which was changed where it is stored
    void waitForPictures();              // for paper and copies, which need more than room for them
    // How to read them once more, also those that were deleted from the text
    const QHash<QUrl, std::function<QByteArray()>> &storedPictures() const { return stored; }

    // For paper and other programs: other HTML with the pictures of this text, all of them.
    std::unique_ptr<QTextDocument> copy(const QString &html);

    bool isMail = false;  // strangers may send pictures that take minutes, and get less memory

signals:
    void endIsHidden();  // Qt has no room for so long a text on one page

protected:
    QVariant loadResource(int type, const QUrl &name) override;  // Qt's printing asks for it, too

private:
    std::shared_ptr<std::atomic_bool> isOver = std::make_shared<std::atomic_bool>(false);  // another text is shown
    QHash<QUrl, Picture> given;  // until somebody looks at them
    QVector<Picture> lookedAt;   // until all are, which then share the memory
    QHash<QUrl, QFuture<QImage>> decoding;
    QHash<QUrl, std::function<QByteArray()>> stored;
    static constexpr int mostGrounds = 10;
    int groundsLeft = mostGrounds;

    static void read(QTextDocument &page, const QString &html, Pictures pictures);
    QVariant groundFrom(const Picture &picture);
    void lookAtAll();
    void decode();
    void show(const QUrl &name);
};

QString lettersOf(const QTextDocument &page);  // plain text as it was written, with its unbreakable blanks
QString wordsOf(const QTextDocument &page);    // one line for each paragraph; pictures leave no mark
QString wordsOf(const QString &html);
QString tipOf(const QString &html);  // its beginning, for a tool tip
