#pragma once

class KavettaM;

namespace InternetMgr {

void SetProxy(KavettaM &w);  // that of the proxy file becomes the one of all that goes to the web
// Looks whether the web can be reached and sets up the web views if so. Returns at once; the answer comes later.
void probeAtStart(KavettaM &w);

}  // namespace InternetMgr
