#include "core/trust.h"

#include <QSettings>
#include <QStandardPaths>

#include "core/ids.h"
#include "core/secrets.h"

namespace {

struct Remembered {
    QString name, value;
};

Remembered hashes(Database &db, const QString &setting, const QString &value) {
    const QString name = QString("%1 %2").arg(ownNumber(db)).arg(setting);
    return {keyedHash(name), keyedHash(name + ' ' + value)};
}

QString file() {
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/Kavetta/trusted-settings.ini";
}

}  // namespace

void trustSetting(Database &db, const QString &setting, const QString &value) {
    const Remembered hash = hashes(db, setting, value);
    QSettings remembered(file(), QSettings::IniFormat);
    remembered.setValue(hash.name, hash.value);
    remembered.sync();
    if (remembered.status() != QSettings::NoError)
        throw Failure(QString("The setting will not count, as %1 can't be written.").arg(file()));
}

bool isTrusted(Database &db, const QString &setting, const QString &value) {
    try {
        const Remembered hash = hashes(db, setting, value);
        return QSettings(file(), QSettings::IniFormat).value(hash.name) == hash.value;
    } catch (const Failure &) {  // no key, so nothing was ever saved here
        return false;
    }
}
