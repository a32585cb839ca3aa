/*
 * Converts the description of a topic between its protobuf message and the document of its row,
 * and reads the progress of log compaction from a row's document. Writing fills nested maps that
 * are already attached to the row, with numbers as int64, because ReadLong takes no other type.
 * Reading a topic skips single fields that are missing or unusable, refuses the entry for a bad
 * list of partitions, and drops only the tag when the tag is bad. For log compaction, the caller
 * supplies the partitions to look for.
 */
#include "fs/common/ondrel/metadecoder.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

// ---- Writing

template <typename List, typename SetValue>
void SetList(Document* doc, const std::string& field, const List& list, SetValue setValue) {
  // Keeps the order of the elements, on which the parallel lists of SetFamilies depend. The values
  // come from the document's arena; the vector only holds pointers to them during the call. An
  // empty list gives an empty array, so callers that want no field at all test for it first.
  std::vector<DocValue*> values;
  values.reserve(static_cast<size_t>(list.size()));
  for (const auto& element : list) {
    values.push_back(DocValue::Alloc(doc->GetArena()));
    setValue(values.back(), element);
  }
  doc->setArray(field, values.data(), static_cast<int>(values.size()));
}

// The map is attached while still empty, and callers fill it afterwards. This works because the
// document refers to the map itself, not to a copy.
Document* AddMap(Document* doc, const std::string& field) {
  Document* const map = Document::Alloc(doc->GetArena(), false, false);
  doc->set(field, map);
  return map;
}

// Spreads the families over parallel lists, in which the same place means the same family.
// ReadFamilies puts them together again.
void SetFamilies(Document* tag, const OndrelTopicMetaEntryTag& from) {
  Arena* const arena = tag->GetArena();
  const auto& families = from.srccolumnfamilymap();
  if (families.empty()) return;
  SetList(tag, OndrelNames().ftopictagcolumnfamilyids(), families,
          [](DocValue* v, const ColumnFamily& f) { v->SetInt64(f.id()); });
  SetList(tag, OndrelNames().ftopictagcolumnfamilynames(), families,
          [&](DocValue* v, const ColumnFamily& f) { v->SetUtf8(arena, f.name()); });
  const auto hasPath = [](const ColumnFamily& f) { return f.has_jsonpath(); };
  // Paths are written for all families or for none. If only some have one, the others get the
  // field's default text to hold their place, and after reading they have a path set as well.
  if (std::none_of(families.begin(), families.end(), hasPath)) return;
  SetList(tag, OndrelNames().ftopictagcolumnfamilyjsonpaths(), families,
          [&](DocValue* v, const ColumnFamily& f) { v->SetUtf8(arena, f.jsonpath()); });
}

// Only fields that are set are written. ReadUpstream takes an empty text for a missing one, so a
// text that was set to empty comes back unset.
void SetUpstream(Document* desc, const TableUpstreamDesc& from) {
  const auto& names = OndrelNames();
  if (from.has_clustername()) {
    desc->set(names.ftopictagupstreamdescclustername(), from.clustername());
  }
  if (from.has_tablepath()) desc->set(names.ftopictagupstreamdesctablepath(), from.tablepath());
  if (from.has_tableuuid()) desc->set(names.ftopictagupstreamdesctableuuid(), from.tableuuid());
  if (from.has_ispaused()) desc->set(names.ftopictagupstreamdescispaused(), from.ispaused());
  if (from.has_idx()) desc->set(names.ftopictagupstreamdescidx(), int64_t{from.idx()});
  if (from.has_replicaidxinupstream()) {
    desc->set(names.ftopictagupstreamdescreplicaidxinupstream(),
              int64_t{from.replicaidxinupstream()});
  }
  if (from.has_multiversion()) {
    desc->set(names.ftopictagupstreamdescmultiversion(), from.multiversion());
  }
}

// Each field is written only if it is set, but ReadCdcInfo needs the version and both data types.
// Callers have to set all three for the info to be readable.
void SetCdcInfo(Document* info, const CDCInfo& from) {
  const auto& names = OndrelNames();
  Arena* const arena = info->GetArena();
  if (from.has_version()) info->set(names.ftopictagcdcinfoversion(), int64_t{from.version()});
  if (from.has_prevdatatype()) {
    info->set(names.ftopictagcdcinfoprevdatatype(), int64_t{from.prevdatatype()});
  }
  if (from.has_newdatatype()) {
    info->set(names.ftopictagcdcinfonewdatatype(), int64_t{from.newdatatype()});
  }
  if (from.includefields().empty()) return;
  SetList(info, names.ftopictagcdcinfoincludefields(), from.includefields(),
          [&](DocValue* v, const Qualifier& q) {
            // An included field is a map with its family and, if it has any, the list of its
            // qualifiers. ReadIncludedField takes a missing list as no qualifiers.
            Document* const field = Document::Alloc(arena, false, false);
            v->SetDocument(field);
            field->set(names.ftopictagcdcinfoincludefieldsfamily(), int64_t{q.family()});
            if (q.qualifiers().empty()) return;
            SetList(field, names.ftopictagcdcinfoincludefieldsqualifers(), q.qualifiers(),
                    [&](DocValue* text, const std::string& name) { text->SetUtf8(arena, name); });
          });
}

// ---- Reading

const Document* MapOf(const DocValue* value) {
  // Gives null both for a missing value and for one of another type. Where the two must be told
  // apart, the caller tests the value itself first, as ReadTag does for the upstream.
  return value && value->GetType() == FIELD_TYPE_DOCUMENT ? value->GetDocument() : nullptr;
}

// As with MapOf, a value of another type looks like a missing one, so an optional list of the
// wrong type is read as if it weren't there.
const Document* ArrayOf(const DocValue* value) {
  return value && value->IsArray() ? value->GetDocument() : nullptr;
}

// Copies the text, so the result doesn't depend on the row's memory. On failure `out` is
// unchanged.
bool ReadText(const DocValue* value, std::string* out) {
  if (!value || value->GetType() != FIELD_TYPE_UTF8) return false;
  *out = value->value.v_utf8->Ref().view();
  return true;
}

// Reads a value of any integer type, within these bounds.
template <typename T>
bool ReadInt(const DocValue* value, int64_t least, int64_t most, T* out) {
  // Relies on the integer types standing together in the enum, with INT8 first and INT64 last.
  if (!value || value->GetType() < FIELD_TYPE_INT8 || value->GetType() > FIELD_TYPE_INT64) {
    return false;
  }
  const int64_t number = value->INT64Value();
  if (number < least || number > most) return false;
  *out = static_cast<T>(number);
  return true;
}
template <typename T>
bool ReadLong(const Document& doc, const std::string& name, T* out) {
  // Takes only an int64, and only if it fits T: for uint32_t that is 0 to 4294967295. The maximum
  // of uint64_t is cut to that of int64_t, because casting it directly would give -1 as the upper
  // bound, and every number would be refused.
  const DocValue* const value = doc.getValue(name);
  return value && value->GetType() == FIELD_TYPE_INT64 &&
         ReadInt(value, std::numeric_limits<T>::min(),
                 static_cast<int64_t>(std::min<uint64_t>(std::numeric_limits<T>::max(),
                                                         std::numeric_limits<int64_t>::max())),
                 out);
}

// Calls read(value) for each element; false as soon as one is refused.
template <typename Read>
bool ReadList(const Document& array, Read read) {
  // A null element refuses the list too. Elements before the refused one have already been passed
  // to `read`, so what they added is still there when the result is false.
  return std::all_of(array.begin(), array.end(),
                     [&](const DocKeyValue* e) { return e && read(e->GetValue()); });
}

// Can't fail: a field that is missing, of the wrong type or out of range stays unset, and the
// others are still read.
void ReadUpstream(const Document& desc, TableUpstreamDesc* out) {
  const auto& names = OndrelNames();
  std::string text;
  // Each call may overwrite `text`, so it has to be used before the next one.
  const auto hasText = [&](const std::string& name) {
    return ReadText(desc.getValue(name), &text) && !text.empty();
  };
  bool flag;
  uint32_t number;
  if (hasText(names.ftopictagupstreamdescclustername())) out->set_clustername(text);
  if (hasText(names.ftopictagupstreamdesctablepath())) out->set_tablepath(text);
  if (hasText(names.ftopictagupstreamdesctableuuid())) out->set_tableuuid(text);
  if (desc.getBoolean(names.ftopictagupstreamdescispaused(), &flag) == 0) out->set_ispaused(flag);
  if (ReadLong(desc, names.ftopictagupstreamdescidx(), &number)) out->set_idx(number);
  if (ReadLong(desc, names.ftopictagupstreamdescreplicaidxinupstream(), &number)) {
    out->set_replicaidxinupstream(number);
  }
  if (desc.getBoolean(names.ftopictagupstreamdescmultiversion(), &flag) == 0) {
    out->set_multiversion(flag);
  }
}

// The lists run parallel. That of the paths may be missing.
bool ReadFamilies(const Document& tag, const Document& ids, OndrelTopicMetaEntryTag* out) {
  const Document* const names = ArrayOf(tag.getValue(OndrelNames().ftopictagcolumnfamilynames()));
  const Document* const paths =
      ArrayOf(tag.getValue(OndrelNames().ftopictagcolumnfamilyjsonpaths()));
  if (!names) {
    TRACE(Ondrel, INFO, "json record->src column family err(0): has %u ids, but no cf names",
          ids.NumChild());
    return false;
  }
  // Equal lengths guarantee that `next` below stays within the families created from the ids.
  if (names->NumChild() != ids.NumChild()) return false;
  if (paths && paths->NumChild() != ids.NumChild()) return false;

  constexpr int64_t kLeast = std::numeric_limits<int32_t>::min();
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  auto& families = *out->mutable_srccolumnfamilymap();
  int next = 0;
  // The ids come first because they create the families; names and paths only fill them in. Ids
  // [4, 9] with names [a, b] give family 4 named a and family 9 named b. `next` is the place of
  // the current text and goes back to 0 before the paths.
  return ReadList(ids,
                  [&](const DocValue* v) {
                    int32_t id;
                    if (!ReadInt(v, kLeast, kMost, &id)) return false;
                    families.Add()->set_id(id);
                    return true;
                  }) &&
         ReadList(
             *names,
             [&](const DocValue* v) { return ReadText(v, families[next++].mutable_name()); }) &&
         (!paths || (next = 0, ReadList(*paths, [&](const DocValue* v) {
                       return ReadText(v, families[next++].mutable_jsonpath());
                     })));
}

// A number that isn't a value of the enum is refused, and `out` is then unchanged. `what` serves
// only the trace.
bool ReadDataType(const Document& info, const std::string& field, const char* what,
                  CDCDataType* out) {
  int32_t type;
  if (ReadLong(info, field, &type) && CDCDataType_IsValid(type)) {
    *out = static_cast<CDCDataType>(type);
    return true;
  }
  TRACE(Ondrel, INFO, "json record->src no valid %s in cdcinfo", what);
  return false;
}

bool ReadIncludedField(const DocValue* value, CDCInfo* out) {
  const Document* const field = MapOf(value);
  if (!field) return false;
  // Added before its contents are known, so a refusal leaves a half-filled element in `out`.
  // JsonRecToTopicMeta drops the whole tag in that case.
  Qualifier& qualifier = *out->add_includefields();
  int32_t family;
  if (!ReadLong(*field, OndrelNames().ftopictagcdcinfoincludefieldsfamily(), &family)) {
    TRACE(Ondrel, INFO, "json record->src get cdcinfo includefamid falied, err(%d)", EINVAL);
    return false;
  }
  qualifier.set_family(family);
  const Document* const names =
      ArrayOf(field->getValue(OndrelNames().ftopictagcdcinfoincludefieldsqualifers()));
  // The list is optional, but one element that isn't text refuses the field.
  return !names || ReadList(*names, [&](const DocValue* v) {
    return ReadText(v, qualifier.add_qualifiers());
  });
}

// `value` must not be null, since the trace asks for its type.
bool ReadCdcInfo(const DocValue* value, CDCInfo* out) {
  const Document* const info = MapOf(value);
  if (!info) {
    TRACE(Ondrel, INFO, "json record->src cdcinfo is not a doc, its type is %d", value->GetType());
    return false;
  }
  int32_t version;
  if (!ReadLong(*info, OndrelNames().ftopictagcdcinfoversion(), &version)) {
    TRACE(Ondrel, INFO, "json record->src get cdcinfo version falied, err(%d)", EINVAL);
    return false;
  }
  CDCDataType prev, now;
  if (!ReadDataType(*info, OndrelNames().ftopictagcdcinfoprevdatatype(), "prevDataType", &prev) ||
      !ReadDataType(*info, OndrelNames().ftopictagcdcinfonewdatatype(), "newDataType", &now)) {
    return false;
  }
  // Nothing is set until all three have been read. The included fields follow, and if one of them
  // is refused, the three stay set although the result is false.
  out->set_version(version);
  out->set_prevdatatype(prev);
  out->set_newdatatype(now);
  const Document* const fields =
      ArrayOf(info->getValue(OndrelNames().ftopictagcdcinfoincludefields()));
  return !fields || ReadList(*fields, [&](const DocValue* v) { return ReadIncludedField(v, out); });
}

bool ReadTag(const Document& tag, OndrelTopicMetaEntryTag* out) {
  const DocValue* const upstream = tag.getValue(OndrelNames().ftopictagupstreamdesc());
  // An upstream that is there but isn't a map refuses the tag.
  if (upstream) {
    const Document* const desc = MapOf(upstream);
    if (!desc) return false;
    TableUpstreamDesc read;
    ReadUpstream(*desc, &read);
    // If no field was usable, the upstream isn't stored, and has_upstreamdesc() stays false.
    if (read.ByteSizeLong() > 0) *out->mutable_upstreamdesc() = read;
    const Document* const ids = ArrayOf(tag.getValue(OndrelNames().ftopictagcolumnfamilyids()));
    if (!ids) return true;  // the other lists belong to the ids
    if (!ReadFamilies(tag, *ids, out)) return false;
  }
  const DocValue* const cdcInfo = tag.getValue(OndrelNames().ftopictagcdcinfo());
  // mutable_cdcinfo() creates the info, so it is called only if the row has one.
  return !cdcInfo || ReadCdcInfo(cdcInfo, out->mutable_cdcinfo());
}

// `status` comes in with the id of the partition to look for and receives its progress. A
// partition without an entry is no error; its status stays as it was.
bool ReadFeedProgress(const Document& stats, LcPartitionStatus* status) {
  const StringRef name = OndrelKeyFormat::EncodeFeedId(status->feedid());
  // EncodeFeedId allocates the name and leaves it to the caller. It is the key of the partition's
  // entry and has to live through the lookup.
  const std::unique_ptr<const char[]> owned(name.data());
  const DocValue* const value = stats.getValue(name);
  if (!value) return true;
  const Document* const feed = MapOf(value);
  if (!feed) return false;
  const auto& names = OndrelNames();
  int32_t feedId;
  uint64_t lastTime, compactedTime;
  int8_t state;
  // All four values are checked before the status changes, so a failure leaves it untouched. The
  // times are unsigned, which makes ReadLong refuse negative ones. The state is read as an int8,
  // unlike the other numbers.
  if (!ReadLong(*feed, names.fassignlcfeedid(), &feedId) ||
      !ReadLong(*feed, names.fassignlastlctime(), &lastTime) ||
      !ReadLong(*feed, names.fassignlastlccompacttime(), &compactedTime) ||
      feed->getInt8(names.fassignlcstatus(), &state) != 0 || !LogCompactionStatus_IsValid(state)) {
    TRACE(Ondrel, ERROR, "json record->src get log compaction of partition %d falied, err(%d)",
          status->feedid(), EINVAL);
    return false;
  }
  status->set_feedid(feedId);
  status->set_lastlctimems(lastTime);
  status->set_lastlccompactedtimems(compactedTime);
  status->set_lcstatus(static_cast<LogCompactionStatus>(state));
  return true;
}

}  // namespace

// The row and its maps are allocated in the arena and last as long as it does.
Document* TopicMetaEntryToJsonRec(const OndrelTopicMetaEntry& entry, Arena* arena) {
  const auto& names = OndrelNames();
  Document* const row = Document::Alloc(arena, true, false);
  Document* const topic = AddMap(row, names.cftopicmeta());
  topic->set(names.ftopicuniq(), int64_t{entry.topicuniq()});
  topic->set(names.ftopicupdateseq(), int64_t{entry.updateseq()});
  topic->set(names.ftopicisdeleted(), entry.isdeleted());
  // A type that isn't set is stored as 0, so the field is always there.
  topic->set(names.ftopictimestamptype(),
             int64_t{entry.has_timestamptype() ? entry.timestamptype() : 0});
  // Written even when there are no partitions, as an empty array.
  SetList(topic, names.ftopicfeedids(), entry.feedids(),
          [](DocValue* v, int32_t id) { v->SetInt64(id); });
  if (!entry.has_tag()) return row;

  const OndrelTopicMetaEntryTag& from = entry.tag();
  Document* const tag = AddMap(topic, names.ftopictag());
  SetFamilies(tag, from);
  if (from.has_upstreamdesc()) {
    SetUpstream(AddMap(tag, names.ftopictagupstreamdesc()), from.upstreamdesc());
  }
  // Readers refuse the whole tag when these are there without what they need.
  if (from.has_cdcinfo() && from.cdcinfo().ByteSizeLong() > 0) {
    SetCdcInfo(AddMap(tag, names.ftopictagcdcinfo()), from.cdcinfo());
  }
  return row;
}

bool JsonRecToTopicMeta(const Document& row, OndrelTopicMetaEntry* entry) {
  const auto& names = OndrelNames();
  const Document* const topic = MapOf(row.getValue(names.cftopicmeta()));
  if (!topic) return false;
  // Until here `entry` is untouched. From here on, a false result leaves it partly filled.
  entry->Clear();
  int32_t number;
  int64_t updateSeq;
  bool isDeleted;
  if (ReadLong(*topic, names.ftopicuniq(), &number)) entry->set_topicuniq(number);
  if (ReadLong(*topic, names.ftopicupdateseq(), &updateSeq)) entry->set_updateseq(updateSeq);
  if (topic->getBoolean(names.ftopicisdeleted(), &isDeleted) == 0) entry->set_isdeleted(isDeleted);
  // A number that the enum doesn't know leaves the type unset.
  if (ReadLong(*topic, names.ftopictimestamptype(), &number) &&
      OndrelTimestampType_IsValid(number)) {
    entry->set_timestamptype(static_cast<OndrelTimestampType>(number));
  }
  const Document* const feeds = ArrayOf(topic->getValue(names.ftopicfeedids()));
  std::set<int32_t> ids;  // an id is listed only once
  if (feeds && !ReadList(*feeds, [&](const DocValue* v) {
        int32_t id;
        // The limit itself is still a valid id. A repeated id refuses the whole row: for [0, 1,
        // 1], insert() finds the second 1 already in the set.
        if (!ReadInt(v, 0, names.maxfeedspertopic(), &id) || !ids.insert(id).second) return false;
        entry->add_feedids(id);
        return true;
      })) {
    return false;
  }
  // mutable_tag() creates the tag even if the row has none, so it is removed again on failure. The
  // rest of the entry remains valid, and the result is true.
  if (!ExtractOndrelTopicMetaEntryTag(*topic, entry->mutable_tag())) entry->clear_tag();
  return true;
}

// Expects the topic's map, not the whole row. Without a tag there, `tag` is unchanged; if a part
// of it is refused, it may be half filled, so it counts only when the result is true.
bool ExtractOndrelTopicMetaEntryTag(const Document& topicMeta, OndrelTopicMetaEntryTag* tag) {
  const Document* const from = MapOf(topicMeta.getValue(OndrelNames().ftopictag()));
  if (!from) return false;
  tag->Clear();
  return ReadTag(*from, tag);
}

// The caller must have put a status with its partition's id into `progress` for each partition it
// asks about; none are added here. A row without stats is no error and changes nothing.
bool JsonRecToLcStats(const Document& row, LogCompactionProgress* progress) {
  const Document* const assigns = MapOf(row.getValue(OndrelNames().cffeedassigns()));
  if (!assigns) return false;
  const DocValue* const value = assigns->getValue(OndrelNames().fassignlcstats());
  if (!value) return true;
  const Document* const stats = MapOf(value);
  if (!stats) return false;
  int32_t numFeeds;
  if (!ReadLong(*stats, OndrelNames().fassignlcnumfeeds(), &numFeeds)) {
    TRACE(Ondrel, ERROR, "json record->src get numfeeds falied, err(%d)", EINVAL);
    return false;
  }
  progress->set_numfeeds(numFeeds);
  // With 5 statuses and a count of 8 in the row, all 5 are looked up; with a count of 3, only the
  // first 3, and the other two keep what they had. A negative count looks up none.
  const int known = std::min(numFeeds, progress->topicfeedlcstatus_size());
  for (int i = 0; i < known; ++i) {
    // Stops at the first bad entry; the count and the statuses read before it keep their new
    // values.
    if (!ReadFeedProgress(*stats, progress->mutable_topicfeedlcstatus(i))) return false;
  }
  return true;
}

}  // namespace vexa::fs
