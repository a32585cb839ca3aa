/* For tests that are C programs, which vexa-cluster runs. */
#ifndef TESTS_SUPPORT_C_TEST_H
#define TESTS_SUPPORT_C_TEST_H

#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

static int failures;

#define EXPECT(condition)                                    \
  do {                                                       \
    if (!(condition)) {                                      \
      printf("%s:%d: %s\n", __FILE__, __LINE__, #condition); \
      ++failures;                                            \
    }                                                        \
  } while (0)
#define EXPECT_ERR(expected, call)                                                       \
  do {                                                                                   \
    const int found = (call);                                                            \
    if (found != (expected)) {                                                           \
      printf("%s:%d: %s gave %d, not %d\n", __FILE__, __LINE__, #call, found, expected); \
      ++failures;                                                                        \
    }                                                                                    \
  } while (0)

/* Tells the cluster. */
static inline void Order(const char* order) {
  char command[300];
  snprintf(command, sizeof command, "/proc/%d/exe --tell \"$VEXA_HOME\" %s >/dev/null",
           (int)getppid(), order);
  EXPECT_ERR(0, system(command));
}

#endif
