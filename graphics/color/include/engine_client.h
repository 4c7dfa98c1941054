// The library's side of the host's colour engine (olm_color_engine.h): its procs, and owners of its
// objects. Whatever the engine refuses throws OLMInternalException.
#pragma once

#include <memory>
#include <utility>

#include "olm_color_engine.h"
#include "olm_object.h"
#include "pixel_format.h"

namespace olm {

// The engine's procs: fetched by the first call that finds them, and kept until the next
// ForgetTEQInterface. Without an engine it throws the binder's "Missing Interface".
const _t_TEQInterface2& RequireTEQInterface();
void ForgetTEQInterface();

// The procs of an OPP interface; throws likewise.
template <typename Procs>
const Procs& RequireOPP() {
  const Procs* procs = zev::GetInterfaceProcs<Procs>();
  if (!procs) throw OLMInternalException("the colour engine lacks an interface");
  return *procs;
}

inline void CheckEngine(TEQStatus status) {
  if (status) throw OLMInternalException("the colour engine refused a call or a profile");
}

// One reference to an object of the engine, or none. It remembers the engine's procs, so it can be
// released after the library's end.
template <typename Object, auto kReference, auto kUnReference>
class EngineRef {
 public:
  EngineRef() = default;
  EngineRef(const EngineRef& other) : EngineRef(other.object_, other.engine_) {}
  EngineRef(EngineRef&& other) noexcept
      : object_(std::exchange(other.object_, nullptr)), engine_(other.engine_) {}
  EngineRef& operator=(EngineRef other) noexcept {
    std::swap(object_, other.object_);
    std::swap(engine_, other.engine_);
    return *this;
  }
  ~EngineRef() {
    if (object_) (engine_->*kUnReference)(object_);
  }

  // Adds a reference; null gives an empty one.
  static EngineRef Share(Object* object) {
    return object ? EngineRef(object, &RequireTEQInterface()) : EngineRef();
  }
  // Takes over what a proc makes and writes to its first argument.
  template <typename Proc, typename... Arguments>
  static EngineRef Make(Proc proc, Arguments... arguments) {
    EngineRef made;
    made.engine_ = &RequireTEQInterface();
    Object* object = nullptr;
    CheckEngine(proc(&object, arguments...));
    made.object_ = object;
    return made;
  }

  Object* get() const { return object_; }
  Object* Required() const {
    return object_ ? object_
                   : throw OLMInternalException(
                         "a profile or transform of the colour engine is missing");
  }
  Object* Yield() { return std::exchange(object_, nullptr); }  // the reference is the caller's now
  explicit operator bool() const { return object_; }
  bool operator==(const EngineRef& other) const { return object_ == other.object_; }

 private:
  EngineRef(Object* object, const _t_TEQInterface2* engine) : engine_(engine) {
    if (object) CheckEngine((engine->*kReference)(object));
    object_ = object;
  }

  Object* object_ = nullptr;
  const _t_TEQInterface2* engine_ = nullptr;
};

using OLMTEQProfile = EngineRef<TEQProfile, &_t_TEQInterface2::ReferenceProfile,
                                &_t_TEQInterface2::UnReferenceProfile>;
using OLMTEQTransform = EngineRef<TEQTransform, &_t_TEQInterface2::ReferenceTransform,
                                  &_t_TEQInterface2::UnReferenceTransform>;

// Owns an object of the OPP interfaces.
template <typename Object>
using OPPOwner = std::unique_ptr<Object, void (*)(Object*)>;
template <typename Object>
OPPOwner<Object> OwnOPP(Object* object, void (*deleteProc)(Object*)) {
  if (!object) throw std::bad_alloc();
  return {object, deleteProc};
}

// ---- Calls that several parts of the library make ----

// Whether a transform moves the darkest colour of its source to that of its destination.
enum class BlackPointMode : uint8_t { NotGiven, On, Off };

inline int32_t IntentCode(int32_t intent) {
  return intent >= TEQPerceptual && intent <= TEQAbsolute ? intent : TEQPerceptual;
}
ColorFamily FamilyOfSignature(uint32_t signature);  // XYZ counts as Lab
uint32_t SignatureOf(const OLMTEQProfile& profile);
std::pair<uint32_t, uint32_t> SignaturesOf(const OLMTEQTransform& transform);

OLMTEQProfile XYZProfile();
OLMTEQTransform MakeColorTransform(const OLMTEQProfile& source, const OLMTEQProfile& destination,
                                   int32_t intent, BlackPointMode blackPoint);
OLMTEQTransform ConcatTransforms(const OLMTEQTransform& first, const OLMTEQTransform& second);

// An OPP profile of the type; `process` may be empty.
OPPOwner<OPPProfile> NewOPPProfile(int32_t type, const OLMTEQProfile& process);

}  // namespace olm
