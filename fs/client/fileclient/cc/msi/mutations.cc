// Puts and deletions of the rows of objects.

#include "fs/client/fileclient/cc/libhbase/mutation.h"
#include "fs/client/fileclient/cc/msi/msiputinfo.h"
#include "fs/client/fileclient/cc/msi/vdb_msi.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// A put or deletion of an object's row. A cell first goes to msiPutInfo_, which notes in the row
// info what the server shall do, and then to VexaCPut unless it was only a message. The base holds
// the row info; msiPutInfo_ has just a pointer to it.
class MSIPut final : public VexaCPut {
 public:
  MSIPut(const StringRef& key, PutType type) : VexaCPut(key, type), msiPutInfo_(NewRowInfo()) {}

  int addCell(const StringRef& family, const StringRef& qualifier, const StringRef& value,
              int64_t ts, bool deleteColumn) override {
    const bool isMessage = IsDelete(type) && !deleteColumn;  // only for the server
    // Has to be refused here: AddCell returns 0 for a column that isn't reserved, and the value
    // would then be dropped below without an error.
    if (isMessage && !MSIPutInfo::IsReserved(qualifier.view())) {
      return FirstFault({{true, "A deletion can't write values"}});
    }
    bool skipAddCell = false;
    const int err =
        msiPutInfo_.AddCell(qualifier.view(), value.view(), ts, deleteColumn, &skipAddCell);
    // A message has done its work once its bits are set. Handing it on would put a value into a
    // deletion.
    if (err || skipAddCell || isMessage) return err;
    return VexaCPut::addCell(family, qualifier, value, ts, deleteColumn);
  }

  // Afterwards rowKey is the longer key that msiPutInfo_ owns, which therefore must live as long
  // as the row.
  void setGenerateVersionId(bool flag) { msiPutInfo_.setGenerateVersionId(flag, &rowKey); }

  void AddMSIActionToCompressedRow(CompressedRow* row) override {
    // Comes first, so that the base finds the row info complete, with the check of the tag
    // version.
    msiPutInfo_.PopulateMSICheckRowParams();
    VexaCPut::AddMSIActionToCompressedRow(row);
    char key[128];
    TRACE(MSI, DEBUG, "MSI: actions %lu key %s", msiRowInfo->actions(),
          DumpPrintableString(rowKey.view(), key, sizeof key));
  }

 private:
  // Runs in the constructor's initializer list. The base is constructed by then, so its member can
  // be assigned.
  MSIRowInfo* NewRowInfo() {
    msiRowInfo = std::make_unique<MSIRowInfo>();
    return msiRowInfo.get();
  }

  MSIPutInfo msiPutInfo_;
};

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

int32_t vexa::db::vdb_put_create_msi(const byte_t* rowkey, size_t rowkey_len, hb_put_t* put_ptr) {
  return CreateMutation<MSIPut>(rowkey, rowkey_len, put_ptr, "put pointer is NULL",
                                TYPE_PUT_ROW_ASYNC);
}

int32_t vexa::db::vdb_delete_create_msi(const byte_t* rowkey, size_t rowkey_len,
                                        hb_delete_t* delete_ptr) {
  // Deletions are MSIPut objects too; the type makes addCell take values only as messages.
  return CreateMutation<MSIPut>(rowkey, rowkey_len, delete_ptr, "delete pointer is NULL",
                                TYPE_DELETE_ROW_ASYNC);
}

int32_t vexa::db::vdb_put_set_generate_versionid(hb_put_t put, bool generate) {
  if (const int err = FirstFault({{!put, "put handle is NULL"}})) return err;
  // For other kinds of mutation the cast gives null, and the call succeeds without doing anything.
  // Deletions made by vdb_delete_create_msi pass the cast as well.
  if (auto* const row = dynamic_cast<MSIPut*>(PutOf(put))) row->setGenerateVersionId(generate);
  return 0;
}

int32_t vexa::db::vdb_put_set_minsnapid(hb_put_t put, uint64_t minsnapid) {
  if (const int err = FirstFault({{!put, "put handle is NULL"}})) return err;
  // Needs no cast to MSIPut, as the field belongs to the base: plain puts can have a snapshot id
  // too.
  if (VexaCPut* const row = PutOf(put)) row->minSnapId = minsnapid;
  return 0;
}

// ---- By kind

static int32_t CreateOfKind(const byte_t* rowkey, size_t rowkey_len, hb_mutation_t* mutation,
                            VDB_MUTATION_TYPE kind) {
  // Without a default, a compiler that checks switches over enums can point out a kind that was
  // added but isn't handled. Numbers outside the enum, which C callers can pass, match no case and
  // end in the error below.
  switch (kind) {
    case PUT:
      return vdb_put_create(rowkey, rowkey_len, mutation);
    case APPEND:
      return vdb_append_create(rowkey, rowkey_len, mutation);
    case INCREMENT:
      return vdb_increment_create(rowkey, rowkey_len, mutation);
    case DELETEX:
      return vdb_delete_create(rowkey, rowkey_len, mutation);
    case MSI_PUT:
      return vdb_put_create_msi(rowkey, rowkey_len, mutation);
    case MSI_DELETEX:
      return vdb_delete_create_msi(rowkey, rowkey_len, mutation);
    case INVAL_MUT:
    case MSI_CHECK_AND_PUT:
      break;
  }
  return FirstFault({{true, "Incorrect enumeration type"}});
}

// The kind alone decides what is created, here and in vdb_delete_create_common.
int32_t vexa::db::vdb_put_create_common(const byte_t* rowkey, size_t rowkey_len, hb_put_t* put_ptr,
                                        VDB_MUTATION_TYPE kind) {
  return CreateOfKind(rowkey, rowkey_len, put_ptr, kind);
}

int32_t vexa::db::vdb_delete_create_common(const byte_t* rowkey, size_t rowkey_len,
                                           hb_delete_t* delete_ptr, VDB_MUTATION_TYPE kind) {
  return CreateOfKind(rowkey, rowkey_len, delete_ptr, kind);
}
