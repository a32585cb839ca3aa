/*
 * Copies a Java row constraint into a protobuf message, so that sending it needs neither the JVM
 * nor the Java object. Read takes the versions, time bounds and JSON settings, then calls
 * ReadFamilies, which splits one flat array of columns among the families. For JSON tables
 * AddPaths drops the paths that another one covers. message_ is filled along the way, so after
 * EINVAL it may hold a part. jniGetFilterMsg stands apart and parses a filter from a byte array
 * field.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_row_constraint.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/rowfmt/fieldpath.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {

int VexaJniRowConstraint::Read(JNIEnv* env, jobject rowConstraint, Table& table,
                               bool setMaxVersions) {
  const RCFieldsInfo* const ids = RCFieldsInfo::GetInfo(env, rowConstraint);
  if (!rowConstraint || !ids) return EINVAL;
  const auto isSet = [&](jfieldID field) {
    return env->GetBooleanField(rowConstraint, field) != JNI_FALSE;
  };
  const SchemaCache& schema = table.schema();
  const bool isJson = schema.isJson();
  if (setMaxVersions) {
    message_.set_maxversions(env->GetIntField(rowConstraint, ids->FID_RCmaxVersions));
  }
  const int64_t minStamp = env->GetLongField(rowConstraint, ids->FID_RCminStamp);
  // A bound of INT64_MIN + 1, like INT64_MAX below, isn't copied: its field in the message stays
  // unset.
  if (minStamp != INT64_MIN + 1) message_.set_mintimestamp(minStamp);
  const int64_t maxStamp = env->GetLongField(rowConstraint, ids->FID_RCmaxStamp);
  if (maxStamp != INT64_MAX) message_.set_maxtimestamp(maxStamp);
  if (isSet(ids->FID_RCgetDeletes)) message_.set_getdeletes(true);
  if (isJson) {
    message_.set_idonlyprojection(isSet(ids->FID_RCidOnlyProjection));
    message_.set_readallcfs(!schema.isOndrel() && isSet(ids->FID_RCreadAllCfs));
    message_.set_readallcomponents(isSet(ids->FID_RCreadAllComponents));
    const jint count = env->GetIntField(rowConstraint, ids->FID_RCnumComponentsOrdinalProjected);
    std::vector<uint32_t> ordinals;
    // The array may be longer than count: with 2 and {4, 7, 0}, just 4 and 7 are sent. A shorter
    // one is refused, as the loop below would run past its end.
    if (count > 0 && (!FieldFromJava<jintArray>(env, rowConstraint,
                                                ids->FID_RCcomponentsOrdinalProjected, &ordinals) ||
                      ordinals.size() < static_cast<size_t>(count))) {
      return EINVAL;
    }
    for (jint i = 0; i < count; ++i) message_.add_indexordinalsprojected(ordinals[i]);
  }
  return ReadFamilies(env, rowConstraint, isJson);
}

// Leaves out fields that lie within another one of the list, which includes them.
static int AddPaths(std::vector<std::string> paths, Qualifier* qualifier) {
  int order;
  for (const std::string& path : paths) {
    // Comparing a path with itself shows whether the comparator accepts it. This has to come
    // before the sort, whose lambda can't report an error.
    if (JsonFieldNameComparator::Compare(path, path, &order)) return EINVAL;
  }
  std::sort(paths.begin(), paths.end(), [](const std::string& a, const std::string& b) {
    int result = 0;
    JsonFieldNameComparator::Compare(a, b, &result);
    return result < 0;
  });
  const std::string* last = nullptr;
  for (const std::string& path : paths) {
    bool isCovered = false;
    // Compares with the last path kept, not with the neighbour: of a, a.b and a.c only a is added,
    // as a.b is skipped without becoming last.
    if (last && JsonFieldNameComparator::CanIncludeField(path, *last, &isCovered, &order)) {
      return EINVAL;
    }
    if (isCovered) continue;
    qualifier->add_qualifiers(path);
    last = &path;
  }
  return 0;
}

int VexaJniRowConstraint::ReadFamilies(JNIEnv* env, jobject rowConstraint, bool isJson) {
  // Not tested for null: Read already got this record, and one that was published doesn't change.
  const RCFieldsInfo& ids = *RCFieldsInfo::GetInfo(env, rowConstraint);
  const jint numFamilies = env->GetIntField(rowConstraint, ids.FID_RCnumFamilies);
  const jint numColumns = env->GetIntField(rowConstraint, ids.FID_RCnumColumns);
  // No families and no columns is valid and adds no qualifiers. Columns without a family, or a
  // negative number of families, are refused.
  if (numFamilies <= 0) return numFamilies || numColumns ? EINVAL : 0;
  std::vector<uint32_t> families, columnsPerFamily;
  const LocalRef<jobjectArray> columns(env, env->GetObjectField(rowConstraint, ids.FID_RCcolumns));
  if (!FieldFromJava<jintArray>(env, rowConstraint, ids.FID_RCfamilies, &families) ||
      !FieldFromJava<jintArray>(env, rowConstraint, ids.FID_RCcolumnsPerFamily,
                                &columnsPerFamily) ||
      families.size() < static_cast<size_t>(numFamilies) ||
      columnsPerFamily.size() < static_cast<size_t>(numFamilies)) {
    return EINVAL;
  }
  size_t pos = 0;
  for (jint f = 0; f < numFamilies; ++f) {
    Qualifier* const qualifier = message_.add_qualifiers();
    qualifier->set_family(static_cast<int32_t>(families[f]));
    std::vector<std::string> paths;
    // pos runs on through all families: counts {2, 1} give columns 0 and 1 to the first family and
    // 2 to the second. A Java count of -1 arrives as 4294967295, so end exceeds numColumns and is
    // refused.
    const size_t end = pos + columnsPerFamily[f];
    if (end > static_cast<size_t>(std::max(numColumns, 0)) || (end > pos && !columns)) {
      return EINVAL;
    }
    for (; pos < end; ++pos) {
      const LocalRef<jbyteArray> column(env, ElementOf(env, columns.get(), pos));
      std::string name;
      if (!FromJava(env, column.get(), &name)) return EINVAL;
      if (isJson) {
        paths.push_back(std::move(name));
      } else {
        qualifier->add_qualifiers(std::move(name));
      }
    }
    if (const int err = AddPaths(std::move(paths), qualifier)) return err;
  }
  return 0;
}

// Counts what will be sent, so for a JSON table it can be less than the Java object's numColumns.
int VexaJniRowConstraint::numColumns() const {
  int count = 0;
  for (const Qualifier& family : message_.qualifiers()) count += family.qualifiers_size();
  return count;
}

int jniGetFilterMsg(JNIEnv* env, jobject object, jfieldID field,
                    std::unique_ptr<FilterMsg>* filter) {
  const LocalRef<jbyteArray> bytes(env, env->GetObjectField(object, field));
  if (!bytes) return 0;
  std::string text;
  *filter = std::make_unique<FilterMsg>();
  if (FromJava(env, bytes.get(), &text) && (*filter)->ParseFromString(text)) return 0;
  TRACE(JniCommon, ERROR, "Failed to parse filter object");
  // A failed parse can leave a partly filled message, which the caller must not get.
  filter->reset();
  return EINVAL;
}

}  // namespace vexa::fs
