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

WorkerPool::WorkerPool(int workers) {
  threads_.reserve(std::max(workers - 1, 0));
  try {
    for (int i = 1; i < workers; i++) threads_.emplace_back([this] { Serve(); });
  } catch (const std::system_error&) {
    // Those that started, or the caller alone, do the work.
  }
}

WorkerPool::~WorkerPool() {
  {
    std::lock_guard lock(mutex_);
    stop_ = true;
  }
  wake_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void WorkerPool::Run(Job job) {
  if (job.rows <= 0) return;
  // Several strips a worker even out the load; very thin ones only cost time.
  if (job.strip <= 0) job.strip = std::max(job.rows / (Count() * 4), 8);
  std::unique_lock lock(mutex_);
  job_ = &job;
  if (job.strip < job.rows) wake_.notify_all();
  Work(lock);
  idle_.wait(lock, [this] { return busy_ == 0; });
  if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
}

// Takes strips of the current job until none is left. The lock is held on entry and on return.
void WorkerPool::Work(std::unique_lock<std::mutex>& lock) {
  while (job_) {
    Job& job = *job_;
    const int first = job.next;
    const int last = std::min(job.rows, first + job.strip);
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

void WorkerPool::Serve() {
  std::unique_lock lock(mutex_);
  while (!stop_) {
    Work(lock);
    wake_.wait(lock, [this] { return stop_ || job_; });
  }
}

}  // namespace kvx
