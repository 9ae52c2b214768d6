#pragma once

class KavettaM;

// The way to the web: directly, or through the proxy that the file "KavettaProxy.cfg" names.
namespace InternetMgr {

void CheckForProxy(KavettaM &w);  // reads the file
void SetProxy(KavettaM &w);       // makes its proxy, if it names one, that of all network access of the program
// Looks whether the web can be reached and sets up the web views if so. Returns at once; the answer comes later.
void probeAtStart(KavettaM &w);

}  // namespace InternetMgr
