#pragma once

#include <QString>
#include <QVector>
#include <functional>

// HTML is read here as browsers read it, and written so that Qt can't read it otherwise.

struct Attribute {
    QString name;   // in small letters
    QString value;  // the letters themselves: "&#99;" is "c"
};

struct Tag {
    QStringView words;  // what stands before it in the source; in <style> that is the style sheet
    QString name;       // in small letters; none behind the last words and where something was left out
    bool closes = false, closesItself = false;
    QVector<Attribute> attributes = {};  // each name once

    QString value(const char *attribute) const;
};

QVector<Tag> readTags(const QString &html);  // views into `html`, which must live on

QString written(const Tag &tag);           // without its words
QString writtenWords(QStringView source);  // with what they hold of "&eacute;", and nothing that looks like a tag

// Changes the tags and leaves the words alone. For HTML that Qt wrote, whose words hold neither "<" nor ">".
QString withTags(const QString &html, const std::function<void(QString &tag)> &change);
