// How far the replicas of a table are behind, as reported by the servers of its parts.
#pragma once

namespace vexa::fs {

class TableActivity;

// Adds one report to the sum of others.
void MergeTableActivityReports(const TableActivity& report, TableActivity* sum);

}  // namespace vexa::fs
