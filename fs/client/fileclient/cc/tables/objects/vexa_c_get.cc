/*
 * Sets up reads with their defaults, parses their filter texts and creates the result object of a
 * get.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_filtser.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {

VexaCRead::VexaCRead() {
  rc.setMaxVersions = true;
  rc.numVersions = 1;
}

// Defined here because deleting `filter` needs the complete FilterMsg.
VexaCRead::~VexaCRead() = default;

int VexaCRead::setFilter(const StringRef& text) {
  filter = std::make_unique<FilterMsg>();
  if (parseFilter(text.view(), filter.get())) return 0;
  // Dropping the empty message makes getFilterMsg return null, which stands for no filter.
  filter.reset();
  return EINVAL;
}

int VexaCGet::setResult(const iovec& payload, const GetResponse_Row& row, bool isJson,
                        uint64_t schemaVn, Arena* arena, ParsedRow* work) {
  // When a get is used again, it may have another row key.
  result = std::make_unique<VexaCResult>(rowKey, schemaVn);
  return result->extractResult(payload, row, isJson, arena, work);
}

}  // namespace vexa::fs
