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

}  // namespace
}  // namespace dorwin
