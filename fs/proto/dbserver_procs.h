// Procedures of the table servers, and of the program for rows with object-store information.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Numbers that pick a procedure within a program, as 16-bit values. Each enumerator has an
// explicit number, with gaps, so adding or reordering lines leaves the others unchanged. The enums
// are unscoped: their names land directly in vexa::fs, so they must not clash with other names
// there.
enum DBProg : uint16_t {
  PutProc = 1,
  ScanProc = 2,
  GetProc = 3,
  IncrementProc = 4,
  CheckAndPutProc = 5,
  AppendProc = 6,
  TabletStatProc = 7,
  UpdateAndGetProc = 8,
  JsonUpdateAndGetProc = 9,
  MultiTabletGetProc = 10,
  SchemaRefreshProc = 17,
  TableCreateProc = 20,
  TabletLookupProc = 21,
  GetTableSchemaProc = 22,
  AttrModifyProc = 23,
  GetTableOpenAttrsProc = 24,
  ColumnFamilyCreateProc = 30,
  ColumnFamilyModifyProc = 31,
  ColumnFamilyDeleteProc = 32,
  ColumnFamilyScanProc = 33,
  TableReplicaAddProc = 60,
  TableReplicaEditProc = 61,
  TableReplicaRemoveProc = 62,
  TableReplicaListProc = 64,
  TableReplicaStatsProc = 65,
  TableReplicaAddWithCopyProc = 66,
  TableUpstreamAddProc = 68,
  TableUpstreamRemoveProc = 69,
  TableUpstreamListProc = 70,
  TabletSplitProc = 101,
  TabletCraftProc = 102,
  TabletCompactProc = 103,
  TabletMergeProc = 104,
  ImportSegmentProc = 106,
  GetPartitionSplitsProc = 107,
  ImportBucketProc = 108,
  GatewayLookupProc = 110,
  TabletBucketReplTimeRequestProc = 122,
  OLTRefreshStatsProc = 124,
};

// Counts separately from DBProg: 1 is PutProc there and MSIPutProc here.
enum MSIProg : uint16_t {
  MSIPutProc = 1,
};

}  // namespace vexa::fs
