// Helpers for tests in which several processes work with one database file.
#pragma once

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <functional>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "cursor.h"
#include "test_files.h"

namespace krv {

// Runs `work` in a process of its own, which fails by an exception.
inline pid_t Start(const std::function<void()>& work) {
  // From here two processes run this code. The parent gets the child's number and returns at once;
  // the child gets 0 and goes on below.
  const pid_t child = fork();
  if (child != 0) return child;
  try {
    work();
    // A plain return would let the child run the rest of the test as a second copy. _exit also
    // skips destructors, such as those of the fixture, whose file the parent still needs.
    _exit(0);
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    _exit(1);
  }
}

// Gives the raw status, not the exit code: 0 means that the child ended by itself with code 0. Any
// exception or signal gives another number.
inline int WaitFor(pid_t child) {
  int status = 0;
  waitpid(child, &status, 0);
  return status;
}

// Memory that a process shares with those it starts.
template <class T>
class Shared {
 public:
  // The mapping has to exist before Start, as a child inherits what is there at the fork. From
  // then on, both sides see each other's writes. A member that points to the heap wouldn't be
  // shared, since only T itself lies in the mapping.
  Shared()
      : value_(new (mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1,
                         0)) T()) {}
  // Ends the mapping in this process alone, and doesn't run the destructor of T.
  ~Shared() { munmap(value_, sizeof(T)); }
  T* operator->() const { return value_; }
  T& operator*() const { return *value_; }

 private:
  T* value_;
};

// Programs that share one database file.
class TProcessesTest : public testing::Test {
 protected:
  void Name(TKRVLocalSession& session, bool multiUser) const {
    session.DatabaseName = "test";
    session.DatabaseFileName = file.path;
    session.MultiUser = multiUser;
    session.MaxConnections = 20;
  }
  void Connect(TKRVLocalSession& session, bool multiUser) const {
    Name(session, multiUser);
    session.SetConnected(true);
  }
  // The session ends with this function, so the database isn't held open when the test's processes
  // connect.
  void CreateDatabase() const {
    TKRVLocalSession session;
    Name(session, false);
    session.CreateDatabase();
  }
  // The order of the fields gives the numbers that Cursor uses: 0 for ID, 1 for Batch and 2 for
  // Text.
  static void CreateTable(TKRVLocalSession& session, const std::string& name) {
    TKRVFieldDefs fields;
    fields.AddFieldDef("ID", AdvancedType::AutoInc);
    fields.AddFieldDef("Batch", AdvancedType::Integer);
    fields.AddFieldDef("Text", AdvancedType::String, 60);
    TKRVIndexDefs indexes;
    indexes.AddIndexDef("ByText", {{.Name = "Text"}});
    TKRVLocalCursor(session, name).CreateTable(fields, indexes);
  }

  struct Cursor : TKRVLocalCursor {
    Cursor(TKRVLocalSession& session, const std::string& name) : TKRVLocalCursor(session, name) {
      Open();
      buffer = AllocRecordBuffer();
      old = AllocRecordBuffer();
      RecordBuffer = buffer.get();
      OldRecordBuffer = old.get();
    }
    int32_t Integer(size_t field) {
      TKRVVariant value;
      GetFieldValue(value, field);
      return value.GetAsInteger();
    }
    std::string Text(size_t field) {
      TKRVVariant value;
      GetFieldValue(value, field);
      return value.GetAsString();
    }
    void Set(size_t field, int32_t number) {
      TKRVVariant value;
      value.SetAsInteger(number);
      SetFieldValue(value, field);
    }
    void Set(size_t field, const std::string& text) {
      TKRVVariant value;
      value.SetAsString(text);
      SetFieldValue(value, field);
    }
    void Insert(int32_t batch, const std::string& text) {
      InitRecord(RecordBuffer);
      Set(1, batch);
      Set(2, text);
      Post(true);
      // Post may report a failure by the status alone. As an exception it ends a child with code
      // 1, which RunAll notices.
      if (StatusCode != csOk) throw EKRVException(-StatusCode, "Not inserted");
    }
    OwnedRecord buffer, old;
  };

  static void RunAll(bool asThreads, int count, const std::function<void(int)>& work) {
    if (asThreads) {
      std::vector<std::jthread> threads;
      // An exception that leaves a thread would end the whole test program, so it is caught here
      // as a failure. `i` is copied because the loop changes it while threads run. The vector
      // joins all of them before the return.
      for (int i = 0; i < count; ++i) threads.emplace_back([&, i] { ASSERT_NO_THROW(work(i)); });
      return;
    }
    std::vector<pid_t> children;
    for (int i = 0; i < count; ++i) children.push_back(Start([&, i] { work(i); }));
    // All of them first: a test that ends before them would take away what they work with.
    std::vector<int> ends;
    for (const pid_t child : children) ends.push_back(WaitFor(child));
    // Compares with a list of zeros: three children that succeed give {0, 0, 0}. A mismatch prints
    // every status, which tells which child failed.
    ASSERT_EQ(ends, std::vector<int>(children.size()));
  }
  // By the state in the file's header.
  bool IsBeingWritten() const {
    constexpr int kStatePlace = 42, kWriting = 1;
    // Opens the file anew for each call, so it sees the present state. A file that is missing or
    // shorter than 43 bytes gives end-of-file, which counts as not being written.
    return std::ifstream(file.path).seekg(kStatePlace).get() == kWriting;
  }

  const TestFile file;
};

}  // namespace krv
