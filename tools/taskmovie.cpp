// Downloads a film that comes in pieces: Taskmovie -o FILE ADDRESS
// With "-" for the address it is read from the standard input, as anybody can read arguments. The program yt-dlp does
// it, and writes to FILE.part until all is there.
#include <QNetworkProxy>
#include <cerrno>
#include <cstdio>
#include <cstring>
#ifdef Q_OS_WIN
#include <process.h>
#else
#include <unistd.h>
#endif

#include "core/background.h"
#include "transfer/proxy.h"

int main(int argc, char **argv) {
    if (argc < 4 || qstrcmp(argv[1], "-o") != 0) {
        std::fprintf(stderr, "Taskmovie -o FILE ADDRESS\n");
        return 1;
    }
    if (const QString proxy = InternetMgr::proxyAddress(InternetMgr::CheckForProxy()); !proxy.isEmpty())
        for (const char *variable : {"http_proxy", "https_proxy"}) qputenv(variable, proxy.toUtf8());
    limitMemory(2000);
    const QByteArray file = QByteArray(argv[2]).replace('%', "%%");
    // The user's own settings could give the file another name. What follows "--" is never taken for an option.
    const bool isHidden = qstrcmp(argv[3], "-") == 0;
    const char *const arguments[] = {"yt-dlp",
                                     "--ignore-config",
                                     "--quiet",
                                     "--no-warnings",
                                     "--abort-on-unavailable-fragments",  // or the film has holes
                                     "--format",
                                     "best",
                                     "--output",
                                     file,
                                     isHidden ? "--batch-file" : "--",
                                     argv[3],
                                     nullptr};
    execvp(arguments[0], const_cast<char *const *>(arguments));
    std::fprintf(stderr, "yt-dlp: %s\n", std::strerror(errno));
    return 1;
}
