#include "service.h"

#include "paths.h"
#include "test_errors.h"

namespace dorwin {
namespace {

using Services = MachineTest;
using enum CBsrService::State;

struct Recorder : CBsrService {
  explicit Recorder(const char* file)
      : CBsrService({.name = "S", .file = file, .displayName = "Some", .withEventSource = true}) {}
  bool Notify(Event event) override {
    events.push_back(static_cast<int>(event));
    return true;
  }
  std::vector<int> events;
};

TEST_F(Services, ARestartStopsRemovesInstallsAndStarts) {
  const std::string eventSource = AppendPath(kServicesKey, "EventLog\\Application\\Some");
  machine.Write("C/WINDOWS/SYSTEM32/a b.exe", "");
  EXPECT_EQ(Recorder("a b").SetState(Running), Running);
  EXPECT_TRUE(MachineRegistry().HasKey(eventSource));

  // The installed service's own file counts.
  Recorder again("other");
  EXPECT_EQ(again.SetState(Running, true), Running);
  EXPECT_THAT(again.events, testing::ElementsAre(1, 18, 9, 10, 5, 6, 3, 4, 7, 8, 2));
  EXPECT_EQ(FindService("s").value().imagePath, "\"%SystemRoot%\\SYSTEM32\\a b.exe\"");

  EXPECT_EQ(Recorder("a b").SetState(Paused), Paused);
  EXPECT_EQ(Recorder("a b").SetState(NotInstalled), NotInstalled);
  EXPECT_FALSE(FindService("S") || MachineRegistry().HasKey(eventSource));
}

TEST_F(Services, WhatStandsInTheWayIsNamed) {
  EXPECT_EQ(CodeOf([] { Recorder("missing").SetState(Stopped); }), 1138);
  EXPECT_EQ(CodeOf([] { CBsrService({"S", "file", "", "another computer"}); }), 1038);
  CreateService("S", {.imagePath = "s", .displayName = "", .state = RunState::StartPending});
  EXPECT_EQ(Recorder("s").SetState(Running), StartPending);
  EXPECT_EQ(CodeOf([] { Recorder("s").SetState(NotInstalled); }), 1139);
}

TEST_F(Services, AUsedOneKnowsWhatHasHappenedSince) {
  const auto change = [](RunState state) {
    platform::Registry registry;
    registry.SetNumber(AppendPath(kServicesKey, "S"), "State", static_cast<uint32_t>(state));
    registry.Flush();
    MachineRegistry().Reload();
  };
  machine.Write("C/WINDOWS/SYSTEM32/s.exe", "");
  Recorder service("s");
  EXPECT_EQ(service.SetState(Running), Running);
  EXPECT_TRUE(service.Control(CBsrService::Command::Pause));
  EXPECT_EQ(service.QueryState(), Paused);
  change(RunState::PausePending);
  EXPECT_EQ(service.SetState(Paused), PausePending);
  EXPECT_EQ(CodeOf([&] { service.SetState(Running); }), 1139);
  change(RunState::Paused);
  EXPECT_EQ(service.QueryState(), Paused) << "after a failure";
  EXPECT_EQ(service.SetState(Running), Running);
  change(RunState::Stopped);
  EXPECT_EQ(service.SetState(Running), Running);
}

TEST_F(Services, APendingStartIsAwaitedUntilTheTimeOut) {
  // Plays the service's own process, which may report at the first wait that it runs.
  struct Slow : CBsrService {
    Slow(int seconds, bool comesUp)
        : CBsrService({.name = "S", .file = "s", .timeout = std::chrono::seconds(seconds)}),
          comesUp_(comesUp) {}
    bool Notify(Event event) override {
      if (event == Event::BeforeStart) Report(RunState::StartPending);
      if (event == Event::FirstWait && comesUp_) Report(RunState::Running);
      events.push_back(static_cast<int>(event));
      return true;
    }
    static void Report(RunState state) {
      platform::Registry registry;
      registry.SetNumber(AppendPath(kServicesKey, "S"), "State", static_cast<uint32_t>(state));
      registry.Flush();
    }
    bool comesUp_;
    std::vector<int> events;
  };
  machine.Write("C/WINDOWS/SYSTEM32/s.exe", "");
  Slow patient(60, true);
  EXPECT_EQ(patient.SetState(Running), Running);
  EXPECT_THAT(patient.events, testing::ElementsAre(1, 3, 4, 7, 15, 17, 8, 2));

  ASSERT_EQ(Recorder("s").SetState(Stopped), Stopped);
  EXPECT_THAT([] { Slow(0, false).SetState(Running); },
              testing::Throws<CBsrException>(testing::AllOf(
                  testing::Field(&CBsrException::code, 1122),
                  testing::Field(&CBsrException::arguments, testing::Contains("1061")))));
}

}  // namespace
}  // namespace dorwin
