// The threads of one render: started once, shared by all its passes, joined when the pool goes.
#pragma once

#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>
#include <type_traits>
#include <vector>

// Bodies are compiled a second time, with all they call, for processors with wider vectors; which
// one runs is decided when the library is loaded. Both make the same bytes. The thread sanitizer
// can't be there that early.
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
#define KVX_WIDE_VECTORS
#else
#define KVX_WIDE_VECTORS [[gnu::target_clones("default", "arch=x86-64-v3"), gnu::flatten]]
#endif

namespace kvx {

// The processors this process may use, 1 to 16.
int UsableProcessors();

class WorkerPool {
 public:
  // `workers` counts the calling thread. A thread that can't be started is done without.
  explicit WorkerPool(int workers = UsableProcessors());
  ~WorkerPool();
  WorkerPool(const WorkerPool&) = delete;
  WorkerPool& operator=(const WorkerPool&) = delete;

  int Count() const { return static_cast<int>(threads_.size()) + 1; }

  // Calls body(first, last) for strips of rows that together cover [0, rows), on all workers at
  // once, and returns when all are done. Which worker gets which strip varies, and so does their
  // height unless `strip` gives it: a row's result must depend on neither. The first exception that
  // leaves a body is thrown here.
  template <typename Body>
  void ForRows(int rows, Body&& body, int strip = 0) {
    Run({.call = Call<std::remove_reference_t<Body>>,
         .body = const_cast<void*>(static_cast<const void*>(std::addressof(body))),
         .rows = rows,
         .strip = strip});
  }

 private:
  template <typename Body>
  KVX_WIDE_VECTORS static void Call(void* body, int first, int last) {
    (*static_cast<Body*>(body))(first, last);
  }

  struct Job {
    void (*call)(void*, int, int);
    void* body;
    int rows;
    int strip;
    int next = 0;  // the first row not handed out yet
  };

  void Run(Job job);
  void Work(std::unique_lock<std::mutex>& lock);
  void Serve();

  std::mutex mutex_;  // guards all below
  std::condition_variable wake_, idle_;
  Job* job_ = nullptr;  // the one that still has rows to hand out
  int busy_ = 0;        // threads inside a body
  bool stop_ = false;
  std::exception_ptr error_;
  std::vector<std::thread> threads_;
};

}  // namespace kvx
