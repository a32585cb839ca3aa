// The bytes of one message of each schema, worked out by hand from field numbers and wire types.
// They must never change, as peers rely on them.
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/proto/msicommon.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/proto/policyserver.pb.h"
#include "fs/proto/rdma.pb.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuves3server.pb.h"

namespace vexa::fs {
namespace {

// The expected text has two digits for each byte; blanks separate the fields.
void ExpectBytes(const google::protobuf::MessageLite& message, std::string_view expected) {
  std::string want;
  for (const char c : expected) {
    if (c != ' ') want += c;
  }
  std::string got;
  for (const unsigned char c : message.SerializeAsString()) {
    got += "0123456789abcdef"[c >> 4];
    got += "0123456789abcdef"[c & 15];
  }
  EXPECT_EQ(got, want);
}

TEST(Golden, RpcHeader) {
  RpcHeader m;
  m.set_version(1);
  m.set_epoch(0x11223344);
  m.set_program_proc(28 << 16 | 22);
  m.set_sequence(300);
  m.set_callid(7);
  m.set_request(true);
  m.add_ipaddr(0x0a000001);
  m.add_ipaddr(0x7f000001);
  m.set_connid(9);
  m.mutable_sessionkey()->set_key("ab");
  m.set_flags(0x40);
  m.add_ipv6addr("x");
  ExpectBytes(m,
              "0801 1544332211 1d16001c00 20ac02 2807 3001 5081808050 50818080f807 6009 "
              "6a040a026162 900140 ca010178");
}

TEST(Golden, Security) {
  TicketAndKey m;
  m.set_encryptedticket("t");
  CredentialsMsg* creds = m.mutable_usercreds();
  creds->set_uid(1000);
  creds->add_gids(5);
  creds->add_gids(7);
  creds->set_username("bo");
  creds->set_encryptedimpersonationmsg("z");
  creds->mutable_capabilities()->set_clusteropsmask(3);
  creds->mutable_clientipaddr()->mutable_ipv4()->set_addr(1);
  m.add_ips(-1);
  m.set_isexternal(true);
  m.add_hostipaddrs()->mutable_ipv6()->set_addr("v");
  ExpectBytes(m,
              "0a0174 1a18 08e807 1005 1007 2202626f 52017a 62020803 6a040a020801 "
              "40ffffffffffffffffff01 6001 820105 12030a0176");
}

TEST(Golden, Common) {
  AttrMsg attr;
  attr.set_type(FTDirectory);
  attr.set_mode(0755);
  attr.set_size(65536);
  attr.mutable_mtime()->set_sec(12);
  attr.mutable_mtime()->set_husec(34);
  attr.set_keytype(VarKey);
  attr.mutable_parent()->set_cid(5);
  attr.set_subtype(FSTKvIndexTable);
  attr.set_wiresecurityenabled(true);
  attr.set_enforcepolicy(true);
  ExpectBytes(attr, "1002 18ed03 38808004 7204080c1022 800103 9201020805 d8010a 800201 f80201");

  Server server;
  server.add_secondaryports(5);
  server.add_secondaryports(6);
  server.add_rdmaports(5);
  server.add_rdmaports(300);
  ExpectBytes(server, "7005 7006 aa010305ac02");
}

TEST(Golden, Rdma) {
  RdmaAccessInfo m;
  m.add_rsi()->set_devid(1);
  m.mutable_rsi(0)->set_rkey(2);
  m.mutable_rsi(0)->set_baseaddr(4096);
  m.add_rci()->set_rdmaport(5);
  m.mutable_rci(0)->set_hostid(6);
  ExpectBytes(m, "0a070801 1002 208020 12040805 2806");
}

TEST(Golden, RpcAdmin) {
  RpcConnectionInfo m;
  m.set_binding(0x0102);
  m.add_debuglineinfo(1);
  m.add_debuglineinfo(2);
  m.set_outbytes(3);
  ExpectBytes(m, "090201000000000000 b00101 b00102 900203");
}

TEST(Golden, Gtrace) {
  GTraceRequest m;
  m.set_reqtype(GTraceRequest::setLevel);
  m.set_module("all");
  m.set_level("INFO");
  m.set_slowopsmillis(-1);
  ExpectBytes(m, "0804 1203616c6c 1a04494e464f 30ffffffffffffffffff01");
}

TEST(Golden, Zuve) {
  zuve::ContainerLookupRequest m;
  m.add_containerid(2049);
  m.add_containerid(2050);
  m.mutable_creds()->set_uid(0);
  m.set_iptype(EXTERNAL_ONLY);
  m.set_needsorngwinfo(true);
  m.set_ipv6support(true);
  ExpectBytes(m, "088110 088210 1a020800 3802 4801 5801");
}

TEST(Golden, FileServer) {
  WriteFileRequest m;
  m.mutable_fid()->set_cid(1);
  m.mutable_fid()->set_cinum(2);
  m.mutable_fid()->set_uniq(3);
  m.set_count(8192);
  m.set_offset(65536);
  m.set_isremote(true);
  WriteRequestBlockInfo* block = m.add_blockinfo();
  block->set_length(100);
  block->set_iscompressed(true);
  block->set_crc(1);
  block->add_shmiov()->set_base(8192);
  block->mutable_shmiov(0)->set_len(100);
  m.set_compressortype(FCT_LZ4);
  m.set_encryptedlength(127);
  m.mutable_datakey()->set_key("k");
  m.set_rdmabaseaddr(1);
  ExpectBytes(m,
              "0a06080110021803 108040 18808004 4001 6a0d0864180120012a050880401064 "
              "900102 a0017f aa01030a016b e00101");
}

TEST(Golden, Put) {
  PutRequest m;
  m.mutable_tablet()->set_cid(5);
  m.set_schemaversion(300);
  CompressedRow* row = m.add_compressedrows();
  row->set_crc(7);
  row->set_payloadlength(20);
  row->set_compressedkeylength(3);
  row->set_timestamp(1);
  row->set_isdelete(false);
  row->add_families()->set_id(1);
  row->mutable_families(0)->set_length(17);
  row->add_uuids("u");
  row->mutable_msirowinfo()->set_isobjmarkedinprogress(true);
  row->set_minsnapid(9);
  m.mutable_creds()->set_uid(2);
  m.set_encryptedlength(52);
  m.mutable_putkey()->set_key("k");
  m.set_producerid(6);
  ExpectBytes(m,
              "0a020805 10ac02 1a1a 0807 1014 1803 2801 3000 3a0408011011 4a0175 6a03800101 7009 "
              "2a020802 3034 3a030a016b 5006");

  PutResponse reply;
  reply.add_row_status(0);
  reply.add_row_status(34);
  reply.add_ondrelseqnum(1);
  reply.add_ondrelseqnum(65);
  reply.add_msiresponses()->set_versionid("v");
  ExpectBytes(reply, "12020022 2801 2841 52030a0176");
}

TEST(Golden, ScanReply) {
  ScanResponse m;
  m.set_status(0);
  ScanRow* row = m.add_rows();
  row->set_keylength(4);
  row->add_values()->set_id(2);
  row->mutable_values(0)->set_length(130);
  m.set_nextkey("n");
  m.set_schemaversionold(true);
  m.mutable_filter()->set_id("a42ebf64");
  m.set_numrowsprocessed(8);
  m.mutable_scankey()->set_key("k");
  m.set_encryptedlength(200);
  m.mutable_accessresp()->set_action(AccessResponse::APPEND);
  ExpectBytes(m,
              "0800 1209 0804 12050802108201 1a016e 2001 2a0a 0a086134326562663634 3008 "
              "52030a016b 58c801 62020803");
}

TEST(Golden, TableRequests) {
  IncrementRequest increment;
  Qualifier* columns = increment.mutable_constraint()->add_qualifiers();
  columns->set_family(1);
  columns->add_qualifiers("q");
  increment.add_amount(1);
  increment.add_amount(-1);
  ExpectBytes(increment, "2207 2205 08011201 71 2a0b01ffffffffffffffffff01");

  TableAttr attr;
  attr.set_json(true);
  attr.mutable_ondrelattr()->set_compactionconfig(CompactionForceEnable);
  attr.set_metricsinterval(TMI_LONG);
  attr.mutable_securitypolicyidtags()->add_ids(3);
  attr.mutable_securitypolicyidtags()->add_ids(4);
  attr.set_enablestreammetrics(true);
  ExpectBytes(attr, "5001 b201022802 d801d804 ea010408030804 980201");

  SpillMapEntry spill;
  spill.add_families()->set_id(1);
  spill.mutable_families(0)->set_offset(8192);
  spill.mutable_families(0)->mutable_timerange()->set_maxts(5);
  spill.set_bloomoffset(-1);
  spill.set_basetime(3);
  ExpectBytes(spill, "3a09 0801 188040 2a021005 65ffffffff 900103");

  TimestampsFilterProto times;
  times.add_timestamps(1);
  times.add_timestamps(300);
  ExpectBytes(times, "0a0301ac02");
}

TEST(Golden, Streams) {
  HeartbeatResponse m;
  SubscriptionResponse* stream = m.add_perstreamsubscrresp();
  TopicSubscription* topic = stream->add_subscriptions();
  topic->set_topic("t");
  topic->set_assignseqnum(9);
  topic->add_feedids(1);
  topic->add_feedids(2);
  topic->mutable_tag()->mutable_cdcinfo()->set_version(1);
  m.mutable_joininfo()->set_joinstatus(LEADER_ELECTED);
  m.mutable_joininfo()->set_groupgenerationid(3);
  ExpectBytes(m, "1211 1a0f 0a0174 2009 2801 2802 3a041a020801 1a04 0807 2003");

  OndrelInternalDefaults defaults;
  EXPECT_EQ(defaults.keyseqinfinityvalue(), INT64_MAX);
  EXPECT_EQ(defaults.fmsgsexpireidempotentprodid(), "expireIdProd");
}

TEST(Golden, TieredData) {
  ScanFileClustersResponse m;
  ScanFileClustersResponse::Cluster* cluster = m.add_clusters();
  cluster->set_idx(5);
  cluster->add_blocks(1);
  cluster->add_blocks(2);
  cluster->add_brep()->set_clen(100);
  cluster->mutable_lvcdid()->set_seqnum(4);
  cluster->set_purged(true);
  m.set_vcdlocationtoken("x");
  ExpectBytes(m, "1210 0805 2001 2002 2a022064 32021004 3801 320178");
}

TEST(Golden, PolicyServer) {
  GetCompositePolicyIdRequest m;
  CompositePolicyInfo* info = m.add_compositepolicyinfos();
  info->add_policyids(4);
  info->add_policyids(5);
  info->add_policynames("a");
  m.set_shouldcreate(true);
  m.set_needsecurityproperties(true);
  ExpectBytes(m, "1207100410051a0161 1801 2001");
}

TEST(Golden, Sorngateway) {
  sorngateway::FileTransferRequest m;
  m.set_opcode(sorngateway::RECALL);
  m.mutable_ftid()->add_shahash(1);
  m.mutable_ftid()->add_shahash(2);
  m.mutable_ftid()->set_uniq(3);
  m.mutable_primaryfid()->set_cid(5);
  m.set_volid(7);
  ExpectBytes(m,
              "0802 221b 090100000000000000 090200000000000000 110300000000000000 32020805 3807");
}

TEST(Golden, SmallServices) {
  clustermetrics::ExecuteCommandRequest command;
  command.set_commandid(clustermetrics::VOLUME_MOUNT);
  command.set_args("x");
  command.set_reqtime(1);
  ExpectBytes(command, "1009 1a0178 2001");

  clientdebug::GetZuveInfoResponse zuves;
  zuves.set_status(2);
  zuves.add_zuveinfo()->set_index(1);
  zuves.mutable_zuveinfo(0)->set_port(7222);
  ExpectBytes(zuves, "0802 2205080128b638");

  nfsmon::VirtualIPMonitorRequest vips;
  zuve::FileServerCommand* takeover = vips.add_fileservercmds();
  takeover->set_work(zuve::FileServerCommand::TAKEOVER_VIRTUAL_IP);
  takeover->add_vipinfo()->set_vipstart(9);
  vips.mutable_serverkey()->set_key("k");
  ExpectBytes(vips, "0a07080f8201022009 12030a016b");
}

// Messages that only hold defaults are empty on the wire until a field is set.
TEST(Golden, Defaults) {
  VexaClusterDefaults cluster;
  EXPECT_EQ(cluster.snapcontainermax(), 2147483600);
  ExpectBytes(cluster, "");
  MSIDefaults msi;
  msi.set_defaults3cfname("x");
  ExpectBytes(msi, "82080178");
  S3ServerDefaults server;
  server.set_defaultcolumnname("C");
  ExpectBytes(server, "120143");
}

}  // namespace
}  // namespace vexa::fs
