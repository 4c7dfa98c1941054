// Every processor has its own part of the rows, the same in each frame, so that some of it is still
// in its cache. It takes the part strip by strip, then helps the others: a processor that is busy
// elsewhere does less. A thread that wakes after the last strip was taken finds no job and sleeps
// on: nobody waits for it.

#include "worker_pool.h"

#include <sched.h>

#include <algorithm>
#include <chrono>
#include <span>
#include <thread>
#include <utility>

namespace kvx {
namespace {

// Spins briefly: the jobs of a render follow each other closely, and sleeping and waking take
// longer than most of the gaps.
template <typename Condition>
void StayAwakeUntil(const Condition& isTrue) {
  constexpr std::chrono::microseconds kMoment(200);
  const auto end = std::chrono::steady_clock::now() + kMoment;
  while (!isTrue() && std::chrono::steady_clock::now() < end) __builtin_ia32_pause();
}

}  // namespace

int UsableProcessors() {
  cpu_set_t set;
  if (sched_getaffinity(0, sizeof set, &set) != 0)
    return std::clamp<int>(std::thread::hardware_concurrency(), 1, WorkerPool::kMostWorkers);
  return std::clamp(CPU_COUNT(&set), 1, WorkerPool::kMostWorkers);
}

WorkerPool::WorkerPool(int workers) : workers_(std::clamp(workers, 1, kMostWorkers)) {}

WorkerPool::~WorkerPool() {
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  Wake();
  for (const pthread_t thread : threads_) pthread_join(thread, nullptr);
}

// Starts all threads from the caller: the system gives threads that several others start at a time
// the same processor, where they wait for each other. Threads that can't be started are done
// without.
void WorkerPool::Start() {
  // The C library caches stacks of this size for the next render. It would unmap stacks of the
  // usual 8 MB, and mapping them again takes longer than starting the threads.
  constexpr size_t kStackSize = 512 * 1024;
  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return;
  pthread_attr_setstacksize(&attributes, kStackSize);
  const auto serve = [](void* pool) -> void* {
    static_cast<WorkerPool*>(pool)->Serve();
    return nullptr;
  };
  threads_.reserve(workers_);
  for (int i = 1; i < workers_; ++i) {
    pthread_t thread;
    if (pthread_create(&thread, &attributes, serve, this) == 0) threads_.push_back(thread);
  }
  pthread_attr_destroy(&attributes);
}

void WorkerPool::Finish(bool isLast) {
  if (isLast) {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  if (!later_.empty()) {
    const std::vector<Later> bodies = std::exchange(later_, {});
    const auto all = [&](int first, int last) {
      for (const Later& one : bodies) one.call(one.body.get(), first, last);
    };
    ForRowsAside(laterRows_, all, std::exchange(laterLeast_, 0));
  }
  if (isLast) Wake();
}

void WorkerPool::Run(Job job) {
  if (job.rows <= 0) return;
  job.least = std::max(job.least, 1);
  job.rowsLeft = job.rows;
  job.partCount = std::clamp(job.rows / job.least, 1, Count());
  for (int i = 0; i < job.partCount; ++i)
    job.parts[i] = {job.rows * i / job.partCount, job.rows * (i + 1) / job.partCount};
  std::unique_lock lock(mutex_);
  job_ = &job;
  if (job.least < job.rows) {
    lock.unlock();
    if (threads_.empty()) {
      Start();
    } else {
      Wake();
    }
    lock.lock();
  }
  Work(lock);
  if (busy_ > 0) {
    lock.unlock();
    StayAwakeUntil([this] { return busy_ == 0; });
    lock.lock();
    idle_.wait(lock, [this] { return busy_ == 0; });
  }
  if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
}

// The next rows of the part that is this processor's, or else of the one with most left.
WorkerPool::Rows WorkerPool::TakeStrip(Job& job) {
  const std::span parts = std::span(job.parts).first(job.partCount);
  Rows* part = &parts[static_cast<size_t>(std::max(sched_getcpu(), 0)) % parts.size()];
  if (part->Count() == 0) part = &*std::ranges::max_element(parts, {}, &Rows::Count);
  // Large strips come first. The small ones at the end let all threads finish at about the same
  // time.
  int rows = std::max(part->Count() / 2, job.least);
  if (part->Count() - rows < job.least) rows = part->Count();
  const Rows strip{part->first, part->first + rows};
  part->first += rows;
  job.rowsLeft -= rows;
  if (job.rowsLeft == 0) job_ = nullptr;
  return strip;
}

// Takes strips of the current job until none is left. The lock is held on entry and on return.
void WorkerPool::Work(std::unique_lock<std::mutex>& lock) {
  while (job_) {
    Job& job = *job_;
    const Rows strip = TakeStrip(job);
    busy_++;
    lock.unlock();
    std::exception_ptr error;
    try {
      job.call(job.body, strip.first, strip.last);
    } catch (...) {
      error = std::current_exception();
    }
    lock.lock();
    busy_--;
    if (error) {
      job_ = nullptr;
      if (!error_) error_ = error;
    }
  }
  if (busy_ == 0) idle_.notify_one();
}

void WorkerPool::Wake() {
  ++calls_;
  wake_.notify_all();
}

void WorkerPool::Serve() {
  std::unique_lock lock(mutex_);
  for (;;) {
    Work(lock);
    if (stop_) return;
    const uint32_t seen = calls_;
    lock.unlock();
    StayAwakeUntil([&] { return calls_ != seen; });
    lock.lock();
    wake_.wait(lock, [this] { return stop_ || job_; });
  }
}

}  // namespace kvx
