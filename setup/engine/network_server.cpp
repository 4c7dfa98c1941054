#include "network_server.h"

#include <algorithm>

#include "exceptions.h"
#include "paths.h"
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
  const std::string name = PathPart(path, kFileName);
  return std::ranges::count(names, name) != 0 ? AppendPath(folder, name) : path;
}

std::vector<std::string> CollectServerFiles(const std::string& packageProfile) {
  std::vector<std::string> names;
  CBsrSettings file;
  file.UseProfile(packageProfile);
  if (!file.KeyExists()) return names;
  const auto add = [&](const std::string& key) {
    const std::string name = PathPart(file.ReadString(key), kFileName);
    if (!name.empty() && std::ranges::count(names, name) == 0) names.push_back(name);
  };
  for (const std::string& section : file.EnumSections()) {
    file.Select(section);
    if (IsServerSection(section) && file.ValueExists(kServerFile)) add(kServerFile);
    if (!IsHlmSection(section)) continue;
    for (size_t n = 1; file.ValueExists(HlmKey(n)); ++n) add(HlmKey(n));
  }
  return names;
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
  const auto old = FindService(kServiceName);
  const bool runs = old && old->state == RunState::Running;
  WalkService(serverProgram, runs ? CBsrService::State::Running : CBsrService::State::Stopped,
              true);
}

void RemoveService(const std::string& serverProgram) {
  if (!Succeeds([&] { WalkService(serverProgram, CBsrService::State::NotInstalled, false); }))
    ForgetService(kServiceName);
  // A removal that was killed may have left the source without its service.
  Succeeds([&] { CBsrEventSource{kServiceDisplayName, serverProgram}.Unregister(); });
}

}  // namespace dorwin
