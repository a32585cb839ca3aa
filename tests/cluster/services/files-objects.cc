// What only objects of the object store need.
#include <algorithm>
#include <cerrno>

#include "tests/cluster/services/files.h"

namespace vexa::cluster {

// Makes a file that was written separately a chunk of another one, with its data.
int FileServer::ImportChunk(const Call&, const fs::AllocateFidRequest& request,
                            fs::AllocateFidResponse*) {
  const ChunkTable::Place file = chunks_.Find(request.primaryfid());
  const ChunkTable::Place chunk = chunks_.Find(request.chunkfid());
  if (!file.file || !chunk.chunk) return ESTALE;
  const uint64_t chunkSize = file.file->state().chunkSize;
  const uint64_t start = request.chunkindex() * chunkSize;
  if (chunk.file == file.file && !chunk.primary && chunk.start == start) return 0;  // sent again
  const uint64_t size = chunk.file->state().size;
  if (chunkSize == 0 || size > chunkSize) return EINVAL;
  if (file.file->AddChunk(request.chunkindex(), request.chunkfid()) != request.chunkfid()) {
    return EEXIST;
  }
  file.file->Update([&](File::State* state) {
    state->size = std::max(state->size, start + size);
    state->firstInPrimary = false;
  });
  chunks_.Add(request.chunkfid(), {chunk.chunk, file.file, start, false});
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  if (Node* const node = tree_.Find(request.primaryfid(), &error)) {
    node->attr.set_datainprimaryfid(false);
  }
  // The chunk belongs to the other file.
  if (Node* const node = tree_.Find(request.chunkfid(), &error)) node->dangling = false;
  return 0;
}

}  // namespace vexa::cluster
