#pragma once

#include "core/formats.h"

namespace Received {

// The format that a received file is stored with. What the sender's program calls it counts first; programs that know
// no better say "application/octet-stream", and then the name decides. "unknown/binary" (900) when neither tells.
Format GetFormatType(const QString &mediaType, const QString &fileName);

}  // namespace Received
