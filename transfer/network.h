#pragma once

class KavettaM;

namespace InternetMgr {

void SetProxy(KavettaM &w);  // that of the proxy file becomes the one of all that goes to the web
// Sets up the web views and looks whether the web can be reached. Returns at once; the answer comes later.
void probeAtStart(KavettaM &w);

}  // namespace InternetMgr
