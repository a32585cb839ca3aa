// Sends requests for rows directly to the servers, without the table client.
#pragma once

#include <atomic>
#include <cstdio>
#include <memory>
#include <semaphore>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs::bench {

// For a table with one tablet.
class BareGets {
 public:
  BareGets(VexClient& client, Inode* table, const std::vector<std::string>& keys) : keys_(keys) {
    TabletRef found;
    Table::Of(*table).tablets().GetTabletEntry("", &found);
    tablet_ = found->fid_;
    server_ = client.cidCache().GetBinding(tablet_.cid, true).binding;
    client.AddCredentials(&creds_);
  }

  // Gets `count` rows in one request.
  void Get(size_t first, size_t count) const {
    thread_local Exchange exchange;
    Fill(first, count, &exchange);
    exchange.Ended(RpcThr::SendRequest(server_, exchange.Call()));
  }

  // Gets row after row from one thread, with up to `onTheirWay` requests unanswered.
  void GetAll(size_t onTheirWay) const {
    std::vector<Exchange> exchanges(onTheirWay);
    std::counting_semaphore<> room(0);
    for (size_t i = 0; i < keys_.size(); ++i) {
      Exchange* exchange = nullptr;
      if (i < onTheirWay) {
        exchange = &exchanges[i];
        exchange->room = &room;
      } else {
        room.acquire();
        for (Exchange& e : exchanges) {
          if (e.isFree.exchange(false)) {
            exchange = &e;
            break;
          }
        }
      }
      Fill(i, 1, exchange);
      RpcThr::SendRequest(server_, exchange->Call(), &Exchange::Done, exchange);
    }
    for (size_t i = 0; i < onTheirWay; ++i) room.acquire();
  }

 private:
  struct Exchange {
    GetRequest request;
    GetResponse reply;
    std::vector<char> buffer = std::vector<char>(64 << 10);
    iovec iov = {buffer.data(), buffer.size()};
    std::counting_semaphore<>* room = nullptr;
    std::atomic<bool> isFree{false};

    RpcCall Call() {
      return {.program = DBServerProgramId,
              .procedure = GetProc,
              .request = {.msg = &request},
              .reply = &reply,
              .iov = &iov,
              .iovlen = 1};
    }
    void Ended(int err) const {
      if (err || reply.rows_size() != request.keys_size()) printf("bare get: error %d\n", err);
    }
    static void Done(void* arg, int err) {
      auto* const self = static_cast<Exchange*>(arg);
      self->Ended(err);
      self->isFree = true;
      self->room->release();
    }
  };

  void Fill(size_t first, size_t count, Exchange* exchange) const {
    GetRequest& request = exchange->request;
    request.Clear();
    exchange->reply.Clear();
    tablet_.CopyTo(request.mutable_tablet());
    *request.mutable_creds() = creds_;
    for (size_t i = first; i < first + count; ++i) {
      GetRequest_Row* const row = request.add_keys();
      row->set_key(keys_[i]);
      row->mutable_constraint()->set_maxversions(1);
    }
  }

  const std::vector<std::string>& keys_;
  Fid tablet_;
  RpcBinding* server_;
  CredentialsMsg creds_;
};

}  // namespace vexa::fs::bench
