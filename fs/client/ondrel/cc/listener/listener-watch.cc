// Topics that the program watches without reading them.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/topicpattern.h"
#include "fs/client/ondrel/cc/listener/topicwatch.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// Without a callback the new watch is null, which just ends the former one. Lists and patterns
// have places of their own and don't replace each other. No turn is needed, as the subscription
// isn't touched.
int32_t ListenerImpl::TopicRefresherList(const std::vector<std::string>& topicFullNames,
                                         std::shared_ptr<TopicRefresherListCallback> callback) {
  TopicWatch::Names names;
  for (const std::string_view name : ValidTopics(topicFullNames)) names.emplace(name);
  return Watch(
      &listWatch_,
      callback ? std::make_shared<TopicWatch>(std::move(names), std::move(callback)) : nullptr);
}

int32_t ListenerImpl::TopicRefresherRegex(std::string_view pattern, std::string_view blacklist,
                                          std::shared_ptr<TopicRefresherRegexCallback> callback) {
  std::shared_ptr<TopicPattern> parsed;
  if (!pattern.empty()) {
    parsed = std::make_shared<TopicPattern>();
    // Returns before Watch, so the former watch goes on after a bad pattern.
    if (!ParseTopicPattern(pattern, blacklist, clusterPath(), parsed.get())) return EINVAL;
  }
  return Watch(
      &patternWatch_,
      callback ? std::make_shared<TopicWatch>(std::move(parsed), std::move(callback)) : nullptr);
}

int32_t ListenerImpl::Watch(TopicWatchRef* place, TopicWatchRef watch) {
  TopicWatchRef former;  // released after the lock
  MutexLock lock(listenerMtx_);
  if (closing_) {
    TRACE(Ondrel, ERROR, "Subscribe failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  former = std::exchange(*place, watch);
  if (watch) LookLater(0, watch);
  return 0;
}

void ListenerImpl::LookLater(int64_t ms, const TopicWatchRef& watch) {
  // The program's callback is released with the consumer, or by the next watch.
  WorkerPool::RunAfter(ms, [weak = weak_from_this(), weakWatch = std::weak_ptr(watch)] {
    // The job keeps neither of them alive. When the consumer is gone or the watch was replaced,
    // the chain of looks ends here.
    const auto listener = weak.lock();
    const TopicWatchRef current = weakWatch.lock();
    if (listener && current) listener->Look(current);
  });
}

// Repeats itself until another watch replaces this one, or the consumer is closed.
void ListenerImpl::Look(const TopicWatchRef& watch) {
  constexpr int64_t kLeastMs = 100, kRetryMs = 1000;
  if (!IsCurrent(watch)) return;
  const bool isComplete = watch->Look(this);
  // Asked again, since the look ran without the lock: a watch that was replaced meanwhile mustn't
  // report.
  if (!IsCurrent(watch)) return;
  watch->Report();
  // A complete look is repeated after the metadata's maximum age, but no sooner than 100 ms: 50
  // gives 100, 5000 gives 5000. An incomplete one is reported too, and repeated after 1000 ms.
  LookLater(isComplete ? std::max(config_.metadataMaxAgeMillis(), kLeastMs) : kRetryMs, watch);
}

// closing_ counts as well, because Close sets it before Shut lets go of the watches.
bool ListenerImpl::IsCurrent(const TopicWatchRef& watch) {
  MutexLock lock(listenerMtx_);
  return !closing_ && (watch == listWatch_ || watch == patternWatch_);
}

}  // namespace vexa::fs
