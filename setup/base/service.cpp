#include "service.h"

#include <thread>

#include "exceptions.h"
#include "machine.h"
#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using State = CBsrService::State;
using Event = CBsrService::Event;

constexpr std::string_view kSystemRoot = "%SystemRoot%";

std::string NumberOf(SystemError error) { return std::to_string(static_cast<int>(error)); }

std::string KeyOf(const CBsrEventSource& source) {
  return AppendPath(AppendPath(kServicesKey, "EventLog"),
                    source.systemLog ? "System" : "Application", source.name);
}

void Commit(const CBsrEventSource& source) {
  if (const SystemError error = CommitRegistry(); Failed(error))
    throw CBsrException(kNoServiceRegistry, source.name, NumberOf(error));
}

State StateOf(RunState state) {
  switch (state) {
    case RunState::StartPending:
      return State::StartPending;
    case RunState::StopPending:
      return State::StopPending;
    case RunState::Running:
      return State::Running;
    case RunState::ContinuePending:
      return State::ContinuePending;
    case RunState::PausePending:
      return State::PausePending;
    case RunState::Paused:
      return State::Paused;
    default:
      return State::Stopped;
  }
}

struct CommandRow {
  RunState final, pending;
  Event before, after;
  int error;
};

// In the order of CBsrService::Command.
constexpr CommandRow kCommands[] = {
    {RunState::Running, RunState::StartPending, Event::BeforeStart, Event::AfterStart,
     kCannotStartService},
    {RunState::Stopped, RunState::StopPending, Event::BeforeStop, Event::AfterStop,
     kCannotStopService},
    {RunState::Paused, RunState::PausePending, Event::BeforePause, Event::AfterPause,
     kCannotPauseService},
    {RunState::Running, RunState::ContinuePending, Event::BeforeContinue, Event::AfterContinue,
     kCannotContinueService},
};

}  // namespace

void CBsrEventSource::Register() const {
  constexpr uint32_t kErrorsWarningsAndInformation = 7;
  if (name.empty()) return;  // the key would be that of the whole log
  MachineRegistry().DeleteKey(KeyOf(*this));
  MachineRegistry().SetText(KeyOf(*this), "EventMessageFile", messageFile);
  MachineRegistry().SetNumber(KeyOf(*this), "TypesSupported", kErrorsWarningsAndInformation);
  Commit(*this);
}

void CBsrEventSource::Unregister() const {
  if (!name.empty() && MachineRegistry().DeleteKey(KeyOf(*this))) Commit(*this);
}

CBsrService::CBsrService(ServiceDescriptor descriptor)
    : service_(std::move(descriptor)), isNT_(MachineVersion().isNT) {
  const std::string& computer = service_.computer;
  if (!computer.empty() && !platform::EqualIgnoringCase(computer, ComputerName(false)))
    throw CBsrException(kNoRemoteAccess);
  ResolveFile();
  eventSource_ = {service_.displayName, service_.file, IsDriver()};
}

void CBsrService::ResolveFile() {
  std::string& file = service_.file;
  file = AddExtension(file, IsDriver() ? ".sys" : ".exe");
  if (FindPart(file, kName) == 0)
    file = AppendPath(JoinParts(SystemFolder(), isNT_ && IsDriver() ? "drivers" : ""), file);
}

// The path is quoted when it holds a blank: otherwise its first word could name another program.
std::string CBsrService::BinaryPath() const {
  const std::string base = WindowsFolder() + '\\';
  if (!platform::StartsWithIgnoringCase(service_.file, base)) return QuotedIfNeeded(service_.file);
  const std::string rest = service_.file.substr(base.size());
  return QuotedIfNeeded(IsDriver() ? rest : AppendPath(std::string(kSystemRoot), rest));
}

void CBsrService::ReadConfiguration(const ServiceRecord& record) {
  if (record.type == ServiceType::KernelDriver || IsDriver()) service_.type = record.type;
  if (!service_.keepDisplayName && !record.displayName.empty())
    service_.displayName = record.displayName;
  if (service_.keepFile) return;
  std::string& file = service_.file;
  file = record.imagePath.empty() ? service_.name : Unquoted(record.imagePath);
  if (platform::StartsWithIgnoringCase(file, kSystemRoot))
    file.replace(0, kSystemRoot.size(), WindowsFolder());
  if (FindPart(file, kName) != 0) file = RelativeTo(file, WindowsFolder());
  ResolveFile();
}

State CBsrService::QueryState() {
  const auto record = isNT_ ? FindService(service_.name) : std::nullopt;
  if (record) ReadConfiguration(*record);
  if (record && IsAdministrator()) return StateOf(record->state);
  return FileExists(service_.file) ? State::NotInstalled : State::FileMissing;
}

State CBsrService::SetState(State target, bool restart) {
  if (!Notify(Event::Begin)) return QueryState();
  state_ = QueryState();
  if (state_ == target && !restart) return target;
  const bool reinstall = restart && target >= State::Stopped && *state_ >= State::Stopped;
  if (reinstall && !Notify(Event::BeforeRestart)) return *state_;
  if (!CheckRights()) RaiseServiceError(kNoServiceRights, SystemError::AccessDenied);

  const auto walkTo = [this](State goal) {
    while (state_ != goal)
      if (!Step(goal)) return false;
    return true;
  };
  if (!reinstall || walkTo(State::NotInstalled)) walkTo(target);
  Notify(Event::End);
  return state_ ? *state_ : QueryState();
}

// One step towards the goal. False ends the walk.
bool CBsrService::Step(State goal) {
  using enum State;
  const auto reach = [this](bool done, State next) {
    state_ = done ? std::optional(next) : std::nullopt;
    return done;
  };
  const bool up = goal > *state_;
  switch (*state_) {
    case FileMissing:
      RaiseServiceError(kServiceFileMissing, SystemError::FileNotFound, service_.file);
    case NotInstalled:
      return up && reach(Install(), Stopped);
    case Stopped:
      return up ? reach(Control(Command::Start), Running) : reach(Uninstall(), NotInstalled);
    case Running:
      return up ? reach(Control(Command::Pause), Paused) : reach(Control(Command::Stop), Stopped);
    case Paused:
      return reach(Control(Command::Continue), Running);
    // A pending state that leads to the goal by itself is as good as the goal.
    case StopPending:
      if (goal == Stopped) return false;
      break;
    case StartPending:
    case ContinuePending:
      if (goal == Running) return false;
      break;
    case PausePending:
      if (goal == Paused) return false;
      break;
  }
  RaiseServiceError(kServiceBusy);
}

bool CBsrService::Install() {
  if (!isNT_) return true;
  if (!Notify(Event::BeforeCreate)) return false;
  if (!IsAdministrator()) RaiseServiceError(kNoServiceManager, SystemError::AccessDenied);
  const SystemError error = CreateService(
      service_.name, {service_.type, service_.start, BinaryPath(), service_.displayName});
  if (Failed(error)) RaiseServiceError(kCannotInstallService, error);
  if (service_.withEventSource) eventSource_.Register();
  return Notify(Event::AfterCreate);
}

bool CBsrService::Uninstall() {
  if (!isNT_) throw CBsrException(kNeedsNt, "4.00");
  if (!Notify(Event::BeforeDelete)) return false;
  if (const SystemError error = DeleteService(service_.name); Failed(error))
    RaiseServiceError(kCannotRemoveService, error);
  if (service_.withEventSource) eventSource_.Unregister();
  return Notify(Event::AfterDelete);
}

bool CBsrService::Control(Command command) {
  using Clock = std::chrono::steady_clock;
  if (!isNT_) return true;
  const CommandRow& row = kCommands[static_cast<int>(command)];
  if (!Notify(row.before)) return false;
  if (const SystemError error = ControlService(service_.name, row.final); Failed(error))
    RaiseServiceError(row.error, error);

  const Clock::time_point deadline = Clock::now() + service_.timeout;
  bool waited = false;
  while (QueryRunState() == row.pending) {
    if (!Notify(std::exchange(waited, true) ? Event::FurtherWait : Event::FirstWait)) return false;
    if (Clock::now() > deadline) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  if (waited && !Notify(Event::AfterWaiting)) return false;
  if (QueryRunState() != row.final) RaiseServiceError(row.error, SystemError::ServiceBusy);
  return Notify(row.after);
}

RunState CBsrService::QueryRunState() const {
  MachineRegistry().Reload();
  const auto record = FindService(service_.name);
  if (!record) RaiseServiceError(kNoServiceAccess, SystemError::ServiceMissing);
  return record->state;
}

bool CBsrService::CheckRights() const { return !isNT_ || IsAdministrator(); }

std::string CBsrService::Describe() const {
  const std::string file = PathPart(service_.file, kFileName);
  return FormatArgs(GetText(IsDriver() ? kDriverDescription : kServiceDescription),
                    std::array{service_.displayName.empty() ? service_.name : service_.displayName,
                               file.empty() ? "?" : file});
}

void CBsrService::RaiseServiceError(int messageNumber, SystemError error,
                                    const std::string& extra) const {
  throw CBsrException(messageNumber, Describe(), NumberOf(error), extra.empty() ? "?" : extra);
}

}  // namespace dorwin
