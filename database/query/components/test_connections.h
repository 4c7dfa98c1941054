// Threads of one program that use a file at the same time, each with a connection of its own. A test lets another
// thread have its turn exactly where one of them could be hurt.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "database.h"
#include "dialogs.h"
#include "query.h"
#include "retry.h"

namespace krv {

class SeparateConnections : public testing::TestWithParam<bool> {
 protected:
  struct User {
    explicit User(const std::string& name, const std::string& file) {
      Database.SetDatabaseName(name);
      Database.SetDatabaseFileName(file);
      Database.MultiUser = GetParam();
    }
    void Run(const std::string& sql) {
      TKRVQuery query;
      query.SetDatabaseName(Database.DatabaseName());
      query.SetSQL(sql);
      query.ExecSQL();
    }
    std::string Ask(const std::string& sql) {
      TKRVQuery query;
      query.SetDatabaseName(Database.DatabaseName());
      query.SetSQL(sql);
      query.Open();
      std::string values;
      for (; !query.Eof(); query.Next()) values += query.Fields()[0]->AsString() + " ";
      return values;
    }
    TKRVDatabase Database;
  };

  SeparateConnections() {
    std::filesystem::remove(file_);
    me_.Database.CreateDatabase();
    me_.Database.Open();
    other_.Database.Open();
    me_.Run(
        "CREATE TABLE purse (money INTEGER); INSERT INTO purse VALUES (10);"
        "CREATE TABLE safe (money INTEGER); INSERT INTO safe VALUES (0)");
  }
  ~SeparateConnections() override {
    SleepBetweenTries = sleep_;
    SetDialogs(std::make_unique<TKRVDialogs>());
    me_.Database.Close();
    other_.Database.Close();
    std::filesystem::remove(file_);
  }

  static void InOtherThread(const std::function<void()>& work) {
    std::jthread([&] {
      try {
        work();
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
    }).join();
  }

  // Runs `work` in another thread when a thread waits for the first time.
  void WhenSomebodyWaits(const std::function<void()>& work) {
    SleepBetweenTries = [this, work](std::chrono::microseconds pause) {
      if (hasWaited_.exchange(true)) return sleep_(pause);
      InOtherThread(work);
    };
  }

  void NoteWaiting() {
    SleepBetweenTries = [this](std::chrono::microseconds pause) {
      hasWaited_ = true;
      sleep_(pause);
    };
  }

  const std::string file_ = testing::TempDir() + "separate_" + std::to_string(getpid()) + ".krv";
  const std::function<void(std::chrono::microseconds)> sleep_ = SleepBetweenTries;
  std::atomic<bool> hasWaited_ = false;
  User me_{"me", file_}, other_{"other", file_};
};

}  // namespace krv
