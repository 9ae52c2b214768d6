#pragma once

class KavettaM;
class QString;

namespace KVDownload {

// Downloads what lies at KavettaM::DownloadURL while the user goes on working. Gives the path of the whole file, which
// the caller stores and removes; an empty one when there is none, and the user knows why. The window lives on
// meanwhile, so what its items and pages were before need not be true afterwards.
QString FromURL(KavettaM &w);

}  // namespace KVDownload
