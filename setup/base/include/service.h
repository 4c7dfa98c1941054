// Walks one service or kernel driver, step by step, to a wanted state. Failures are CBsrException.
//
// The 95/98 line has no service manager: there a step succeeds without doing anything, and the
// state only tells whether the file exists. Remote computers are refused.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "service_manager.h"

namespace dorwin {

// The registry key that lets the event log find a program's messages.
struct CBsrEventSource {
  std::string name;
  std::string messageFile;
  bool systemLog = false;  // else the application log

  void Register() const;
  void Unregister() const;
};

struct ServiceDescriptor {
  std::string name;
  std::string file;  // a bare name lies in the system folder, or its "drivers"
  std::string displayName = {};
  std::string computer = {};
  ServiceType type = ServiceType::OwnProcess;
  StartType start = StartType::OnDemand;
  bool withEventSource = false;
  // If false, an installed service's own file and display name replace the given ones.
  bool keepFile = false;
  bool keepDisplayName = false;
  std::chrono::seconds timeout = {};  // for a pending state
};

class CBsrService {
 public:
  // In the order of the walk.
  enum class State {
    FileMissing = 1,
    NotInstalled,
    Stopped,
    StopPending,
    StartPending,
    Running,
    ContinuePending,
    PausePending,
    Paused,
  };
  enum class Command { Start, Stop, Pause, Continue };
  enum class Event {
    Begin = 1,
    End,
    BeforeCreate,
    AfterCreate,
    BeforeDelete,
    AfterDelete,
    BeforeStart,
    AfterStart,
    BeforeStop,
    AfterStop,
    BeforePause,
    AfterPause,
    BeforeContinue,
    AfterContinue,
    FirstWait,
    FurtherWait,
    AfterWaiting,
    BeforeRestart,
  };

  explicit CBsrService(ServiceDescriptor descriptor);
  virtual ~CBsrService() = default;

  State QueryState();
  // With `restart` an installed service is removed first. Returns the state reached.
  State SetState(State target, bool restart = false);

  // The single steps. False when Notify stopped them.
  bool Install();
  bool Uninstall();
  bool Control(Command command);

  bool CheckRights() const;
  std::string Describe() const;
  [[noreturn]] void RaiseServiceError(int messageNumber, SystemError error = SystemError::None,
                                      const std::string& extra = {}) const;

 protected:
  // Returning false ends the walk without an error.
  virtual bool Notify(Event) { return true; }

 private:
  bool IsDriver() const { return service_.type == ServiceType::KernelDriver; }
  void ResolveFile();
  std::string BinaryPath() const;
  void ReadConfiguration(const ServiceRecord& record);
  RunState QueryRunState() const;
  bool Step(State goal);

  ServiceDescriptor service_;
  bool isNT_;
  CBsrEventSource eventSource_;
  std::optional<State> state_;  // during a walk, unless a step was stopped in the middle
};

}  // namespace dorwin
