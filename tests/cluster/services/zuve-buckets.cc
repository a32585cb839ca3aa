// The volumes of accounts, where their buckets go.
#include <cerrno>

#include "tests/cluster/services/zuve.h"

namespace vexa::cluster {

// Each account has one volume for buckets, and another for those with inline erasure coding. If it
// is missing, the client has to create it.
int Zuve::BucketLocation(const Call&, const fs::zuve::GetBucketCreateLocationRequest& request,
                         fs::zuve::GetBucketCreateLocationResponse* response) {
  const std::string account = std::to_string(request.accountid());
  const std::string domain = request.has_domainname() ? request.domainname() : "primary";
  const bool isInlineEc =
      request.ecbuckettype() == fs::zuve::GetBucketCreateLocationRequest::INLINE_EC;
  const std::string name = "vexa.s3bucketVol." + account + (isInlineEc ? ".ec" : "");
  response->set_volumename(name);
  response->set_volumepath("/var/objstore/domains/" + domain + "/accounts/" + account +
                           "/bucketVols/" + (isInlineEc ? "2" : "1"));
  response->set_isinlineec(isInlineEc);
  fs::MutexLock lock(buckets_->mutex);
  if (buckets_->volumes.contains(name)) return 0;
  response->mutable_aeproperties()->set_desiredreplication(2);
  return ENOENT;
}

int Zuve::AccountVolumes(const Call&, const fs::zuve::AeLookupVolumeListRequest& request,
                         fs::zuve::AeLookupVolumeListResponse* response) {
  constexpr int kPage = 2;
  fs::MutexLock lock(buckets_->mutex);
  for (const auto& [name, volume] : buckets_->volumes) {
    if (volume.account != request.key().objectstoreaccountid()) continue;
    if (response->volprops_size() == kPage) {
      response->set_hasmore(true);
      break;
    }
    response->add_volprops()->set_volumename(name);
  }
  return 0;
}

}  // namespace vexa::cluster
