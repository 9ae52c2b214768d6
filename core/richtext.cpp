#include "core/richtext.h"

#include <QAbstractTextDocumentLayout>
#include <QDeadlineTimer>
#include <QFutureWatcher>
#include <QSemaphore>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextList>
#include <QThreadPool>
#include <QtConcurrent>
#include <atomic>

#include "core/bearable.h"
#include "core/failure.h"
#include "core/pictures.h"

struct RichText::Limits {
    QDeadlineTimer time;
    qint64 pixels;
    std::atomic_bool isOver = false;  // another text is shown, or none
};

RichText::RichText(QObject *parent) : QTextDocument(parent) {
    wrapLongWords(*this);
    connect(this, &QTextDocument::contentsChange, this, [this](int, int removed, int added) {
        constexpr int few = 100;  // while somebody writes
        if ((added > few || removed > few) && hideEndless(*this)) emit endIsHidden();
    });
}

RichText::~RichText() {
    if (limits) limits->isOver = true;
}

// Some programs give each item its own sign. Qt shows it, but stores only that of the list.
static void leaveSignToList(const QTextBlock &block) {
    QTextBlockFormat item = block.blockFormat();
    const auto sign = QTextListFormat::Style(item.intProperty(QTextFormat::ListStyle));
    if (sign == QTextListFormat::ListStyleUndefined) return;
    if (QTextList *list = block.textList(); list && list->itemNumber(block) == 0) {
        QTextListFormat format = list->format();
        format.setStyle(sign);
        list->setFormat(format);
    }
    item.clearProperty(QTextFormat::ListStyle);
    QTextCursor(block).setBlockFormat(item);
}

// The headings that came as paragraphs
static void bringBackFormats(QTextDocument &page, int from, int to) {
    QTextCursor all(&page);
    all.beginEditBlock();  // the page is laid out once
    for (QTextBlock block = page.findBlock(from); block.isValid() && block.position() <= to; block = block.next()) {
        leaveSignToList(block);
        const int level = block.userState() - headingState;
        if (level < 1 || level > 6) continue;
        block.setUserState(-1);
        QTextBlockFormat heading;
        heading.setHeadingLevel(level);
        QTextCursor(block).mergeBlockFormat(heading);
    }
    all.endEditBlock();
}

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
    const bool isAll = from == 0 && added >= page.characterCount() - 1,
               isBroken = option.wrapMode() == QTextOption::WrapAnywhere;
    if ((isBroken && !isAll) || hasLongWords(page, from, from + added) == isBroken) return;
    option.setWrapMode(isBroken ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::WrapAnywhere);
    page.setDefaultTextOption(option);
}

void wrapLongWords(QTextDocument &page) {
    // Told before the page is laid out
    QObject::connect(&page, &QTextDocument::contentsChange, &page,
                     [&page](int from, int, int added) { fitWrapping(page, from, added); });
}

void RichText::read(QTextDocument &page, QTextCursor *place, const QString &html, Pictures pictures) {
    const QString readable = bearable(writtenAnew(html, pictures));
    if (!place) {
        page.setHtml(readable);
        fitWrapping(page, 0, page.characterCount());  // nobody tells it of a page that isn't shown yet
        return bringBackFormats(page, 0, page.characterCount());
    }
    place->beginEditBlock();
    place->removeSelectedText();
    const int from = place->position();
    const bool isInLine = place->block().length() > 1;
    place->insertHtml(readable);
    QTextBlock first = page.findBlock(from);
    if (isInLine) first.setUserState(-1);
    const bool isRule = first.next().blockFormat().hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
    if (isRule && first.length() == 1) QTextCursor(first).deleteChar();  // Qt leaves the empty line above it
    bringBackFormats(page, from, place->position());
    place->endEditBlock();
}

void RichText::setHtml(const QString &html, Pictures pictures) { read(*this, nullptr, html, pictures); }

void RichText::insertHtml(QTextCursor place, const QString &html) {
    read(*place.document(), &place, html, Pictures::Any);
}

void RichText::clear() {
    if (limits) limits->isOver = true;
    limits.reset();
    given.clear();
    decoding.clear();
    QTextDocument::clear();
}

void RichText::addPicture(const Picture &picture) {
    given[picture.name] = picture;
    addResource(ImageResource, picture.name, {});  // in place of one that was missing
}

static QByteArray dataIn(const QUrl &name) {
    const QByteArray address = name.toEncoded(), data = address.mid(address.indexOf(',') + 1);
    const bool isBase64 = address.left(address.indexOf(',')).endsWith(";base64");
    const QByteArray bytes = QByteArray::fromPercentEncoding(data);
    return isBase64 ? QByteArray::fromBase64(bytes) : bytes;
}

QVariant RichText::loadResource(int type, const QUrl &name) {
    if (type != ImageResource) return QString();
    if (name.scheme() == "data") {
        const QByteArray data = dataIn(name);
        addPicture({name, roomFor(data, widestInText), [data] { return data; }});
    }
    const Picture picture = given.take(name);
    QImage shown = picture.room;
    if (isEmpty()) {
        // A background: Qt asks for it before there are words, and only once.
        constexpr int large = 1'000'000;
        if (shown.isNull() || shown.width() * shown.height() > large) return {};
        shown = decodePicture(picture.read(), widestInText);
    } else if (shown.isNull() || !decode(picture)) {
        shown = missingPicture();  // without any, Qt would open the file of that name
    }
    addResource(type, name, shown);
    return shown;
}

static QImage readBeside(const std::function<QByteArray()> &read) {
    QByteArray data;
    try {
        data = read();
    } catch (const Failure &) {
        return {};  // the icon tells it
    }
    // Those that are decoded at the same time need the memory of a large one.
    constexpr int most = 200'000'000;
    static QSemaphore memory(most);
    const QSizeF size = naturalSize(roomFor(data));
    const int pixels = int(qMin<double>(most, size.width() * size.height()));
    memory.acquire(pixels);
    const QSemaphoreReleaser release(memory, pixels);
    return decodePicture(data, widestInText);
}

void RichText::liftLimits() { limits.reset(new Limits{QDeadlineTimer::Forever, std::numeric_limits<qint64>::max()}); }

bool RichText::decode(const Picture &picture) {
    if (!limits && isMail) limits.reset(new Limits{QDeadlineTimer(30'000), 200'000'000});
    if (!limits) liftLimits();
    limits->pixels -= qint64(picture.room.width()) * picture.room.height();
    if (limits->pixels < 0) return false;
    static QThreadPool threads;  // of their own: a search doesn't wait for them
    auto *ready = new QFutureWatcher<QImage>(this);
    connect(ready, &QFutureWatcherBase::finished, this, [=, this, name = picture.name] {
        show(name);
        ready->deleteLater();
    });
    decoding[picture.name] = QtConcurrent::run(&threads, [read = picture.read, limits = limits] {
        return limits->isOver || limits->time.hasExpired() ? QImage() : readBeside(read);
    });
    ready->setFuture(decoding[picture.name]);
    return true;
}

void RichText::show(const QUrl &name) {
    const auto decoded = decoding.constFind(name);
    if (decoded == decoding.cend() || !decoded->isFinished()) return;  // it was for the text before
    const QImage room = resource(ImageResource, name).value<QImage>();
    QImage picture = decoded->result();
    decoding.erase(decoded);
    if (picture.isNull()) picture = missingPicture();
    addResource(ImageResource, name, picture);
    if (picture.size() == room.size())
        emit documentLayout()->update();
    else
        markContentsDirty(0, characterCount());
}

void RichText::waitForPictures() {
    for (QTextBlock block = begin(); block.isValid(); block = block.next())  // also those that nobody has looked at
        for (auto i = block.begin(); !i.atEnd(); ++i)
            if (const QTextImageFormat picture = i.fragment().charFormat().toImageFormat(); picture.isValid())
                resource(ImageResource, QUrl(picture.name()));
    for (const QUrl &name : decoding.keys()) {
        decoding[name].waitForFinished();
        show(name);
    }
}

std::unique_ptr<QTextDocument> RichText::copy(const QString &html) {
    waitForPictures();
    std::unique_ptr<QTextDocument> text(clone(this));
    read(*text, nullptr, html, Pictures::Any);
    return text;
}

QString lettersOf(const QTextDocument &page) {
    return page.toRawText().replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
}

QString wordsOf(const QTextDocument &page) { return page.toPlainText().remove(QChar::ObjectReplacementCharacter); }

QString wordsOf(const QString &html) { return wordsOf(RichText(html, Pictures::None)); }

QString tipOf(const QString &html) {
    constexpr int most = 2000;
    RichText page(html, Pictures::None);
    if (page.isEmpty()) return {};
    if (page.characterCount() > most) {
        QTextCursor rest(&page);
        rest.setPosition(most);
        rest.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
        rest.insertText(" ...");
    }
    return page.toHtml();
}
