/*
 * Reads HTML into a QTextDocument, mends what Qt reads in another way and fills in the pictures
 * afterwards. When Qt asks for a picture, loadResource() gives a blank room and queues decode(),
 * which lets pool threads read; show() then puts the result in place of the room. A picture moves
 * from "given" to "lookedAt" to "decoding" on its way. clear() and the destructor raise a flag
 * shared with the threads, so that readings not yet begun are skipped. The functions at the end
 * take letters, words or a short tip from a page.
 */
#include "core/richtext.h"

#include <QAbstractTextDocumentLayout>
#include <QDeadlineTimer>
#include <QFutureWatcher>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextList>
#include <QThreadPool>
#include <QtConcurrent>

#include "core/bearable.h"
#include "core/failure.h"
#include "core/long_text.h"
#include "core/pictures.h"
#include "core/text_piece.h"

RichText::RichText(QObject *parent) : QTextDocument(parent) {
    wrapLongWords(*this);
    connect(this, &QTextDocument::contentsChange, this, [this](int, int removed, int added) {
        constexpr int few = 100;  // while somebody writes
        // Only large changes, such as a paste or a new page, are looked through, not each key.
        if ((added > few || removed > few) && hideEndless(*this)) emit endIsHidden();
    });
}

// The threads hold the flag too, so it outlives the page, and nobody has to wait for them here.
RichText::~RichText() { *isOver = true; }

// Some programs give each item its own sign. Qt shows it, but stores only that of the list.
static void leaveSignToList(const QTextBlock &block) {
    QTextBlockFormat item = block.blockFormat();
    const auto sign = QTextListFormat::Style(item.intProperty(QTextFormat::ListStyle));
    if (sign == QTextListFormat::ListStyleUndefined) return;
    // The first item decides for the whole list; the others merely lose their own sign.
    if (QTextList *list = block.textList(); list && list->itemNumber(block) == 0) {
        QTextListFormat format = list->format();
        format.setStyle(sign);
        list->setFormat(format);
    }
    item.clearProperty(QTextFormat::ListStyle);
    // Set, not merged, as merging can't take a property away.
    QTextCursor(block).setBlockFormat(item);
}

// The size that the page has for all words says nothing about one that is named, such as that of a web page's heading.
// Beside it, Qt would store and copy the wrong one of them.
static void leaveNamedSizes(const QTextBlock &block) {
    // Collected first, as changing a format can join or split the fragments that the loop walks
    // through.
    QVector<QTextCursor> named;
    for (auto i = block.begin(); !i.atEnd(); ++i) {
        const QTextCharFormat format = i.fragment().charFormat();
        if (!format.hasProperty(QTextFormat::FontSizeAdjustment) || !format.hasProperty(QTextFormat::FontPointSize))
            continue;
        named << QTextCursor(block);
        named.last().setPosition(i.fragment().position());
        named.last().setPosition(i.fragment().position() + i.fragment().length(), QTextCursor::KeepAnchor);
    }
    for (QTextCursor &words : named) {
        QTextCharFormat format = words.charFormat();
        format.clearProperty(QTextFormat::FontPointSize);
        words.setCharFormat(format);
    }
}

// What the editor wrote in another way than Qt reads it: headings came as paragraphs
static void bringBackFormats(QTextDocument &page, bool isOurs) {
    QTextCursor all(&page);
    all.beginEditBlock();  // the page is laid out once
    for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
        leaveSignToList(block);
        if (isOurs) leaveNamedSizes(block);
        // The state of a heading is headingState plus its level, so headingState + 2 means level
        // 2. Other states fall outside 1 to 6 and are left alone.
        const int level = block.userState() - headingState;
        if (level < 1 || level > 6) continue;
        // -1 is Qt's value for a block without a state.
        block.setUserState(-1);
        QTextBlockFormat heading;
        heading.setHeadingLevel(level);
        QTextCursor(block).mergeBlockFormat(heading);
    }
    all.endEditBlock();
}

// Each letter costs as many steps as its word has letters so far, so a word of n letters costs
// n(n+1)/2. One of about 44,700 letters passes the limit alone, while a thousand words of 1000
// letters reach half of it. A blank that keeps words together doesn't end a word.
static bool hasLongWords(const QTextDocument &page, int from, int to) {
    constexpr double most = 1e9;
    double steps = 0;
    for (QTextBlock block = page.findBlock(from); block.isValid() && block.position() <= to; block = block.next()) {
        int length = 0;
        for (const QChar letter : block.text()) {
            length = letter.isSpace() && letter != QChar::Nbsp ? 0 : length + 1;
            steps += length;
        }
    }
    return steps > most;
}

static void fitWrapping(QTextDocument &page, int from, int added) {
    QTextOption option = page.defaultTextOption();
    // characterCount() includes the end of the last paragraph, which isn't counted as added here.
    const bool isAll = from == 0 && added >= page.characterCount() - 1,
               isBroken = option.wrapMode() == QTextOption::WrapAnywhere;
    // Once lines break anywhere, only a change of the whole page can end that: a part without long
    // words tells nothing about the rest.
    if ((isBroken && !isAll) || hasLongWords(page, from, from + added) == isBroken) return;
    option.setWrapMode(isBroken ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::WrapAnywhere);
    page.setDefaultTextOption(option);
}

void wrapLongWords(QTextDocument &page) {
    // Told before the page is laid out
    QObject::connect(&page, &QTextDocument::contentsChange, &page,
                     [&page](int from, int, int added) { fitWrapping(page, from, added); });
}

void RichText::read(QTextDocument &page, const QString &html, Pictures pictures) {
    const QString readable = bearable(writtenAnew(html, pictures));
    page.setHtml(readable);
    fitWrapping(page, 0, page.characterCount());  // nobody tells it of a page that isn't shown yet
    // QTextDocument::toHtml() writes this mark, which tells such pages from those of other
    // programs.
    bringBackFormats(page, readable.contains("<meta name=\"qrichtext\""));
}

void RichText::setHtml(const QString &html, Pictures pictures) { read(*this, html, pictures); }

void RichText::insertHtml(QTextCursor place, const QString &html) { insertPiece(place, RichText(html)); }

void RichText::clear() {
    *isOver = true;
    // A new flag instead of the old one reset: threads that still hold the old one must go on
    // seeing that their text is over.
    isOver = std::make_shared<std::atomic_bool>(false);
    given.clear();
    lookedAt.clear();
    decoding.clear();
    stored.clear();
    groundsLeft = mostGrounds;
    QTextDocument::clear();
}

void RichText::addPicture(const Picture &picture) {
    given[picture.name] = picture;
    if (picture.name.scheme() == "cid") stored[picture.name] = picture.read;
    // An empty entry makes Qt ask loadResource() again, which then finds the picture in "given".
    addResource(ImageResource, picture.name, {});  // in place of one that was missing
}

static QByteArray dataIn(const QUrl &name) {
    const QByteArray address = name.toEncoded(), data = address.mid(address.indexOf(',') + 1);
    const bool isBase64 = address.left(address.indexOf(',')).endsWith(";base64");
    // Percent signs are undone before base64: "SGk%3D" becomes "SGk=" and then "Hi".
    const QByteArray bytes = QByteArray::fromPercentEncoding(data);
    return isBase64 ? QByteArray::fromBase64(bytes) : bytes;
}

QVariant RichText::loadResource(int type, const QUrl &name) {
    if (type != ImageResource) return QString();
    if (name.scheme() == "data") {
        const QByteArray data = dataIn(name);
        addPicture({name, roomFor(data, widestInText), [data] { return data; }});
    }
    // value() leaves the picture in "given", so an image of the same name in the text still finds
    // it.
    if (isEmpty()) return groundFrom(given.value(name));  // Qt asks for it before there are words, and only once
    const Picture picture = given.take(name);
    if (picture.room.isNull()) {
        addResource(type, name, missingPicture());  // without any, Qt would open the file of that name
        return missingPicture();
    }
    // Queued only for the first one. It runs once control is back in the event loop, so all that
    // were asked for until then are read together.
    if (lookedAt.isEmpty()) QMetaObject::invokeMethod(this, &RichText::decode, Qt::QueuedConnection);
    lookedAt << picture;
    addResource(type, name, picture.room);
    return picture.room;
}

QVariant RichText::groundFrom(const Picture &picture) {
    constexpr qint64 large = 1'000'000;
    const qint64 points = pointsOf(picture.room.size());
    if (picture.room.isNull() || points > large || groundsLeft == 0) return {};
    const QImage ground = decodePicture(picture.read(), widestInText, points);
    // One that can't be read ends all further attempts for this text, as each could make the
    // window wait again.
    groundsLeft = ground.isNull() ? 0 : groundsLeft - 1;  // the window waits for them
    return ground.isNull() ? QVariant() : ground;
}

// Runs in a thread of the pool. A failure becomes a null image, for which show() puts the icon.
static QImage readBeside(const std::function<QByteArray()> &read, qint64 mostPoints) {
    try {
        return decodePicture(read(), widestInText, mostPoints);
    } catch (const Failure &) {
        return {};  // the icon tells it
    }
}

// The layout may not have asked for all pictures yet. resource() calls loadResource() for those
// without an entry, which puts them into "lookedAt".
void RichText::lookAtAll() {
    for (QTextBlock block = begin(); block.isValid(); block = block.next())
        for (auto i = block.begin(); !i.atEnd(); ++i)
            if (const QTextImageFormat picture = i.fragment().charFormat().toImageFormat(); picture.isValid())
                resource(ImageResource, QUrl(picture.name()));
}

void RichText::decode() {
    // Must come before the sum, since the share of each depends on all.
    lookAtAll();
    static constexpr double mostOfOne = 50e6, most = 200e6;
    const auto wantedBy = [](const Picture &picture) { return qMin(mostOfOne, double(pointsOf(picture.room.size()))); };
    // Outside a mail, ten pictures of 40 million points want 400 million and may have 200, so the
    // part is 1.01 * 0.5 and each gets about 20.2 million. One of 120 million counts as 50. When
    // nothing is wanted the division gives infinity, and the part stays 1.01.
    double wanted = 0;
    for (const Picture &picture : qAsConst(lookedAt)) wanted += wantedBy(picture);
    // A little more, or a trifle would be taken from those that fit.
    const double part = 1.01 * qMin(1.0, (isMail ? mostOfOne : most) / wanted);
    // The pictures of a mail share these thirty seconds. One whose turn comes later isn't read and
    // gets the icon.
    const QDeadlineTimer time = isMail ? QDeadlineTimer(30'000) : QDeadlineTimer::Forever;
    static QThreadPool threads;                                       // of their own: a search doesn't wait for them
    threads.setMaxThreadCount(qMin(4, QThread::idealThreadCount()));  // each with a program that needs memory
    for (const Picture &picture : std::exchange(lookedAt, {})) {
        auto *ready = new QFutureWatcher<QImage>(this);
        connect(ready, &QFutureWatcherBase::finished, this, [=, this, name = picture.name] {
            show(name);
            ready->deleteLater();
        });
        const qint64 points = 1 + qint64(part * wantedBy(picture));
        // Takes copies and not the page itself, which may be gone before the thread gets to it.
        decoding[picture.name] = QtConcurrent::run(&threads, [read = picture.read, points, time, isOver = isOver] {
            return *isOver || time.hasExpired() ? QImage() : readBeside(read, points);
        });
        // Only after connecting, or the signal of one that is already done could be missed.
        ready->setFuture(decoding[picture.name]);
    }
}

void RichText::readAnew(const QUrl &picture) {
    if (!stored.contains(picture)) return;
    // The size counts as 2000 x 1500 here, so one read alone gets about 3.03 million points at
    // most.
    lookedAt << Picture{picture, roomForAny(), stored[picture]};
    decode();
}

void RichText::show(const QUrl &name) {
    const auto decoded = decoding.constFind(name);
    if (decoded == decoding.cend() || !decoded->isFinished()) return;  // it was for the text before
    // Fetched before the picture replaces it, to compare the two sizes below.
    const QImage room = resource(ImageResource, name).value<QImage>();
    QImage picture = decoded->result();
    decoding.erase(decoded);
    if (picture.isNull()) picture = missingPicture();
    addResource(ImageResource, name, picture);
    // A room for 4000 x 3000 allows 40 points of difference, and painting again is enough. A room
    // of unknown size, 2000 x 1500, that turns out to be 1000 x 750 differs by far more, so the
    // page is laid out anew.
    const QSizeF change = naturalSize(picture) - naturalSize(room);
    const double trifle = 0.01 * naturalSize(room).width();  // what was read smaller isn't known to the last point
    if (qAbs(change.width()) <= trifle && qAbs(change.height()) <= trifle)
        emit documentLayout()->update();
    else
        markContentsDirty(0, characterCount());
}

void RichText::waitForPictures() {
    decode();
    // keys() is a copy, as show() removes entries during the loop. The watchers' signals that come
    // later find nothing left to do.
    for (const QUrl &name : decoding.keys()) {
        decoding[name].waitForFinished();
        show(name);
    }
}

std::unique_ptr<QTextDocument> RichText::copy(const QString &html) {
    // The clone is a plain QTextDocument that takes the resources as they are now. It couldn't
    // fill a blank room later, so the pictures must be there first.
    waitForPictures();
    std::unique_ptr<QTextDocument> text(clone(this));
    read(*text, html, Pictures::Any);
    return text;
}

QString lettersOf(const QTextDocument &page) {
    // One letter replaces one, so an index in the result is still a position in the page; in
    // wordsOf() it isn't, as images are taken out.
    return page.toRawText().replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
}

QString wordsOf(const QTextDocument &page) { return page.toPlainText().remove(QChar::ObjectReplacementCharacter); }

QString wordsOf(const QString &html) { return wordsOf(RichText(html, Pictures::None)); }

QString tipOf(const QString &html) {
    constexpr int most = 2000;
    // Shortened before it is parsed, so a huge text costs little; the exact cut follows on the
    // page, where tags don't count.
    RichText page(shortened(html, TextForm::Html), Pictures::None);
    if (page.isEmpty()) return {};
    if (page.characterCount() > most) {
        QTextCursor rest(&page);
        rest.setPosition(most);
        rest.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
        // Replaces the selected rest, all behind the first 2000 letters.
        rest.insertText(" ...");
    }
    return page.toHtml();
}
