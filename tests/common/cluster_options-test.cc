/*
 * Walks the option store that the process shares through one ordered sequence: before parsing is
 * declared done, with defaults, and after option strings have been parsed. The order matters,
 * since the first queries expect an empty store and later rows of the table depend on values taken
 * by earlier ones. Values are kept per cluster name.
 */
#include "fs/common/cluster_options.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace vexa::fs {
namespace {

struct Item {
  const char* item;
  int result;
};

TEST(ClusterOptions, FirstValueHolds) {
  VexaClusterOptions& options = MyClusterOptions();
  char value[8];
  EXPECT_FALSE(options.IsSecurityEnabled("alpha")) << "nothing is known yet";
  EXPECT_EQ(options.GetZuveHttpsPort("alpha"), -1);
  EXPECT_EQ(options.GetClusterOption("alpha", "secure", value, 8), EINVAL);
  // From here on an unconfigured cluster gets defaults, such as port 7443, where the same queries
  // gave -1 or EINVAL before.
  SetClusterConfParsingDone();
  EXPECT_TRUE(options.IsSecurityEnabled("alpha"));
  EXPECT_FALSE(options.IsUseKerberoseEnabled("alpha"));
  EXPECT_FALSE(options.IsReplayDetectionDisabled("alpha"));
  EXPECT_EQ(options.GetZuveHttpsPort("alpha"), 7443);

  // After SECURE=FALSE is taken, secure=False agrees with it and passes, but secure=true gets
  // EINVAL. A refused port leaves room for 8443 later.
  const Item items[] = {
      {"SECURE=FALSE", 0},          {"secure=False", 0},
      {"secure=true", EINVAL},      {"secure=no", EINVAL},
      {"secure", EINVAL},           {"unknown=1", EINVAL},
      {"zuveHttpsPort=-1", EINVAL}, {"zuveHttpsPort=70000", EINVAL},
      {"zuveHttpsPort=8443", 0},    {"zuvePrincipal=", 0},
      {"IPv6Support=true", 0},      {"IPv6Support=x", EINVAL},
      {"kerberosEnable=true", 0},
  };
  for (const Item& i : items) EXPECT_EQ(ParseClusterOptions("alpha", i.item), i.result) << i.item;

  EXPECT_FALSE(options.IsSecurityEnabled("alpha"));
  EXPECT_TRUE(options.IsSecurityEnabled("Alpha"));
  EXPECT_TRUE(options.IsUseKerberoseEnabled("alpha"));
  EXPECT_EQ(options.GetZuveHttpsPort("alpha"), 8443);
  EXPECT_EQ(options.GetIntValue("alpha", IPv6Support), 1);
  // Unlike secure, this option can be replaced: 1 becomes 0.
  EXPECT_EQ(ParseClusterOptions("alpha", "IPv6Support=false"), 0);
  EXPECT_EQ(options.GetIntValue("alpha", IPv6Support), 0);
  EXPECT_EQ(options.GetZuvePrincipal("alpha", value, 1), 0);
  // "FALSE" needs six bytes with its terminator, so five are too few.
  EXPECT_EQ(options.GetClusterOption("alpha", "secure", value, 5), ENOMEM);
  EXPECT_EQ(options.GetClusterOption("alpha", "secure", value, 6), 0);
  EXPECT_STREQ(value, "FALSE");
}

}  // namespace
}  // namespace vexa::fs
