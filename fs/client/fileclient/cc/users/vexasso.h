// Single sign-on: tickets for those who have signed on with an identity provider.
#pragma once

namespace vexa::fs {

// Sends the token of a file to every cluster of the list and writes the tickets that they give to
// another file. Null paths have defaults; `cluster` doesn't matter. 0 or -1. Waits for the network.
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster);

}  // namespace vexa::fs
