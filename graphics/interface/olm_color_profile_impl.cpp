// Colour profiles.

#include <algorithm>

#include "color_mgr.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Making ----

template <typename Record>
ZEVContainer* NewCalibrated(const Record* cal) {
  // The type of the record picks the constructor. The test for null stands inside the lambda, so a
  // missing record fails in the same way as a throw from the constructor.
  return Made([&] {
    return cal ? New<ColorProfile>(*cal)
               : throw OLMInternalException("the calibration record is missing");
  });
}
// Each reference has the type of its proc, from which the compiler deduces Record. So the four
// procs share one body without a cast, and a record that ColorProfile can't be made from fails to
// compile.
constexpr ::OLMNewColorProfileRGBProcV3& OLMNewColorProfileRGBProcV3 = NewCalibrated;
constexpr ::OLMNewColorProfileGrayProcV3& OLMNewColorProfileGrayProcV3 = NewCalibrated;
constexpr ::OLMNewColorProfileCMYKProcV3& OLMNewColorProfileCMYKProcV3 = NewCalibrated;
constexpr ::OLMNewColorProfileLabProcV3& OLMNewColorProfileLabProcV3 = NewCalibrated;

ZEVContainer* OLMNewColorProfileICCProfileFromDataProcV3(int32_t intent, ZEVContainer* stream) {
  return Made([&] { return ColorProfile::FromData(intent, zev::CZEVPositionableStream(stream)); });
}

// The common part of the two ICC procs below, which differ only in the mode.
ZEVContainer* NewICC(int32_t intent, TEQProfile* first, TEQProfile* second, BlackPointMode mode) {
  return Made([&] {
    return New<ColorProfile>(intent, OLMTEQProfile::Share(first), OLMTEQProfile::Share(second),
                             mode);
  });
}
ZEVContainer* OLMNewColorProfileICCProfileProcV3(int32_t intent, TEQProfile* first,
                                                 TEQProfile* second) {
  // This proc has no argument for black point compensation, and NotGiven keeps that apart from an
  // explicit Off.
  return NewICC(intent, first, second, BlackPointMode::NotGiven);
}
ZEVContainer* OLMNewColorProfileICCProfileBPCProc(int32_t intent, TEQProfile* first,
                                                  TEQProfile* second,
                                                  int32_t blackPointCompensation) {
  return NewICC(intent, first, second,
                blackPointCompensation ? BlackPointMode::On : BlackPointMode::Off);
}

ZEVContainer* OLMNewColorProfileOPPProfileProcV3(int32_t owns, int32_t intent, OPPProfile** cell) {
  return Made([&] { return New<ColorProfile>(intent, cell, owns != 0); });
}

ZEVContainer* OLMNewColorProfileFromTEQTransProcV2(int32_t intent, TEQTransform* perceptual,
                                                   TEQTransform* relative, TEQTransform* absolute,
                                                   TEQTransform* saturation) {
  return Made([&] {
    constexpr auto share = OLMTEQTransform::Share;
    // The arguments have absolute before saturation, but the array follows the ICC numbers of the
    // intents: 0 perceptual, 1 relative, 2 saturation, 3 absolute. Passing them straight through
    // would swap the last two.
    return New<ColorProfile>(
        intent, std::array{share(perceptual), share(relative), share(saturation), share(absolute)});
  });
}

// ---- Asking ----

int32_t OLMColorProfileGetFamilyProc(ZEVContainer* profile) {
  return Reported(int32_t{OLMNoType}, [&] {
    return static_cast<int32_t>(ObjectOf<ColorProfile>(profile).GetColorSpaceFamily());
  });
}
int32_t OLMColorProfileGetNumComponentsProc(ZEVContainer* profile) {
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return p.GetNumComponents(); });
}
int32_t OLMColorProfileGetIntentProc(ZEVContainer* profile) {
  // 0 is a real intent, perceptual in the ICC numbering, so failure is told by -1.
  return Reported(-1, [&] { return ObjectOf<ColorProfile>(profile).GetIntent(); });
}
const void* OLMColorProfileGetCalDataProc(ZEVContainer* profile) {
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return DataOf(p.GetCalData()); });
}
TEQProfile* OLMColorProfileGetICCProfileProc(ZEVContainer* profile) {
  // Yields a copy of the holder, so the caller gets a reference of its own and the profile keeps
  // the one it has.
  return Ask<ColorProfile>(
      profile, [](ColorProfile& p) { return OLMTEQProfile(p.GetProfileRef()).Yield(); });
}
TEQProfile* OLMColorProfileGetICCProfile2Proc(ZEVContainer* profile) {
  return Ask<ColorProfile>(
      profile, [](ColorProfile& p) { return OLMTEQProfile(p.GetProfile2Ref()).Yield(); });
}
int32_t OLMColorProfileIsOPPProc(ZEVContainer* profile) {
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return p.IsOPP(); });
}
OPPProfile** OLMColorProfileGetOPPProfileProc(ZEVContainer* profile) {
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return p.GetOPPProfile(); });
}
int32_t OLMColorProfileIsTransformProc(ZEVContainer* profile) {
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return p.IsTransform(); });
}

void* OLMColorProfileGetICCProfileDataProc(ZEVContainer* profile, uint32_t* size) {
  // Cleared first, so that the size stays 0 unless both calls to the engine succeed.
  Put(size, 0);
  return Ask<ColorProfile>(profile, [&](ColorProfile& p) -> void* {
    // Without a colour manager the result is null and no error is raised.
    if (!GetColorMgr()) return nullptr;
    const _t_TEQInterface2& engine = RequireTEQInterface();
    uint32_t bytes = 0;
    CheckEngine(engine.ProfileSize(p.GetProfileRef().Required(), &bytes));
    // Holds the block until the release below, so that it is freed if the engine fails to fill it.
    // On success the caller owns it and has to free it.
    std::unique_ptr<void, void (*)(void*)> data(Allocate(bytes), Free);
    CheckEngine(engine.ProfileData(p.GetProfileRef().get(), data.get()));
    Put(size, bytes);
    return data.release();
  });
}

float* OLMColorProfileGetTEQRangeProc(ZEVContainer* profile) {
  // The largest number that the ICC u1Fixed15 form can hold: 65535 / 32768, about 1.99997.
  static constexpr float kMostXYZ = 1 + 32767 / 32768.0f;
  static constexpr float kLab[] = {0, 100, -128, 127, -128, 127};
  static constexpr float kXYZ[] = {0, kMostXYZ, 0, kMostXYZ, 0, kMostXYZ};
  return Ask<ColorProfile>(profile, [](ColorProfile& p) -> float* {
    const uint32_t space = SignatureOf(p.GetProfileRef());
    // Only the two connection spaces have a range here; a profile whose signature is RGB, for one,
    // gives null.
    if (space != TEQSpaceLab && space != TEQSpaceXYZ) return nullptr;
    // Both arrays hold six floats, so the size of kLab does for either. The caller gets a copy of
    // its own.
    auto* range = static_cast<float*>(Allocate(sizeof kLab));
    std::ranges::copy(space == TEQSpaceLab ? kLab : kXYZ, range);
    return range;
  });
}

// ---- Transforms ----

// Finds a profile whose transforms are about to change. Flushes the cache, whose transforms may
// have been made of the old ones.
ColorProfile& ToChange(ZEVContainer* profile) {
  ColorProfile& object = ObjectOf<ColorProfile>(profile);
  // With no manager there is no cache to flush. The flush comes before the change, since the
  // setters are called on the result of this function.
  if (ColorMgr* manager = GetColorMgr()) manager->FlushXFormCache();
  return object;
}

TEQTransform* OLMColorProfileGetSrcTEQTransProc(ZEVContainer* profile) {
  // A plain pointer from the profile's holder, with no reference added for the caller, unlike the
  // ICC getters above.
  return Ask<ColorProfile>(profile, [](ColorProfile& p) { return p.GetSrcTEQTrans().get(); });
}
void OLMColorProfileSetSrcTEQTransProc(ZEVContainer* profile, void*, TEQTransform* transform) {
  Reported([&] { ToChange(profile).SetSrcTEQTrans(OLMTEQTransform::Share(transform)); });
}
TEQTransform* OLMColorProfileGetTEQTransProc(ZEVContainer* profile, void*, int32_t intent) {
  return Ask<ColorProfile>(profile, [&](ColorProfile& p) { return p.GetTEQTrans(intent).get(); });
}
void OLMColorProfileSetTEQTransProc(ZEVContainer* profile, void*, int32_t intent,
                                    TEQTransform* transform) {
  Reported([&] { ToChange(profile).SetTEQTrans(intent, OLMTEQTransform::Share(transform)); });
}

TEQTransform* OLMColorProfileGetTEQSimulationProc2(ZEVContainer* profile, void*, int32_t intent,
                                                   TEQProfile** first, TEQProfile** second) {
  return Ask<ColorProfile>(profile, [&](ColorProfile& p) {
    // Comes first, so that neither profile is written if it throws. Both are plain pointers, like
    // the transform.
    TEQTransform* transform = p.GetSimulationTransform(intent).get();
    Put(first, p.GetProfileRef().get());
    Put(second, p.GetProfile2Ref().get());
    return transform;
  });
}

TEQTransform* OLMColorProfileConsTEQXYZProfileProc(ZEVContainer* profile, TEQProfile* device,
                                                   TEQTransform* extra, int32_t toDevice,
                                                   int32_t intent) {
  return Ask<ColorProfile>(profile, [&](ColorProfile& p) {
    // Yield hands the holder's reference to the caller, who then has to release the transform.
    return p
        .MakeXYZTransform(OLMTEQProfile::Share(device), OLMTEQTransform::Share(extra), toDevice,
                          intent)
        .Yield();
  });
}

}  // namespace

std::span<const PublishedInterface> ColorProfileInterfaces() {
  // Static, since the tables are read again at termination, when Registration withdraws the names.
  // The macro lists the procs by name, so a function above can't be renamed alone.
  static const zev::ProcRow profile[] = {OLMColorProfileInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newProfile[] = {OLMNewColorProfileInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMColorProfileInterface", profile},
                                                  {"OLMNewColorProfileInterface", newProfile}};
  return interfaces;
}

}  // namespace olm
