// TLS connections to key servers, for the key store's tools. Functions return 0 or -1.
#pragma once

#include <cstdint>

struct bio_st;
struct ssl_ctx_st;

namespace vexa::fs::hsm {

// Makes a context with the client's certificate and key, and the authorities that it trusts, all as
// PEM texts. The caller frees the context.
int initialize_KMIP_connection(ssl_ctx_st** pCtx, const void* clientCert, uint32_t clientCertLength,
                               const void* clientKey, uint32_t clientKeyLength, const void* caCerts,
                               uint32_t caCertsLength);
int load_kmip_cert_chain_from_memory(ssl_ctx_st* ctx, const void* caCerts, uint32_t caCertsLength);

// The server needs a certificate from one of the context's authorities; if `address` is a host
// name, the certificate has to be for that name. The caller frees the stream, with all that belongs
// to it.
int connect_to_KMIP_server(ssl_ctx_st* ctx, bio_st** pBio, const char* address, const char* port);

}  // namespace vexa::fs::hsm
