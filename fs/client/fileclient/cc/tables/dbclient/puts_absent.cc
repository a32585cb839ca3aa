// Until there are put buffers. Goes with them.
#include "fs/client/fileclient/cc/tables/puts/puts.h"

namespace vexa::fs {

__attribute__((weak)) std::unique_ptr<TablePuts> MakeTablePuts(Inode*) { return nullptr; }

}  // namespace vexa::fs
