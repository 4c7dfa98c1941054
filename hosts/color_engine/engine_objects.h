// The objects behind the handles of the engine's interfaces, and helpers that all procs share.
#pragma once

#include "spot_mixer.h"

struct TEQProfile {
  explicit TEQProfile(color_engine::IccProfile::Ptr given) : icc(std::move(given)) {
    all.push_back(this);
  }
  TEQProfile(const TEQProfile&) = delete;
  ~TEQProfile() { std::erase(all, this); }

  color_engine::IccProfile::Ptr icc;
  int references = 1;

  static inline std::vector<TEQProfile*> all;
};

// Spot inks are mixed first, if there are any; then the profiles follow, if there are any.
struct TEQTransform {
  std::shared_ptr<const color_engine::SpotMixer> mixer;
  std::optional<color_engine::ProfileChain> chain;
  int references = 1;

  uint32_t SourceSpace() const { return mixer ? uint32_t{TEQSpaceInks} : chain->SourceSpace(); }
  uint32_t DestinationSpace() const {
    return chain ? chain->DestinationSpace() : mixer->MixingSpace();
  }

  // Fails for buffers whose numbers of channels don't fit.
  void Apply(const TEQBuffer& source, const TEQBuffer& destination, uint32_t rows,
             uint32_t pixels) const;
};

namespace color_engine {

inline constexpr TEQStatus kFailure = 1;

// Runs the body of a proc and returns its status. No exception leaves the proc.
template <typename Body>
TEQStatus StatusOf(Body body) {
  try {
    body();
    return 0;
  } catch (const std::exception&) {
    return kFailure;
  }
}

inline TEQStatus Uncalled() { return kFailure; }

// A row of an X_PROCS list, for the function of the proc's name in this namespace.
struct ProcRow {
  const char *method, *proc;
  ZEVProc address;
};
#define ENGINE_ROW(method, proc) \
  {#method, #proc, reinterpret_cast<ZEVProc>(static_cast<::proc*>(&proc))},

struct OfferedInterface {
  const char* name;
  std::vector<ProcRow> procs;
};
OfferedInterface ProfileAndTransformProcs();
std::vector<OfferedInterface> SpotColorProcs();

}  // namespace color_engine
