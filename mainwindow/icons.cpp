/*
 * Reads the names in images/ui once, then gives every button and action whose object name matches
 * a file its icon, through one generic lambda.
 */
#include "mainwindow/icons.h"

#include <QAbstractButton>
#include <QAction>
#include <QDir>
#include <QIcon>
#include <QSet>

void setIcons(QWidget *window) {
    const QStringList files = QDir("images/ui").entryList({"*.png"}, QDir::Files);
    const QSet<QString> icons(files.begin(), files.end());
    const auto set = [&](auto *object) {
        const QString file = object->objectName() + ".png";
        if (!icons.contains(file)) return;
        QIcon icon("images/ui/" + file);
        // All sizes go into one QIcon, which picks the best fit when it is painted.
        icon.addFile("images/ui/16/" + file);
        icon.addFile("images/ui/32/" + file);
        object->setIcon(icon);
    };
    for (auto *button : window->findChildren<QAbstractButton *>()) set(button);
    for (auto *action : window->findChildren<QAction *>()) set(action);
}
