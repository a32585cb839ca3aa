/* A program writes to eight partitions, and two others read them as a group, while a server stops
 * and answers get lost. One of the readers is killed. Everything that was reported as written has
 * to arrive at the reported offset.
 *
 *   streams_group-test [MESSAGES] */
#define _GNU_SOURCE
#include <errno.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <streams.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/support/c_test.h"

enum { kFeeds = 8, kReaders = 2 };

static void Must(int isTrue, const char* what) {
  if (isTrue) return;
  fprintf(stderr, "%s\n", what);
  exit(1);
}
#define MUST(condition) Must(condition, #condition)

static streams_config_t Config(const char* const* pairs) {
  streams_config_t config = NULL;
  MUST(streams_config_create(&config) == 0);
  for (; *pairs; pairs += 2) MUST(streams_config_set(config, pairs[0], pairs[1]) == 0);
  return config;
}

/* ---- A reader: prints the messages that it gets, and commits only these. */

typedef struct {
  int64_t offset;
  int32_t feed, number;
} Message;

static void Tell(streams_consumer_record_t record) {
  Message message = {0};
  streams_topic_partition_t partition = NULL;
  const void* number = NULL;
  uint32_t size = 0;
  int err = -1;
  MUST(streams_consumer_record_get_error(record, &err) == 0 && err == 0);
  MUST(streams_consumer_record_get_topic_partition(record, &partition) == 0);
  MUST(streams_topic_partition_get_partition_id(partition, &message.feed) == 0);
  MUST(streams_msg_get_offset(record, 0, &message.offset) == 0);
  MUST(streams_msg_get_value(record, 0, &number, &size) == 0 && size == sizeof message.number);
  memcpy(&message.number, number, size);
  MUST(fwrite(&message, sizeof message, 1, stdout) == 1);
}

static void Read(const char* name) {
  const char* const settings[] = {
      "client.id",          name,    "group.id", "g", "auto.offset.reset", "earliest",
      "enable.auto.commit", "false", NULL};
  const char* const topics[] = {"/s:t"};
  streams_consumer_t consumer = NULL;
  MUST(streams_consumer_create(Config(settings), &consumer) == 0);
  MUST(streams_consumer_subscribe_topics(consumer, topics, 1, NULL, NULL, NULL) == 0);
  for (int left = 1000;; --left) {
    streams_consumer_record_t* records = NULL;
    uint32_t count = 0;
    MUST(streams_consumer_poll(consumer, 100, &records, &count) == 0);
    if (count > 0) {
      Tell(records[0]);
      MUST(streams_consumer_record_destroy(records[0]) == 0);
    }
    if (count > 0 && left > 0) continue;
    MUST(fflush(stdout) == 0);
    streams_consumer_commit_all_sync(consumer); /* messages of lost partitions come again */
    left = 1000;
  }
}

/* ---- The writer, which also compares */

typedef struct {
  int number, feed, err;
  int64_t offset;
} Sent;

static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
static int numMessages;
static Sent* sent;
static int* arrived[kFeeds]; /* numbers by offset, from 1; lost answers make some come twice */

static void WhenWritten(int32_t err, streams_producer_record_t record, int feed, int64_t offset,
                        void* ctx) {
  Sent* const it = ctx;
  it->err = err;
  it->feed = feed;
  it->offset = offset;
  streams_producer_record_destroy(record);
}

static void* Listen(void* from) {
  Message message;
  while (fread(&message, sizeof message, 1, from) == 1) {
    MUST(message.feed >= 0 && message.feed < kFeeds && message.offset < 2 * numMessages);
    pthread_mutex_lock(&mutex);
    arrived[message.feed][message.offset] = message.number + 1;
    pthread_mutex_unlock(&mutex);
  }
  return NULL;
}

static pid_t StartReader(const char* program, const char* name, pthread_t* listener) {
  int ends[2];
  MUST(pipe(ends) == 0);
  const pid_t reader = fork();
  if (reader == 0) {
    dup2(ends[1], STDOUT_FILENO);
    close(ends[0]);
    close(ends[1]);
    execl(program, program, "read", name, (char*)NULL);
    _exit(127);
  }
  close(ends[1]);
  MUST(pthread_create(listener, NULL, Listen, fdopen(ends[0], "r")) == 0);
  return reader;
}

static int CountMissing(void) {
  int missing = 0;
  pthread_mutex_lock(&mutex);
  for (int i = 0; i < numMessages; ++i) {
    missing += arrived[sent[i].feed][sent[i].offset] != sent[i].number + 1;
  }
  pthread_mutex_unlock(&mutex);
  return missing;
}

/* In the end, the remaining reader has all partitions. */
static void TestGroups(void) {
  streams_consumer_t consumer = NULL;
  streams_assign_list_t list = NULL;
  uint32_t numGroups = 0, numEntries = 0, size = 0;
  MUST(streams_consumer_create(NULL, &consumer) == 0);
  EXPECT_ERR(0, streams_consumer_list_groups(consumer, "/s", "another", 20000, &numGroups,
                                             &numEntries, &list));
  EXPECT(numGroups == 0 && numEntries == 0);
  EXPECT_ERR(0, streams_assign_info_destroy_all(list));
  MUST(streams_consumer_list_groups(consumer, "/s", NULL, 20000, &numGroups, &numEntries, &list) ==
       0);
  MUST(numGroups == 1 && numEntries == 1);
  const char* text = NULL;
  EXPECT_ERR(0, streams_assign_info_get_stream(list, 0, &text, &size));
  EXPECT(size == 2 && strcmp(text, "/s") == 0);
  EXPECT_ERR(0, streams_assign_info_get_topic(list, 0, &text, &size));
  EXPECT(size == 1 && strcmp(text, "t") == 0);
  EXPECT_ERR(0, streams_assign_info_get_groupid(list, 0, &text, &size));
  EXPECT(size == 1 && strcmp(text, "g") == 0);
  const char* const* consumers = NULL;
  int count = 0, *feeds = NULL, numFeeds = 0;
  EXPECT_ERR(0, streams_assign_info_list_consumers(list, 0, &consumers, &count));
  MUST(count == 1 && strcmp(consumers[0], "two") == 0);
  EXPECT_ERR(0, streams_assign_info_get_assignment(list, 0, 0, &feeds, &numFeeds));
  EXPECT(numFeeds == kFeeds && feeds[kFeeds - 1] == kFeeds - 1);
  free(feeds);
  EXPECT_ERR(EINVAL, streams_assign_info_get_assignment(list, 0, 1, &feeds, &numFeeds));
  EXPECT_ERR(EINVAL, streams_assign_info_destroy(list, 1));
  EXPECT_ERR(0, streams_assign_info_destroy(list, 0));
  EXPECT_ERR(EINVAL, streams_assign_info_get_error(list, 0, &count));
  EXPECT_ERR(0, streams_assign_info_destroy_all(list));
  EXPECT_ERR(0, streams_consumer_destroy(consumer));
}

int main(int argc, char** argv) {
  if (argc == 3) Read(argv[2]);
  numMessages = argc == 2 ? atoi(argv[1]) : 20000;
  sent = calloc((size_t)numMessages, sizeof *sent);
  for (int i = 0; i < kFeeds; ++i) arrived[i] = calloc(2 * (size_t)numMessages, sizeof(int));
  Order("stream s 8");
  pid_t readers[kReaders];
  pthread_t listeners[kReaders];
  readers[0] = StartReader("/proc/self/exe", "one", &listeners[0]);
  readers[1] = StartReader("/proc/self/exe", "two", &listeners[1]);

  const char* const settings[] = {"streams.buffer.max.time.ms", "100", NULL};
  streams_producer_t producer = NULL;
  const streams_config_t config = Config(settings);
  MUST(streams_producer_create(config, &producer) == 0);
  MUST(streams_config_destroy(config) == 0);
  streams_topic_partition_t topic = NULL;
  MUST(streams_topic_partition_create("/s:t", -1, &topic) == 0);
  for (int i = 0; i < numMessages; ++i) {
    /* Some puts lose their answers, a server is away for a while, and a reader dies. */
    if (i == numMessages / 5) Order("fault program=35 procedure=1 times=3 every=5 reply=0 close=1");
    if (i == numMessages / 4) Order("stop fs1");
    if (i == numMessages / 3) Order("start fs1");
    if (i == numMessages / 2) {
      MUST(kill(readers[0], SIGKILL) == 0);
      Order("lapse one"); /* servers would notice by themselves half a minute later */
    }
    Sent* const it = &sent[i];
    it->number = i;
    streams_producer_record_t record = NULL;
    MUST(streams_producer_record_create(topic, &it->number, sizeof it->number, &it->number,
                                        sizeof it->number, &record) == 0);
    MUST(streams_producer_send(producer, record, WhenWritten, it) == 0);
  }
  MUST(streams_producer_destroy(producer) == 0);
  MUST(streams_topic_partition_destroy(topic) == 0);
  for (int i = 0; i < numMessages; ++i) MUST(sent[i].err == 0);

  int missing = numMessages;
  for (int tries = 0; tries < 1000 && (missing = CountMissing()) > 0; ++tries) usleep(100000);
  if (missing) fprintf(stderr, "%d of %d messages are missing\n", missing, numMessages);
  TestGroups();
  MUST(kill(readers[1], SIGKILL) == 0);
  for (int i = 0; i < kReaders; ++i) {
    int status = 0;
    pthread_join(listeners[i], NULL);
    waitpid(readers[i], &status, 0);
    MUST(WIFSIGNALED(status));
  }
  return missing != 0 || failures != 0;
}
