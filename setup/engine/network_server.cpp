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

std::string HlmKey(size_t number) { return "File" + std::to_string(number); }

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

ServerFileNames CollectServerFiles(const std::string& packageProfile) {
  ServerFileNames names;
  CBsrSettings file;
  file.UseProfile(packageProfile);
  if (!file.KeyExists()) return names;
  for (const std::string& section : file.EnumSections()) {
    file.Select(section);
    if (IsServerSection(section) && file.ValueExists(kServerFile))
      names.servers.push_back(PathPart(file.ReadString(kServerFile), kFileName));
    if (!IsHlmSection(section)) continue;
    for (size_t n = 1; file.ValueExists(HlmKey(n)); ++n)
      names.hlm.push_back(PathPart(file.ReadString(HlmKey(n)), kFileName));
  }
  return names;
}

void RewriteServerFiles(const ServerFileNames& names, const std::string& serverFolder) {
  CBsrSettings store;
  store.UseProfile(kKeyProfile);
  for (const std::string& section : store.EnumSections()) {
    if (IsServerSection(section)) {
      store.SelectLocation(Location::ServerFiles, CBsrSettings::Access::ReadWrite);
      store.SelectSubkey(ServerNameOf(section));
      const std::string name = PathPart(store.ReadString(kServerFile), kFileName);
      if (std::ranges::count(names.servers, name) != 0)
        store.WriteString(kServerFile, AppendPath(serverFolder, name));
    } else if (IsHlmSection(section)) {
      store.SelectLocation(Location::HlmFiles, CBsrSettings::Access::ReadWrite);
      for (size_t i = 0; i < names.hlm.size(); ++i)
        store.WriteString(HlmKey(i + 1), AppendPath(serverFolder, names.hlm[i]));
    }
  }
  store.Flush();
}

void InstallService(const std::string& serverProgram) {
  WalkService(serverProgram, CBsrService::State::Stopped, true);
}

void RemoveService(const std::string& serverProgram) {
  if (!Succeeds([&] { WalkService(serverProgram, CBsrService::State::NotInstalled, false); }))
    ForgetService(kServiceName);
  // A removal that was killed may have left the source without its service.
  Succeeds([&] { CBsrEventSource{kServiceDisplayName, serverProgram}.Unregister(); });
}

}  // namespace dorwin
