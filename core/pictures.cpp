/*
 * Has pictures read by a separate process, one for each thread, and gives finished images or blank
 * ones that keep their place. A question and the bytes go to its input; back come a fixed answer,
 * the color table, the profile and the points. Measuring uses the same exchange but asks for the
 * size alone. When an exchange fails the process is killed, and the next question starts another.
 */
#include "core/pictures.h"

#include <QColorSpace>
#include <QDeadlineTimer>
#include <QProcess>
#include <optional>

#include "core/failure.h"
#include "core/paths.h"

namespace {

// Taskpicture, which stays for the next picture. Each thread has one of its own.
class Reader {
public:
    ~Reader() { end(); }

    // Nothing when it ended with this picture
    std::optional<PictureAnswer> ask(const QByteArray &data, const PictureQuestion &question, QImage &picture) {
        // An answer without sizes: empty data is no picture, not a failed exchange.
        if (data.isEmpty()) return PictureAnswer();
        // state() alone may lag behind when no event loop runs in this thread; waiting for 0 ms
        // lets QProcess notice that the program has ended.
        if (program.state() == QProcess::NotRunning || program.waitForFinished(0)) start();
        program.write(reinterpret_cast<const char *>(&question), sizeof question);
        program.write(data);
        PictureAnswer answer;
        if (read(&answer, sizeof answer) && readPicture(answer, question, picture)) return answer;
        // What is left of a broken answer would be taken for the start of the next one, so this
        // process can't be kept.
        end();
        picture = {};
        return {};
    }

private:
    QProcess program;

    void start() {
        program.setStandardErrorFile(QProcess::nullDevice());
        program.start(GetKavettaPath() + "Taskpicture", QStringList());
        if (!program.waitForStarted())
            throw Failure("The program \"Taskpicture\" could not be started. Install Kavetta again.");
    }

    void end() {
        if (program.state() == QProcess::NotRunning) return;
        program.kill();
        program.waitForFinished();
    }

    // A pipe delivers in pieces, so it goes on until all has come. The patience counts anew for
    // each wait, not for the whole.
    bool read(void *to, qint64 length) {
        constexpr int patience = 30'000;  // it limits itself, but not how long it waits for a busy computer
        for (char *at = static_cast<char *>(to); length > 0;) {
            const qint64 got = program.read(at, length);
            if (got < 0 || (got == 0 && !program.waitForReadyRead(patience))) return false;
            at += got;
            length -= got;
        }
        return true;
    }

    bool readPicture(const PictureAnswer &answer, const PictureQuestion &question, QImage &picture) {
        // No points follow then, and the process stays usable.
        if (answer.size.isEmpty()) return true;
        constexpr int mostColors = 256, longestProfile = 10'000'000;
        // These numbers decide how much is allocated and read below, so they are checked first,
        // also against what was asked.
        if (answer.own.isEmpty() || answer.size.width() > question.widest ||
            pointsOf(answer.size) > question.mostPoints || answer.format <= QImage::Format_Invalid ||
            answer.format >= QImage::NImageFormats || answer.colors < 0 || answer.colors > mostColors ||
            answer.profile < 0 || answer.profile > longestProfile)
            return false;
        QVector<QRgb> colors(answer.colors);
        QByteArray profile(answer.profile, Qt::Uninitialized);
        picture = QImage(answer.size, answer.format);
        if (picture.isNull() || !read(colors.data(), colors.size() * qint64(sizeof(QRgb))) ||
            !read(profile.data(), profile.size()) || !read(picture.bits(), picture.sizeInBytes()))
            return false;
        if (!colors.isEmpty()) picture.setColorTable(colors);
        if (!profile.isEmpty()) picture.setColorSpace(QColorSpace::fromIccProfile(profile));
        picture.setDotsPerMeterX(answer.dotsPerMeterX);
        picture.setDotsPerMeterY(answer.dotsPerMeterY);
        // Lets naturalSize() give the own size: 4000 points read as 2000 get the ratio 0.5, and
        // 2000 / 0.5 is 4000.
        picture.setDevicePixelRatio(double(answer.size.width()) / answer.own.width());
        return true;
    }
};

std::optional<PictureAnswer> ask(const QByteArray &data, const PictureQuestion &question, QImage &picture) {
    // A QProcess belongs to the thread that made it. This one ends with its thread.
    static thread_local Reader reader;
    return reader.ask(data, question, picture);
}

// Nothing when it can't be told at once
std::optional<QSize> sizeOf(const QByteArray &data) {
    QImage none;
    try {
        if (const auto answer = ask(data, {data.size(), mostPicturePoints, anyWidth, true}, none)) return answer->own;
    } catch (const Failure &) {  // whoever wants to see the picture learns it
    }
    return {};
}

QImage room(QSize size) {
    QImage room(size, QImage::Format_Mono);
    room.setText(stillToCome, "yes");
    return room;
}

}  // namespace

// A null image stands both for data that is no picture and for a process that ended over it; only
// a failed start throws.
QImage decodePicture(const QByteArray &data, int widest, qint64 mostPoints) {
    QImage picture;
    ask(data, {data.size(), mostPoints, widest, false}, picture);
    return picture;
}

QString whyNoPicture(const QByteArray &data) {
    return pointsOf(sizeOf(data).value_or(QSize(0, 0))) > mostPicturePoints
               ? "It has more than 200 million points. Export it and open it in another program."
               : "It is empty, damaged or of a kind that Kavetta doesn't know.";
}

QImage roomFor(const QByteArray &data, int widest) {
    // The window waits for it, and a text can name hundreds that take their time.
    static thread_local QDeadlineTimer pause;
    // A new timer counts as expired, so the first call asks.
    if (!pause.hasExpired()) return roomForAny();
    const auto own = sizeOf(data);
    if (!own) {
        // For two seconds the others get a room of the usual size without asking, or each of them
        // could cost the full wait again.
        pause.setRemainingTime(2000);
        return roomForAny();
    }
    if (own->isEmpty() || pointsOf(*own) > mostPicturePoints) return {};
    const double factor = qMin(1.0, double(widest) / own->width());
    // With widest 2000, one of 4000 x 3000 gets a room of 2000 x 1500 and the ratio 0.5. A flat
    // one of 10000 x 1 would shrink to no height at all, hence at least one point.
    QImage picture = room((*own * factor).expandedTo({1, 1}));
    picture.setDevicePixelRatio(factor);
    return picture;
}

QImage roomForAny() { return room({widestInText, widestInText * 3 / 4}); }

QImage missingPicture() {
    static const QImage icon = [] {
        QImage file(GetKavettaPath() + "images/treeview/_image.png");
        if (file.isNull()) file = QImage(1, 1, QImage::Format_Mono);  // anything: for none, Qt opens files
        file.setText(ownSizeOnly, "yes");
        return file;
    }();
    return icon;
}
