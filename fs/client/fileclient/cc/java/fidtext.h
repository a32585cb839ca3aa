// Ids of files as Java callers write them.
#pragma once

#include "fs/common/fid.h"

namespace vexa::fs {

// "2049.16.2": container, inode, uniquifier. Blanks and a sign may stand before a number, and
// anything may follow the last one. 0, or EINVAL after a trace, without a change of `fid`.
int createFidFromStr(const char* text, Fid* fid);

}  // namespace vexa::fs
