/* For tests that are C programs, which vexa-cluster runs. */
#ifndef TESTS_SUPPORT_C_TEST_H
#define TESTS_SUPPORT_C_TEST_H

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

static int failures;

#define EXPECT(condition)                                    \
  do {                                                       \
    if (!(condition)) {                                      \
      printf("%s:%d: %s\n", __FILE__, __LINE__, #condition); \
      ++failures;                                            \
    }                                                        \
  } while (0)
/* Programs in other languages take a call for a failure, too, if it sets errno. */
#define EXPECT_ERR(expected, call)                                                                \
  do {                                                                                            \
    errno = 0;                                                                                    \
    const int found = (call);                                                                     \
    if (found != (expected) || (found == 0 && errno != 0)) {                                      \
      printf("%s:%d: %s gave %d, not %d, errno %d\n", __FILE__, __LINE__, #call, found, expected, \
             errno);                                                                              \
      ++failures;                                                                                 \
    }                                                                                             \
  } while (0)

/* Gives the cluster an order. */
static inline void Order(const char* order) {
  char command[300];
  snprintf(command, sizeof command, "/proc/%d/exe --tell \"$VEXA_HOME\" %s >/dev/null",
           (int)getppid(), order);
  EXPECT_ERR(0, system(command));
}

/* Runs a test in a forked child, which has none of the library's threads. */
static inline void InForkedChild(void (*test)(void*), void* arg) {
  fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    alarm(20); /* waiting for those threads would never end */
    failures = 0;
    test(arg);
#ifdef __SANITIZE_ADDRESS__
    fflush(stdout);
    _exit(failures != 0); /* no leak check: it can't see what the parent's threads use */
#endif
    exit(failures != 0);
  }
  int status = -1;
  EXPECT(child > 0 && waitpid(child, &status, 0) == child && status == 0);
}

#endif
