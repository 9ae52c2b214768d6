#pragma once

#include <array>

class KavettaM;
class QUrl;
class QWebEngineView;
struct Ui_Kavetta;

// Whose words hold an address. Anybody's may lead to a web page or begin a letter ("mailto:"), and a file of this
// computer is opened for the user alone.
enum class Whose {
    Users,     // he has just typed it
    Stored,    // what his database holds may have come with a package: he is asked once for each file
    Strangers  // a mail or a web page
};
// Whether a click on it may open this. The user has read why when not.
bool mayOpen(KavettaM &w, const QUrl &address, Whose words);
void rememberOwn(KavettaM &w, const QUrl &address);  // made here, so that he isn't asked

std::array<QWebEngineView *, 4> webViews(const Ui_Kavetta &gui);
void prepareWebViews(KavettaM &w);
// In the current web view, with the user's settings
void showOnWebPage(KavettaM &w, const QUrl &address, Whose words);
void applyWebSettings(KavettaM &w);  // to all four
// Closes the pages and deletes cache, visited links, cookies and what pages have stored.
void forgetVisits(const Ui_Kavetta &gui);
