/*
 * Counts the encoder's output while passing it on, and describes it in the row's message. Count
 * raises the running length, BeginFamily remembers where a family starts, and EndFamily takes the
 * difference. FillCompressedRow then copies the collected ids and lengths.
 */
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"

#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

RowWriter::RowWriter(PrinterCB printCB, void* printCBArg, bool json)
    : isJson(json), printCB_(printCB), printCBArg_(printCBArg) {
  // The encoder is given this object's address, so the writer must stay where it is.
  encoder.Init(Count, this, 0, false, isJson, false, nullptr);
}

void RowWriter::Count(void* writer, const uint8_t* bytes, size_t len) {
  RowWriter& self = *static_cast<RowWriter*>(writer);
  self.length += len;
  self.printCB_(self.printCBArg_, bytes, len);
}

void RowWriter::Reset() {
  length = familyStart_ = 0;
  families.clear();
  isDelete = false;
  timestamp.reset();
  msUniq.reset();
}

void RowWriter::BeginFamily(int32_t id) {
  encoder.Reset();
  familyStart_ = length;
  // An inverted range, so that the first real version sets both ends.
  families.push_back({id, 0, INT64_MAX, INT64_MIN});
}

void RowWriter::AddVersion(int64_t ts) {
  if (ts == kRowColDefaultVersion) return;
  Family& family = families.back();
  family.minTs = std::min(family.minTs, ts);
  family.maxTs = std::max(family.maxTs, ts);
}

int RowWriter::EndFamily() {
  // With 100 bytes before the family and 340 now, it is 240 long.
  const size_t familyLength = length - familyStart_;
  if (familyLength > UINT32_MAX) return E2BIG;
  families.back().length = static_cast<uint32_t>(familyLength);
  return 0;
}

void RowWriter::FillCompressedRow(CompressedRow* row) const {
  row->set_isdelete(isDelete);
  // An unset value stays absent from the message instead of being sent as 0.
  if (timestamp) row->set_timestamp(*timestamp);
  if (msUniq) row->set_msuniq(*msUniq);
  for (const Family& family : families) {
    FamilyValueIndex* index = row->add_families();
    index->set_id(family.id);
    index->set_length(family.length);
  }
}

void AppendToString(void* string, const uint8_t* bytes, size_t len) {
  static_cast<std::string*>(string)->append(reinterpret_cast<const char*>(bytes), len);
}

}  // namespace vexa::fs
