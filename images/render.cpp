// Renders the icons of icons.txt as PNG files: render-icons icons.txt THEME_FOLDER TARGET_FOLDER
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QImage>
#include <QPainter>
#include <QSvgRenderer>
#include <cstdio>
#include <cstdlib>

static void fail(const QString &why) {
    std::fprintf(stderr, "icons: %s\n", qPrintable(why));
    std::exit(1);
}

static bool isPlain(const QString &drawing) {
    QFile file(drawing);
    return file.open(QIODevice::ReadOnly) && file.readAll().contains("ColorScheme-");
}

// The theme draws its icons anew for some sizes: the same size looks sharpest. Some of its drawings for 32 pixels and
// more have colors, which tell the items of a long tree apart, but would stand out among plain buttons.
static QString themeFile(const QDir &theme, const QString &name, int size, bool colored) {
    QList<int> drawn{size, 22, 16, 32, 48, 64};
    if (colored)
        drawn = {32, 48, 64, 22};
    else if (size > 24)
        drawn = {size, 48, 22, 64, 16};
    for (int width : drawn)
        for (const char *kind :
             {"actions", "places", "mimetypes", "categories", "apps", "devices", "emblems", "status"}) {
            const QString file = theme.filePath(QString("%1/%2/%3.svg").arg(kind).arg(width).arg(name));
            if (QFile::exists(file) && (colored || width < 32 || isPlain(file))) return file;
        }
    return {};
}

static void render(const QString &source, const QString &target, int size, int scale) {
    QSvgRenderer drawing(source);
    if (!drawing.isValid()) fail("can't read " + source);
    QImage image(size * scale, size * scale, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.scale(scale, scale);
    painter.setRenderHint(QPainter::Antialiasing);
    // One pixel of air round a drawing for 22 pixels keeps its lines on the pixels of a 24-pixel button.
    const int air = drawing.defaultSize().width() == size - 2 ? 1 : 0;
    drawing.render(&painter, QRectF(air, air, size - 2 * air, size - 2 * air));
    painter.end();
    QDir().mkpath(QFileInfo(target).path());
    if (!image.save(target, "PNG")) fail("can't write " + target);
}

int main(int argc, char **argv) {
    if (argc != 4) fail("needs a table, the theme's folder and a target folder");
    QFile table(argv[1]);
    if (!table.open(QIODevice::ReadOnly | QIODevice::Text)) fail(QString("can't read ") + argv[1]);
    const QDir theme(argv[2]), target(argv[3]), ours = QFileInfo(table).dir();

    while (!table.atEnd()) {
        const QString line = QString::fromUtf8(table.readLine()).simplified();
        if (line.isEmpty() || line.startsWith('#')) continue;
        const QString icon = line.section(' ', 0, 0), name = line.section(' ', 1);
        const auto make = [&](const QString &file, int size, int scale = 1) {
            const QString source = name.endsWith(".svg") ? ours.filePath(name)
                                                         : themeFile(theme, name, size, icon.startsWith("treeview/"));
            if (source.isEmpty()) fail(QString("the theme has no icon \"%1\" for %2").arg(name, icon));
            render(source, target.filePath(file + (scale == 2 ? "@2x.png" : ".png")), size, scale);
        };
        if (icon == "ui/Kavetta") {
            make(icon, 256);
        } else if (icon.startsWith("ui/")) {  // menus, small and large tool buttons, each also for finer screens
            const QString name = icon.mid(3);
            for (const auto &[file, size] : {std::pair(icon, 24), {"ui/16/" + name, 16}, {"ui/32/" + name, 32}}) {
                make(file, size);
                make(file, size, 2);
            }
        } else {
            make(icon, 22);
        }
    }
}
