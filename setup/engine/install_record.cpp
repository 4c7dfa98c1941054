#include "install_record.h"

#include <algorithm>

#include "ignoring_case.h"
#include "install_file.h"
#include "machine.h"
#include "setup_registry.h"

namespace dorwin {
namespace {

using platform::EqualIgnoringCase;

bool HasFileOwnedBy(auto isOwner) {
  return std::ranges::any_of(MachineRegistry().Values(kSharedFilesKey), [&](const auto& list) {
    return isOwner(list.AsText().value_or("unreadable"));
  });
}

}  // namespace

bool HasOwnerList(const std::string& name) {
  return MachineRegistry().Find(kSharedFilesKey, name) != nullptr;
}

bool OwnsAnyFile(const std::string& appId) {
  return HasFileOwnedBy(
      [&](const std::string& owners) { return owners.find(appId) != owners.npos; });
}

bool IsInstalled(const std::string& appId) {
  return MachineRegistry().HasKey(ApplicationKey(appId)) ||
         MachineRegistry().HasKey(UninstallKey(appId)) || OwnsAnyFile(appId);
}

bool OthersAreInstalled(const std::string& appId) {
  const auto isOther = [&](const std::string& id) {
    return !EqualIgnoringCase(id, appId) && MachineRegistry().HasKey(UninstallKey(id));
  };
  return std::ranges::any_of(MachineRegistry().Subkeys(ApplicationKey("")), isOther) ||
         HasFileOwnedBy([&](const std::string& owners) {
           return !owners.empty() && !EqualIgnoringCase(owners, appId);
         });
}

}  // namespace dorwin
