#pragma once

#include <array>

class KavettaM;
class QUrl;
class QWebEngineView;
struct Ui_Kavetta;

std::array<QWebEngineView *, 4> webViews(const Ui_Kavetta &gui);
void prepareWebViews(const Ui_Kavetta &gui);
void showOnWebPage(KavettaM &w, const QUrl &address);  // in the current web view, with the user's settings
void applyWebSettings(KavettaM &w);                    // to the first view
void forgetVisits(const Ui_Kavetta &gui);              // cache, visited links and cookies
