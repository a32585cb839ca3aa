/* Tables through the C API, as a C program uses it: rows are put, read, scanned, changed and
 * deleted, and results are read after everything else has gone. */
#define _GNU_SOURCE
#include <errno.h>
#include <hbase.h>
#include <hdfs.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "tests/support/c_test.h"

/* Drives the asynchronous C API on one table and makes its callbacks something to wait for. A
   request carries a pointer to an Answer; the callback stores the error and the results there
   through Tell(), and the test blocks in Await() until enough calls have come. The order in main()
   matters, since later tests use the table, the rows and the texts in `values` that earlier ones
   left. TEXT stands for two arguments, a pointer and a length, and evaluates its own argument
   twice. */
#define TEXT(s) (const byte_t*)(s), strlen(s)
static const char table[] = "/rows";

/* ---- What callbacks bring */

typedef struct {
  pthread_mutex_t mutex;
  pthread_cond_t changed;
  /* Counts all calls since the Answer was made. Await() takes this total, not the number of
     further calls. */
  int calls;
  /* The last error that came. A success doesn't clear it. */
  int err;
  /* Tell() copies without checking the number, so this must hold the largest batch that is asked
     for, the 70 rows of TestScans(). */
  hb_result_t results[100];
  size_t numResults;
} Answer;
#define NO_ANSWER {PTHREAD_MUTEX_INITIALIZER, PTHREAD_COND_INITIALIZER, 0, 0, {NULL}, 0}

/* Copies the handles, not what they refer to: the test that waits becomes the owner of the results
   and destroys them. */
static void Tell(Answer* answer, int err, hb_result_t* results, size_t numResults) {
  pthread_mutex_lock(&answer->mutex);
  ++answer->calls;
  if (err) answer->err = err;
  for (size_t i = 0; i < numResults; ++i) answer->results[i] = results[i];
  answer->numResults = numResults;
  /* Signalled with the mutex held, because the Answer is often on the waiter's stack. Await()
     can't return, and the Answer can't go away, before the unlock. */
  pthread_cond_signal(&answer->changed);
  pthread_mutex_unlock(&answer->mutex);
}

/* Waits for that many calls, and returns the error. */
static int Await(Answer* answer, int calls) {
  pthread_mutex_lock(&answer->mutex);
  while (answer->calls < calls) pthread_cond_wait(&answer->changed, &answer->mutex);
  const int err = answer->err;
  pthread_mutex_unlock(&answer->mutex);
  return err;
}

/* Destroys the mutation, so nobody may touch it once it has been sent. The comparison gives 1 or
   0, and a missing result is thus not stored. */
static void WhenChanged(int32_t err, hb_client_t client, hb_mutation_t mutation, hb_result_t result,
                        void* answer) {
  (void)client;
  if (mutation) hb_mutation_destroy(mutation);
  Tell(answer, err, &result, result != NULL);
}
/* Destroys the get like WhenChanged() does the mutation. It can be NULL, as TestGets() sends one. */
static void WhenRead(int32_t err, hb_client_t client, hb_get_t get, hb_result_t result,
                     void* answer) {
  (void)client;
  if (get) hb_get_destroy(get);
  Tell(answer, err, &result, result != NULL);
}
/* The number isn't passed in, so 3 has to match the only multiget, in TestGets(), which also
   destroys the request itself. */
static void WhenAllRead(int32_t err, hb_client_t client, hb_multiget_t get, hb_result_t* results,
                        void* answer) {
  (void)client;
  (void)get;
  Tell(answer, err, results, results ? 3 : 0);
}
/* The scanner stays, as the same one is asked for the next batch. */
static void WhenScanned(int32_t err, hb_scanner_t scanner, hb_result_t* results, size_t numResults,
                        void* answer) {
  (void)scanner;
  Tell(answer, err, results, numResults);
}
/* For clients, admins and scanners, and for flushes. */
static void WhenDone(int32_t err, void* handle, void* answer) {
  (void)handle;
  Tell(answer, err, NULL, 0);
}

/* ---- Helpers */

static int Send(hb_client_t client, hb_mutation_t mutation, hb_result_t* result) {
  /* Both answers in this function are on its stack, so it has to wait for their callbacks before
     it returns. */
  Answer answer = NO_ANSWER;
  EXPECT_ERR(0, hb_mutation_set_table(mutation, table, strlen(table)));
  EXPECT_ERR(0, hb_mutation_send(client, mutation, WhenChanged, &answer));
  if (!result) { /* it would wait for other rows */
    Answer flushed = NO_ANSWER;
    EXPECT_ERR(0, hb_client_flush(client, WhenDone, &flushed));
    EXPECT_ERR(0, Await(&flushed, 1));
  }
  /* Changes that return a result, such as increments, are answered without a flush. */
  const int err = Await(&answer, 1);
  if (result) *result = answer.results[0];
  return err;
}

/* The caller has to send what it gets, for WhenRead() is what destroys it. */
static hb_get_t Get(const char* key) {
  hb_get_t get = NULL;
  EXPECT_ERR(0, hb_get_create(TEXT(key), &get));
  EXPECT_ERR(0, hb_get_set_table(get, table, strlen(table)));
  return get;
}

/* Uses up `get`; the result belongs to the caller. */
static hb_result_t Read(hb_client_t client, hb_get_t get) {
  Answer answer = NO_ANSWER;
  EXPECT_ERR(0, hb_get_send(client, get, WhenRead, &answer));
  EXPECT_ERR(0, Await(&answer, 1));
  return answer.results[0];
}

static size_t NumCells(hb_result_t result) {
  /* If the call fails, 1000 is returned, which no test expects. A 0 could pass for an empty row. */
  size_t count = 1000;
  EXPECT_ERR(0, hb_result_get_cell_count(result, &count));
  return count;
}

/* Whether a column of the family "f" has this value. */
static int Has(hb_result_t result, const char* qualifier, const char* value) {
  /* A missing column counts as "no", just like another value. Values don't end in a zero byte, so
     the lengths are compared before the bytes. */
  const hb_cell_t* cell = NULL;
  return hb_result_get_cell(result, TEXT("f"), TEXT(qualifier), &cell) == 0 &&
         cell->value_len == strlen(value) && memcmp(cell->value, value, cell->value_len) == 0;
}

/* The cell points to the caller's strings, which must outlive its use. The largest timestamp
   stands for the latest version. */
static hb_cell_t Cell(const char* qualifier, const char* value) {
  hb_cell_t cell = {0};
  cell.family = (byte_t*)"f";
  cell.family_len = 1;
  cell.qualifier = (byte_t*)qualifier;
  cell.qualifier_len = strlen(qualifier);
  cell.value = (byte_t*)value;
  cell.value_len = strlen(value);
  cell.ts = INT64_MAX;
  return cell;
}

/* ---- Tests */

static void TestTables(hb_connection_t connection) {
  hb_admin_t admin = NULL;
  hb_columndesc family = NULL;
  EXPECT_ERR(0, hb_admin_create(connection, &admin));
  EXPECT_ERR(EINVAL, hb_admin_table_exists(admin, NULL, NULL));
  /* Also makes sure that the table isn't there yet, or creating it below would prove nothing. */
  EXPECT_ERR(ENOENT, hb_admin_table_exists(admin, NULL, table));
  EXPECT_ERR(0, hb_coldesc_create(TEXT("f"), &family));
  EXPECT_ERR(0, hb_coldesc_set_maxversions(family, 3));
  EXPECT_ERR(0, hb_admin_table_create(admin, NULL, table, &family, 1));
  EXPECT_ERR(EEXIST, hb_admin_table_create(admin, NULL, table, &family, 1));
  /* A table's name is a path in the file system, so a plain directory takes the name as well. */
  hdfsFS fs = hdfsConnect("default", 0);
  EXPECT_ERR(0, hdfsCreateDirectory(fs, "/folder"));
  EXPECT_ERR(EEXIST, hb_admin_table_create(admin, NULL, "/folder", &family, 1));
  hdfsDisconnect(fs);
  hb_coldesc_destroy(family);
  EXPECT_ERR(0, hb_coldesc_create(TEXT("g"), &family));
  EXPECT_ERR(0, hb_admin_table_add_column_family(admin, NULL, table, family));
  /* Later tests count cells of "g" too, which holds only as long as this time to live hasn't run
     out. */
  EXPECT_ERR(0, hb_coldesc_set_ttl(family, 60));
  EXPECT_ERR(0, hb_admin_table_modify_column_family(admin, NULL, table, family));
  hb_coldesc_destroy(family);
  EXPECT_ERR(0, hb_admin_table_enabled(admin, NULL, table));
  EXPECT_ERR(0, hb_admin_table_disable(admin, NULL, table));
  /* A disabled table has an answer of its own, neither 0 nor a positive errno value. It's enabled
     again because all that follows needs it. */
  EXPECT_ERR(-10001, hb_admin_table_enabled(admin, NULL, table));
  EXPECT_ERR(0, hb_admin_table_enable(admin, NULL, table));
  Answer gone = NO_ANSWER;
  EXPECT_ERR(0, hb_admin_destroy(admin, WhenDone, &gone));
  EXPECT_ERR(0, Await(&gone, 1));
}

enum { kNumRows = 250 };
/* Eight bytes are enough for "row249" and its final zero. TestScans() and HasAll() compare with
   `values`, which TestPuts() fills. */
static char keys[kNumRows][8], values[kNumRows][8];

static void TestPuts(hb_client_t client) {
  /* Static, because the function waits only for the flush: a callback that came late would
     otherwise write to a stack frame that is gone. */
  static Answer answer = NO_ANSWER;
  Answer flushed = NO_ANSWER;
  for (int i = 0; i < kNumRows; ++i) {
    snprintf(keys[i], sizeof keys[i], "row%03d", i);
    snprintf(values[i], sizeof values[i], "%d", i);
    hb_put_t put = NULL;
    EXPECT_ERR(0, hb_put_create(TEXT(keys[i]), &put));
    EXPECT_ERR(0, hb_mutation_set_table(put, table, strlen(table)));
    EXPECT_ERR(0, hb_put_add_column(put, TEXT("f"), TEXT("number"), TEXT(values[i])));
    EXPECT_ERR(0, hb_put_add_column(put, TEXT("g"), TEXT("kind"), TEXT(i % 2 ? "odd" : "even")));
    EXPECT_ERR(0, hb_mutation_send(client, put, WhenChanged, &answer));
  }
  /* The callback also comes for a row without cells. */
  hb_put_t empty = NULL;
  EXPECT_ERR(0, hb_put_create(TEXT("empty"), &empty));
  EXPECT_ERR(0, hb_mutation_set_table(empty, table, strlen(table)));
  EXPECT_ERR(0, hb_mutation_send(client, empty, WhenChanged, &answer));

  EXPECT_ERR(0, hb_client_flush(client, WhenDone, &flushed));
  EXPECT_ERR(0, Await(&flushed, 1));
  /* Looks at the count without Await(), which would wait for missing calls and so hide that the
     flush came too early. */
  pthread_mutex_lock(&answer.mutex);
  EXPECT(answer.calls == kNumRows + 1); /* the flush comes after all of them */
  EXPECT(answer.err == 0);
  pthread_mutex_unlock(&answer.mutex);
}

static void TestGets(hb_client_t client) {
  hb_result_t result = Read(client, Get("row007"));
  const byte_t* key = NULL;
  size_t length = 0;
  EXPECT_ERR(0, hb_result_get_key(result, &key, &length));
  EXPECT(length == 6 && memcmp(key, "row007", 6) == 0);
  /* One cell in "f" and one in "g". The name "kind" exists only in "g", so it isn't found in "f"
     below, and index 2 is just past the end. */
  EXPECT(NumCells(result) == 2 && Has(result, "number", "7"));
  const hb_cell_t* cell = NULL;
  EXPECT_ERR(ENOENT, hb_result_get_cell(result, TEXT("f"), TEXT("kind"), &cell));
  EXPECT_ERR(ERANGE, hb_result_get_cell_at(result, 2, &cell));
  hb_result_destroy(result);

  hb_get_t get = Get("row007");
  /* No qualifier means the whole family. */
  EXPECT_ERR(0, hb_get_add_column(get, TEXT("g"), NULL, 0));
  result = Read(client, get);
  EXPECT(NumCells(result) == 1);
  hb_result_destroy(result);

  get = Get("row007");
  /* A refused filter leaves the get usable: the same one takes a good filter below and is sent. */
  EXPECT_ERR(EINVAL, hb_get_set_filter(get, (const byte_t*)"nonsense(", 9));
  EXPECT_ERR(EINVAL, hb_get_set_filter(get, (const byte_t*)"x", -1));
  const char filter[] = "QualifierFilter(=, 'binary:kind')";
  EXPECT_ERR(0, hb_get_set_filter(get, (const byte_t*)filter, (int32_t)strlen(filter)));
  result = Read(client, get);
  EXPECT(NumCells(result) == 1);
  hb_result_destroy(result);

  /* Not in the order of the keys, and one row doesn't exist. Results come in the order of the
     request, so row200 is first. */
  const byte_t* rows[] = {(const byte_t*)"row200", (const byte_t*)"none", (const byte_t*)"row003"};
  const size_t lengths[] = {6, 4, 6};
  hb_multiget_t many = NULL;
  Answer answer = NO_ANSWER;
  EXPECT_ERR(0, hb_multiget_create(rows, lengths, 3, &many));
  EXPECT_ERR(EINVAL, hb_multiget_set_row(many, 3, rows[0], 6));
  EXPECT_ERR(0, hb_multiget_set_table(many, table, strlen(table)));
  EXPECT_ERR(0, hb_multiget_send(client, many, WhenAllRead, &answer));
  EXPECT_ERR(0, Await(&answer, 1));
  hb_multiget_destroy(many);
  EXPECT(Has(answer.results[0], "number", "200") && Has(answer.results[2], "number", "3"));
  /* A row that doesn't exist is no error but a result without cells, which has to be destroyed
     like the others. */
  EXPECT(NumCells(answer.results[1]) == 0);
  const hb_cell_t** cells = NULL;
  size_t numCells = 1;
  EXPECT_ERR(0, hb_result_get_cells(answer.results[1], &cells, &numCells));
  EXPECT(cells != NULL && numCells == 0);
  for (int i = 0; i < 3; ++i) hb_result_destroy(answer.results[i]);

  /* Refused requests call back as well. */
  Answer refused = NO_ANSWER;
  /* Without a callback the error can only be returned. With one, the call returns 0 and the error
     arrives there. */
  EXPECT_ERR(EINVAL, hb_get_send(client, NULL, NULL, NULL));
  EXPECT_ERR(0, hb_get_send(client, NULL, WhenRead, &refused));
  EXPECT_ERR(EINVAL, Await(&refused, 1));
  get = Get("row007");
  /* Tell() would keep the old EINVAL if the next request succeeded, so it's cleared here. The
     count goes on, hence the wait for 2. */
  refused.err = 0;
  EXPECT_ERR(0, hb_get_set_table(get, "/nowhere", 8));
  EXPECT_ERR(0, hb_get_send(client, get, WhenRead, &refused));
  EXPECT_ERR(ENOENT, Await(&refused, 2));
}

static char names[kNumRows][8];

static void* HasAll(void* result) {
  for (int i = 0; i < kNumRows; ++i) EXPECT(Has(result, names[i], values[i]));
  return NULL;
}

/* Each of many columns is found, whatever else has its name, and the newest version of it. */
static void TestManyColumns(hb_client_t client) {
  hb_mutation_t change = NULL;
  hb_get_t get = Get("wide");
  EXPECT_ERR(0, hb_get_set_num_versions(get, 2));
  EXPECT_ERR(0, hb_put_create(TEXT("wide"), &change));
  for (int i = 0; i < kNumRows; ++i) {
    /* 7 and 250 have no common factor, so each place comes up exactly once: 0, 7, ... 245, then 2,
       9 and so on. */
    const int place = i * 7 % kNumRows; /* not in order */
    snprintf(names[place], sizeof names[place], "c%d", place);
    const byte_t* const name = (const byte_t*)names[place];
    const size_t length = strlen(names[place]);
    EXPECT_ERR(0, hb_put_add_ts_column(change, TEXT("f"), name, length, TEXT("old"), 1));
    EXPECT_ERR(0, hb_put_add_ts_column(change, TEXT("f"), name, length, TEXT(values[place]), 2));
    /* The same name in the other family, which a search in "f" must not return. */
    EXPECT_ERR(0, hb_put_add_column(change, TEXT("g"), name, length, TEXT("other")));
    /* Asking for a column twice must not bring its cells twice; the count below would show it. */
    for (int twice = 0; twice < 2; ++twice) {
      EXPECT_ERR(0, hb_get_add_column(get, TEXT("f"), name, length));
    }
    if (i % 2) EXPECT_ERR(0, hb_get_add_column(get, TEXT("g"), name, length));
  }
  EXPECT_ERR(0, Send(client, change, NULL));
  hb_result_t result = Read(client, get);
  /* Two versions of 250 columns in "f" and one of 125 in "g": 625. */
  EXPECT(NumCells(result) == 2 * kNumRows + kNumRows / 2);
  /* "c" is how all the names begin, but no column is called just that. */
  EXPECT(!Has(result, "c", "old"));
  pthread_t threads[4];
  /* Several threads may search one result at the same time. */
  for (int i = 0; i < 4; ++i) EXPECT_ERR(0, pthread_create(&threads[i], NULL, HasAll, result));
  for (int i = 0; i < 4; ++i) EXPECT_ERR(0, pthread_join(threads[i], NULL));
  hb_result_destroy(result);
}

static void TestScans(hb_client_t client) {
  hb_scanner_t scanner = NULL;
  EXPECT_ERR(0, hb_scanner_create(client, &scanner));
  EXPECT_ERR(0, hb_scanner_set_table(scanner, table, strlen(table)));
  /* The start row is included and the end row isn't: row010 to row239, 230 rows, which takes at
     least four batches of up to 70. */
  EXPECT_ERR(0, hb_scanner_set_start_row(scanner, TEXT("row010")));
  EXPECT_ERR(0, hb_scanner_set_end_row(scanner, TEXT("row240")));
  EXPECT_ERR(0, hb_scanner_set_num_max_rows(scanner, 70));
  EXPECT_ERR(0, hb_scanner_add_column(scanner, TEXT("f"), TEXT("number")));
  int next = 10;
  for (;;) {
    Answer answer = NO_ANSWER;
    EXPECT_ERR(0, hb_scanner_next(scanner, WhenScanned, &answer));
    EXPECT_ERR(0, Await(&answer, 1));
    /* An empty batch without an error is the end of the scan. */
    if (answer.numResults == 0) break;
    EXPECT(answer.numResults <= 70);
    for (size_t i = 0; i < answer.numResults; ++i, ++next) {
      EXPECT(next < 240 && Has(answer.results[i], "number", values[next % kNumRows]));
      EXPECT(NumCells(answer.results[i]) == 1);
      hb_result_destroy(answer.results[i]);
    }
  }
  EXPECT(next == 240);
  /* The limit can't be changed any more once the scan has begun. */
  EXPECT_ERR(EINVAL, hb_scanner_set_num_max_rows(scanner, 7));
  Answer closed = NO_ANSWER;
  EXPECT_ERR(0, hb_scanner_destroy(scanner, WhenDone, &closed));
  EXPECT_ERR(0, Await(&closed, 1));
}

static void TestOtherChanges(hb_client_t client) {
  hb_mutation_t change = NULL;
  hb_result_t result = NULL;
  hb_cell_t cell = Cell("counter", "");
  for (int i = 1; i <= 2; ++i) {
    EXPECT_ERR(0, hb_increment_create(TEXT("row001"), &change));
    EXPECT_ERR(EINVAL, hb_put_add_cell(change, &cell)); /* it's no put */
    /* The amount is the last argument; the cell only names the column, and its value is empty. */
    EXPECT_ERR(0, hb_increment_add_column(change, &cell, 21));
    EXPECT_ERR(0, Send(client, change, &result));
    const hb_cell_t* counter = NULL;
    int64_t value = 0;
    EXPECT_ERR(0, hb_result_get_cell(result, TEXT("f"), TEXT("counter"), &counter));
    /* The counter is eight bytes in the machine's own order, so they are copied without swapping.
       It's 21 the first time and 42 the second. */
    if (counter && counter->value_len == sizeof value) memcpy(&value, counter->value, sizeof value);
    EXPECT(value == 21 * i);
    hb_result_destroy(result);
  }
  cell = Cell("number", "st");
  EXPECT_ERR(0, hb_append_create(TEXT("row001"), &change));
  EXPECT_ERR(0, hb_append_add_column(change, &cell));
  EXPECT_ERR(0, Send(client, change, &result));
  /* TestPuts() stored "1", and appending "st" makes "1st". */
  EXPECT(Has(result, "number", "1st"));
  hb_result_destroy(result);

  EXPECT_ERR(0, hb_delete_create(TEXT("row001"), &change));
  EXPECT_ERR(0, hb_delete_add_column(change, TEXT("f"), TEXT("number"), INT64_MAX));
  EXPECT_ERR(EINVAL, hb_delete_add_column_exact(change, TEXT("f"), TEXT("counter"), 5));
  EXPECT_ERR(EINVAL, hb_put_add_cell(change, &cell)); /* it would be deleted */
  EXPECT_ERR(0, Send(client, change, NULL));
  result = Read(client, Get("row001"));
  /* What's left is the counter and "kind". The older "1" must not come back either. */
  EXPECT(NumCells(result) == 2 && !Has(result, "number", "1st"));
  hb_result_destroy(result);

  EXPECT_ERR(0, hb_delete_create(TEXT("row001"), &change));
  /* -1 is accepted where the version 5 was refused. This delete is never sent, so no callback
     destroys it. */
  EXPECT_ERR(0, hb_delete_add_column_exact(change, TEXT("f"), TEXT("counter"), -1));
  EXPECT_ERR(0, hb_mutation_destroy(change));
  /* A delete that names no columns takes the whole row. */
  EXPECT_ERR(0, hb_delete_create(TEXT("row001"), &change));
  EXPECT_ERR(0, hb_mutation_set_bufferable(change, false));
  EXPECT_ERR(0, Send(client, change, NULL));
  result = Read(client, Get("row001"));
  EXPECT(NumCells(result) == 0);
  hb_result_destroy(result);
}

/* ---- Forked children */

typedef struct {
  hb_connection_t connection;
  hb_client_t client;
  hb_admin_t admin;
  hb_scanner_t scanner;
} Handles;

/* The calls fail at once, and nothing calls back: `answer` would count it. */
static void UseParentsHandles(void* handles) {
  /* These handles still belong to the parent, which goes on using them after the fork. In the
     child each call that needs one returns ESTALE, even those that would destroy it, while a put
     can be made since it needs no connection. */
  const Handles* parents = handles;
  Answer answer = NO_ANSWER;
  hb_put_t put = NULL;
  hb_connection_t another = NULL;
  EXPECT_ERR(0, hb_put_create(TEXT("row"), &put));
  EXPECT_ERR(0, hb_mutation_set_table(put, table, strlen(table)));
  EXPECT_ERR(ESTALE, hb_mutation_send(parents->client, put, WhenChanged, &answer));
  EXPECT_ERR(ESTALE, hb_get_send(parents->client, Get("row"), WhenRead, &answer));
  EXPECT_ERR(ESTALE, hb_scanner_next(parents->scanner, WhenScanned, &answer));
  EXPECT_ERR(ESTALE, hb_scanner_destroy(parents->scanner, WhenDone, &answer));
  EXPECT_ERR(ESTALE, hb_client_flush(parents->client, WhenDone, &answer));
  EXPECT_ERR(ESTALE, hb_client_destroy(parents->client, WhenDone, &answer));
  EXPECT_ERR(ESTALE, hb_admin_table_exists(parents->admin, NULL, table));
  EXPECT_ERR(ESTALE, hb_admin_repl_list_replica(parents->admin, table, false, NULL, NULL));
  EXPECT_ERR(ESTALE, hb_admin_destroy(parents->admin, WhenDone, &answer));
  EXPECT_ERR(ESTALE, hb_connection_destroy(parents->connection));
  /* Not even a new connection can be made in the child. */
  EXPECT_ERR(ESTALE, hb_connection_create(NULL, NULL, &another));
  EXPECT(answer.calls == 0);
}

static void TestForking(hb_connection_t connection, hb_client_t client) {
  Handles handles = {.connection = connection, .client = client};
  EXPECT_ERR(0, hb_admin_create(connection, &handles.admin));
  EXPECT_ERR(0, hb_scanner_create(client, &handles.scanner));
  EXPECT_ERR(0, hb_scanner_set_table(handles.scanner, table, strlen(table)));
  InForkedChild(UseParentsHandles, &handles);
  Answer gone = NO_ANSWER;
  /* The child's attempts must have left the parent's handles working. One Answer serves both
     calls, so it waits for two. */
  EXPECT_ERR(0, hb_scanner_destroy(handles.scanner, WhenDone, &gone));
  EXPECT_ERR(0, hb_admin_destroy(handles.admin, WhenDone, &gone));
  EXPECT_ERR(0, Await(&gone, 2));
}

static void TestLog(void) {
  FILE* log = tmpfile(); /* stays open, for the library goes on writing */
  char text[1000] = "";
  hb_log_set_stream(log);
  hb_log_message(HBASE_LOG_LEVEL_WARN, 7, "f.c", "F", hb_format_log_message("%d cups", 3));
  fflush(log);
  rewind(log);
  /* One byte less is read than there is room for, so the text keeps a final zero for strstr(). */
  EXPECT(fread(text, 1, sizeof text - 1, log) > 0 && strstr(text, "@f.c(F#7): 3 cups\n"));
  EXPECT(strstr(text, " WARN  ") != NULL);
  /* C demands a seek between reading a stream and writing to it, and later messages belong after
     the first. */
  fseek(log, 0, SEEK_END);
  hb_log_set_level(HBASE_LOG_LEVEL_TRACE);
  /* 9 is no level, and it leaves the one set before. */
  hb_log_set_level((HBaseLogLevel)9);
  EXPECT(hb_log_get_level() == HBASE_LOG_LEVEL_TRACE);
}

int main(void) {
  hb_connection_t connection = NULL;
  hb_client_t client = NULL;
  EXPECT_ERR(0, hb_connection_create(NULL, NULL, &connection));
  if (!connection) return 1;
  TestTables(connection);
  EXPECT_ERR(0, hb_client_create(connection, &client));
  TestPuts(client);
  TestGets(client);
  TestManyColumns(client);
  TestScans(client);
  TestOtherChanges(client);
  TestForking(connection, client);

  /* Read now but checked after the client and the connection are gone, since a result must not
     depend on them. */
  hb_result_t last = Read(client, Get("row042"));
  Answer gone = NO_ANSWER;
  EXPECT_ERR(0, hb_client_destroy(client, WhenDone, &gone));
  EXPECT_ERR(0, Await(&gone, 1));
  EXPECT_ERR(0, hb_connection_destroy(connection));
  EXPECT(Has(last, "number", "42"));
  EXPECT_ERR(0, hb_result_destroy(last));

  /* Goes last, as it redirects the library's log for the rest of the process. */
  TestLog();
  if (failures == 0) printf("all passed\n");
  return failures != 0;
}
