// The engine lists the claims of all jobs. A claim belongs to the printer whose controller keeps
// its owner's record.

#include "name_claim.h"

#include <algorithm>

namespace kerjet {
namespace {

// Room for the suffixes that the job appends, such as "~2+-Identity-H" or "*12_400_600_".
constexpr size_t kSuffixRoom = 32;

constinit EngineLocal<Vector<const NameClaim*>> claims;

}  // namespace

NameClaim::NameClaim(std::string_view wanted, const KJPSResource& owner, const PrintDevice& device)
    : owner_(owner), name_(wanted.substr(0, kMaxPSNameLength - kSuffixRoom)) {
  const String stem = name_;
  for (int number = 2; IsTaken(name_, device); ++number) name_ = FormatText("%s~%d", stem, number);
  claims->push_back(this);
}

NameClaim::~NameClaim() {
  if (auto* list = claims.IfMade()) std::erase(*list, this);
}

bool NameClaim::IsTaken(const String& name, const PrintDevice& device) {
  return std::ranges::any_of(*claims, [&](const NameClaim* claim) {
    return claim->name_ == name &&
           device.Call<&Controller::FindPSResource>(claim->owner_.key) == &claim->owner_;
  });
}

}  // namespace kerjet
