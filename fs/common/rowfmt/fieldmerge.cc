#include "fs/common/rowfmt/fieldmerge.h"

namespace vexa::fs {
namespace {

void Raise(TimeAndUniq* time, const TimeAndUniq& other) { *time = *TimeAndUniq::Max(time, &other); }

bool IsCreated(const DocKeyValue& e) { return e.Times().GetCreateTime()->IsValid(); }
const TimeAndUniq& UpdateTime(const DocKeyValue& e) { return *e.Times().GetUpdateTime(); }

}  // namespace

FieldMerge::FieldMerge(std::span<DocKeyValue*> versions, const TimeAndUniq& outerDeleteTime)
    : deleteTime_(outerDeleteTime), origin_(versions[0]) {
  DecideType(versions);
  Choose(versions);
}

// The newest write decides; between two at the same time, the one with the larger type. Values of
// other types are treated as deleted at that time.
void FieldMerge::DecideType(std::span<DocKeyValue* const> versions) {
  // The latest changes to maps and arrays that were only changed, not created.
  TimeAndUniq mapChange, arrayChange;
  for (const DocKeyValue* const e : versions) {
    const FIELDTYPE type = e->GetType();
    Raise(&deleteTime_, *e->Times().GetDeleteTime());
    if (!vexa::fs::IsCreated(*e)) {
      if (type == FIELD_TYPE_DOCUMENT) Raise(&mapChange, UpdateTime(*e));
      if (type == FIELD_TYPE_ARRAY) Raise(&arrayChange, UpdateTime(*e));
      continue;
    }
    const int64_t newer = UpdateTime(*e).Cmp(&updateTime_);
    if (newer > 0 || (newer == 0 && type > type_)) {
      type_ = type;
      updateTime_ = UpdateTime(*e);
    }
  }
  for (const DocKeyValue* const e : versions) {
    if (vexa::fs::IsCreated(*e) && e->GetType() != type_) Raise(&deleteTime_, UpdateTime(*e));
  }

  if (type_ == FIELD_TYPE_EOD) {
    type_ = arrayChange.Cmp(&mapChange) > 0 ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT;
    updateTime_ = *TimeAndUniq::Max(&arrayChange, &mapChange);
  } else if (type_ != FIELD_TYPE_ARRAY && arrayChange.Cmp(&updateTime_) > 0) {
    // The write that added to an array saw an array, so that replaces the former value.
    Raise(&deleteTime_, updateTime_);
    type_ = FIELD_TYPE_ARRAY;
    updateTime_ = arrayChange;
  } else if (type_ == FIELD_TYPE_DOCUMENT) {
    Raise(&updateTime_, mapChange);
  }
}

void FieldMerge::Choose(std::span<DocKeyValue*> versions) {
  size_t numChosen = 0;
  for (size_t i = 0; i < versions.size(); ++i) {
    DocKeyValue* const e = versions[i];
    if (e->GetType() != type_ || UpdateTime(*e).Cmp(&deleteTime_) < 0) continue;
    const TimeAndUniq& created = *e->Times().GetCreateTime();
    if (created.IsValid() && (!IsCreated() || created.Cmp(&createTime_) <= 0)) {
      createTime_ = created;
      origin_ = e;
      originIndex_ = i;
    }
    if (e->GetDocument()) {
      versions[numChosen++] = e;
    } else if (UpdateTime(*e).Equals(&updateTime_)) {
      // Among different values with the same time, the greatest one is kept.
      const bool isLess = numChosen && (type_ == FIELD_TYPE_NULL ||
                                        e->GetValue()->CompareTo(versions[0]->GetValue()) < 0);
      if (!isLess) versions[0] = e;
      numChosen = 1;
    }
  }
  chosen_ = versions.first(numChosen);
}

}  // namespace vexa::fs
