#include "release_notices.h"

#include "nap.h"

namespace krv {
namespace {

constexpr uintptr_t kMappedSize = 4096;  // of memory that is mapped at the least, and of every file

const uint32_t* FindBeginning(std::span<const std::byte> mapped) {
  const auto place = reinterpret_cast<uintptr_t>(mapped.data());
  return reinterpret_cast<const uint32_t*>(place / kMappedSize * kMappedSize);
}

}  // namespace

TKRVReleaseNotices::TKRVReleaseNotices(TKRVDatabaseFile& file, std::span<const std::byte> mapped)
    : file_(file), words_(FindBeginning(mapped)) {}

const uint32_t* TKRVReleaseNotices::WordOf(int64_t lock) const {
  return words_ + static_cast<uint64_t>(lock) % (kMappedSize / sizeof(uint32_t));
}

void TKRVReleaseNotices::Expect(int64_t lock) const {
  if (words_) TKRVNap::OfThisThread().EndWithNotice(*WordOf(lock));
}

// Not every release sends a notice. Mostly no other process has the file open, and checking that from time to time
// costs less. And a thread that wakes up often finds that another one was faster: with a notice for every release,
// processes would do little but try.
void TKRVReleaseNotices::Send(int64_t lock) {
  if (!words_) return;
  constexpr std::chrono::milliseconds kBetweenLooks{2};
  constexpr std::chrono::microseconds kBetweenNotices{300};
  constinit static thread_local std::chrono::steady_clock::time_point sentAt;
  const auto now = std::chrono::steady_clock::now();
  if (now - sentAt < kBetweenNotices) return;
  if (now - lookedAt_ > kBetweenLooks) {
    lookedAt_ = now;
    hasOthers_ = file_.IsOpenElsewhere();
  }
  if (!hasOthers_) return;
  sentAt = now;
  TKRVNap::SendNotice(*WordOf(lock));
}

}  // namespace krv
