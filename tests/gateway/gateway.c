/*
 * A small object-store gateway. Like the platform's, it loads the library at run time and finds its
 * calls by the names of their tables and their positions there. The types that it needs are
 * declared again here, so that it notices when calls are moved or changed.
 *
 *   vexa-gateway LIBRARY
 *
 * reads orders from standard input, one in each line, and answers with a line that begins with an
 * errno:
 *
 *   account NAME | unaccount NAME
 *   bucket ACCOUNT ID PARENT NAME       PARENT "-": the cluster chooses it
 *   unbucket NAME
 *   open PATH                           chooses the bucket for the orders below, which work on 64
 *                                       objects at a time
 *   store COUNT                         tells how many objects were stored and how many failed
 *   delete EVERY                        deletes the failed ones, and every n-th of the stored ones;
 *                                       tells how many objects it couldn't delete
 *   check                               tells how many objects should exist, how many rows exist,
 *                                       and how many of those lead to an object with the right
 *                                       content
 */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <semaphore.h>
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/types.h>
#include <sys/uio.h>
#include <unistd.h>

/* ---- The library's calls ---- */

typedef void Done(void* arg, int err);
/* The library reads and writes these structs directly, so the order and width of their fields have
   to match its own. The compiler can't check that. */
struct Id {
  uint32_t container, inode, unique;
};
struct Walked {
  const char* rest;
  struct Id id;
  uint32_t type;
  uint64_t numbers[4];
};
struct Cell {
  struct {
    const char* bytes;
    size_t size;
  } row, family, column, value;
  int64_t time, flags;
  void* reserved;
};
struct Row {
  const char* key;
  size_t keySize;
  struct Cell** cells;
  size_t cellCount;
};
/* The library fills this in. The arrays under `rows` last until the completion returns, so
   TakeRows copies what it needs. */
struct Rows {
  struct Row* rows;
  int count;
  void* arg;
  uint64_t schema;
};
struct Version {
  void* arg;
  struct iovec id;
  uint64_t schema;
};

static int (*initSecurity)(bool server);
static void (*initStats)(uint64_t* stats);
static void (*getPages)(int wanted, uint64_t* pages, int* count, Done*, void*);

static int (*initAsync)(int threads);
static void (*fileRead)(uint64_t file, struct iovec*, int, off_t, ssize_t*, Done*, void*);
static void (*fileWrite)(uint64_t file, struct iovec*, int, off_t, ssize_t*, bool flush, Done*,
                         void*);
static void (*fileClose)(uint64_t file, Done*, void*);
static void (*getCluster)(const char* name, bool, uint64_t* cluster, Done*, void*);
static void (*createObject)(uint64_t cluster, uint32_t container, struct Id* parent, int type,
                            int subType, int compression, int64_t chunk, int64_t chunkSize,
                            struct Id*, uint64_t* snapshot, Done*, void*);
static void (*openId)(uint64_t cluster, struct Id*, int flags, uint64_t* file, void* user, Done*,
                      void*);
static void (*syncFile)(uint64_t file, struct Id*, struct Id* parent, int64_t blocks, uint64_t*,
                        uint64_t*, uint64_t*, uint64_t* size, Done*, void*);
static void (*deleteId)(uint64_t cluster, struct Id*, uint64_t snapshot, Done*, void*);
static void (*createBucket)(uint64_t cluster, const char* parent, const char* name,
                            const char* domain, const char* account, uint32_t accountId, bool worm,
                            uint64_t owner, bool* coded, char** why, Done*, void*);
static void (*removeBucket)(uint64_t cluster, const char* name, const char* domain, char** why,
                            Done*, void*);
static void (*createAccount)(uint64_t cluster, const char* domain, const char* name,
                             const void* properties, int size, char** why, Done*, void*);
static void (*deleteAccount)(uint64_t cluster, const char* domain, const char* name, char** why,
                             Done*, void*);
static void (*walkPath)(uint64_t cluster, const char* path, int, int, int skipCache, int,
                        struct Walked*, void* user, Done*, void*);

static int32_t (*connectTables)(void*, void*, uint64_t* connection, uint64_t* cluster);
static int32_t (*createTables)(uint64_t connection, uint64_t* tables);
static int32_t (*putSetTable)(uint64_t put, const struct iovec* table);
static int32_t (*putAddColumn)(uint64_t put, const struct iovec* family, const struct iovec* column,
                               const struct iovec* value);
static int32_t (*createScanner)(uint64_t tables, uint64_t* scanner);
static int32_t (*destroyScanner)(uint64_t scanner, void (*)(int32_t, void*, void*), void*);
static int32_t (*scannerSetTable)(uint64_t scanner, const struct iovec* table);
static int32_t (*scannerNext)(uint64_t scanner, void* arg, struct Rows*);
static int32_t (*deleteSetTable)(uint64_t deletion, const struct iovec* table);
static int32_t (*sendDelete)(uint64_t tables, uint64_t deletion, void* arg, struct Rows*);

static void (*initObjectRows)(void);
static int32_t (*createPut)(const struct iovec* key, uint64_t* put);
static int32_t (*sendPut)(uint64_t tables, uint64_t put, struct Version*, void* arg);
static int32_t (*createDelete)(const struct iovec* key, uint64_t* deletion);

typedef void (*Slot)(void);

/* dlsym gives the address of the table itself, so slots can be written as well as read. Without a
   table the program ends here. */
static Slot* FindTable(void* library, const char* name) {
  Slot* const table = dlsym(library, name);
  if (table) return table;
  fprintf(stderr, "%s\n", dlerror());
  exit(1);
}

static void Ended(void* arg, int err);

/* The cast takes the type from the pointer's declaration, so a wrong position still compiles, and
   the call then reaches another function with the wrong arguments. Change declaration and position
   together. */
#define FIND(call, table, position) call = (__typeof__(call))(table)[position]
static void FindCalls(void* library) {
  Slot* const rpc = FindTable(library, "gniRpcCalls");
  FIND(initSecurity, rpc, 0);
  FIND(initStats, FindTable(library, "gniZELKStatsCalls"), 0);
  FIND(getPages, FindTable(library, "gniSharedMemoryCalls"), 0);
  /* Slot 0 of this table and of the three below is written, not read: calls such as sendPut get a
     worker but no function to call, and their completion arrives through the slot. */
  FindTable(library, "gniProxyCalls")[0] = (Slot)Ended;

  Slot* const files = FindTable(library, "gniFileClientCalls");
  files[0] = (Slot)Ended;
  FIND(initAsync, files, 1);
  FIND(fileRead, files, 3);
  FIND(fileWrite, files, 4);
  FIND(fileClose, files, 5);
  FIND(getCluster, files, 6);
  FIND(createObject, files, 7);
  FIND(openId, files, 8);
  FIND(syncFile, files, 11);
  FIND(deleteId, files, 13);
  FIND(createBucket, files, 14);
  FIND(removeBucket, files, 15);
  FIND(createAccount, files, 16);
  FIND(deleteAccount, files, 17);
  FIND(walkPath, files, 20);

  Slot* const tables = FindTable(library, "gniVdbCalls");
  tables[0] = (Slot)Ended;
  FIND(connectTables, tables, 1);
  FIND(createTables, tables, 5);
  FIND(putSetTable, tables, 22);
  FIND(putAddColumn, tables, 25);
  FIND(createScanner, tables, 47);
  FIND(destroyScanner, tables, 48);
  FIND(scannerSetTable, tables, 49);
  FIND(scannerNext, tables, 59);
  FIND(deleteSetTable, tables, 62);
  FIND(sendDelete, tables, 65);

  Slot* const rows = FindTable(library, "gniVdbMsiCalls");
  rows[0] = (Slot)Ended;
  FIND(initObjectRows, rows, 1);
  FIND(createPut, rows, 3);
  FIND(sendPut, rows, 6);
  FIND(createDelete, rows, 7);
}

/* ---- Threads that wait for the library ---- */

struct Worker {
  /* Counts completions, so one that comes before Await isn't lost. A worker may have just one call
     under way, as `err` holds one result. */
  sem_t ended;
  int err;
  struct Rows* rows; /* have to be read before the completion returns */
  pthread_t thread;
};

static void TakeRows(const struct Rows* rows);

/* Completes a call, on whatever thread the library uses. The post has to be last: it lets the
   waiting thread read the results, drop its arguments and reuse the worker. */
static void Ended(void* arg, int err) {
  struct Worker* const worker = arg;
  if (worker->rows) TakeRows(worker->rows);
  worker->err = err;
  sem_post(&worker->ended);
}

/* A signal can interrupt sem_wait. To return then would give up arguments on the stack that the
   library may still write to. */
static int Await(struct Worker* worker) {
  while (sem_wait(&worker->ended) != 0) {
  }
  return worker->err;
}

/* Starts a call and waits for it; the value is its errno. The arguments may point to the caller's
   stack, as it lasts until the completion. `worker` is evaluated twice, so it must have no side
   effects. */
#define CALL(worker, call, ...) (call(__VA_ARGS__, Ended, worker), Await(worker))

static uint64_t cluster, connection, tableClient;

/* ---- Objects ---- */

enum { kMost = 1000000, kWorkers = 64, kPage = 131072, kChunk = 262144 };

/* The directory of the objects. A sync that confirms an object needs it. */
static struct Id bucket;
static char olt[5004];

/* StoreObject takes an object from kNone to kStored or kFailed, the delete order turns chosen
   stored ones into kFailed, and DeleteObject turns those into kGone. There is no lock, because
   ForEach hands a number to one worker. */
struct Object {
  struct Id id;
  enum { kNone, kStored, kFailed, kGone } state;
  bool mayBeDeleted; /* a deletion failed, but only its answer may have been lost */
  struct Id listed;  /* the id in its row */
};
static struct Object* objects;
static int count;

/* Sizes at and around the limits of pages and chunks. They follow from the number, so they needn't
   be kept: object 9 has 262145 bytes, one more than a chunk, and object 11 starts over with 1. */
static size_t SizeOf(int number) {
  static const size_t sizes[] = {1,     100,    4096,   8192,       65536,         65537,
                                 kPage, 200000, kChunk, kChunk + 1, 3 * kChunk - 5};
  return sizes[(size_t)number % (sizeof sizes / sizeof *sizes)];
}

/* Makes content from the number and the absolute offset, so that writer and reader get the same
   bytes whatever their pieces are. The shifted terms keep blocks from repeating: in object 1 the
   byte at 0 is 131 and the one at 256 is 1936 mod 256 = 144, where i * 7 alone would give 131
   again. */
static void Fill(int number, size_t offset, char* data, size_t size) {
  for (size_t i = offset; i < offset + size; ++i) {
    *data++ = (char)((size_t)number * 131 + i * 7 + (i >> 8) * 13 + (i >> 16) * 29);
  }
}

/* Writes from a page of the library, which sends it later and takes it back; if there is none, from
 * `buffer`. */
static int WritePiece(struct Worker* worker, int number, uint64_t file, size_t offset, size_t size,
                      char* buffer) {
  uint64_t page = 0;
  int pages = 0;
  const int err = CALL(worker, getPages, 1, &page, &pages);
  const bool behind = !err && pages == 1;
  struct iovec data = {behind ? (void*)(uintptr_t)page : buffer, size};
  Fill(number, offset, data.iov_base, size);
  /* Not looked at here: a short write shows in Write, which compares the size that the sync
     reports. */
  ssize_t written = 0;
  /* Data in `buffer` is flushed at once, because the next piece overwrites it. */
  return CALL(worker, fileWrite, file, &data, 1, (off_t)offset, &written, !behind);
}

/* Once open, the file is closed whatever happens, and an earlier error takes precedence over that
   of the close. */
static int Write(struct Worker* worker, int number, struct Id* id, char* buffer) {
  uint64_t file = 0, ignored;
  int err = CALL(worker, openId, cluster, id, O_CREAT | O_RDWR, &file, NULL);
  if (err) return err;
  const size_t size = SizeOf(number);
  for (size_t at = 0; at < size && !err; at += kPage) {
    /* An object of 200000 bytes goes out in pieces of 131072 and 68928. */
    err = WritePiece(worker, number, file, at, size - at < kPage ? size - at : kPage, buffer);
  }
  /* First sync all chunks, as the sync that confirms the object leaves them out. */
  uint64_t stored = 0;
  if (!err) {
    err = CALL(worker, syncFile, file, NULL, NULL, 0, &ignored, &ignored, &ignored, &stored);
  }
  if (!err && stored != size) err = EBADMSG;
  if (!err) {
    err = CALL(worker, syncFile, file, NULL, &bucket, 0, &ignored, &ignored, &ignored, &ignored);
  }
  const int closed = CALL(worker, fileClose, file);
  return err ? err : closed;
}

#define TEXT(text) {(void*)(text), strlen(text)}

static int PutRow(struct Worker* worker, int number, const struct Id* id) {
  char name[32], value[64], bytes[8];
  /* Seven digits are enough for kMost numbers, and with the leading zeros the keys sort as the
     numbers do. */
  snprintf(name, sizeof name, "object-%07d", number);
  snprintf(value, sizeof value, "%u.%u.%u", id->container, id->inode, id->unique);
  /* Highest byte first: 65537 becomes 0 0 0 0 0 1 0 1. */
  for (int i = 0; i < 8; ++i) bytes[i] = (char)(SizeOf(number) >> (56 - 8 * i));
  const struct iovec key = TEXT(name), table = TEXT(olt), family = TEXT("oltdef"),
                     column = TEXT("fid"), place = TEXT(value), sizeColumn = TEXT("size"),
                     size = {bytes, sizeof bytes};
  uint64_t put = 0;
  int err = createPut(&key, &put);
  if (err) return err;
  putSetTable(put, &table);
  putAddColumn(put, &family, &column, &place);
  putAddColumn(put, &family, &sizeColumn, &size);
  struct Version version = {0};
  err = sendPut(tableClient, put, &version, worker);
  /* An error returned directly is taken for a request that didn't start, so there is no completion
     to wait for. Otherwise `version` has to last until the wait is over. */
  return err ? err : Await(worker);
}

static int DeleteRow(struct Worker* worker, int number) {
  char name[32];
  snprintf(name, sizeof name, "object-%07d", number);
  const struct iovec key = TEXT(name), table = TEXT(olt);
  uint64_t deletion = 0;
  int err = createDelete(&key, &deletion);
  if (err) return err;
  deleteSetTable(deletion, &table);
  struct Rows none = {0};
  err = sendDelete(tableClient, deletion, worker, &none);
  return err ? err : Await(worker);
}

/* The row comes last, so that none is made for an object whose content failed. After a failure at
   any step the object is kFailed, and what exists of it is left to the delete order. */
static void StoreObject(struct Worker* worker, int number, char* buffer) {
  struct Object* const object = &objects[number];
  uint64_t snapshot;
  /* 262145 bytes get a chunk size of 262144, while 262144 bytes get 0. */
  const int64_t chunkSize = SizeOf(number) > kChunk ? kChunk : 0;
  int err = CALL(worker, createObject, cluster, bucket.container, &bucket, 1, 9, 31, 0, chunkSize,
                 &object->id, &snapshot);
  if (!err) err = Write(worker, number, &object->id, buffer);
  if (!err) err = PutRow(worker, number, &object->id);
  object->state = err ? kFailed : kStored;
}

/* The row goes before the object, so that no row is left leading to a deleted object. If a step
   fails, the object stays kFailed, and the next delete order starts again with the row. */
static void DeleteObject(struct Worker* worker, int number, char* buffer) {
  (void)buffer;
  struct Object* const object = &objects[number];
  if (object->state != kFailed) return;
  if (DeleteRow(worker, number)) return;
  /* If the creation failed, the cluster removes what is left by itself. */
  const int err = object->id.container ? CALL(worker, deleteId, cluster, &object->id, 0) : 0;
  const bool hasGone = err == ENOENT || err == ESTALE;
  /* A missing object counts as deleted only after an earlier attempt has failed: if that one timed
     out, ENOENT now means that it had worked. ENOENT at the first attempt leaves the object
     kFailed, so the loss shows in the answer. */
  if (!err || (hasGone && object->mayBeDeleted)) object->state = kGone;
  if (err && !hasGone) object->mayBeDeleted = true;
}

static bool whole[kMost];

/* Opens the object by the id from its row, not by the one remembered from storing, so the row is
   tested as well. Without a row the id is zero, and the object doesn't count as whole. */
static void ReadObject(struct Worker* worker, int number, char* buffer) {
  whole[number] = false;
  struct Id id = objects[number].listed;
  uint64_t file = 0;
  if (!id.container || CALL(worker, openId, cluster, &id, O_RDONLY, &file, NULL)) return;
  /* Work allocates two pages: the first takes what is read, the second what is expected. */
  char* const expected = buffer + kPage;
  size_t at = 0;
  bool same = true;
  for (ssize_t bytes = 1; bytes > 0 && same; at += (size_t)bytes) {
    struct iovec data = {buffer, kPage};
    same = CALL(worker, fileRead, file, &data, 1, (off_t)at, &bytes) == 0;
    Fill(number, at, expected, (size_t)bytes);
    same = same && memcmp(buffer, expected, (size_t)bytes) == 0;
  }
  /* `at` is the number of bytes up to the end of the file, so a file that is too short or too long
     fails here even if its bytes matched. */
  whole[number] = CALL(worker, fileClose, file) == 0 && same && at == SizeOf(number);
}

/* ---- 64 at a time ---- */

static void (*task)(struct Worker*, int number, char* buffer);
static int next, end;

static void* Work(void* arg) {
  char* const buffer = malloc(2 * kPage);
  /* The atomic addition gives a number to one thread. To stop, a thread takes one number past the
     range, so `next` ends up 64 beyond `end`, and ForEach sets it anew. */
  for (int number; (number = __sync_fetch_and_add(&next, 1)) < end;) task(arg, number, buffer);
  free(buffer);
  return NULL;
}

/* Runs `what` for the numbers from `from` up to `count` and returns when the last is done. The
   shared variables have to be set before the threads start, and the joins make the results visible
   to the caller. The workers are static, so rounds can't overlap. */
static void ForEach(void (*what)(struct Worker*, int, char*), int from) {
  static struct Worker workers[kWorkers];
  task = what;
  next = from;
  end = count;
  for (int i = 0; i < kWorkers; ++i) {
    sem_init(&workers[i].ended, 0, 0);
    pthread_create(&workers[i].thread, NULL, Work, &workers[i]);
  }
  for (int i = 0; i < kWorkers; ++i) pthread_join(workers[i].thread, NULL);
}

static int CountOf(int state, int from) {
  int found = 0;
  for (int i = from; i < count; ++i) found += (int)objects[i].state == state;
  return found;
}

/* ---- Orders ---- */

static FILE* answers;
/* Rows found by the present listing, including those that belong to no object. */
static int listed;

/* Called by Ended while the rows still exist. A row always counts in `listed`, but its id is noted
   only if the key is like object-0000012, with a number below `count`, and `fid` holds three
   numbers. Foreign rows therefore show as a count that is too high. */
static void TakeRows(const struct Rows* rows) {
  for (int i = 0; i < rows->count; ++i) {
    const struct Row* const row = &rows->rows[i];
    char name[32], value[64] = "";
    /* Keys and values come with a length and may lack a final zero, hence the precision. */
    snprintf(name, sizeof name, "%.*s", (int)row->keySize, row->key);
    for (size_t c = 0; c < row->cellCount; ++c) {
      const struct Cell* const cell = row->cells[c];
      if (cell->column.size == 3 && memcmp(cell->column.bytes, "fid", 3) == 0) {
        snprintf(value, sizeof value, "%.*s", (int)cell->value.size, cell->value.bytes);
      }
    }
    ++listed;
    int number = -1;
    struct Id id;
    if (sscanf(name, "object-%d", &number) == 1 && number >= 0 && number < count &&
        sscanf(value, "%u.%u.%u", &id.container, &id.inode, &id.unique) == 3) {
      objects[number].listed = id;
    }
  }
}

/* This callback gets the error first and a handle besides, so its arguments are rearranged for
   Ended. */
static void Destroyed(int32_t err, void* handle, void* arg) {
  (void)handle;
  Ended(arg, err);
}

static int ListRows(struct Worker* worker) {
  const struct iovec table = TEXT(olt);
  uint64_t scanner = 0;
  listed = 0;
  /* An id left from an earlier check would let an object pass whose row has gone since. */
  for (int i = 0; i < count; ++i) objects[i].listed = (struct Id){0, 0, 0};
  int err = createScanner(tableClient, &scanner);
  if (err) return err;
  scannerSetTable(scanner, &table);
  /* Ends when a batch adds nothing: after batches of 100, 50 and 0 rows, `listed` is 100, 150 and
     150. Starting from -1 lets the first one run. */
  for (int before = -1; !err && before != listed;) {
    before = listed;
    struct Rows rows = {0};
    /* Makes Ended read the rows. It is cleared after the wait, so that the completion of
       destroyScanner doesn't look at them again. */
    worker->rows = &rows;
    err = scannerNext(scanner, worker, &rows);
    if (!err) err = Await(worker);
    worker->rows = NULL;
  }
  destroyScanner(scanner, Destroyed, worker);
  /* The worker can't be used for another call before this completion. Its result is dropped, and
     `err` keeps that of the scan. */
  Await(worker);
  return err;
}

/* Sets the directory and the row table for the orders that follow. Obey limits a path to 4999
   characters, so with "/olt" and the final zero it just fits the 5004 bytes of `olt`. */
static int OpenBucket(struct Worker* worker, const char* path) {
  struct Walked walked = {0};
  const int err = CALL(worker, walkPath, cluster, path, 1, 0, 1, 0, &walked, NULL);
  bucket = walked.id;
  snprintf(olt, sizeof olt, "%s/olt", path);
  return err;
}

/* Carries out one order and writes one line of answer. An order that no branch takes gets -1000,
   and so does a store that exceeds the table: with 999990 objects, "store 20" is refused. */
static void Obey(struct Worker* worker, const char* order) {
  char one[5000] = "", two[5000] = "", three[5000] = "", rest[5000] = "", *why = NULL;
  int number = 0, err = 0;
  if (sscanf(order, "account %4999[^\n]", one) == 1) {
    err = CALL(worker, createAccount, cluster, "primary", one, "", 0, &why);
  } else if (sscanf(order, "unaccount %4999[^\n]", one) == 1) {
    err = CALL(worker, deleteAccount, cluster, "primary", one, &why);
  } else if (sscanf(order, "bucket %4999s %4999s %4999s %4999[^\n]", one, two, three, rest) == 4) {
    const char* const parent = strcmp(three, "-") == 0 ? NULL : three;
    err = CALL(worker, createBucket, cluster, parent, rest, "primary", one, (uint32_t)atoi(two),
               false, 0, NULL, &why);
  } else if (sscanf(order, "unbucket %4999[^\n]", one) == 1) {
    err = CALL(worker, removeBucket, cluster, one, "primary", &why);
  } else if (sscanf(order, "open %4999s", one) == 1) {
    err = OpenBucket(worker, one);
  } else if (sscanf(order, "store %d", &number) == 1 && number <= kMost - count) {
    const int from = count;
    /* Raised first, as ForEach works up to `count`. */
    count += number;
    ForEach(StoreObject, from);
    fprintf(answers, "0 %d %d\n", CountOf(kStored, from), CountOf(kFailed, from));
    return;
  } else if (sscanf(order, "delete %d", &number) == 1) {
    /* "delete 3" marks the stored ones among objects 0, 3, 6 and so on as failed, so that
       DeleteObject takes them together with the real failures. "delete 0" marks none and just
       tries the failed ones again. */
    for (int i = 0; number && i < count; i += number) {
      if (objects[i].state == kStored) objects[i].state = kFailed;
    }
    ForEach(DeleteObject, 0);
    fprintf(answers, "0 %d\n", CountOf(kFailed, 0));
    return;
  } else if (strncmp(order, "check", 5) == 0) {
    err = ListRows(worker);
    ForEach(ReadObject, 0);
    int good = 0;
    /* An object that was deleted but can still be read doesn't count as good. */
    for (int i = 0; i < count; ++i) good += whole[i] && objects[i].state == kStored;
    fprintf(answers, "%d %d %d %d\n", err, CountOf(kStored, 0), listed, good);
    return;
  } else {
    err = -1000;
  }
  fprintf(answers, "%d\n", err);
}

/* Starts the library and obeys orders until the input ends. The first line of output is the errno
   of the start. The steps build on one another: the connection is needed for the table client, and
   the cluster and that client for the orders. */
int main(int argc, char** argv) {
  void* const library = argc == 2 ? dlopen(argv[1], RTLD_NOW) : NULL;
  if (!library) {
    fprintf(stderr, "%s\n", argc == 2 ? dlerror() : "usage: vexa-gateway LIBRARY");
    return 1;
  }
  FindCalls(library);
  /* The library also prints to standard output. */
  answers = fdopen(dup(STDOUT_FILENO), "w");
  /* The answers go to the copy of the old standard output, and what the library prints goes to
     standard error, so the two don't mix. */
  dup2(STDERR_FILENO, STDOUT_FILENO);
  /* Zeroed memory makes the objects kNone with an id of zero, which DeleteObject takes for one
     that was never created. */
  objects = calloc(kMost, sizeof *objects);
  struct Worker worker = {0};
  sem_init(&worker.ended, 0, 0);
  uint64_t stats = 0, client = 0;
  int err = initSecurity(false);
  initStats(&stats);
  if (!err) err = initAsync(8);
  if (!err) err = CALL(&worker, getCluster, "default", true, &cluster);
  if (!err) err = connectTables(NULL, NULL, &connection, &client);
  if (!err) err = createTables(connection, &tableClient);
  initObjectRows();
  fprintf(answers, "%d\n", err);
  fflush(answers);
  for (char order[20000]; fgets(order, sizeof order, stdin);) {
    Obey(&worker, order);
    /* Output to a pipe is buffered, so without this a program that waits for the answer before its
       next order would wait forever. */
    fflush(answers);
  }
  return 0;
}
