// Strips are handed out one by one, so a processor that is busy elsewhere takes fewer of them. A
// thread that wakes after the last strip is gone finds no job and sleeps on: nobody waits for it.

#include "worker_pool.h"

#include <sched.h>

#include <algorithm>
#include <system_error>
#include <utility>

namespace kvx {

int UsableProcessors() {
  constexpr int kMost = 16;
  cpu_set_t set;
  if (sched_getaffinity(0, sizeof set, &set) != 0)
    return std::clamp<int>(std::thread::hardware_concurrency(), 1, kMost);
  return std::clamp(CPU_COUNT(&set), 1, kMost);
}

WorkerPool::WorkerPool(int workers) : threads_(std::max(workers, 1)) { StartAfter(0); }

WorkerPool::~WorkerPool() {
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  Wake();
  // A thread has started those after it before it ends.
  for (std::thread& thread : threads_)
    if (thread.joinable()) thread.join();
}

// Starting a thread takes so long that it pays to share that work, too: each starts two others.
void WorkerPool::StartAfter(size_t worker) {
  try {
    for (const size_t next : {2 * worker + 1, 2 * worker + 2})
      if (next < threads_.size()) threads_[next] = std::thread([this, next] { Serve(next); });
  } catch (const std::system_error&) {
    // Those that started, or the caller alone, do the work.
  }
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
  std::unique_lock lock(mutex_);
  job_ = &job;
  if (job.least < job.rows) Wake();
  Work(lock);
  idle_.wait(lock, [this] { return busy_ == 0; });
  if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
}

// Takes strips of the current job until none is left. The lock is held on entry and on return.
void WorkerPool::Work(std::unique_lock<std::mutex>& lock) {
  while (job_) {
    Job& job = *job_;
    const int first = job.next;
    // Large strips come first, small ones level out who is done when.
    const int strip = std::max((job.rows - first) / (2 * Count()), job.least);
    const int last = std::min(job.rows, first + strip);
    job.next = last;
    if (last == job.rows) job_ = nullptr;
    busy_++;
    lock.unlock();
    std::exception_ptr error;
    try {
      job.call(job.body, first, last);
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

void WorkerPool::Serve(size_t worker) {
  StartAfter(worker);
  std::unique_lock lock(mutex_);
  for (;;) {
    Work(lock);
    if (stop_) return;
    // Jobs follow each other closely: it is quicker to stay awake for a moment.
    constexpr int kMoment = 2000;
    const uint32_t seen = calls_;
    lock.unlock();
    for (int i = 0; i < kMoment && calls_ == seen; ++i) __builtin_ia32_pause();
    lock.lock();
    wake_.wait(lock, [this] { return stop_ || job_; });
  }
}

}  // namespace kvx
