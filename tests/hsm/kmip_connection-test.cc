// TLS connections to key servers. The local cluster's login service takes the place of a key
// server.
#include "fs/hsm/src/common/kmip_connection.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <filesystem>
#include <fstream>

#include "fs/hsm/src/common/osslcrypto.h"
#include "tests/support/cluster.h"
#include "tests/support/network.h"
#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

// Passes each PEM text with its length. On success the caller owns the context and must free it.
int MakeContext(SSL_CTX** context, const std::string& certificate, const std::string& key,
                const std::string& authorities) {
  return initialize_KMIP_connection(context, certificate.data(),
                                    static_cast<uint32_t>(certificate.size()), key.data(),
                                    static_cast<uint32_t>(key.size()), authorities.data(),
                                    static_cast<uint32_t>(authorities.size()));
}

TEST(KmipConnectionTest, ServerProvesWhoItIs) {
  // The port is fixed at 7443, so the test needs its own network, entered before the cluster
  // starts.
  if (!test::EnterPrivateNetwork()) GTEST_SKIP() << "needs a network of its own";
  test::LocalCluster cluster({"--secure", "login=127.0.0.1"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  std::filesystem::create_directory(cluster.home() + "/logs");
  // The certificate and its key, which clients may use, too.
  const std::string own = test::ReadFile(cluster.home() + "/login.pem"),
                    authority = test::ReadFile(cluster.home() + "/conf/ssl_truststore.pem"),
                    certificate = own.substr(0, own.find("-----BEGIN PRIVATE"));
  SSL_CTX* context;
  // The certificate alone holds no private key, so it cannot stand in for one. The context must be
  // null after the failure, as nothing set it before.
  EXPECT_EQ(MakeContext(&context, certificate, certificate, authority), -1);
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(MakeContext(&context, "", own, authority), -1);
  // A list that names the same authority twice must still be accepted.
  ASSERT_EQ(MakeContext(&context, own, own, authority + authority), 0);

  // The "host" fault stops only the connection by name, while the "authority" fault stops both,
  // since no form of address makes up for an unknown issuer.
  struct Case {
    const char *fault, *address;
    bool connects;
  } cases[] = {{"", "localhost", true},           {"", "127.0.0.1", true},
               {"host", "localhost", false},      {"host", "127.0.0.1", true},
               {"authority", "localhost", false}, {"authority", "127.0.0.1", false},
               {"", "127.0.0.2", false}};
  for (const Case& c : cases) {
    // Set anew for each case, so that an earlier fault does not carry over.
    cluster.Order(std::string("login-fault ") + c.fault);
    BIO* stream;
    EXPECT_EQ(connect_to_KMIP_server(context, &stream, c.address, "7443") == 0, c.connects)
        << c.fault << " " << c.address;
    // A failed connection must leave null here, because the pointer starts unset and is freed
    // below either way.
    EXPECT_EQ(stream != nullptr, c.connects);
    SSL* ssl;
    if (stream && BIO_get_ssl(stream, &ssl)) {
      // Checks the highest version the client allows, not the one agreed on.
      EXPECT_EQ(SSL_get_max_proto_version(ssl), TLS1_2_VERSION);
    }
    // Frees the whole chain with its SSL object, and does nothing for null.
    BIO_free_all(stream);
  }
  SSL_CTX_free(context);

  // This file holds both certificate and key, so both checks accept it; the trust store has no
  // private key.
  EXPECT_TRUE(is_certificate_valid((cluster.home() + "/login.pem").c_str()));
  EXPECT_TRUE(is_privatekey_valid((cluster.home() + "/login.pem").c_str()));
  EXPECT_FALSE(is_privatekey_valid((cluster.home() + "/conf/ssl_truststore.pem").c_str()));
  testing::internal::CaptureStdout();
  // The 2 is the indentation, seen in the blanks before "Subject"; nested lines go deeper.
  EXPECT_EQ(print_certificate(2, own), 0);
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_TRUE(text.starts_with("  Subject: /CN=localhost\n  Issuer: /CN=authority")) << text;
  EXPECT_NE(text.find("\n      Not after: "), std::string::npos) << text;
  EXPECT_EQ(print_certificate(2, "no certificate"), -1);
}

}  // namespace
}  // namespace vexa::fs::hsm
