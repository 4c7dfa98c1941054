/*
 * Gives the colour code access to the engine's functions and wraps its handles in owners.
 * RequireTEQInterface fetches the function table on first use and keeps a copy, which the other
 * functions here go through, apart from NewOPPProfile with its own interface and
 * FamilyOfSignature, which needs none. Failed engine calls are reported through CheckEngine.
 */
#include "engine_client.h"

namespace olm {
namespace {

constinit _t_TEQInterface2 engine{};
constinit bool fetched = false;

}  // namespace

const _t_TEQInterface2& RequireTEQInterface() {
  if (fetched) return engine;
  const _t_TEQInterface2* procs = zev::GetInterfaceProcs<_t_TEQInterface2>();
  if (!procs) throw HVNException("couldn't init CTEQ");
  engine = *procs;
  // Set only after the copy, so a failed fetch is tried again by the next call.
  fetched = true;
  return engine;
}

// Only the flag is cleared. The next RequireTEQInterface fetches again and overwrites the same
// table, so references handed out earlier then see the new functions.
void ForgetTEQInterface() { fetched = false; }

ColorFamily FamilyOfSignature(uint32_t signature) {
  switch (signature) {
    case TEQSpaceGray:
      return ColorFamily::Gray;
    case TEQSpaceRGB:
      return ColorFamily::RGB;
    case TEQSpaceCMYK:
      return ColorFamily::CMYK;
    case TEQSpaceLab:
    // XYZ has no family of its own and is treated as Lab.
    case TEQSpaceXYZ:
      return ColorFamily::Lab;
    default:
      throw OLMInternalException("the colour engine has a profile of an unknown colour space");
  }
}

uint32_t SignatureOf(const OLMTEQProfile& profile) {
  uint32_t signature = 0;
  CheckEngine(RequireTEQInterface().ProfileColorSpace(profile.Required(), &signature));
  return signature;
}

std::pair<uint32_t, uint32_t> SignaturesOf(const OLMTEQTransform& transform) {
  uint32_t first = 0, second = 0;
  CheckEngine(RequireTEQInterface().TransformColorSpaces(transform.Required(), &first, &second));
  return {first, second};
}

OLMTEQProfile XYZProfile() {
  return OLMTEQProfile::Make(RequireTEQInterface().ProfileFromCode, uint32_t{TEQCodeXYZ});
}

OLMTEQTransform MakeColorTransform(const OLMTEQProfile& source, const OLMTEQProfile& destination,
                                   int32_t intent, BlackPointMode blackPoint) {
  // The first member is 0 if no mode was given and 1 otherwise; the last is 1 only for On.
  const TEQOptions options{blackPoint != BlackPointMode::NotGiven, TEQOptionBlackPoint,
                           blackPoint == BlackPointMode::On};
  return OLMTEQTransform::Make(RequireTEQInterface().MakeColorTransform, source.Required(),
                               destination.Required(), IntentCode(intent), &options);
}

OLMTEQTransform ConcatTransforms(const OLMTEQTransform& first, const OLMTEQTransform& second) {
  return OLMTEQTransform::Make(RequireTEQInterface().ConcatTransforms, first.Required(),
                               second.Required());
}

OPPOwner<OPPProfile> NewOPPProfile(int32_t type, const OLMTEQProfile& process) {
  const auto& procs = RequireOPP<_t_OPPProfileInterface>();
  // Owned at once, so that a failure in the calls below frees the profile.
  OPPOwner<OPPProfile> profile = OwnOPP(procs.NewProfile(), procs.DeleteProfile);
  CheckEngine(procs.SetType(profile.get(), type));
  // An empty `process` is allowed: a profile of spots only is made without one.
  if (process) CheckEngine(procs.SetProcessProfileData(profile.get(), process.get()));
  return profile;
}

}  // namespace olm
