// The functions behind hbase.h, for other faces of this library. Arguments and their order are the
// same unless a comment says otherwise. Some functions have no public form. The code is in the
// other files of this folder, by task.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/libhbase/hbase.h"

// Defines the public function `name` as an alias of the one behind it.
#define VEXA_PUBLIC(name) VEXA_PUBLIC_AS(name, name)
#define VEXA_PUBLIC_AS(publicName, name) \
  extern "C" __attribute__((alias("vdb_" #name))) decltype(hb_##publicName) hb_##publicName;

namespace vexa::fs {
class InodePlus;
}

namespace vexa::db {

// Kinds of mutations, with the numbers that programs use.
enum VDB_MUTATION_TYPE : int32_t {
  INVAL_MUT = 0,
  PUT = 1,
  APPEND = 2,
  INCREMENT = 3,
  DELETEX = 4,
  MSI_PUT = 5,  // this and the next two: for rows of objects
  MSI_CHECK_AND_PUT = 6,
  MSI_DELETEX = 7
};

extern "C" {

// `hosts`: like `zk_quorum`; `user` may be null.
int32_t vdb_connection_create(const char* hosts, const char* dummy, hb_connection_t* conn_ptr,
                              const char* user);
// The address of the cluster's client, which belongs to the connection; EINVAL without a
// connection.
uint64_t vdb_connection_get_client(hb_connection_t connection);
decltype(hb_connection_destroy) vdb_connection_destroy;
decltype(hb_client_create) vdb_client_create;
decltype(hb_client_flush) vdb_client_flush;
decltype(hb_client_destroy) vdb_client_destroy;

decltype(hb_admin_create) vdb_admin_create;
decltype(hb_admin_destroy) vdb_admin_destroy;
decltype(hb_admin_table_exists) vdb_admin_table_exists, vdb_admin_table_delete,
    vdb_admin_table_enabled, vdb_admin_table_enable, vdb_admin_table_disable;
decltype(hb_admin_table_create) vdb_admin_table_create;
decltype(hb_admin_table_add_column_family) vdb_admin_table_add_column_family,
    vdb_admin_table_modify_column_family;
// Makes the connection's next call open the table again.
int32_t vdb_admin_table_expire(hb_admin_t admin, const char* name_space, const char* table_name);
// 0: the table holds objects of the object store; -10001: another table.
int32_t vdb_admin_table_isolt(hb_admin_t admin, const char* name_space, const char* table_name);

decltype(hb_coldesc_create) vdb_coldesc_create;
decltype(hb_coldesc_destroy) vdb_coldesc_destroy;
decltype(hb_coldesc_set_ttl) vdb_coldesc_set_maxversions, vdb_coldesc_set_minversions,
    vdb_coldesc_set_ttl, vdb_coldesc_set_inmemory;

decltype(hb_put_create) vdb_put_create, vdb_delete_create, vdb_increment_create, vdb_append_create;
// EINVAL for kinds that can't be made: 0, 6 and those above 7. Both functions make all others.
// The code is in msi/mutations.cc.
int32_t vdb_put_create_common(const byte_t* rowkey, size_t rowkey_len, hb_put_t* put_ptr,
                              VDB_MUTATION_TYPE kind);
int32_t vdb_delete_create_common(const byte_t* rowkey, size_t rowkey_len, hb_delete_t* delete_ptr,
                                 VDB_MUTATION_TYPE kind);
decltype(hb_mutation_destroy) vdb_mutation_destroy;
decltype(hb_mutation_set_table) vdb_mutation_set_table, vdb_mutation_set_namespace;
decltype(hb_mutation_set_row) vdb_mutation_set_row;
decltype(hb_mutation_set_bufferable) vdb_mutation_set_bufferable;
int32_t vdb_mutation_set_durability(hb_mutation_t mutation, bool durable);
decltype(hb_put_add_cell) vdb_put_add_cell, vdb_append_add_column;
decltype(hb_put_add_column) vdb_put_add_column;
decltype(hb_put_add_ts_column) vdb_put_add_ts_column;
// Along with the put, deletes the column's versions up to this time.
int32_t vdb_put_add_delete_column(hb_put_t put, const byte_t* family, size_t family_len,
                                  const byte_t* qualifier, size_t qualifier_len, int64_t timestamp);
decltype(hb_delete_add_column) vdb_delete_add_column, vdb_delete_add_column_exact;
decltype(hb_delete_set_timestamp) vdb_delete_set_timestamp;
// Deletes the row only if it is newer than the snapshot.
int32_t vdb_delete_set_minsnapid(hb_delete_t del, uint64_t minsnapid);
decltype(hb_increment_add_column) vdb_increment_add_column;
decltype(hb_mutation_send) vdb_mutation_send;

decltype(hb_get_create) vdb_get_create;
decltype(hb_get_destroy) vdb_get_destroy, vdb_multiget_destroy;
decltype(hb_get_set_table) vdb_get_set_table, vdb_get_set_namespace, vdb_multiget_set_table,
    vdb_multiget_set_namespace;
decltype(hb_get_set_row) vdb_get_set_row;
decltype(hb_get_add_column) vdb_get_add_column;
decltype(hb_get_set_filter) vdb_get_set_filter;
decltype(hb_get_set_num_versions) vdb_get_set_num_versions;
decltype(hb_get_set_timestamp) vdb_get_set_timestamp;
decltype(hb_get_set_timerange) vdb_get_set_timerange;
decltype(hb_get_send) vdb_get_send;
decltype(hb_multiget_create) vdb_multiget_create;
uint32_t vdb_multiget_get_batch_size(hb_multiget_t get);  // 0 without a handle
decltype(hb_multiget_set_row) vdb_multiget_set_row;
decltype(hb_multiget_add_column) vdb_multiget_add_column;
decltype(hb_multiget_set_filter) vdb_multiget_set_filter;
decltype(hb_multiget_set_num_versions) vdb_multiget_set_num_versions;
decltype(hb_multiget_set_timestamp) vdb_multiget_set_timestamp;
decltype(hb_multiget_set_timerange) vdb_multiget_set_timerange;
decltype(hb_multiget_send) vdb_multiget_send;

decltype(hb_result_destroy) vdb_result_destroy;
decltype(hb_result_get_key) vdb_result_get_key;
decltype(hb_result_get_table) vdb_result_get_table, vdb_result_get_namespace;
decltype(hb_result_get_cell_count) vdb_result_get_cell_count;
decltype(hb_result_get_cell) vdb_result_get_cell;
decltype(hb_result_get_cell_at) vdb_result_get_cell_at;
decltype(hb_result_get_cells) vdb_result_get_cells;
// The version that the server gave to an object's row; null and 0 if it has none.
int32_t vdb_result_get_versionid(hb_result_t result, const char** id_ptr, size_t* id_length_ptr);
int32_t vdb_result_get_schemavn(hb_result_t result, uint64_t* schemavn);

decltype(hb_scanner_create) vdb_scanner_create;
decltype(hb_scanner_next) vdb_scanner_next;
decltype(hb_scanner_destroy) vdb_scanner_destroy;
decltype(hb_scanner_set_table) vdb_scanner_set_table, vdb_scanner_set_namespace;
decltype(hb_scanner_set_start_row) vdb_scanner_set_start_row, vdb_scanner_set_end_row;
int32_t vdb_scanner_set_num_versions(hb_scanner_t scanner, uint32_t num_versions);
int32_t vdb_scanner_set_num_max_rows(hb_scanner_t scanner, uint32_t max_rows);
decltype(hb_scanner_set_filter) vdb_scanner_set_filter;
decltype(hb_scanner_add_column) vdb_scanner_add_column;
decltype(hb_scanner_set_timestamp) vdb_scanner_set_timestamp;
decltype(hb_scanner_set_timerange) vdb_scanner_set_timerange;
// Skips the rows before this key if the scan hasn't reached it yet. Only after the first rows were
// asked for.
int32_t vdb_scanner_set_next_row(hb_scanner_t scanner, const byte_t* next_row,
                                 size_t next_row_length);

decltype(hb_create_repl_desc) vdb_create_repl;
decltype(hb_repl_desc_destroy) vdb_repl_destory_config, vdb_repl_clear_col;
decltype(hb_repl_desc_set_src) vdb_repl_set_src, vdb_repl_set_dst, vdb_repl_set_new_replica;
decltype(hb_repl_desc_add_column) vdb_repl_add_col, vdb_repl_remove_col;
decltype(hb_repl_desc_set_pause) vdb_repl_set_pause, vdb_repl_set_sync, vdb_repl_set_throttle,
    vdb_repl_set_encrypt, vdb_repl_set_mmaster, vdb_repl_desc_set_use_existing_replica;
decltype(hb_repl_desc_set_compression) vdb_repl_set_cmprs;
decltype(hb_repl_desc_get_table) vdb_repl_get_table, vdb_repl_stats_get_uuid;
decltype(hb_repl_desc_get_replication_state) vdb_repl_desc_get_replication_state;
decltype(hb_repl_desc_get_ispaused) vdb_repl_get_pause, vdb_repl_get_throttle,
    vdb_repl_desc_get_isencrpted, vdb_repl_desc_get_issynchronous;
decltype(hb_repl_desc_get_compression) vdb_repl_get_compress;
decltype(hb_repl_get_column_list) vdb_repl_get_columns;
decltype(hb_repl_desc_get_family) vdb_repl_desc_get_family, vdb_repl_desc_get_qualifier;
decltype(hb_repl_get_stats) vdb_repl_get_stats;
decltype(hb_repl_stats_get_isuptodate) vdb_repl_stats_get_isuptodate;
decltype(hb_repl_stats_get_putspending) vdb_repl_stats_get_minpendingts,
    vdb_repl_stats_get_maxpendingts, vdb_repl_stats_get_bucketspending,
    vdb_repl_stats_get_bytespending, vdb_repl_stats_get_putspending;
decltype(hb_repl_stats_get_copy_table_percentage) vdb_repl_stats_get_copy_percentage;
decltype(hb_repl_stats_get_error_code) vdb_repl_stats_get_error_code;
decltype(hb_repl_next_desc) vdb_repl_list_next_desc;
decltype(hb_admin_repl_add_replica) vdb_admin_repl_add_replica, vdb_admin_repl_auto_setup,
    vdb_admin_repl_edit_replica;
decltype(hb_admin_repl_add_upstream) vdb_admin_repl_add_upstream, vdb_admin_repl_remove_replica,
    vdb_admin_repl_remove_upstream, vdb_admin_repl_pause_replica, vdb_admin_repl_resume_replica;
decltype(hb_admin_repl_list_replica) vdb_admin_repl_list_replica;
decltype(hb_admin_repl_list_upstream) vdb_admin_repl_list_upstream;

decltype(hb_log_set_stream) vdb_log_set_stream;
void vdb_log_message(const char* message);  // writes it unchanged

// Buffers for the texts of a log line, separate for each thread.
char* get_time_buffer();         // 1024 bytes
char* get_format_line_buffer();  // 4096 bytes
char* get_format_log_buffer();   // 4096 bytes, used by hb_format_log_message
// The stream that the program has set last, or standard error.
FILE* getLogStream();

// Splits "/vexa/CLUSTER/PATH", or a path in the default cluster, into a table's cluster and its
// path there. Both buffers have room for 4096 bytes. -1 for anything else.
int vdb_set_cluster_table(const char* name, char* cluster, char* path);
// Opens the table as the thread's user. CloseInode of objectstore/libdb.h frees the table; the
// client lives as long as the table. Both are null after an error.
int vdb_set_client_inode(const char* cluster, const char* path, fs::VexClient** client,
                         fs::InodePlus** table);
}

// Whether a list made with the descriptor asks for fresh statistics.
int32_t vdb_repl_set_refreshnow(hb_repl_desc_t rp, bool refresh);

}  // namespace vexa::db
