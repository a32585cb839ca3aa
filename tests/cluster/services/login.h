// The cluster's login service, which gives tickets for web tokens over HTTPS.
//
// It serves port 7443 of the address that the option login=ADDRESS names; without that option there
// is none. Whose a token is stands in the file that login.tokens=FILE names, HOME/tokens otherwise:
// a token and its user on each line. Who uses a token gets a new one in its place. Several clusters
// may share the file.
//
// HOME/conf/ssl_truststore.pem gets the authority of its certificate, which is for "localhost", and
// HOME/login.pem the certificate with its key.
//
// The order `login-fault` makes it misbehave.
#pragma once

namespace vexa::cluster {

class Orders;
class Secrets;
class Users;
struct Options;

// False, with a message, when the service was asked for and can't start. It runs until the process
// ends, on a secure cluster.
bool StartLogin(const Options& options, const Users& users, const Secrets* secrets, Orders* orders);

}  // namespace vexa::cluster
