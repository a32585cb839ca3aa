/*
 * Collects what the server has to do with an object as bits in the actions of the row info, plus a
 * few parsed fields such as the size. AddCell sorts a cell into removal or value, asks the
 * matching table of column names for its bits, and lets TakeValue check and store the value. The
 * code here adds bits and clears none, so cells may come in any order. PopulateMSICheckRowParams
 * decides by the finished bits, so it has to run after the last cell and after
 * setGenerateVersionId.
 */
#include "fs/client/fileclient/cc/msi/msiputinfo.h"

#include <cerrno>
#include <cstdlib>
#include <optional>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {
namespace {

constexpr size_t kMostTagDigits = 63;
constexpr int64_t kRemovalTime = 18;  // a cell with this time also removes its column

const MSIDefaults& Defaults() { return MSIDefaults::default_instance(); }

// The bits of MSIPutType for a column; nothing for columns that aren't reserved.
using Actions = std::optional<uint64_t>;

Actions ActionsOfRemoval(std::string_view column) {
  const MSIDefaults& names = Defaults();
  if (column == names.columnkeyinprogress()) return MPTClearInProgress;
  if (column == names.columnkeyobjlockretention()) return MPTObjLockDisableRetention;
  if (column == names.columnkeyobjlocklegalhold()) return MPTObjLockDisableLegalHold;
  if (column == names.columnkeyobjlockmode()) return 0;
  return std::nullopt;
}

Actions ActionsOfValue(std::string_view column, std::string_view value) {
  const MSIDefaults& names = Defaults();
  if (column == names.columnkeyinprogress()) return MPTAddInProgress;
  if (column == names.columnkeyisdeletemarker()) return MPTAddDeleteMarker;
  if (column == names.columnkeyispurgemarker()) return MPTMarkedForPurge;
  if (column == names.columnkeytagversion()) return MPTUpdateTags;
  if (column == names.columnkeyacl()) return MPTUpdateAcl;
  if (column == names.columnkeyobjlockretention()) return MPTObjLockSetRetentionTime;
  if (column == names.columnkeyobjlocklegalhold()) return MPTObjLockEnableLegalHold;
  if (column == names.columnkeyobjlockmode()) {
    if (value == names.columnvaluecompliance()) return MPTObjLockEnableCompliance;
    return value == names.columnvaluegovernance() ? MPTObjLockEnableGovernance : 0;
  }
  if (column == names.columnkeyetag()) return MPTETagUpdate;
  if (column == names.columnkeymultipartcomplete()) return MPTMultiPartMarkComplete;
  if (column == names.columnkeybypassgovernance()) return MPTByPassGovernance;
  // Zero rather than nullopt: there is no bit for these columns, but they are reserved, so
  // IsReserved must accept them and AddCell must go on to TakeValue.
  if (column == names.columnkeysize() || column == names.columnkeyobjectpart()) return 0;
  return std::nullopt;
}

// Reads a number from the first 8 bytes, most significant byte first.
bool ReadNumber(std::string_view value, uint64_t* number) {
  // Bytes after the eighth are ignored. The bytes 0 0 0 0 0 0 1 2 give 258.
  if (value.size() < sizeof *number) return false;
  *number = 0;
  // Without the cast to uint8_t, a byte such as 0xff would be sign-extended where char is signed,
  // and would overwrite the higher bytes.
  for (const char c : value.substr(0, sizeof *number)) {
    *number = *number << 8 | static_cast<uint8_t>(c);
  }
  return true;
}

// The tag version that the row should still have when this one is written: "5" gives "4". "1",
// "0", negative numbers and text without leading digits give an empty string.
std::string VersionBefore(const std::string& tagVersion) {
  // Subtracts in 64 bits, so that even the smallest int32_t doesn't overflow.
  const int64_t old = static_cast<int32_t>(strtoll(tagVersion.c_str(), nullptr, 10)) - int64_t{1};
  return old > 0 ? std::to_string(old) : "";
}

}  // namespace

bool MSIPutInfo::IsReserved(std::string_view column) {
  // The value only chooses between bits of the lock mode and doesn't affect whether a column is
  // reserved, so an empty one will do.
  return ActionsOfValue(column, {}).has_value();
}

int MSIPutInfo::TakeValue(std::string_view column, std::string_view value) {
  const MSIDefaults& names = Defaults();
  uint64_t number = 0;
  if (column == names.columnkeysize()) {
    if (!ReadNumber(value, &number)) return EINVAL;
    msiRowInfo_->set_objsize(number);
  } else if (column == names.columnkeyobjlockretention()) {
    if (!ReadNumber(value, &number)) return EINVAL;
    msiRowInfo_->set_objlockretentiontime(number);
  } else if (column == names.columnkeytagversion()) {
    if (value.empty() || value.size() > kMostTagDigits) return EINVAL;
    // strtoll needs a terminated string, which a string_view doesn't promise; hence the copy.
    oldTagVersion_ = VersionBefore(std::string(value));
  } else if (column == names.columnkeyobjectpart()) {
    msiRowInfo_->set_isobjectpart(true);
  }
  return 0;
}

int MSIPutInfo::AddCell(std::string_view column, std::string_view value, int64_t ts,
                        bool deleteColumn, bool* skipAddCell) {
  *skipAddCell = false;
  const bool isRemoval = deleteColumn || ts == kRemovalTime;
  const Actions added = isRemoval ? ActionsOfRemoval(column) : ActionsOfValue(column, value);
  if (!added) return 0;
  if (!isRemoval) {
    // Comes before the actions are changed, so that a refused value leaves no bit behind.
    if (const int err = TakeValue(column, value)) {
      TRACE(MSI, ERROR, "MSI: value of %zu bytes refused for column %.*s", value.size(),
            static_cast<int>(column.size()), column.data());
      return err;
    }
    *skipAddCell = *added == MPTByPassGovernance;
  }
  msiRowInfo_->set_actions(msiRowInfo_->actions() | *added);
  return 0;
}

void MSIPutInfo::setGenerateVersionId(bool flag, StringRef* key) {
  // A second pass would lengthen the key again, by another prefix and another gap for the id.
  if (!flag || msiRowInfo_->actions() & MPTGenerateVersionId) return;
  msiRowInfo_->set_actions(msiRowInfo_->actions() | MPTGenerateVersionId);
  char text[128];
  TRACE(MSI, DEBUG, "MSI: action set to generate versionId, key %s",
        DumpPrintableString(key->view(), text, sizeof text));
  transRowKey_.assign(key->view()).append(Defaults().versionidendprefix());
  // Room for the id: the server writes over these bytes.
  transRowKey_.append(Defaults().versionidlength(), '\0');
  *key = transRowKey_;
}

void MSIPutInfo::PopulateMSICheckRowParams() {
  const uint64_t actions = msiRowInfo_->actions();
  // No condition is set when the server makes the version id, or when the put doesn't touch the
  // tags.
  if (actions & MPTGenerateVersionId || !(actions & MPTUpdateTags)) return;
  msiRowInfo_->set_chkqual(Defaults().columnkeytagversion());
  msiRowInfo_->set_chkvalue(oldTagVersion_);
}

}  // namespace vexa::fs
