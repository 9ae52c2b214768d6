#pragma once

#include <QString>

class KavettaM;

// Radio stations: rows of OnlineRadioStreams, which play in the window
namespace RadioStream {

void CreateNewRadioStream(KavettaM &w);            // asks for its name
void GetOnlineRadioStream(KavettaM &w, int DBID);  // on the radio page
void SaveRadioStream(KavettaM &w);                 // what the page holds
void PlayStream(KavettaM &w);                      // at the address that the page shows
QString addressOnPage(KavettaM &w);                // also when "http://" was left out

}  // namespace RadioStream
