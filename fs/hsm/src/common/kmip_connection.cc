/*
 * Builds TLS client contexts from PEM texts in memory and opens connections to key servers with
 * them. A caller first makes a context, which holds the client's identity and the trusted
 * authorities, and then passes it to the connect call. The PEM texts go through memory BIOs,
 * because OpenSSL's PEM readers take a stream. The out pointers are set to null first and filled
 * only on success; until then, local owners hold what was built and free it on an early return.
 */
#include "fs/hsm/src/common/kmip_connection.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "fs/common/ipaddr.h"
#include "fs/common/nosigpipe.h"
#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

using Stream = std::unique_ptr<BIO, decltype(&BIO_free_all)>;

// A text as PEM readers want it; null after a message.
static Stream StreamOf(const void* text, uint32_t length) {
  Stream stream(BIO_new(BIO_s_mem()), BIO_free_all);
  const int written = stream ? BIO_write(stream.get(), text, static_cast<int>(length)) : 0;
  // BIO_write can give -1, which as an unsigned number would equal a length of 4294967295, so the
  // sign is tested before the lengths are compared.
  if (written >= 0 && static_cast<uint32_t>(written) == length) return stream;
  HSM_LOG(kHsmError, "Expected to write %ld, actual %d", static_cast<long>(length), written);
  stream.reset();
  return stream;
}

int load_kmip_cert_chain_from_memory(ssl_ctx_st* ctx, const void* caCerts, uint32_t caCertsLength) {
  const Stream text = StreamOf(caCerts, caCertsLength);
  if (!text) return -1;
  STACK_OF(X509_INFO)* const items = PEM_X509_INFO_read_bio(text.get(), nullptr, nullptr, nullptr);
  if (!items) return -1;
  X509_STORE* const store = SSL_CTX_get_cert_store(ctx);
  bool added = true;
  for (int i = 0; added && i < sk_X509_INFO_num(items); ++i) {
    X509* const certificate = sk_X509_INFO_value(items, i)->x509;
    // An item may hold a key or a revocation list instead; its x509 is then null and is passed
    // over. The first certificate that the store refuses ends the loop.
    if (certificate) added = X509_STORE_add_cert(store, certificate) == 1;
  }
  // The store holds its own references to what was added, so the items are freed here after a
  // failure too.
  sk_X509_INFO_pop_free(items, X509_INFO_free);
  return added ? 0 : -1;
}

int initialize_KMIP_connection(ssl_ctx_st** pCtx, const void* clientCert, uint32_t clientCertLength,
                               const void* clientKey, uint32_t clientKeyLength, const void* caCerts,
                               uint32_t caCertsLength) {
  *pCtx = nullptr;
  const Stream keyText = StreamOf(clientKey, clientKeyLength);
  if (!keyText) return -1;
  char noPassword[] = "";  // or OpenSSL would ask the user for one
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      PEM_read_bio_PrivateKey(keyText.get(), nullptr, nullptr, noPassword), EVP_PKEY_free);
  if (!key) {
    HSM_LOG(kHsmError, "Unable  to obtain client private key");
    return -1;
  }
  const Stream certificateText = StreamOf(clientCert, clientCertLength);
  if (!certificateText) return -1;
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(
      PEM_read_bio_X509(certificateText.get(), nullptr, nullptr, nullptr), X509_free);
  if (!certificate) {
    HSM_LOG(kHsmError, "Unable  to obtain client certificate");
    return -1;
  }

  std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> ctx(SSL_CTX_new(TLS_client_method()),
                                                        SSL_CTX_free);
  // The certificate goes in before the key, because SSL_CTX_use_PrivateKey then also checks that
  // the two belong together. The context takes its own references to both.
  const char* error = nullptr;
  if (!ctx || SSL_CTX_set_min_proto_version(ctx.get(), TLS1_2_VERSION) != 1 ||
      SSL_CTX_set_max_proto_version(ctx.get(), TLS1_2_VERSION) != 1) {
    error = "TLS 1.2 isn't available";
  } else if (SSL_CTX_use_certificate(ctx.get(), certificate.get()) != 1) {
    error = "Loading the client certificate failed";
  } else if (SSL_CTX_use_PrivateKey(ctx.get(), key.get()) != 1) {
    error = "Loading the client key failed";
  } else if (load_kmip_cert_chain_from_memory(ctx.get(), caCerts, caCertsLength) != 0) {
    error = "Loading the CA certificate chain failed";
  }
  if (error) {
    HSM_LOG(kHsmError, "%s", error);
    return -1;
  }
  // By default, a client context goes on with the handshake even if the server's certificate can't
  // be verified.
  SSL_CTX_set_verify(ctx.get(), SSL_VERIFY_PEER, nullptr);
  *pCtx = ctx.release();
  return 0;
}

// Sets the name that the server's certificate must have, and also sends it to the server.
static bool ExpectHost(SSL* ssl, const char* name) {
  return SSL_set1_host(ssl, name) == 1 &&
         SSL_ctrl(ssl, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name,
                  const_cast<char*>(name)) == 1;
}

// Why the last call failed: what OpenSSL says first, or the system.
static std::string Reason() {
  // Read first, as the OpenSSL calls below may change it.
  const int err = errno;
  const unsigned long first = ERR_get_error();
  if (!first) return strerror(err);
  char text[256];
  return ERR_error_string(first, text);
}

int connect_to_KMIP_server(ssl_ctx_st* ctx, bio_st** pBio, const char* address, const char* port) {
  *pBio = nullptr;
  Stream stream(BIO_new_ssl_connect(ctx), BIO_free_all);
  SSL* ssl = nullptr;
  // Only borrowed: the SSL object belongs to the BIO chain and goes with it.
  if (stream) BIO_get_ssl(stream.get(), &ssl);
  if (!ssl) {
    HSM_LOG(kHsmError, "BIO_new_ssl_connect failed");
    return -1;
  }
  SSL_set_mode(ssl, SSL_MODE_AUTO_RETRY);
  IpAddr literal;
  const bool isAddress = literal.parseString(address, true);
  // The colons of an IPv6 address would otherwise be taken for the start of a port, so it gets
  // brackets.
  const std::string host =
      isAddress && strchr(address, ':') ? "[" + std::string(address) + "]" : address;
  const NoSigPipe noSignal;
  errno = 0;
  // Reason() takes the oldest error in the queue, so one left over from before would be logged as
  // the cause of this failure.
  while (ERR_get_error()) {  // of earlier calls
  }
  // The expected name has to be set before BIO_do_connect, which makes the TCP connection and the
  // TLS handshake in one call. TLS allows no address as the server name that a client sends, so
  // addresses skip ExpectHost.
  if ((!isAddress && !ExpectHost(ssl, address)) ||
      BIO_set_conn_hostname(stream.get(), host.c_str()) != 1 ||
      BIO_set_conn_port(stream.get(), port) != 1 || BIO_do_connect(stream.get()) != 1) {
    HSM_LOG(kHsmError, "BIO_do_connect failed, error %s", Reason().c_str());
    return -1;
  }
  HSM_LOG(kHsmInfo, "Connection to KMIP server %s:%s is successful", address, port);
  *pBio = stream.release();
  return 0;
}

}  // namespace vexa::fs::hsm
