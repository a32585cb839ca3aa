// Certificates for servers of the local cluster that speak TLS.
#pragma once

#include <openssl/x509.h>

#include <memory>
#include <string>

namespace vexa::cluster {

// A name with its key, signed by an authority or by itself.
class Certificate {
 public:
  // An authority.
  explicit Certificate(const std::string& name) : Certificate(name, nullptr) {}
  // A host, by its name.
  Certificate(const std::string& name, const Certificate* authority);

  X509* certificate() const { return certificate_.get(); }
  EVP_PKEY* key() const { return key_.get(); }
  std::string Pem(bool withKey) const;

 private:
  std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_;
  std::unique_ptr<X509, decltype(&X509_free)> certificate_;
};

}  // namespace vexa::cluster
