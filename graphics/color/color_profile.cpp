/*
 * Builds colour profiles from calibration numbers, ICC data, ready transforms or sets of inks, and
 * gives out the engine's handles for them. Each constructor settles the family and the number of
 * components, which converters use to lay out pixels. Calibration numbers are kept even without an
 * engine, but then there is no handle to convert with. ColorMgr joins two profiles through XYZ if
 * either is made of transforms or the destination is for proofs, and the methods at the end supply
 * those halves. The half for proofs is made on first use and kept by intent.
 */
#include "color_profile.h"

#include <algorithm>
#include <cstring>

#include "color_mgr.h"
#include "fixed_point.h"

namespace olm {
namespace {

// These records are handed to the engine as they are, so their layout has to match its own. A
// changed field would show here and not as wrong colours.
static_assert(sizeof(TEQCalGray) == 56 && sizeof(TEQCalRGB) == 144 && sizeof(TEQCalCMYK) == 488 &&
              sizeof(TEQCalLab) == 64);

// The size of the destination decides how many values are read, so `from` must have at least that
// many.
template <typename To, size_t kCount, typename From>
void Fill(To (&to)[kCount], const From* from) {
  std::copy_n(from, kCount, to);
}

// The engine's form of a record, with the white and black points filled in.
template <typename EngineRecord, typename Record>
EngineRecord WithPointsOf(const Record& cal) {
  EngineRecord record{};
  Fill(record.white, cal.white);
  Fill(record.black, cal.black);
  return record;
}

// Appends exactly `count` bytes. The count isn't trusted, so the buffer grows only as bytes arrive.
void Read(const zev::CZEVPositionableStream& stream, size_t count, Vector<uint8_t>& bytes) {
  constexpr size_t kChunk = 1 << 16;
  while (count > 0) {
    const size_t before = bytes.size(), wanted = std::min(count, kChunk);
    bytes.resize(before + wanted);
    uint32_t got = 0;
    zev::Check(stream.Call<&_t_ZEVSimpleStreamInterface::Read>(&got, &bytes[before],
                                                               static_cast<uint32_t>(wanted)));
    // An end of the data and a count above the request are both refused. The latter would let
    // `count` wrap below 0 and make the loop go on.
    if (got == 0 || got > wanted)
      throw OLMInternalException("the stream's data are no ICC profile, or end too early");
    // A short read is normal: the buffer is cut to what came, and the loop asks for the rest. For
    // 100000 bytes, the first request is for 65536 and, if all arrive, the next for 34464.
    bytes.resize(before + got);
    count -= got;
  }
}

}  // namespace

// ---- Making ----

template <typename Record>
ColorProfile::ColorProfile(ColorFamily family, const Record& cal)
    : OLMObject(ObjectClass::ColorProfile), calData_(sizeof cal / sizeof(float)) {
  SetFamily(family);
  // The record is kept as plain floats, whatever its type, so that Equal can compare any two of
  // one family. This needs records that consist of floats alone.
  std::memcpy(calData_.data(), &cal, sizeof cal);
}

// Sets three values that belong together. A family other than Gray and CMYK gets 3 components, and
// the additive count is either all of them or 0.
void ColorProfile::SetFamily(ColorFamily family) {
  family_ = family;
  components_ = family == ColorFamily::Gray ? 1 : family == ColorFamily::CMYK ? 4 : 3;
  additiveComponents_ = IsAdditive(family) ? components_ : 0;
}

ColorProfile::ColorProfile(const OLMCalGray& cal) : ColorProfile(ColorFamily::Gray, cal) {
  // Without a manager, the profile consists of its numbers and family, and first_ stays empty. The
  // other calibrated constructors do the same.
  if (!GetColorMgr()) return;
  auto record = WithPointsOf<TEQCalGray>(cal);
  record.gamma = cal.gamma;
  first_ = OLMTEQProfile::Make(RequireTEQInterface().MakeCalGray, &record, nullptr, nullptr);
}

ColorProfile::ColorProfile(const OLMCalRGB& cal) : ColorProfile(ColorFamily::RGB, cal) {
  if (!GetColorMgr()) return;
  auto record = WithPointsOf<TEQCalRGB>(cal);
  Fill(record.gamma, cal.gamma);
  Fill(record.matrix, cal.matrix);
  first_ = OLMTEQProfile::Make(RequireTEQInterface().MakeCalRGB, &record, nullptr, nullptr);
}

ColorProfile::ColorProfile(const OLMCalCMYK& cal) : ColorProfile(ColorFamily::CMYK, cal) {
  if (!GetColorMgr()) return;
  auto record = WithPointsOf<TEQCalCMYK>(cal);
  // The inks are one flat list: paper from 0, the colour inks from 3, black from 12 and the
  // overprints from 15. The sizes of the engine's arrays must fit these offsets.
  Fill(record.paper, cal.inks);
  Fill(record.colorInks, cal.inks + 3);
  Fill(record.blackInk, cal.inks + 12);
  Fill(record.overprints, cal.inks + 15);
  Fill(record.reserved, cal.reserved);
  record.gamma = cal.gamma;
  first_ =
      OLMTEQProfile::Make(RequireTEQInterface().MakeCalCMYK, &record, nullptr, nullptr, nullptr);
}

ColorProfile::ColorProfile(const OLMCalLab& cal) : ColorProfile(ColorFamily::Lab, cal) {
  if (!GetColorMgr()) return;
  auto record = WithPointsOf<TEQCalLab>(cal);
  std::ranges::transform(cal.range, record.range, RoundToInt);
  first_ = OLMTEQProfile::Make(RequireTEQInterface().MakeCalLab, &record, nullptr, nullptr);
}

ColorProfile::ColorProfile(int32_t intent, OLMTEQProfile first, OLMTEQProfile second,
                           BlackPointMode blackPoint)
    : OLMObject(ObjectClass::ColorProfile),
      intent_(intent),
      blackPoint_(blackPoint),
      first_(std::move(first)),
      second_(std::move(second)) {
  if (!first_) throw OLMInternalException("the ICC profile is missing");
  // With a second profile, colours end up in its space, so it decides the family. The first is
  // then the device to be simulated.
  SetFamily(FamilyOfSignature(SignatureOf(second_ ? second_ : first_)));
}

ColorProfile::ColorProfile(int32_t intent, const std::array<OLMTEQTransform, 4>& transforms)
    : OLMObject(ObjectClass::ColorProfile), intent_(intent), isTransform_(true) {
  // The array is indexed by the engine's intent codes, and empty places are skipped. A transform
  // from XYZ is kept for its intent. One that leads to XYZ is accepted in the perceptual place
  // only and becomes source_.
  for (const int32_t code : {TEQPerceptual, TEQRelative, TEQAbsolute, TEQSaturation}) {
    if (!transforms[code]) continue;
    const auto [from, to] = SignaturesOf(transforms[code]);
    const bool toDevice = from == TEQSpaceXYZ;
    if (!toDevice && (to != TEQSpaceXYZ || code != TEQPerceptual))
      throw OLMInternalException("these transforms don't lead from XYZ to a device or back");
    const ColorFamily family = FamilyOfSignature(toDevice ? to : from);
    // The first transform present settles the family. If there is none, components_ is still 0
    // after the loop, which is the sign for the error below.
    if (components_ == 0) SetFamily(family);
    if (toDevice)
      byIntent_[code] = transforms[code];
    else
      source_ = transforms[code];
  }
  if (components_ == 0)
    throw OLMInternalException("the colour engine knows no components for the profile");
}

ColorProfile::ColorProfile(int32_t intent, OPPProfile** cell, bool owns)
    : OLMObject(ObjectClass::ColorProfile), intent_(intent), oppCell_(cell) {
  if (!cell || !*cell) throw OLMInternalException("the profile's cell is empty");
  const auto& procs = RequireOPP<_t_OPPProfileInterface>();
  // A failure means that the inks have no process colours. The lambda turns it into a null handle
  // and returns 0, so that Make doesn't take it for an error.
  const OLMTEQProfile process = OLMTEQProfile::Make([&](TEQProfile** out) {
    if (procs.GetProcessProfileData(*cell, out)) *out = nullptr;  // spots only
    return 0;
  });
  if (process) SetFamily(FamilyOfSignature(SignatureOf(process)));
  // Replaces the family but keeps the counts that SetFamily made for the process colours. CMYK
  // with two spots has 4 + 2 = 6 components, none additive; RGB with two spots has 5, the first 3
  // additive.
  family_ = ColorFamily::DeviceN;
  components_ += static_cast<int>(procs.GetSpotCount(*cell));
  // Ownership is taken as the last step. If anything above throws, the profile and its cell still
  // belong to the caller.
  if (owns) ownedOPP_ = OwnOPP(*cell, procs.DeleteProfile);
}

Ref<ColorProfile> ColorProfile::FromData(int32_t intent,
                                         const zev::CZEVPositionableStream& stream) {
  // Asked for first, so that without an engine the stream isn't read at all.
  const _t_TEQInterface2& engine = RequireTEQInterface();
  Vector<uint8_t> bytes;
  Read(stream, 4, bytes);
  size_t size = 0;
  // An ICC profile starts with its total size, highest byte first: the bytes 0, 0, 2, 48 give 2 *
  // 256 + 48 = 560. These 4 bytes are part of the size, so 556 remain, and a size below 4 would
  // wrap in the subtraction.
  for (const uint8_t byte : bytes) size = size << 8 | byte;
  if (size < 4)
    throw OLMInternalException("the stream's data are no ICC profile, or end too early");
  Read(stream, size - 4, bytes);
  // The engine gets no length. It has to rely on the size in the header, which is just what the
  // buffer holds.
  return New<ColorProfile>(intent, OLMTEQProfile::Make(engine.MakeRAMProfile, bytes.data()));
}

ColorProfile::~ColorProfile() {
  // An owned cell is freed here, and the profile it pointed to is deleted afterwards by ownedOPP_.
  // If the profile isn't owned, neither is the cell.
  if (ownedOPP_) Free(oppCell_);
}

bool ColorProfile::Equal(const ColorProfile& other) const {
  if (this == &other) return true;
  if (family_ != other.family_ || calData_ != other.calData_) return false;
  // With calibration numbers, their equality decides, as two profiles made from the same numbers
  // may have different handles. All others are equal if they share their handles. Intent and black
  // point play no part.
  return !calData_.empty() ||
         (first_ == other.first_ && second_ == other.second_ && source_ == other.source_ &&
          byIntent_ == other.byIntent_ && oppCell_ == other.oppCell_);
}

// ---- Transforms ----

const OLMTEQTransform& ColorProfile::GetSrcTEQTrans() const {
  if (!source_) throw OLMInternalException("the profile has no transform to XYZ");
  return source_;
}

const OLMTEQTransform& ColorProfile::GetTEQTrans(int32_t intent) const {
  // IntentCode turns the intent into the index, here and in SetTEQTrans, so both have to use it
  // alike.
  const std::optional<OLMTEQTransform>& transform = byIntent_[IntentCode(intent)];
  if (!transform) throw OLMInternalException("the profile has no transform for this intent");
  return *transform;
}

void ColorProfile::SetTEQTrans(int32_t intent, OLMTEQTransform transform) {
  byIntent_[IntentCode(intent)] = std::move(transform);
}

const OLMTEQTransform& ColorProfile::GetSimulationTransform(int32_t intent) {
  if (!second_) throw OLMInternalException("the profile is none for proofs");
  // Made once for each intent and then kept. It leads from XYZ to the simulated device with the
  // requested intent, and on to the second profile with the profile's own intent.
  if (!byIntent_[IntentCode(intent)]) {
    const OLMTEQTransform show =
        MakeColorTransform(first_, second_, intent_, BlackPointMode::NotGiven);
    SetTEQTrans(intent, MakeXYZTransform(first_, show, true, intent));
  }
  return GetTEQTrans(intent);
}

// `extra` joins on the device's side: after the transform on the way to the device, before it on
// the way to XYZ. An empty one leaves the plain transform. The black point mode is the profile's
// own.
OLMTEQTransform ColorProfile::MakeXYZTransform(const OLMTEQProfile& device,
                                               const OLMTEQTransform& extra, bool toDevice,
                                               int32_t intent) const {
  const OLMTEQProfile xyz = XYZProfile();
  OLMTEQTransform transform =
      MakeColorTransform(toDevice ? xyz : device, toDevice ? device : xyz, intent, blackPoint_);
  if (!extra) return transform;
  return toDevice ? ConcatTransforms(transform, extra) : ConcatTransforms(extra, transform);
}

}  // namespace olm
