// The threads of one render: started with its first loop, shared by all its passes, joined when the
// pool goes.
#pragma once

#include <pthread.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

// Bodies are compiled a second time, with all they call, for processors with wider vectors; which
// one runs is decided when the library is loaded. Both make the same bytes. The thread sanitizer
// can't be there that early, and Clang has no clones of templates.
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__) || defined(__clang__)
#define KVX_WIDE_VECTORS
#else
#define KVX_WIDE_VECTORS [[gnu::target_clones("default", "arch=x86-64-v3"), gnu::flatten]]
#endif

namespace kvx {

// The processors this process may use, 1 to WorkerPool::kMostWorkers.
int UsableProcessors();

class WorkerPool {
 public:
  static constexpr int kMostWorkers = 16;

  // `workers` counts the calling thread. Threads that can't be started are done without.
  explicit WorkerPool(int workers = UsableProcessors());
  ~WorkerPool();
  WorkerPool(const WorkerPool&) = delete;
  WorkerPool& operator=(const WorkerPool&) = delete;

  int Count() const { return workers_; }

  // Calls body(first, last) for strips of rows that together cover [0, rows), on all workers at
  // once, and returns when all are done. Which worker gets which strip varies, and so does their
  // height, which but for the last is at least `least`: a row's result must depend on neither. The
  // first exception that leaves a body is thrown here.
  template <typename Body>
  void ForRows(int rows, Body&& body, int least = 8) {
    Finish();
    ForRowsAside(rows, body, least);
  }

  // Defers the last loop of a pass: it may run together with the deferred loops of the passes after
  // it, so that each strip goes through all of them while it is in the cache. Of the images that
  // other deferred loops write, a body may only read its own rows. All else it has to keep by
  // value.
  template <typename Body>
  void ForRowsLater(int rows, Body body, int least = 8) {
    if (rows != laterRows_) Finish();
    laterRows_ = rows;
    laterLeast_ = std::max(laterLeast_, least);
    later_.push_back({Call<Body>, std::make_shared<Body>(std::move(body))});
  }

  // Runs the deferred loops. With `isLast` the threads end afterwards, and later loops run on the
  // calling thread alone.
  void Finish(bool isLast = false);

  // Like ForRows, for work that is independent of the deferred loops: these stay deferred.
  template <typename Body>
  void ForRowsAside(int rows, Body&& body, int least = 8) {
    Run({.call = Call<std::remove_reference_t<Body>>,
         .body = const_cast<void*>(static_cast<const void*>(std::addressof(body))),
         .rows = rows,
         .least = least});
  }

 private:
  template <typename Body>
  KVX_WIDE_VECTORS static void Call(void* body, int first, int last) {
    (*static_cast<Body*>(body))(first, last);
  }

  struct Rows {
    int first = 0, last = 0;  // `last` is one past the end
    int Count() const { return last - first; }
  };

  struct Job {
    void (*call)(void*, int, int);
    void* body;
    int rows;
    int least;
    std::array<Rows, kMostWorkers> parts = {};  // each worker's rows that aren't handed out
    int partCount = 0, rowsLeft = 0;
  };

  struct Later {
    void (*call)(void*, int, int);
    std::shared_ptr<void> body;
  };

  void Run(Job job);
  Rows TakeStrip(Job& job);
  void Work(std::unique_lock<std::mutex>& lock);
  void Wake();
  void Start();
  void Serve();

  const int workers_;
  std::vector<Later> later_;
  int laterRows_ = 0, laterLeast_ = 0;

  std::mutex mutex_;  // guards all below
  std::condition_variable wake_, idle_;
  Job* job_ = nullptr;         // the one that still has rows to hand out
  std::atomic<int> busy_ = 0;  // threads inside a body; changes under the lock
  bool stop_ = false;
  std::exception_ptr error_;
  std::atomic<uint32_t> calls_ = 0;  // to wake; changes without the lock
  std::vector<pthread_t> threads_;   // without the caller's; they start with the first job
};

}  // namespace kvx
