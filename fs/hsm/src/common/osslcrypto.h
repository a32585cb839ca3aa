// Derives keys from passwords, seals data and examines certificates. Functions return 0 or an errno
// unless a comment says otherwise; failures are in the key store's log.
#pragma once

#include <cstdint>
#include <string>

struct asn1_string_st;

namespace vexa::fs::hsm {

constexpr uint32_t kKeyLength = 32;  // all keys here are for AES-256

// PBKDF2 with HMAC-SHA512 and 10000 rounds; takes milliseconds. Fills the first 32 bytes of `key`.
int getAESKeyFromPassword(const void* passwd, uint32_t passwdLength, const char* salt, uint8_t* key,
                          uint32_t keyLen);

// AES-256-GCM: a fresh vector of 16 bytes, the ciphertext, a tag of 16 bytes; also for empty data.
// Lengths that are passed by pointer hold the room and receive the length. EIO: damaged, or sealed
// with another key.
constexpr uint32_t gcm_get_encrypted_buffer_length(uint32_t plain) { return plain + 32; }
constexpr uint32_t gcm_get_plaintext_buffer_length(uint32_t sealed) {
  return sealed < 32 ? 0 : sealed - 32;
}
int gcm_encrypt(const uint8_t* plaintext, uint32_t plaintext_len, const uint8_t* key,
                uint8_t* ciphertext, uint32_t* ciphertext_len);
int gcm_decrypt(const uint8_t* ciphertext, uint32_t ciphertext_len, const uint8_t* key,
                uint8_t* plaintext, uint32_t* plaintext_len);

// Logs the message, prints OpenSSL's errors to standard error, and returns `err`.
int handleErrors(const char* message, int err);

// 32 bytes. 0 or -1.
int computeSHA256Checksum(const void* data, size_t length, uint8_t* digest, uint32_t* digestLength);

// Whether a file holds a certificate (or key) in PEM form.
bool is_certificate_valid(const char* path);
bool is_privatekey_valid(const char* path);
// Prints a certificate on standard output in readable form. 0 or -1.
int print_certificate(int indent, const std::string& pem);
// Empty when that fails.
void convert_ASN1TIME_to_string(const asn1_string_st* time, char* buffer, int length);

}  // namespace vexa::fs::hsm
