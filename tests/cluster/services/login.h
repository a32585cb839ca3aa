// The cluster's login service, which gives tickets for web tokens over HTTPS.
//
// It serves port 7443 of the address in the option login=ADDRESS; without that option it doesn't
// run. The file of the option login.tokens=FILE, by default HOME/tokens, has a token and its user
// on each line. A token that is used is replaced by a new one. Several clusters may share the file.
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

// Runs until the process ends, on a secure cluster. False, with a message, when the service was
// asked for and can't start.
bool StartLogin(const Options& options, const Users& users, const Secrets* secrets, Orders* orders);

}  // namespace vexa::cluster
