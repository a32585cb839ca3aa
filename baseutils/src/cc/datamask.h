// Dynamic data masks: what users see of a field's value that they may not read in full.
//
// Table columns and document fields refer to their mask by its id. The masks never change, so any
// thread may use them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/rowfmt/docvalue.h"

namespace vexa::fs {

enum DdmMaskType {
  DdmMaskTypeInval,
  DdmMaskType_vxddm_redact,
  DdmMaskTypeStart = DdmMaskType_vxddm_redact,
  DdmMaskType_vxddm_last4,
  DdmMaskType_vxddm_first4,
  DdmMaskType_vxddm_first6last4,
  DdmMaskType_vxddm_email,
  DdmMaskType_vxddm_hash,
  DdmMaskType_vxddm_date,
  DdmMaskTypeEnd = DdmMaskType_vxddm_date,
};

// Text and binary values. An output has its buffer's capacity as length, and gets the masked
// length, without a final NUL; a null buffer asks for that length only.
struct MaskText {
  uint8_t* data;
  uint32_t length;
};

// `in` and `out` point to MaskTexts for texts and binaries, else to the value itself. An array is
// masked element by element. Returns 0; -1 when the mask isn't for this type; EINVAL without a
// value; ENOSPC when the output has no room.
using DataMaskFunction = int (*)(FIELDTYPE type, const void* in, void* out);

int vxddm_redact(FIELDTYPE type, const void* in, void* out);
int vxddm_last4(FIELDTYPE type, const void* in, void* out);
int vxddm_first4(FIELDTYPE type, const void* in, void* out);
int vxddm_first6last4(FIELDTYPE type, const void* in, void* out);
int vxddm_email(FIELDTYPE type, const void* in, void* out);
int vxddm_hash(FIELDTYPE type, const void* in, void* out);
int vxddm_date(FIELDTYPE type, const void* in, void* out);

struct datamask {
  int id;
  const char* name;
  const char* descr;
  bool app[kNumFieldTypes];  // which types of fields can have it
  DataMaskFunction ddm_ptr;
};

int getAllDataMasks(const datamask** dms, size_t* dms_len);
// 0, or -1 when there is none.
int getDataMask(const char* dmName, const datamask** dm);
int getDataMask(int dmID, const datamask** dm);
// Null when there is none.
const char* getDataMaskNameFromId(int id);
bool isValidDataMask(int dmID);
bool isValidDataMask(const char* dmName);

}  // namespace vexa::fs
