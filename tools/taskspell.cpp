// Tries a dictionary: Taskspell AFFIXES WORDS. Hunspell trusts its files, and damaged ones bring a program down or keep
// it busy for ever. Better this one than the window.
#include <hunspell.hxx>
#ifdef __unix__
#include <sys/resource.h>
#endif

int main(int argc, char **argv) {
    if (argc < 3) return 2;
#ifdef __unix__
    const rlimit none = {0, 0}, seconds = {5, 5}, memory = {500 << 20, 500 << 20};  // the largest take 100 MB
    setrlimit(RLIMIT_CORE, &none);
    setrlimit(RLIMIT_CPU, &seconds);
    setrlimit(RLIMIT_DATA, &memory);
#endif
    Hunspell trial(argv[1], argv[2]);
    for (const std::string word : {"a", "wrold", "unbelievably", "Haustuer-schluessels"}) {
        trial.spell(word);
        trial.suggest(word);
    }
    return 0;
}
