/*
 * Fills one report entry about an object in use, with the pool's name in place of a thread id.
 */
#include "fs/server/common/slab.h"

#include "fs/proto/common.pb.h"

namespace vexa::fs {

void BaseSlab::AddThreadInfo(ThreadInfos* infos, const WADebugInfo& where, const void* wa,
                             const void* cbarg) const {
  ThreadInfo* const info = infos->Add();
  info->set_threadid(objName_);
  info->set_threadwa(reinterpret_cast<uint64_t>(wa));
  info->set_cbarg(reinterpret_cast<uint64_t>(cbarg));
  StackInfo* const stack = info->add_stacks();
  // Without a file name, the field stays unset.
  if (where.fileName) stack->set_filename(where.fileName);
  stack->set_lineno(where.lineno);
}

}  // namespace vexa::fs
