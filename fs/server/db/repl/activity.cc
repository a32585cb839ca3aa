/*
 * Folds one report on a table's replicas into a running sum, matching entries by replica index. A
 * replica that the sum doesn't have yet is copied whole. One that it has goes through Merge, which
 * widens the range of pending times, adds up the counters and unites the errors.
 */
#include "fs/server/db/repl/activity.h"

#include <algorithm>

#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

void Merge(const TableReplicaStatus& part, TableReplicaStatus* sum) {
  // 0: nothing is pending there.
  const uint32_t first = part.minpendingts(), known = sum->minpendingts();
  // If one of them is 0, adding gives the other: 0 and 70 make 70, where the minimum would be 0
  // and hide what is pending. 50 and 70 make 50.
  sum->set_minpendingts(first == 0 || known == 0 ? first + known : std::min(first, known));
  sum->set_maxpendingts(std::max(part.maxpendingts(), sum->maxpendingts()));
  sum->set_bucketspending(part.bucketspending() + sum->bucketspending());
  sum->set_asyncbuckets(part.asyncbuckets() + sum->asyncbuckets());
  sum->set_bytespending(part.bytespending() + sum->bytespending());
  sum->set_putspending(part.putspending() + sum->putspending());
  for (const ExtendedError& error : part.eerrors()) {
    const auto& errors = sum->eerrors();
    // Errors count as equal by code alone, so the first one with a code keeps its other fields.
    const bool isKnown = std::any_of(errors.begin(), errors.end(), [&](const ExtendedError& e) {
      return e.ecode() == error.ecode();
    });
    if (!isKnown) *sum->add_eerrors() = error;
  }
}

}  // namespace

void MergeTableActivityReports(const TableActivity& report, TableActivity* sum) {
  for (const TableReplicaStatus& part : report.replicastatuses()) {
    auto& replicas = *sum->mutable_replicastatuses();
    const auto known = std::find_if(replicas.begin(), replicas.end(), [&](const auto& replica) {
      return replica.replicaidx() == part.replicaidx();
    });
    if (known == replicas.end()) {
      *replicas.Add() = part;
    } else {
      Merge(part, &*known);
    }
  }
}

}  // namespace vexa::fs
