/*
 * Wraps OpenSSL for the key store: key derivation, sealing with AES-GCM, checksums, and reading
 * PEM files and certificates. Sealed data is laid out as vector, ciphertext and tag, and
 * gcm_encrypt and gcm_decrypt must agree on that. The sealing functions check the caller's room
 * before any work and report failures through handleErrors. OpenSSL objects are held by owners
 * that free them on every return.
 */
#include "fs/hsm/src/common/osslcrypto.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <memory>

#include "fs/common/cipher.h"
#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

int handleErrors(const char* message, int err) {
  HSM_LOG(kHsmError, "%s", message);
  // This also empties OpenSSL's error queue, so the errors don't turn up again with a later
  // failure.
  ERR_print_errors_fp(stderr);
  return err;
}

int getAESKeyFromPassword(const void* passwd, uint32_t passwdLength, const char* salt, uint8_t* key,
                          uint32_t keyLen) {
  constexpr int kRounds = 10000;
  // OpenSSL takes the length as an int and reads -1 as "use strlen", so lengths above INT_MAX are
  // refused before the cast. keyLen is only the room: with 64, still just the first 32 bytes are
  // filled.
  if (keyLen < kKeyLength || passwdLength > INT_MAX) return EINVAL;
  return PKCS5_PBKDF2_HMAC(static_cast<const char*>(passwd), static_cast<int>(passwdLength),
                           reinterpret_cast<const uint8_t*>(salt), static_cast<int>(strlen(salt)),
                           kRounds, EVP_sha512(), kKeyLength, key) == 1
             ? 0
             : EIO;
}

// ---- Sealing ---------------------------------------------------------------------------------

// Seals empty data: the tag alone proves it.
static int SealNothing(const uint8_t* key, const uint8_t* iv, uint8_t* tag) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> ctx(EVP_CIPHER_CTX_new(),
                                                                            EVP_CIPHER_CTX_free);
  int none = 0;
  // The steps depend on their order. The length of the vector must be set after the cipher is
  // chosen and before the vector is given, as GCM otherwise expects 12 bytes. The tag exists only
  // after the final call, which writes no data itself in this mode.
  const bool sealed =
      ctx && EVP_EncryptInit_ex(ctx.get(), EVP_aes_256_gcm(), nullptr, nullptr, nullptr) == 1 &&
      EVP_CIPHER_CTX_ctrl(ctx.get(), EVP_CTRL_GCM_SET_IVLEN, kIvLen, nullptr) == 1 &&
      EVP_EncryptInit_ex(ctx.get(), nullptr, nullptr, key, iv) == 1 &&
      EVP_EncryptFinal_ex(ctx.get(), tag, &none) == 1 &&
      EVP_CIPHER_CTX_ctrl(ctx.get(), EVP_CTRL_GCM_GET_TAG, kTagLen, tag) == 1;
  return sealed ? 0 : EIO;
}

int gcm_encrypt(const uint8_t* plaintext, uint32_t plaintext_len, const uint8_t* key,
                uint8_t* ciphertext, uint32_t* ciphertext_len) {
  const uint32_t room = *ciphertext_len;
  // Written with subtractions because plaintext_len + 32 could wrap around: 4294967280 + 32 gives
  // 16. With a room of 40, 8 bytes of plaintext fit and 9 are refused.
  if (room < kIvLen + kTagLen || room - kIvLen - kTagLen < plaintext_len) {
    HSM_LOG(kHsmError, "Expected minimum %u, got %u",
            gcm_get_encrypted_buffer_length(plaintext_len), room);
    return handleErrors("Ciphertext buffer too small", EINVAL);
  }
  uint8_t iv[kIvLen];
  // GCM loses its protection if a vector is used twice with the same key, so each call draws a new
  // one, and it travels in front of the ciphertext.
  if (generateRandom(iv, sizeof iv) != 0) return handleErrors("Unable to generate IV", EIO);
  int err;
  if (plaintext_len == 0) {
    memcpy(ciphertext, iv, kIvLen);
    *ciphertext_len = kIvLen + kTagLen;
    // The result is 32 bytes: the vector at 0 and the tag right behind it at 16.
    err = SealNothing(key, iv, ciphertext + kIvLen);
  } else {
    err = gcmEncrypt(plaintext, plaintext_len, key, iv, ciphertext, ciphertext_len);
  }
  return err ? handleErrors("Encryption failed", EIO) : 0;
}

int gcm_decrypt(const uint8_t* ciphertext, uint32_t ciphertext_len, const uint8_t* key,
                uint8_t* plaintext, uint32_t* plaintext_len) {
  const uint32_t room = *plaintext_len;
  *plaintext_len = 0;
  // The length is already 0 here, so a caller that ignores the error of these checks sees no
  // plaintext.
  if (ciphertext_len == 0) return handleErrors("No ciphertext to decrypt", EINVAL);
  const uint32_t needed = gcm_get_plaintext_buffer_length(ciphertext_len);
  // For input shorter than 32 bytes, `needed` is 0 and any room would do, so the input's length
  // has its own test. For 42 bytes, `needed` is 10.
  if (ciphertext_len < kIvLen + kTagLen || room < needed) {
    char message[100];
    snprintf(message, sizeof message,
             "Plaintext buffer (length=%u) too small. Minimum length is %u bytes", room, needed);
    return handleErrors(message, EINVAL);
  }
  *plaintext_len = room;
  return gcmDecrypt(ciphertext, ciphertext_len, key, plaintext, plaintext_len)
             ? handleErrors("Failed to finalize AES-GCM decryption", EIO)
             : 0;
}

int computeSHA256Checksum(const void* data, size_t length, uint8_t* digest,
                          uint32_t* digestLength) {
  // The digest must have room for 32 bytes. digestLength is only written, and only on success.
  if (sha256(static_cast<const uint8_t*>(data), length, digest) != 0) return -1;
  *digestLength = 32;
  return 0;
}

// ---- Certificates ----------------------------------------------------------------------------

using Stream = std::unique_ptr<BIO, decltype(&BIO_free_all)>;
using Certificate = std::unique_ptr<X509, decltype(&X509_free)>;

// Reads the first matching PEM object and frees it at once; only whether that worked is of
// interest. The reader and the matching release function fix the type. A file that can't be opened
// counts as holding none.
template <typename Object>
static bool HoldsPem(const char* path, Object* (*read)(FILE*, Object**, pem_password_cb*, void*),
                     void (*release)(Object*)) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path, "re"), fclose);
  if (!file) return false;
  char noPassword[] = "";  // or OpenSSL would ask the user for one
  Object* const object = read(file.get(), nullptr, nullptr, noPassword);
  if (object) release(object);
  return object;
}

bool is_certificate_valid(const char* path) { return HoldsPem(path, PEM_read_X509, X509_free); }
bool is_privatekey_valid(const char* path) {
  return HoldsPem(path, PEM_read_PrivateKey, EVP_PKEY_free);
}

void convert_ASN1TIME_to_string(const asn1_string_st* time, char* buffer, int length) {
  if (length <= 0) return;
  *buffer = '\0';
  const Stream text(BIO_new(BIO_s_mem()), BIO_free_all);
  // BIO_gets writes at most length - 1 characters and a final null. The usual form, "Mmm dd
  // hh:mm:ss yyyy GMT", has 24 characters, so 25 bytes hold it; a smaller buffer gets the
  // beginning.
  if (!text || ASN1_TIME_print(text.get(), time) != 1 ||
      BIO_gets(text.get(), buffer, length) <= 0) {
    *buffer = '\0';
  }
}

int print_certificate(int indent, const std::string& pem) {
  const Stream text(BIO_new(BIO_s_mem()), BIO_free_all);
  const int size = static_cast<int>(pem.size());
  const int written = text ? BIO_write(text.get(), pem.data(), size) : 0;
  if (written != size) {
    printf("Expected to write %d, actual %u\n", size, written);
    return -1;
  }
  const Certificate certificate(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr),
                                X509_free);
  if (!certificate) {
    fprintf(stderr, "Unable to obtain certificate\n");
    return -1;
  }
  char line[1024] = "";
  X509_NAME_oneline(X509_get_subject_name(certificate.get()), line, sizeof line);
  // The empty string padded to a width of `indent` gives the indentation.
  printf("%*sSubject: %s\n", indent, "", line);
  X509_NAME_oneline(X509_get_issuer_name(certificate.get()), line, sizeof line);
  printf("%*sIssuer: %s\n", indent, "", line);
  // X.509 stores the version less one: a stored 2 means version 3.
  printf("%*sVersion: %d\n", indent, "", static_cast<int>(X509_get_version(certificate.get())) + 1);
  const int algorithm = X509_get_signature_nid(certificate.get());
  // An unknown algorithm only leaves out its line; the rest is printed and the result is still 0.
  if (algorithm == NID_undef) {
    fprintf(stderr, "unable to find specified signature algorithm name.\n");
  } else {
    const char* const name = OBJ_nid2ln(algorithm);
    printf("%*sSignature Algorithm: %s\n", indent, "", name ? name : "");
  }
  printf("%*sValidity:\n", indent, "");
  convert_ASN1TIME_to_string(X509_getm_notBefore(certificate.get()), line, sizeof line);
  printf("%*sNot before: %s\n", indent + 4, "", line);
  convert_ASN1TIME_to_string(X509_getm_notAfter(certificate.get()), line, sizeof line);
  printf("%*sNot after: %s\n\n", indent + 4, "", line);
  return 0;
}

}  // namespace vexa::fs::hsm
