#include "tests/support/storedmessages.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"

namespace vexa::test {

using namespace fs;

StoredMessages ReadStoredMessages(Inode* stream, std::string_view topic, int32_t feedId,
                                  int32_t topicUniq, int64_t* numCounted) {
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  const ScanArgs args{.startKey = keys.EncodeMsgKey(topic, feedId, topicUniq, 0, false),
                      .stopKey = keys.EncodeMsgKey(topic, feedId, topicUniq)};
  Scanner scanner(stream, args);
  StoredMessages messages;
  for (;;) {
    ScannedRows rows;
    EXPECT_EQ(scanner.Next(1, &rows), 0);
    if (rows.empty()) return messages;
    const FetchedRow& row = rows.front();
    MessageRow read;
    EXPECT_EQ(DecodeMessageRow(&arena, {row.data, row.keyLength},
                               {row.data + row.keyLength, row.families.front().length()}, &read),
              0);
    if (numCounted) *numCounted += read.numMsgsInKey;
    for (const StreamMessage& m : read.messages) {
      EXPECT_TRUE(messages.emplace(m.offset, std::string(m.value.Ref().view())).second);
    }
  }
}

}  // namespace vexa::test
