#include "baseutils/src/cc/datamask.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <initializer_list>
#include <string_view>

#include "fs/common/security.h"

namespace vexa::fs {

static constexpr datamask Mask(int id, const char* name, const char* descr,
                               std::initializer_list<FIELDTYPE> types, DataMaskFunction function) {
  datamask mask{id, name, descr, {}, function};
  for (const FIELDTYPE type : types) mask.app[type] = true;
  return mask;
}

// Indexed by id, beginning with DdmMaskTypeStart.
static constexpr datamask datamasks[] = {
    Mask(DdmMaskType_vxddm_redact, "vxddm_redact",
         "Replaces all alpha chars with X and numeric chars with 0",
         {FIELD_TYPE_BOOL, FIELD_TYPE_UTF8, FIELD_TYPE_INT8, FIELD_TYPE_INT16, FIELD_TYPE_INT32,
          FIELD_TYPE_INT64, FIELD_TYPE_FLOAT, FIELD_TYPE_DOUBLE, FIELD_TYPE_DATE, FIELD_TYPE_TIME,
          FIELD_TYPE_TIMESTAMP, FIELD_TYPE_BINARY, FIELD_TYPE_ARRAY},
         vxddm_redact),
    Mask(DdmMaskType_vxddm_last4, "vxddm_last4",
         "Show only last 4 characters. Replaces all others with 'x'",
         {FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY}, vxddm_last4),
    Mask(DdmMaskType_vxddm_first4, "vxddm_first4",
         "Show only first 4 characters. Replaces all others with 'x'",
         {FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY}, vxddm_first4),
    Mask(DdmMaskType_vxddm_first6last4, "vxddm_first6last4",
         "Show only first 6 and last 4 chars. Replaces others with 'x'",
         {FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY}, vxddm_first6last4),
    Mask(DdmMaskType_vxddm_email, "vxddm_email",
         "Shows first and last 2 chars of username and part of domain",
         {FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY}, vxddm_email),
    Mask(DdmMaskType_vxddm_hash, "vxddm_hash", "Show the hash of the data",
         {FIELD_TYPE_UTF8, FIELD_TYPE_ARRAY}, vxddm_hash),
    Mask(DdmMaskType_vxddm_date, "vxddm_date",
         "Shows only the year portion of the date and will default everything else to Jan 1 and "
         "00:00:00",
         {FIELD_TYPE_DATE, FIELD_TYPE_TIMESTAMP, FIELD_TYPE_ARRAY}, vxddm_date),
};

int getAllDataMasks(const datamask** dms, size_t* dms_len) {
  *dms = datamasks;
  *dms_len = std::size(datamasks);
  return 0;
}

int getDataMask(const char* dmName, const datamask** dm) {
  for (const datamask& mask : datamasks) {
    if (strcmp(mask.name, dmName) != 0) continue;
    *dm = &mask;
    return 0;
  }
  return -1;
}

int getDataMask(int dmID, const datamask** dm) {
  if (!isValidDataMask(dmID)) return -1;
  *dm = &datamasks[dmID - DdmMaskTypeStart];
  return 0;
}

const char* getDataMaskNameFromId(int id) {
  const datamask* mask;
  return getDataMask(id, &mask) == 0 ? mask->name : nullptr;
}

bool isValidDataMask(int dmID) { return dmID >= DdmMaskTypeStart && dmID <= DdmMaskTypeEnd; }

bool isValidDataMask(const char* dmName) {
  const datamask* mask;
  return getDataMask(dmName, &mask) == 0;
}

// Gives the length of the masked text. Returns true when the text has to be written, too; otherwise
// `err` is the mask's result.
static bool Reserve(uint32_t length, void* out, int* err) {
  auto* text = static_cast<MaskText*>(out);
  *err = text->data && text->length < length ? ENOSPC : 0;
  const bool write = text->data && !*err;
  if (!*err) text->length = length;
  return write;
}

// Shows this many of the first and last characters of a text, if it has more than those.
static int ShowEnds(FIELDTYPE type, const void* in, void* out, uint32_t first, uint32_t last) {
  if (type != FIELD_TYPE_UTF8) return -1;
  if (!in) return EINVAL;
  const auto& text = *static_cast<const MaskText*>(in);
  int err;
  if (!Reserve(text.length, out, &err)) return err;
  uint8_t* masked = static_cast<MaskText*>(out)->data;
  std::fill_n(masked, text.length, '*');
  if (text.length > first + last) {
    std::copy_n(text.data, first, masked);
    std::copy_n(text.data + text.length - last, last, masked + text.length - last);
  }
  return 0;
}

int vxddm_last4(FIELDTYPE type, const void* in, void* out) { return ShowEnds(type, in, out, 0, 4); }

int vxddm_first4(FIELDTYPE type, const void* in, void* out) {
  return ShowEnds(type, in, out, 4, 0);
}

int vxddm_first6last4(FIELDTYPE type, const void* in, void* out) {
  return ShowEnds(type, in, out, 6, 4);
}

// Blanks, control characters and everything that isn't ASCII stay as they are.
static uint8_t Redact(uint8_t c) {
  if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z')) return 'x';
  if (c >= '0' && c <= '9') return '0';
  return c > ' ' && c < 0x7f ? '*' : c;
}

int vxddm_redact(FIELDTYPE type, const void* in, void* out) {
  if (!in) return EINVAL;
  switch (type) {
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY: {
      const auto& value = *static_cast<const MaskText*>(in);
      int err;
      if (!Reserve(value.length, out, &err)) return err;
      uint8_t* masked = static_cast<MaskText*>(out)->data;
      if (type == FIELD_TYPE_BINARY) {
        std::fill_n(masked, value.length, 0);
      } else {
        std::transform(value.data, value.data + value.length, masked, Redact);
      }
      return 0;
    }
    case FIELD_TYPE_BOOL:
    case FIELD_TYPE_INT8:
      memset(out, 0, 1);
      return 0;
    case FIELD_TYPE_INT16:
      memset(out, 0, 2);
      return 0;
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_FLOAT:
      memset(out, 0, 4);
      return 0;
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_DOUBLE:
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
      memset(out, 0, 8);
      return 0;
    default:
      return -1;
  }
}

int vxddm_email(FIELDTYPE type, const void* in, void* out) {
  if (type != FIELD_TYPE_UTF8) return -1;
  if (!in) return EINVAL;
  const auto& text = *static_cast<const MaskText*>(in);
  const std::string_view address(reinterpret_cast<const char*>(text.data), text.length);
  const size_t at = address.find('@');
  const size_t dot = address.rfind('.');
  const bool wellFormed =
      at != address.npos && dot != address.npos && dot > at + 1 && dot + 1 < address.size();
  // For a text that isn't an address, shows nothing of it.
  constexpr std::string_view kNoAddress = "x*user@example.com";
  const size_t length = wellFormed ? address.size() : kNoAddress.size();
  int err;
  if (!Reserve(length, out, &err)) {
    static_cast<MaskText*>(out)->length = length;  // even if the text doesn't fit
    return err;
  }
  char* masked = reinterpret_cast<char*>(static_cast<MaskText*>(out)->data);
  if (!wellFormed) {
    kNoAddress.copy(masked, length);
    return 0;
  }
  std::fill_n(masked, length, '*');
  const auto show = [&](size_t from, size_t count) { address.copy(masked + from, count, from); };
  if (at >= 5) {
    show(0, 2);
    show(at - 2, 2);
  }
  show(at, dot - at > 2 ? 2 : 1);
  show(dot, address.npos);
  return 0;
}

int vxddm_hash(FIELDTYPE type, const void* in, void* out) {
  if (type != FIELD_TYPE_UTF8) return -1;
  if (!in) return EINVAL;
  const auto& text = *static_cast<const MaskText*>(in);
  int err;
  if (!Reserve(64, out, &err)) return err;
  uint8_t digest[32];
  if ((err = Security::GetHash(0, text.data, text.length, digest, sizeof digest))) return err;
  uint8_t* masked = static_cast<MaskText*>(out)->data;
  for (const uint8_t byte : digest) {
    *masked++ = "0123456789ABCDEF"[byte >> 4];
    *masked++ = "0123456789ABCDEF"[byte & 15];
  }
  return 0;
}

int vxddm_date(FIELDTYPE type, const void* in, void* out) {
  if (type != FIELD_TYPE_DATE && type != FIELD_TYPE_TIMESTAMP) return -1;
  if (!in) return EINVAL;
  int64_t value;
  memcpy(&value, in, sizeof value);
  if (type == FIELD_TYPE_DATE) {
    // Four years at a time; the third of them, like 1972, is the leap year.
    const int64_t day = value % (4 * 365 + 1);
    const int64_t newYear = day < 730 ? day / 365 * 365 : day < 1096 ? 730 : 1096;
    value = value <= 0 ? 0 : value - day + newYear;
    memcpy(out, &value, sizeof value);
    return 0;
  }
  // Midnight of January 1 eight hours east of the process's zone. Stored results rely on it.
  const time_t seconds = value / 1000 + 8 * 3600;
  tm local;
  if (!localtime_r(&seconds, &local)) return EINVAL;
  local.tm_sec = local.tm_min = local.tm_mon = local.tm_mday = local.tm_isdst = 0;
  local.tm_hour = 16;
  if (__builtin_mul_overflow(mktime(&local), 1000, &value)) return EINVAL;
  memcpy(out, &value, sizeof value);
  return 0;
}

}  // namespace vexa::fs
