// Reads the pictures of the window: it gets them on its standard input, one after the other, and answers with their
// points. A file of a few kilobytes can ask for gigabytes or hours, and a damaged one can bring a program down. Better
// this one than the window.
#include <QBuffer>
#include <QColorSpace>
#include <QCoreApplication>
#include <QImageReader>
#include <QSet>
#include <cmath>
#include <cstdio>
#ifdef __unix__
#include <sys/resource.h>
#include <sys/time.h>
#endif

#include "core/picture_program.h"

namespace {

void limitWork() {
#ifdef __unix__
    if (std::FILE *file = std::fopen("/proc/self/oom_score_adj", "w")) {  // a full computer ends it before the window
        std::fputs("1000", file);
        std::fclose(file);
    }
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
    setrlimit(RLIMIT_FSIZE, &none);
#endif
}

// For the next question, beside its file. The system ends this program when it needs more.
void limit(const PictureQuestion &question, int megabytes, double seconds) {
#ifdef __unix__
    const rlimit memory = {(rlim_t(megabytes) << 20) + rlim_t(question.length), RLIM_INFINITY};
    setrlimit(RLIMIT_DATA, &memory);
    const itimerval time = {{}, {time_t(seconds), suseconds_t(std::fmod(seconds, 1) * 1e6)}};
    setitimer(ITIMER_PROF, &time, nullptr);
#else
    Q_UNUSED(question)
    Q_UNUSED(megabytes)
    Q_UNUSED(seconds)
#endif
}

QSize fitted(QSize size, const PictureQuestion &question) {
    const double factor = std::min(
        {1.0, double(question.widest) / size.width(), std::sqrt(double(question.mostPoints) / double(pointsOf(size)))});
    const auto part = [&](int side) { return qMax(1, int(side * factor + 1e-6)); };
    return {part(size.width()), part(size.height())};
}

// Drawings (svg) aren't among them, as they can name other files.
const QSet<QByteArray> formats = {"bmp", "gif", "ico", "jpeg", "png", "tiff", "webp"};

QImage read(QByteArray &file, const PictureQuestion &question, QSize &own) {
    QBuffer buffer(&file);
    QImageReader reader(&buffer);
    if (!formats.contains(reader.format())) return {};
    reader.setAutoTransform(true);
    own = reader.size();
    const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
    if (lies) own.transpose();
    if (question.isSizeEnough || !own.isValid() || pointsOf(own) > mostPicturePoints) return {};
    limit(question, question.widest == anyWidth ? 2000 : 1000, 2 + double(pointsOf(own)) / 25e6);
    if (const QSize size = fitted(own, question); size != own) reader.setScaledSize(lies ? size.transposed() : size);
    QImage picture = reader.read();
    if (pointsOf(picture.size()) > mostPicturePoints || picture.sizeInBytes() > 4 * mostPicturePoints) return {};
    // An icon can be larger than it says.
    if (const QSize size = fitted(picture.size(), question); size != picture.size()) {
        own = picture.size();
        picture = picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }
    const bool isFine = picture.depth() > 32 && question.widest < anyWidth;  // finer than anybody sees
    return isFine ? picture.convertToFormat(QImage::Format_ARGB32_Premultiplied) : picture;
}

void write(const void *bytes, qint64 length) { std::fwrite(bytes, 1, size_t(length), stdout); }

void answer(QByteArray &file, const PictureQuestion &question) {
    PictureAnswer answer = {};
    const QImage picture = read(file, question, answer.own);
    const QVector<QRgb> colors = picture.colorTable();
    // Only one that may be stored again needs it.
    const QByteArray profile = question.widest == anyWidth ? picture.colorSpace().iccProfile() : QByteArray();
    answer.size = picture.size();
    answer.format = picture.format();
    answer.colors = colors.size();
    answer.dotsPerMeterX = picture.dotsPerMeterX();
    answer.dotsPerMeterY = picture.dotsPerMeterY();
    answer.profile = profile.size();
    write(&answer, sizeof answer);
    write(colors.constData(), colors.size() * qint64(sizeof(QRgb)));
    write(profile.constData(), profile.size());
    write(picture.constBits(), picture.sizeInBytes());
    std::fflush(stdout);
}

}  // namespace

int main() {
    limitWork();
    QCoreApplication::setAttribute(Qt::AA_Use96Dpi);  // for pictures that don't tell
    PictureQuestion question;
    while (std::fread(&question, sizeof question, 1, stdin) == 1) {
        limit(question, 1000, 0.5 + double(question.length) / 500e6);
        QByteArray file(int(question.length), Qt::Uninitialized);
        if (std::fread(file.data(), size_t(question.length), 1, stdin) != 1) return 1;
        answer(file, question);
        limit(question, 1000, 0);
    }
}
