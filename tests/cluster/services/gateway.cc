/*
 * Plays the tiering gateway in memory. The constructor ties three procedures to their handlers,
 * which return 0 or an errno value. Transfer jobs move no data: they only note which files are
 * offloaded and hand out job ids. The data to read comes from the "piece" order instead, stored
 * under cycle, number and extent, and ReadData and IsPresent look it up by the same three. One
 * mutex covers all of this state.
 */
#include "tests/cluster/services/gateway.h"

#include <cerrno>

#include "fs/proto/gateway_procs.h"
#include "tests/cluster/control/hex.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

Gateway::Gateway() {
  On(fs::sorngateway::FileTransferProc, &Gateway::TransferFile);
  On(fs::sorngateway::VcdDataReadProc, &Gateway::ReadData);
  On(fs::sorngateway::IsVcdPresentProc, &Gateway::IsPresent);
}

void Gateway::AddOrders(Orders* orders) {
  orders->Add("piece CYCLE NUMBER EXTENT BYTES", "stores data with the gateway; bytes are in hex",
              [this](std::istream& words, Orders::Lines*) {
                uint64_t cycle = 0, number = 0;
                uint32_t extent = 0;
                std::string hex, bytes;
                words >> cycle >> number >> extent >> hex;
                if (!FromHex(hex, &bytes)) return "bytes aren't in hex";
                fs::MutexLock lock(mutex_);
                // A second order for the same three numbers replaces the data.
                pieces_[{cycle, number, extent}] = std::move(bytes);
                return "";
              });
}

int Gateway::TransferFile(const Call&, const fs::sorngateway::FileTransferRequest& request,
                          fs::sorngateway::FileTransferResponse* response) {
  fs::MutexLock lock(mutex_);
  const fs::Fid fid = request.primaryfid();
  response->set_filepath(request.filepath());
  response->set_opcode(request.opcode());
  fs::sorngateway::FileTransferStatus status = fs::sorngateway::FILE_TRANSFER_SUCCESS;
  switch (request.opcode()) {
    case fs::sorngateway::OFFLOAD:
      // Offloading twice, or recalling a file that isn't offloaded, changes nothing and still
      // succeeds.
      offloaded_.insert(fid);
      break;
    case fs::sorngateway::RECALL:
      offloaded_.erase(fid);
      break;
    case fs::sorngateway::STATUS:
    case fs::sorngateway::ABORT:
      // Jobs end at once, so there is never one to stop.
      if (!request.has_ftid() || request.ftid().uniq() > lastJob_ ||
          request.opcode() == fs::sorngateway::ABORT) {
        // If the last job was 3, STATUS for 3 reports success and for 4 no such job. STATUS
        // without an id and every ABORT end here too.
        status = fs::sorngateway::FILE_JOB_NOT_AVAILABLE;
      }
      break;
    default:
      return EINVAL;
  }
  response->set_transferstatus(status);
  response->mutable_stats()->set_completedfids(1);
  response->mutable_stats()->set_totalfids(1);
  if (request.has_ftid()) {
    *response->mutable_ftid() = request.ftid();
  } else {
    response->mutable_ftid()->add_shahash(fid.cid);
    response->mutable_ftid()->add_shahash(fid.cinum);
    // Incremented first, so the first job is 1. An id that came with the request is returned as it
    // is and uses up no number.
    response->mutable_ftid()->set_uniq(++lastJob_);
  }
  return 0;
}

// Joins the pieces in the order of the request; the lengths in the response tell the reader where
// to split them. One missing piece fails the whole read before data is added to the reply.
int Gateway::ReadData(const Call&, const fs::sorngateway::VcdDataReadRequest& request,
                      fs::sorngateway::VcdDataReadResponse* response, Reply* reply) {
  fs::MutexLock lock(mutex_);
  std::string data;
  for (const fs::LocalVcdidMsg& id : request.lvcdids()) {
    const auto piece = pieces_.find({id.cycleid(), id.seqnum(), id.localext()});
    if (piece == pieces_.end()) return ENOENT;
    data += piece->second;
    *response->add_lvcdids() = id;
    response->add_vcdlen(static_cast<uint32_t>(piece->second.size()));
  }
  response->set_isdataencrypted(false);
  response->set_totaldatalen(static_cast<uint32_t>(data.size()));
  // Comes last because the move gives `data` away, and its size is needed above.
  if (!data.empty()) reply->AddData(std::move(data));
  return 0;
}

int Gateway::IsPresent(const Call&, const fs::sorngateway::IsVcdPresentRequest& request,
                       fs::sorngateway::IsVcdPresentResponse* response) {
  fs::MutexLock lock(mutex_);
  for (const fs::LocalVcdidMsg& id : request.lvcdids()) {
    // One answer per id, in the order of the request; a missing piece is false here, not an error.
    response->add_ispresent(pieces_.contains({id.cycleid(), id.seqnum(), id.localext()}));
  }
  return 0;
}

}  // namespace vexa::cluster
