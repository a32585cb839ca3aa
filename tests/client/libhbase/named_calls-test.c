/* Functions that hbase.h doesn't have, as programs of the platform find them: by their names. */
#include <errno.h>
#include <hbase.h>
#include <stdbool.h>
#include <stdio.h>
#include <string.h>

#include "tests/support/c_test.h"

/* Calls library functions through declarations written by hand, so a name that is gone shows up
   when the program is linked, but a changed signature does not. The tests make mutations of
   several kinds, split table names into cluster and path to open a table, and look into the
   buffers that logging fills. TestLog() runs last in main(), because it sends the log to a
   temporary file and never sets the stream back. */
char* get_time_buffer(void);
char* get_format_line_buffer(void);
char* get_format_log_buffer(void);
FILE* getLogStream(void);
int32_t vdb_put_create_common(const byte_t* key, size_t length, hb_put_t* put, int32_t kind);
int32_t vdb_delete_create_common(const byte_t* key, size_t length, hb_delete_t* del, int32_t kind);
int32_t vdb_put_create_msi(const byte_t* key, size_t length, hb_put_t* put);
int32_t vdb_delete_create_msi(const byte_t* key, size_t length, hb_delete_t* del);
int32_t vdb_put_set_generate_versionid(hb_put_t put, bool generate);
int32_t vdb_admin_table_set_as_olt(hb_admin_t admin, const char* name_space, const char* table);
int vdb_set_cluster_table(const char* name, char* cluster, char* path);
int vdb_set_client_inode(const char* cluster, const char* path, void** client, void** table);
/* These two are C++. */
int32_t SetRefreshNow(hb_repl_desc_t desc,
                      bool refresh) __asm__("_ZN4vexa2db23vdb_repl_set_refreshnowEPvb");
/* The mangled C++ name lets C call the function. It takes pointers to two classes, which are plain
   void pointers here. */
void CloseInode(void* client, void* table, bool flush) __asm__(
    "_ZN4vexa5libdb10CloseInodeEPNS_2fs9VexClientEPNS1_9InodePlusEb");

static void TestMutations(void) {
  const byte_t key[] = "row";
  for (int32_t kind = -1; kind <= 8; ++kind) {
    /* 1 to 5 and 7 are accepted; -1, 0, 6 and 8 are refused and leave the pointer NULL. */
    const bool isMade = kind > 0 && kind < 8 && kind != 6;
    hb_mutation_t made = NULL;
    EXPECT_ERR(isMade ? 0 : EINVAL, vdb_put_create_common(key, 3, &made, kind));
    EXPECT((made != NULL) == isMade);
    if (made) EXPECT_ERR(0, hb_mutation_destroy(made));
    made = NULL;
    EXPECT_ERR(isMade ? 0 : EINVAL, vdb_delete_create_common(key, 3, &made, kind));
    if (made) EXPECT_ERR(0, hb_mutation_destroy(made));
  }
  hb_mutation_t made = NULL;
  EXPECT_ERR(0, vdb_put_create_msi(key, 3, &made));
  EXPECT_ERR(0, vdb_put_set_generate_versionid(made, true));
  EXPECT_ERR(0, hb_mutation_destroy(made));
  EXPECT_ERR(0, vdb_delete_create_msi(key, 3, &made));
  EXPECT_ERR(0, hb_mutation_destroy(made));
}

static void TestLog(void) {
  /* Holds only until a stream is set, so it has to come first. */
  EXPECT(getLogStream() == stderr);
  EXPECT(hb_format_log_message("%d", 7) == get_format_log_buffer());
  EXPECT(strcmp(get_format_log_buffer(), "7") == 0);
  FILE* log = tmpfile();
  hb_log_set_stream(log);
  EXPECT(getLogStream() == log);
  hb_log_message(HBASE_LOG_LEVEL_WARN, 7, "f.c", "F", "text");
  /* strstr() returns the start of the line only if the line begins with the time. */
  EXPECT(strstr(get_format_line_buffer(), get_time_buffer()) == get_format_line_buffer());
  EXPECT(strlen(get_time_buffer()) == strlen("2026-01-01 00:00:00"));
}

static void TestTables(void) {
  static char cluster[4096], path[4096];
  /* The name after "/vexa/" is the cluster, and the rest, with its slash, is the path. With
     nothing after "/vexa/", the call fails. */
  EXPECT_ERR(0, vdb_set_cluster_table("/vexa/c1/tables/t1", cluster, path));
  EXPECT(strcmp(cluster, "c1") == 0 && strcmp(path, "/tables/t1") == 0);
  EXPECT_ERR(-1, vdb_set_cluster_table("/vexa/", cluster, path));
  hb_repl_desc_t desc = NULL;
  EXPECT_ERR(0, hb_create_repl_desc(&desc));
  EXPECT_ERR(0, SetRefreshNow(desc, true));
  EXPECT_ERR(0, hb_repl_desc_destroy(desc));

  hb_connection_t connection = NULL;
  hb_admin_t admin = NULL;
  hb_columndesc family = NULL;
  EXPECT_ERR(0, hb_connection_create(NULL, NULL, &connection));
  EXPECT_ERR(0, hb_admin_create(connection, &admin));
  EXPECT_ERR(0, hb_coldesc_create((const byte_t*)"f", 1, &family));
  EXPECT_ERR(0, hb_admin_table_create(admin, NULL, "/t1", &family, 1));
  /* These two are for C++ programs, and may change errno. */
  EXPECT(vdb_admin_table_set_as_olt(admin, NULL, "/t1") == 0);
  void *client = NULL, *table = NULL;
  /* Fills both buffers again, which held "c1" and its path, for the calls below. */
  EXPECT_ERR(0, vdb_set_cluster_table("/t1", cluster, path));
  EXPECT(vdb_set_client_inode(cluster, path, &client, &table) == 0);
  EXPECT(client && table);
  if (table) CloseInode(client, table, true);
  /* Both pointers are still set from the first call, so this shows that a failure clears them. The
     table must be closed before that. */
  EXPECT_ERR(ENOENT, vdb_set_client_inode(cluster, "/none", &client, &table));
  EXPECT(!client && !table);
  EXPECT_ERR(0, hb_coldesc_destroy(family));
  EXPECT_ERR(0, hb_admin_destroy(admin, NULL, NULL));
  EXPECT_ERR(0, hb_connection_destroy(connection));
}

int main(void) {
  TestMutations();
  TestTables();
  TestLog();
  if (failures == 0) printf("all passed\n");
  return failures != 0;
}
