/*
 * The C table API of the Vexa platform: rows of a cluster's tables from C programs.
 *
 *   hb_connection_create(NULL, NULL, &connection);
 *   hb_client_create(connection, &client);
 *   hb_put_create(key, keyLength, &put);
 *   hb_mutation_set_table(put, "/tables/t", 9);
 *   hb_put_add_column(put, family, familyLength, qualifier, qualifierLength, value, valueLength);
 *   hb_mutation_send(client, put, WhenPut, NULL);
 *   hb_client_flush(client, WhenFlushed, NULL);
 *
 * Calls return 0 or an error: EINVAL for a null handle or an empty argument. Calls that take a
 * callback return EINVAL only when the callback is missing; it gets all other errors. It runs once,
 * on a thread of the library or, when the request is refused, before the call returns. That of
 * hb_client_flush or hb_client_destroy also runs before the call returns when nothing is
 * outstanding. So hold no lock that the callback takes.
 *
 * ENOBUFS means that too many requests are waiting, or too many puts and deletes for their
 * callbacks: try again later, and not from within the callback that gets it. EAGAIN, too, is a
 * reason to try again: no server could answer for now. Errors of all calls may be negative: a get
 * gives EACCES when its whole request was refused, and -EACCES when only its row was. Compare the
 * absolute value.
 *
 * Who owns what:
 * - Nothing that is passed with a length is copied. Keys, names, qualifiers and values stay the
 *   caller's. They have to last until the handle is destroyed, and the names of table and name
 *   space also until its results are. Filters, and the family names that hb_coldesc_create takes,
 *   are copied.
 * - A handle that was sent may be sent again, changed or destroyed from the beginning of its
 *   callback on. It stays the caller's after a refused request, too.
 * - Results belong to the caller, who may destroy them at any time, even after the get, scanner,
 *   client and connection. An array of results lasts only until the callback returns.
 *
 * Callbacks of different requests may run at the same time, on several threads. A callback may make
 * any call, but must not wait for another callback, which may have to run on the same thread.
 * Programs that a callback starts inherit the signals that its thread blocks. A garbage collector
 * that stops threads by signals has to begin before the first call.
 *
 * After fork(), only the parent may go on: in the child, calls that would ask a server or wait
 * return ESTALE, and nothing calls back. A child that wants to use tables is forked before the
 * library is used, or runs a program of its own. Daemons close inherited descriptors before the
 * first call, not after it. Plugins don't call the library while they are being loaded: that can
 * hang for ever.
 *
 * A table is named by its path; other names need mapping rules. Name spaces are ignored. When a
 * table is deleted and another one is created at its path, requests go to the new one at once. When
 * it is renamed, the connection goes on using it, even if its old path leads to another table by
 * then, until it opens the path again: after an hour, or the seconds of
 * `db.vexa.table.threshold.sec`.
 *
 * Any thread may use connections, clients and admins; everything else serves one thread at a time.
 */
#ifndef VEXA_HBASE_H
#define VEXA_HBASE_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint8_t byte_t;

typedef void* hb_connection_t; /* to a cluster, as some user */
typedef void* hb_client_t;     /* sends requests, and knows when they have ended */
typedef void* hb_admin_t;      /* creates, deletes and replicates tables */
typedef void* hb_columndesc;   /* describes a new column family */
typedef void* hb_get_t;
typedef void* hb_multiget_t;
typedef void* hb_scanner_t;
typedef void* hb_result_t; /* one row */

typedef void* hb_mutation_t; /* any of the following */
typedef hb_mutation_t hb_put_t;
typedef hb_mutation_t hb_delete_t;
typedef hb_mutation_t hb_increment_t;
typedef hb_mutation_t hb_append_t;

typedef enum {
  DURABILITY_USE_DEFAULT = 0,
  DURABILITY_SKIP_WAL = 1,
  DURABILITY_ASYNC_WAL = 2,
  DURABILITY_SYNC_WAL = 3,
  DURABILITY_FSYNC_WAL = 4
} hb_durability_t;

/* A call copies the cell that it is given, but not what the cell points to. */
typedef struct hb_cell_type {
  byte_t* row;
  size_t row_len;
  byte_t* family;
  size_t family_len;
  byte_t* qualifier;
  size_t qualifier_len;
  byte_t* value;
  size_t value_len;
  int64_t ts;     /* ms since 1970; INT64_MAX in a new cell: the server's time */
  int64_t flags_; /* reserved, like the next one */
  void* private_;
} hb_cell_t;

/* ---- Connections and clients */

/* `zk_quorum` is the cluster's "host:port,host,..."; null or "default" stand for the first cluster
 * of the cluster list. `zk_root` is ignored. Returns 1 when the cluster can't be reached. */
int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection_ptr);
int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection_ptr);
/* Sends what is still buffered. Destroy clients and admins first. */
int32_t hb_connection_destroy(hb_connection_t connection);

typedef void (*hb_client_flush_cb)(int32_t err, hb_client_t client, void* extra);
typedef void (*hb_client_disconnection_cb)(int32_t err, hb_client_t client, void* extra);

int32_t hb_client_create(hb_connection_t connection, hb_client_t* client_ptr);
/* Calls back when all mutations that were sent before have called back. Their own callbacks get
 * their errors. */
int32_t hb_client_flush(hb_client_t client, hb_client_flush_cb cb, void* extra);
/* Calls back when all requests have ended. The client is gone when the callback returns; destroy
 * its scanners first. */
int32_t hb_client_destroy(hb_client_t client, hb_client_disconnection_cb cb, void* extra);

/* ---- Tables. These calls wait for servers. */

typedef void (*hb_admin_disconnection_cb)(int32_t err, hb_admin_t admin, void* extra);

int32_t hb_admin_create(hb_connection_t connection, hb_admin_t* admin_ptr);
int32_t hb_admin_destroy(hb_admin_t admin, hb_admin_disconnection_cb cb, void* extra);

/* Returns 0 when there is something at the path. */
int32_t hb_admin_table_exists(hb_admin_t admin, const char* name_space, const char* table_name);
/* The table's directory has to exist. If the table exists, adds the families that it lacks; EEXIST
 * when it already had the last one. */
int32_t hb_admin_table_create(hb_admin_t admin, const char* name_space, const char* table_name,
                              const hb_columndesc families[], size_t num_families);
int32_t hb_admin_table_delete(hb_admin_t admin, const char* name_space, const char* table_name);
int32_t hb_admin_table_add_column_family(hb_admin_t admin, const char* name_space,
                                         const char* table_name, hb_columndesc family);
int32_t hb_admin_table_modify_column_family(hb_admin_t admin, const char* name_space,
                                            const char* table_name, hb_columndesc family);
/* Whether a table is enabled is a mere mark: only this process sees it, and it prevents nothing.
 * The first call returns 0 for enabled and -10001 for disabled. */
int32_t hb_admin_table_enabled(hb_admin_t admin, const char* name_space, const char* table_name);
int32_t hb_admin_table_enable(hb_admin_t admin, const char* name_space, const char* table_name);
int32_t hb_admin_table_disable(hb_admin_t admin, const char* name_space, const char* table_name);

int32_t hb_coldesc_create(const byte_t* family, size_t family_len, hb_columndesc* col_desc);
int32_t hb_coldesc_destroy(hb_columndesc col_desc);
int32_t hb_coldesc_set_maxversions(hb_columndesc col_desc, int32_t max_versions);
int32_t hb_coldesc_set_minversions(hb_columndesc col_desc, int32_t min_versions);
int32_t hb_coldesc_set_ttl(hb_columndesc col_desc, int32_t ttl); /* seconds */
int32_t hb_coldesc_set_inmemory(hb_columndesc col_desc, int32_t inmemory);

/* ---- Changes of rows */

/* Puts and deletes are buffered for up to some 4 seconds before they are sent and call back. To
 * send them at once, call hb_client_flush, or hb_mutation_set_bufferable with false.
 *
 * Puts and deletes that a connection sends for the same row take effect in the order of the calls,
 * even if the program doesn't wait for one before it sends the next, and by whatever names it calls
 * the table. All other requests may overtake each other.
 *
 * `result` holds the new cells after an append or increment, and is null otherwise. It has to be
 * destroyed, even if it comes with an error, as it may for a failed increment. Counters in it are
 * an int64_t; reads give their bytes as they are stored, the highest first.
 *
 * When a server's answer is lost, the request is sent again, so an append or increment may take
 * effect twice. */
typedef void (*hb_mutation_cb)(int32_t err, hb_client_t client, hb_mutation_t mutation,
                               hb_result_t result, void* extra);

int32_t hb_put_create(const byte_t* rowkey, size_t rowkey_len, hb_put_t* put_ptr);
/* Deletes the whole row, unless columns are added. */
int32_t hb_delete_create(const byte_t* rowkey, size_t rowkey_len, hb_delete_t* delete_ptr);
int32_t hb_increment_create(const byte_t* rowkey, size_t rowkey_len, hb_increment_t* increment_ptr);
int32_t hb_append_create(const byte_t* rowkey, size_t rowkey_len, hb_append_t* append_ptr);
int32_t hb_mutation_destroy(hb_mutation_t mutation);

int32_t hb_mutation_set_namespace(hb_mutation_t mutation, const char* name_space,
                                  size_t name_space_len);
int32_t hb_mutation_set_table(hb_mutation_t mutation, const char* table, size_t table_len);
int32_t hb_mutation_set_row(hb_mutation_t mutation, const byte_t* rowkey, size_t rowkey_len);
/* Whether a put or delete may be buffered, to be sent together with others. The default is true. */
int32_t hb_mutation_set_bufferable(hb_mutation_t mutation, bool bufferable);
/* Returns EOPNOTSUPP: every change that calls back without an error is durable. */
int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability);

/* The cell's row is ignored. Set its time, to INT64_MAX for the server's: 0 is 1970, so the put
 * succeeds, but reads go on giving the newer value that is there. */
int32_t hb_put_add_cell(hb_put_t put, const hb_cell_t* cell);
/* This call and the next one refuse empty values, which hb_put_add_cell takes. */
int32_t hb_put_add_column(hb_put_t put, const byte_t* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                          size_t value_len);
int32_t hb_put_add_ts_column(hb_put_t put, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                             size_t value_len, int64_t timestamp);
/* The first call deletes all versions up to the timestamp, the second only the version with exactly
 * that timestamp. One delete can't use both. */
int32_t hb_delete_add_column(hb_delete_t del, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, int64_t timestamp);
int32_t hb_delete_add_column_exact(hb_delete_t del, const byte_t* family, size_t family_len,
                                   const byte_t* qualifier, size_t qualifier_len,
                                   int64_t timestamp);
int32_t hb_delete_set_timestamp(hb_delete_t del, int64_t timestamp); /* to delete a whole row */
int32_t hb_increment_add_column(hb_increment_t incr, const hb_cell_t* cell, int64_t amount);
int32_t hb_append_add_column(hb_append_t append, const hb_cell_t* cell);

int32_t hb_mutation_send(hb_client_t client, hb_mutation_t mutation, hb_mutation_cb cb,
                         void* extra);

/* ---- Filters
 *
 * A filter is a string that tells which rows and cells a get or scan returns. For instance:
 *
 *   PrefixFilter('user:')                                      rows by the beginning of their keys
 *   RowFilter(>=, 'binary:m')                                  rows by their keys
 *   QualifierFilter(=, 'binaryprefix:tel')                     cells by their qualifiers
 *   ValueFilter(!=, 'substring:test')                          cells by their values
 *   SingleColumnValueFilter('f', 'city', =, 'binary:Rome')     rows by the value of one column
 *   ColumnRangeFilter('a', true, 'f', false)                   qualifiers from a to f, without f
 *   PrefixFilter('u') AND (ValueFilter(=, 'binary:1') OR ColumnCountGetFilter(3))
 *
 * - Upper and lower case matter. SKIP leaves out a whole row when one of its cells doesn't pass the
 *   filter after it; WHILE ends the scan at such a cell. They bind tighter than AND, and AND binds
 *   tighter than OR. Operators are separated by spaces, not by line ends.
 * - Strings stand in single quotes; a quote in them is written twice.
 * - Comparisons are < <= = != >= >. The value says how it is compared: binary (byte by byte),
 *   binaryprefix, substring or regexstring.
 * - Other filters are ColumnPaginationFilter(limit, offset), ColumnPrefixFilter('p'),
 *   DependentColumnFilter('f', 'q'), FamilyFilter(=, ...), FirstKeyOnlyFilter(),
 *   FirstKeyValueMatchingQualifiersFilter('q', ...), FuzzyRowFilter('key', '001', ...),
 *   InclusiveStopFilter('row'), KeyOnlyFilter(), MultipleColumnPrefixFilter('p', ...),
 *   PageFilter(rows), RandomRowFilter(chance), SingleColumnValueExcludeFilter,
 *   TimestampsFilter(ms, ...) and UniquePrefixLenFilter(length).
 *
 * A string that isn't a filter gives EINVAL, and leaves the get or scan without any filter, also
 * without the one that it had: if it is sent all the same, it returns everything. */

/* ---- Reading rows by their keys. A get without columns reads the whole row. By default it returns
 * one version of each cell. */

/* For a row that doesn't exist, `result` has no cells. */
typedef void (*hb_get_cb)(int32_t err, hb_client_t client, hb_get_t get, hb_result_t result,
                          void* extra);

int32_t hb_get_create(const byte_t* rk, size_t rk_len, hb_get_t* get_ptr);
int32_t hb_get_destroy(hb_get_t get);
int32_t hb_get_set_table(hb_get_t get, const char* table_name, size_t table_name_len);
int32_t hb_get_set_namespace(hb_get_t get, const char* name_space, size_t name_space_len);
int32_t hb_get_set_row(hb_get_t get, const byte_t* rk, size_t rk_len);
/* A null qualifier stands for the whole family, also in scans and deletes. */
int32_t hb_get_add_column(hb_get_t get, const byte_t* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len);
int32_t hb_get_set_filter(hb_get_t get, const byte_t* filter, int32_t filterLen);
int32_t hb_get_set_num_versions(hb_get_t get, int32_t num_versions);
int32_t hb_get_set_timestamp(hb_get_t get, int64_t ts);
int32_t hb_get_set_timerange(hb_get_t get, int64_t min_ts, int64_t max_ts); /* max_ts excluded */
int32_t hb_get_send(hb_client_t client, hb_get_t get, hb_get_cb cb, void* extra);

/* `results` has one result for each key, in the order of the keys; it is null after an error. Large
 * multi-gets are several times faster if their keys are sorted. */
typedef void (*hb_multiget_cb)(int32_t err, hb_client_t client, hb_multiget_t get,
                               hb_result_t* results, void* extra);

int32_t hb_multiget_create(const byte_t** rks, const size_t* rk_lens, uint32_t batch_size,
                           hb_multiget_t* get_ptr);
int32_t hb_multiget_destroy(hb_multiget_t get);
int32_t hb_multiget_set_table(hb_multiget_t get, const char* table_name, size_t table_name_len);
int32_t hb_multiget_set_namespace(hb_multiget_t get, const char* name_space, size_t name_space_len);
int32_t hb_multiget_set_row(hb_multiget_t get, uint32_t index, const byte_t* rk, size_t rk_len);
int32_t hb_multiget_add_column(hb_multiget_t get, uint32_t index, const byte_t* family,
                               size_t family_len, const byte_t* qualifier, size_t qualifier_len);
int32_t hb_multiget_set_filter(hb_multiget_t get, uint32_t index, const byte_t* filter,
                               int32_t filterLen);
int32_t hb_multiget_set_num_versions(hb_multiget_t get, uint32_t index, int32_t num_versions);
int32_t hb_multiget_set_timestamp(hb_multiget_t get, uint32_t index, int64_t ts);
int32_t hb_multiget_set_timerange(hb_multiget_t get, uint32_t index, int64_t min_ts,
                                  int64_t max_ts);
int32_t hb_multiget_send(hb_client_t client, hb_multiget_t get, hb_multiget_cb cb, void* extra);

/* ---- Results. What these calls hand out lasts until the result is destroyed. */

int32_t hb_result_destroy(hb_result_t result);
int32_t hb_result_get_key(hb_result_t result, const byte_t** key_ptr, size_t* key_length_ptr);
int32_t hb_result_get_table(hb_result_t result, const char** table_ptr, size_t* table_length_ptr);
int32_t hb_result_get_namespace(hb_result_t result, const char** namespace_ptr,
                                size_t* namespace_length_ptr);
int32_t hb_result_get_cell_count(hb_result_t result, size_t* cell_count_ptr);
/* Gives the newest version; ENOENT when there is no such cell. */
int32_t hb_result_get_cell(hb_result_t result, const byte_t* family, size_t family_len,
                           const byte_t* qualifier, size_t qualifier_len,
                           const hb_cell_t** cell_ptr);
int32_t hb_result_get_cell_at(hb_result_t result, size_t index, const hb_cell_t** cell_ptr);
int32_t hb_result_get_cells(hb_result_t result, const hb_cell_t*** cells_ptr,
                            size_t* num_cells_ptr);

/* ---- Scans: rows in the order of their keys, up to a hundred at a time. Puts and deletes that
 * haven't called back may be missing. To see them all, wait for hb_client_flush first. */

/* At the end of the range, there are no results and no error. */
typedef void (*hb_scanner_cb)(int32_t err, hb_scanner_t scanner, hb_result_t* results,
                              size_t num_results, void* extra);
typedef void (*hb_scanner_destroy_cb)(int32_t err, hb_scanner_t scanner, void* extra);

int32_t hb_scanner_create(hb_client_t client, hb_scanner_t* scanner_ptr);
/* Wait for its callback before you call it again; calling it from there is fine. */
int32_t hb_scanner_next(hb_scanner_t scanner, hb_scanner_cb cb, void* extra);
/* Wait for the callback of hb_scanner_next first; calling this from there is fine. `cb` may be
 * null. */
int32_t hb_scanner_destroy(hb_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra);

/* These fail once rows have been asked for. */
int32_t hb_scanner_set_table(hb_scanner_t scanner, const char* table, size_t table_length);
int32_t hb_scanner_set_namespace(hb_scanner_t scanner, const char* name_space,
                                 size_t name_space_length);
int32_t hb_scanner_set_start_row(hb_scanner_t scanner, const byte_t* start_row,
                                 size_t start_row_length);
int32_t hb_scanner_set_end_row(hb_scanner_t scanner, const byte_t* end_row,
                               size_t end_row_length); /* excluded, unless it is the start row */
int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions);
int32_t hb_scanner_set_num_max_rows(hb_scanner_t scanner, size_t cache_size); /* for each call */
int32_t hb_scanner_set_filter(hb_scanner_t scanner, const byte_t* filter, int32_t filterLen);
int32_t hb_scanner_add_column(hb_scanner_t scanner, const byte_t* family, size_t familyLen,
                              const byte_t* qualifier, size_t qualLen);
int32_t hb_scanner_set_timestamp(hb_scanner_t scanner, int64_t ts);
int32_t hb_scanner_set_timerange(hb_scanner_t scanner, int64_t min_ts, int64_t max_ts);

/* ---- Replication: the changes of a table, the upstream, are copied to another one, its replica.
 *
 * Tables are named by "/vexa/CLUSTER/PATH", or by a path in the default cluster. These calls don't
 * wait. Besides errno values, their callbacks get
 *   -10020  the source table isn't there      -10021  the replica isn't there
 *   -10022  it isn't an upstream              -10023  it isn't a replica
 *   -10024  the new replica isn't there       -10025  the source table lacks a column family
 *   -10026  it is a replica already           -10027  it is an upstream already
 *   -10028  the servers don't know replicas   -10029  both are the same table
 *   -10030  the source table is being loaded in bulk
 *   -10031  the descriptor's last request is still under way
 *   -10034  multi-master doesn't go with an existing replica
 *   -10035  the servers can't copy the table
 */

typedef void* hb_repl_desc_t;      /* describes a replica, or an upstream */
typedef void* hb_repl_desc_iter_t; /* a list of them */
typedef void* hb_repl_column_t;
typedef void* hb_repl_stats_t;

typedef enum { off = 0, lzf = 2, lz4 = 3, zlib = 4 } hb_compression_type_t;
typedef enum { COPY_IN_PROGRESS = 0, REPLICATING = 1 } hb_replication_state_t;

/* The caller destroys the descriptors that it creates. They copy what they are given. */
int32_t hb_create_repl_desc(hb_repl_desc_t* rp);
int32_t hb_repl_desc_destroy(hb_repl_desc_t rp);
int32_t hb_repl_desc_set_src(hb_repl_desc_t rp, const char* src);
int32_t hb_repl_desc_set_replica(hb_repl_desc_t rp, const char* dst);
/* `col` is "family" or "family:qualifier"; an empty one stands for all columns. Without any columns
 * everything is replicated, too, but hb_admin_repl_edit_replica then changes no columns. */
int32_t hb_repl_desc_add_column(hb_repl_desc_t rp, const char* col, size_t col_size);
int32_t hb_repl_desc_remove_column(hb_repl_desc_t rp, const char* col, size_t col_size);
int32_t hb_repl_desc_clear_columns(hb_repl_desc_t rp);
int32_t hb_repl_desc_set_synchronous(hb_repl_desc_t rp, bool sync);
int32_t hb_repl_desc_set_pause(hb_repl_desc_t rp, bool ps);
int32_t hb_repl_desc_set_throttle(hb_repl_desc_t rp, bool thro);
/* Encryption and compression of the data on the network. */
int32_t hb_repl_desc_set_encryption(hb_repl_desc_t rp, bool ecrpt);
int32_t hb_repl_desc_set_compression(hb_repl_desc_t rp, hb_compression_type_t cmprs);
/* For hb_admin_repl_auto_setup: whether changes go both ways, and whether the replica already
 * exists. */
int32_t hb_repl_desc_set_multimaster(hb_repl_desc_t rp, bool mm);
int32_t hb_repl_desc_set_use_existing_replica(hb_repl_desc_t repl, bool exist_replica);
/* For hb_admin_repl_edit_replica: a table that takes the replica's place. */
int32_t hb_repl_desc_set_newreplica(hb_repl_desc_t rp, const char* replica);

/* What these calls hand out lasts until the descriptor is destroyed. EINVAL for what its kind,
 * replica or upstream, doesn't have. */
int32_t hb_repl_desc_get_table(hb_repl_desc_t desc, char** table);
int32_t hb_repl_desc_get_replication_state(hb_repl_desc_t desc, hb_replication_state_t* rstate);
int32_t hb_repl_desc_get_ispaused(hb_repl_desc_t desc, bool* ps);
int32_t hb_repl_desc_get_compression(hb_repl_desc_t desc, hb_compression_type_t* cmprs);
int32_t hb_repl_desc_get_isthrottled(hb_repl_desc_t desc, bool* thro);
int32_t hb_repl_desc_get_isencrpted(hb_repl_desc_t desc, bool* encrpt);
int32_t hb_repl_desc_get_issynchronous(hb_repl_desc_t desc, bool* sync);
int32_t hb_repl_desc_get_uuid(hb_repl_desc_t desc, char** uuid);
/* In spite of its type, `desc` has to be an hb_repl_desc_t. The list is valid until the next call,
 * the names in it until the descriptor is destroyed. For descriptors from hb_repl_next_desc the
 * call waits for servers. */
int32_t hb_repl_get_column_list(hb_repl_column_t desc, hb_repl_column_t** col_list,
                                size_t* col_list_length);
int32_t hb_repl_desc_get_family(hb_repl_column_t col, char** fam, size_t* fm);
int32_t hb_repl_desc_get_qualifier(hb_repl_column_t col, char** qual, size_t* ql); /* may be null */

int32_t hb_repl_get_stats(hb_repl_desc_t desc, hb_repl_stats_t* stats);
int32_t hb_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* isuptodate);
int32_t hb_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* minpendingts);
int32_t hb_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* maxpendingts);
int32_t hb_repl_stats_get_bucketspending(hb_repl_stats_t stats, uint64_t* bucketspending);
int32_t hb_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* bytespending);
int32_t hb_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* putspending);
int32_t hb_repl_stats_get_copy_table_percentage(hb_repl_stats_t stats, uint8_t* percent);
int32_t hb_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* errorno);

/* The descriptor may be used again, or destroyed, from the callback on. */
typedef void (*hb_repl_add_replica_cb)(int32_t err, hb_admin_t admin, hb_repl_desc_t rp,
                                       void* extra);
typedef hb_repl_add_replica_cb hb_repl_edit_replica_cb;
typedef hb_repl_add_replica_cb hb_repl_auto_setup_cb;

/* Tells only the source table. hb_admin_repl_add_upstream tells the replica. */
int32_t hb_admin_repl_add_replica(hb_admin_t admin, hb_repl_desc_t rp, hb_repl_add_replica_cb cb,
                                  void* extra);
/* Creates the replica, tells both tables, and copies the existing rows. */
int32_t hb_admin_repl_auto_setup(hb_admin_t admin, hb_repl_desc_t rp, hb_repl_auto_setup_cb cb,
                                 void* extra);
int32_t hb_admin_repl_edit_replica(hb_admin_t admin, hb_repl_desc_t rp, hb_repl_edit_replica_cb cb,
                                   void* extra);

/* `src` and `replica` are the caller's own strings, which have to last until the callback. */
typedef void (*hb_repl_add_upstream_cb)(int32_t err, hb_admin_t admin, const char* src,
                                        const char* replica, void* extra);
typedef hb_repl_add_upstream_cb hb_repl_remove_replica_cb;
typedef hb_repl_add_upstream_cb hb_repl_remove_upstream_cb;
typedef hb_repl_add_upstream_cb hb_repl_pause_replica_cb;
typedef hb_repl_add_upstream_cb hb_repl_resume_replica_cb;

int32_t hb_admin_repl_add_upstream(hb_admin_t admin, const char* src, const char* replica,
                                   hb_repl_add_upstream_cb cb, void* extra);
int32_t hb_admin_repl_remove_replica(hb_admin_t admin, const char* src, const char* replica,
                                     hb_repl_remove_replica_cb cb, void* extra);
int32_t hb_admin_repl_remove_upstream(hb_admin_t admin, const char* src, const char* replica,
                                      hb_repl_remove_upstream_cb cb, void* extra);
int32_t hb_admin_repl_pause_replica(hb_admin_t admin, const char* src, const char* replica,
                                    hb_repl_pause_replica_cb cb, void* extra);
int32_t hb_admin_repl_resume_replica(hb_admin_t admin, const char* src, const char* replica,
                                     hb_repl_resume_replica_cb cb, void* extra);

/* `it` lasts only until the callback returns; descriptors from it last until they are destroyed. */
typedef void (*hb_repl_list_replica_cb)(int32_t err, hb_admin_t admin, const char* src,
                                        hb_repl_desc_iter_t it, bool refresh, void* extra);
typedef void (*hb_repl_list_upstream_cb)(int32_t err, hb_admin_t admin, const char* replica,
                                         hb_repl_desc_iter_t it, void* extra);

/* With `refresh`, all servers are asked how far the replicas are. */
int32_t hb_admin_repl_list_replica(hb_admin_t admin, const char* src, bool refresh,
                                   hb_repl_list_replica_cb cb, void* extra);
int32_t hb_admin_repl_list_upstream(hb_admin_t admin, const char* replica,
                                    hb_repl_list_upstream_cb cb, void* extra);
int32_t hb_repl_next_desc(hb_repl_desc_iter_t it, hb_repl_desc_t* desc); /* null after the last */

/* ---- The log, which the library and the program share */

typedef enum {
  HBASE_LOG_LEVEL_INVALID = 0,
  HBASE_LOG_LEVEL_FATAL = 1,
  HBASE_LOG_LEVEL_ERROR = 2,
  HBASE_LOG_LEVEL_WARN = 3,
  HBASE_LOG_LEVEL_INFO = 4,
  HBASE_LOG_LEVEL_DEBUG = 5,
  HBASE_LOG_LEVEL_TRACE = 6
} HBaseLogLevel;

/* For all threads. The stream has to stay open until another one is set. */
void hb_log_set_stream(FILE* stream);
/* The level is only stored. Callers have to compare it themselves before they log: hb_log_message
 * writes every line. */
void hb_log_set_level(HBaseLogLevel level);
HBaseLogLevel hb_log_get_level(void);
/* Long lines are cut, to 255 characters as a rule. */
void hb_log_message(HBaseLogLevel curLevel, int line, const char* fileName, const char* funcName,
                    const char* message);
/* Like printf. The result is valid until the thread's next call. */
const char* hb_format_log_message(const char* format, ...)
#ifdef __GNUC__
    __attribute__((format(printf, 1, 2)))
#endif
    ;

#ifdef __cplusplus
}
#endif

#endif
