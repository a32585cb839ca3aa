// Single sign-on: tickets for users who have signed on with an identity provider.
#pragma once

namespace vexa::fs {

// Sends the token in a file to every cluster of the cluster list, writes each ticket at once to
// another file, and replaces the token by the new one that comes back. `cluster` comes first, and
// if it refuses, the others aren't asked. If a cluster sends no ticket, its old one stays in the
// file. Returns 0 when there is a new ticket, even if another thread or process has just got it,
// else -1.
//
// Null paths stand for defaults; the default token has to be a file of root's or of the process's
// user. Waits for the network, up to 30 seconds for each address of a cluster that doesn't answer.
// Threads and processes that come meanwhile leave the other clusters to the first one. Errors are
// written to standard error, in more detail with `verbose` or VEXA_SSO_LIB_DEBUG.
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster);
// Also tells whether a cluster may have refused the token.
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster, bool* wasRefused);
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose);
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath);

}  // namespace vexa::fs
