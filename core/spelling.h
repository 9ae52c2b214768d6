#pragma once

#include <QStringList>
#include <memory>

class Hunspell;
class QTextCodec;

// Takes the .dic and the .aff file of a language out of a tar archive, as far as it holds them, and puts them into the
// folder. Throws when it is no such archive, or one that names files outside its own folder.
void unpackDictionary(const QString &archive, const QString &LangSpec, const QString &folder);

class SpellDictionary {
public:
    SpellDictionary(const QString &folder, const QString &LangSpec);  // throws when one of the two files is missing
    ~SpellDictionary();

    bool knows(const QString &word) const;
    QStringList suggest(const QString &word) const;  // the best first

private:
    std::unique_ptr<Hunspell> hunspell;
    QTextCodec *codec;  // the dictionary's own characters
};
