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
// HOME/login-fault tells what goes wrong: "silent" answers nothing, "status" refuses, "http" is an
// error of the web server, "cut" loses half of the answer, "authority" and "host" show another
// one's certificate.
#pragma once

namespace vexa::cluster {

class Cluster;
struct Options;

// False, with a message, when the service was asked for and can't start. It runs until the process
// ends.
bool StartLogin(Cluster* cluster, const Options& options);

}  // namespace vexa::cluster
