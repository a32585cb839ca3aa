/*
 * Makes short-lived P-256 certificates in memory and writes them as PEM. Without an authority, a
 * certificate names and signs itself and is marked as a CA. With one, it takes the authority's
 * subject as its issuer, is signed with the authority's key and carries its own name as a DNS
 * entry.
 */
#include "tests/cluster/services/certificates.h"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <random>

namespace vexa::cluster {

static void Extend(X509* certificate, int type, const std::string& value) {
  X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, nullptr, type, value.c_str());
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

Certificate::Certificate(const std::string& name, const Certificate* authority)
    : key_(EVP_EC_gen("P-256"), EVP_PKEY_free), certificate_(X509_new(), X509_free) {
  constexpr long kDay = 24 * 60 * 60;
  X509* const x = certificate_.get();
  // Versions count from zero: 2 is X.509 v3, which extensions need.
  X509_set_version(x, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(x), std::random_device()() & 0x7fffffff);
  // Valid since yesterday, so a clock that is somewhat behind accepts it too.
  X509_gmtime_adj(X509_getm_notBefore(x), -kDay);
  X509_gmtime_adj(X509_getm_notAfter(x), kDay);
  X509_set_pubkey(x, key_.get());
  X509_NAME* const subject = X509_NAME_new();
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC,
                             reinterpret_cast<const uint8_t*>(name.c_str()), -1, -1, 0);
  X509_set_subject_name(x, subject);
  X509_NAME_free(subject);
  X509_set_issuer_name(x, X509_get_subject_name(authority ? authority->certificate() : x));
  if (authority) {
    Extend(x, NID_subject_alt_name, "DNS:" + name);
  } else {
    Extend(x, NID_basic_constraints, "critical,CA:TRUE");
  }
  // The signature covers the fields set above, so it comes last.
  X509_sign(x, authority ? authority->key() : key_.get(), EVP_sha256());
}

std::string Certificate::Pem(bool withKey) const {
  BIO* const text = BIO_new(BIO_s_mem());
  PEM_write_bio_X509(text, certificate());
  if (withKey) PEM_write_bio_PrivateKey(text, key(), nullptr, nullptr, 0, nullptr, nullptr);
  char* data;
  const long length = BIO_get_mem_data(text, &data);
  // The bytes belong to the BIO and must be copied before it is freed.
  std::string pem(data, length);
  BIO_free(text);
  return pem;
}

}  // namespace vexa::cluster
