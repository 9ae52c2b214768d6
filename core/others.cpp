#include "core/others.h"

#include <QDir>
#include <QFileInfo>
#ifdef Q_OS_UNIX
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

// Below 1000 are programs, and 65534 owns what came from an account that nobody has here.
static bool isAnotherPerson(uid_t id) { return id >= 1000 && id != 65534 && id != geteuid() && getpwuid(id); }

// An office may keep its accounts on a server, which doesn't list them. Then the user himself isn't listed either.
static bool isAlone() {
    bool isListed = false, isOther = false;
    setpwent();
    while (const passwd *account = getpwent()) {
        const uid_t id = account->pw_uid;
        isListed |= id == geteuid();
        isOther |= isAnotherPerson(id);
    }
    endpwent();
    return isListed && !isOther;
}

// Many systems give each account a group of its own, with the same name.
static bool holdsOthers(gid_t id) {
    const group *members = getgrgid(id);
    const passwd *user = getpwuid(geteuid());
    if (!members || !user || id == 0) return false;
    const QByteArray name = user->pw_name;
    for (char **member = members->gr_mem; *member; ++member)
        if (name != *member) return true;
    return name != members->gr_name;
}

static bool letsOthers(const struct stat &folder, mode_t rights) {
    const auto has = [&](mode_t given) { return (given & rights) == rights; };
    return has(folder.st_mode) || (has(folder.st_mode >> 3) && holdsOthers(folder.st_gid)) ||
           isAnotherPerson(folder.st_uid);
}

bool othersCanWriteIn(const QString &folder) {
    const mode_t enter = 1, write = 2;
    QString path = QFileInfo(folder).canonicalFilePath();
    struct stat at;
    if (stat(QFile::encodeName(path), &at) != 0 || at.st_mode & S_ISVTX || !letsOthers(at, enter | write)) return false;
    while (path != "/") {
        path = QFileInfo(path).path();
        if (stat(QFile::encodeName(path), &at) != 0 || !letsOthers(at, enter)) return false;
    }
    return !isAlone();
}

bool isLedByOthers(const QString &folder) {
    QString path = QDir::cleanPath(QDir(folder).absolutePath());
    for (int end = 0, links = 0; end >= 0 && links < 40;) {
        end = path.indexOf('/', end + 1);
        const QString part = path.left(end);
        struct stat at;
        if (lstat(QFile::encodeName(part), &at) != 0 || !S_ISLNK(at.st_mode)) continue;
        if (isAnotherPerson(at.st_uid)) return true;
        path = QFileInfo(part).symLinkTarget() + path.mid(part.size());
        end = 0;
        ++links;
    }
    return false;
}

#else

bool othersCanWriteIn(const QString &) { return false; }
bool isLedByOthers(const QString &) { return false; }

#endif
