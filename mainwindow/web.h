#pragma once

class KavettaM;
class QUrl;

void showOnWebPage(KavettaM &w, const QUrl &address);  // in the current web view, with the user's settings
