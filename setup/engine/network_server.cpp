#include "network_server.h"

#include <algorithm>

#include "exceptions.h"
#include "paths.h"
#include "restart_list.h"
#include "service.h"
#include "settings.h"
#include "settings_transfer.h"

namespace dorwin {
namespace {

using Location = CBsrSettings::Location;

constexpr char kServerFile[] = "ServerFile";

bool IsServerSection(const std::string& section) {
  return !ServerNameOf(section).empty() && section.find(':') != std::string::npos;
}

bool IsHlmSection(const std::string& section) {
  return platform::EqualIgnoringCase(section, "Server HLM Files");
}

// Whether one of the paths ends with the same name.
bool HasName(const std::vector<std::string>& paths, const std::string& path) {
  return std::ranges::any_of(paths, [name = PathPart(path, kFileName)](const std::string& other) {
    return platform::EqualIgnoringCase(PathPart(other, kFileName), name);
  });
}

constexpr char kServiceName[] = "ZOVAV32", kServiceDisplayName[] = "DUVO-KEY Server";

void WalkService(const std::string& program, CBsrService::State target, bool reinstall) {
  CBsrService({.name = kServiceName,
               .file = program,
               .displayName = kServiceDisplayName,
               .type = ServiceType::Interactive,
               .start = StartType::Automatic,
               .withEventSource = true,
               .keepFile = true,
               .timeout = std::chrono::seconds(20)})
      .SetState(target, reinstall);
}

}  // namespace

std::string HlmKey(size_t number) { return "File" + std::to_string(number); }

std::string KeyFiles::InstalledPath(const std::string& path) const {
  return HasName(paths, path) ? AppendPath(folder, PathPart(path, kFileName)) : path;
}

std::vector<std::string> CollectServerFiles(const std::string& packageProfile) {
  std::vector<std::string> paths;
  CBsrSettings file;
  file.UseProfile(packageProfile);
  if (!file.KeyExists()) return paths;
  const auto add = [&](const std::string& key) {
    const std::string path = file.ReadString(key);
    if (!PathPart(path, kFileName).empty() && !HasName(paths, path)) paths.push_back(path);
  };
  for (const std::string& section : file.EnumSections()) {
    file.Select(section);
    if (IsServerSection(section) && file.ValueExists(kServerFile)) add(kServerFile);
    if (!IsHlmSection(section)) continue;
    for (const std::string& key : file.EnumValues()) add(key);
  }
  return paths;
}

void RewriteServerFiles(const KeyFiles& files) {
  CBsrSettings store;
  const auto rewrite = [&](const std::string& name) {
    if (store.ValueExists(name))
      store.WriteString(name, files.InstalledPath(store.ReadString(name)));
  };
  store.UseProfile(kKeyProfile);
  for (const std::string& section : store.EnumSections()) {
    if (IsServerSection(section)) {
      store.SelectLocation(Location::ServerFiles, CBsrSettings::Access::ReadWrite);
      store.SelectSubkey(ServerNameOf(section));
      rewrite(kServerFile);
    } else if (IsHlmSection(section)) {
      store.SelectLocation(Location::HlmFiles, CBsrSettings::Access::ReadWrite);
      for (const std::string& name : store.EnumValues()) rewrite(name);
    }
  }
  store.Flush();
}

void InstallService(const std::string& serverProgram) {
  using enum CBsrService::State;
  const auto old = FindService(kServiceName);
  const RunState state = old ? old->state : RunState::Stopped;
  WalkService(serverProgram,
              state == RunState::Running  ? Running
              : state == RunState::Paused ? Paused
                                          : Stopped,
              true);
}

bool HasServerService() { return FindService(kServiceName).has_value(); }

bool IsServiceLeftBehind(const std::string& serverProgram) {
  const auto service = FindService(kServiceName);
  const std::string named = service ? Unquoted(service->imagePath) : "";
  return platform::EqualIgnoringCase(PathPart(named, kFileName),
                                     PathPart(serverProgram, kFileName)) &&
         FileAfterRestart(named).empty() && !FileAfterRestart(serverProgram).empty();
}

void RemoveService(const std::string& serverProgram) {
  if (!Succeeds([&] { WalkService(serverProgram, CBsrService::State::NotInstalled, false); }))
    ForgetService(kServiceName);
  // A removal that was killed may have deleted the service without its event source.
  Succeeds([&] { CBsrEventSource{kServiceDisplayName, serverProgram}.Unregister(); });
}

}  // namespace dorwin
