#pragma once

class KavettaM;

// Named text formats, which the user defines by example on the setup page.
namespace StyleMngr {

void ReadInStyles(KavettaM &w);

}  // namespace StyleMngr
