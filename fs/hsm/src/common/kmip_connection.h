// TLS connections to key servers, for the key store's tools. Functions return 0 or -1.
#pragma once

#include <cstdint>

struct bio_st;
struct ssl_ctx_st;

namespace vexa::fs::hsm {

// What a client presents, and whom it trusts. All are PEM texts. The caller frees the context.
int initialize_KMIP_connection(ssl_ctx_st** pCtx, const void* clientCert, uint32_t clientCertLength,
                               const void* clientKey, uint32_t clientKeyLength, const void* caCerts,
                               uint32_t caCertsLength);
int load_kmip_cert_chain_from_memory(ssl_ctx_st* ctx, const void* caCerts, uint32_t caCertsLength);

// The server must have a certificate of the context's authorities and, where `address` is a host
// name, in that name. The caller frees the stream, with all that belongs to it.
int connect_to_KMIP_server(ssl_ctx_st* ctx, bio_st** pBio, const char* address, const char* port);

}  // namespace vexa::fs::hsm
