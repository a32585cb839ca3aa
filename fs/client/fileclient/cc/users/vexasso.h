// Single sign-on: tickets for those who have signed on with an identity provider.
#pragma once

namespace vexa::fs {

// Sends the token of a file to every cluster of the list, writes the tickets that they give to
// another file, and replaces the token by the new one that comes with a ticket. Clusters that give
// none keep the ticket that the file had. 0 when there is a new ticket, also when another thread
// has just got it, else -1.
//
// Null paths have defaults; `cluster` doesn't matter. Waits for the network, up to 30 seconds for
// each address of a cluster that doesn't answer. One exchange goes on in a process at a time. What
// goes wrong is told on standard error, more of it with `verbose` or VEXA_SSO_LIB_DEBUG.
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster);
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose);
int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath);

}  // namespace vexa::fs
