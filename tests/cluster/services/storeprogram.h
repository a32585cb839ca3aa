// A program whose procedures work on objects in containers. It checks requests before their
// handlers see them: whether a server may answer depends on its role for the container, and on
// whether the procedure changes something.
#pragma once

#include <functional>

#include "fs/proto/common.pb.h"
#include "tests/cluster/store/store.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class StoreProgram : public Program {
 protected:
  explicit StoreProgram(Store* store)
      : store_(*store), places_(store->places), chunks_(store->chunks), tree_(store->tree) {}

  // `where` are the fields of the request, or functions of it, that give the id of an object or the
  // number of a container. If there are several, the server has to hold one of the containers.
  template <typename Handler, typename... Where>
  void Reads(int procedure, Handler handler, Where... where) {
    On(procedure, handler, Admission(false, where...));
  }
  template <typename Handler, typename... Where>
  void Changes(int procedure, Handler handler, Where... where) {
    On(procedure, handler, Admission(true, where...));
  }

  Store& store_;
  Places& places_;
  ChunkTable& chunks_;
  Tree& tree_;

 private:
  static uint32_t ContainerOf(const fs::FidMsg& fid) { return fid.cid(); }
  static uint32_t ContainerOf(uint32_t container) { return container; }

  template <typename... Where>
  auto Admission(bool change, Where... where) {
    return [=, this](const Call& call, const auto& request) {
      int error = 0;
      for (const uint32_t container : {ContainerOf(std::invoke(where, request))...}) {
        error = places_.Admit(call.server, container, change);
        if (error == 0) break;
      }
      return error;
    };
  }
};

}  // namespace vexa::cluster
