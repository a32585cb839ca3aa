// For tests of the client: a local cluster and a client for it, shared by all tests of a suite.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "tests/support/cluster.h"

namespace vexa::test {

class ClientTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new LocalCluster;
    Connect();
  }
  // Use this one to let this process act for the cluster's users.
  static void SetUpWithUsers() {
    cluster_ = new LocalCluster({"fs.vexa.server.resolve.user=true"});
    cluster_->LetActForOthers();
    Connect();
  }
  // Use this one for servers that want tickets, and encrypt the data of files that ask for it.
  static void SetUpSecure() {
    cluster_ = new LocalCluster({"--secure"});
    setenv("VEXA_TICKETFILE_LOCATION", (cluster_->home() + "/ticket").c_str(), 1);
    Connect();
  }
  static void TearDownTestSuite() {
    fs::ReleaseClient(client_, fs::WhenUnused::kPurge);
    delete cluster_;
  }
  void TearDown() override { cluster_->Heal(); }

  static void Connect() {
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = fs::connectCluster("local", {}, nullptr);
    ASSERT_NE(client_, nullptr);
  }

  static inline LocalCluster* cluster_ = nullptr;
  static inline fs::VexClient* client_ = nullptr;
};

}  // namespace vexa::test
