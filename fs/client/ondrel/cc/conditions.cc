#include "fs/client/ondrel/cc/conditions.h"

#include <string>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/docwriter.h"

namespace vexa::fs {

static FilterMsg Filter(const char* id, const google::protobuf::MessageLite& state) {
  FilterMsg filter;
  filter.set_id(id);
  state.SerializeToString(filter.mutable_serializedstate());
  return filter;
}

FilterMsg BuildFilterForDocExistence(bool ifExists) {
  RowFilterProto row;
  FilterComparatorProto& with = *row.mutable_filtercomparator();
  with.set_compareop(ifExists ? NOT_EQUAL : EQUAL);
  with.set_comparatormode(CMP_VALUE);
  with.mutable_comparator()->set_name("8543f5eb");  // the null comparator, which has no state
  with.mutable_comparator()->set_serializedcomparator("");
  return Filter("469dbd04", row);
}

// Comparisons take their value as the only field of a document.
static std::string AsDocument(int64_t value) {
  Arena arena(ArenaDbg::TagOndrel);
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->set("X", value);
  DocumentWriter writer(doc, false);
  std::string bytes(writer.ComputeSize(), '\0');
  ByteWriter out(bytes.data(), bytes.size());
  writer.Write(&out);
  return bytes;
}

FilterMsg BuildFilterForLongValueMatch(CompareOpProto op, int32_t familyId, const StringRef& field,
                                       int64_t value) {
  BinaryComparatorProto comparator;
  comparator.set_comparable(AsDocument(value));
  ConditionFilterProto condition;
  condition.set_familyid(familyId);
  condition.set_fieldpath(field.data(), field.size());
  FilterComparatorProto& with = *condition.mutable_filtercomparator();
  with.set_compareop(op);
  with.mutable_comparator()->set_name("45a94888");
  comparator.SerializeToString(with.mutable_comparator()->mutable_serializedcomparator());
  return Filter("8cbdcd12", condition);
}

FilterMsg BuildFilterUnion(const FilterMsg& a, const FilterMsg& b) {
  FilterListProto list;
  list.set_operator_(FilterListProto::MUST_PASS_ONE);
  *list.add_filters() = a;
  *list.add_filters() = b;
  return Filter("a42ebf64", list);
}

}  // namespace vexa::fs
