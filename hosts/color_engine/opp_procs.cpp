// The four OPP interfaces: plain records that describe spot inks, of which a transform is made.

#include <algorithm>
#include <cmath>
#include <new>

#include "engine_objects.h"

// Holds 256 colours of `space`, widened to 16 bits. The space starts as 0, for which ComponentsOf
// fails, so it has to be set before the colours are.
struct OPPTable {
  uint32_t space = 0;
  std::vector<uint16_t> colors;
};
// Adds nothing to SpotInk, so a profile can keep its spots as plain SpotInk and lose nothing by
// the copy.
struct OPPSpotColor : color_engine::SpotInk {};
struct OPPProfile {
  color_engine::IccProfile::Ptr process;
  std::vector<color_engine::SpotInk> spots;
};
// Empty until OPPTransformMakeProc succeeds; OPPTransformGetDataProc fails on an empty one.
struct OPPTransform {
  std::optional<TEQTransform> made;
};

namespace color_engine {
namespace {

// Returns null when memory runs out, since no exception may be counted on by a caller that only
// gets a pointer.
template <typename Object>
Object* NewObject() {
  return new (std::nothrow) Object;
}
template <typename Object>
void DeleteObject(Object* object) {
  delete object;
}
// Ignores values that make no difference to the mix.
template <typename Object, typename... Values>
TEQStatus Accept(Object* object, Values...) {
  return object ? 0 : kFailure;
}

// ---- Tables ----

constexpr ::OPPNewTableProc& OPPNewTableProc = NewObject;
// These references bear the names of their proc types, hence the leading `::`. Binding one to a
// template deduces the template's arguments from the proc type and checks the signature when
// compiling.
constexpr ::OPPDeleteTableProc& OPPDeleteTableProc = DeleteObject;
constexpr TEQUncalledProc &OPPTableGetBaseSpaceProc = Uncalled,
                          &OPPTableGetIndexTableProc = Uncalled;

TEQStatus OPPTableSetBaseSpaceProc(OPPTable* table, uint32_t space) {
  return StatusOf([&] { Require(table)->space = space; });
}
TEQStatus OPPTableSetIndexTableProc(OPPTable* table, const uint8_t* colors) {
  return StatusOf([&] {
    // The space decides how much is read: 768 bytes for RGB, 1024 for CMYK.
    const size_t count = 256 * ComponentsOf(Require(table)->space);
    table->colors.assign(Require(colors), colors + count);
    // 257 is 65535 / 255, so 0 stays 0, 128 becomes 32896 and 255 becomes 65535.
    for (uint16_t& value : table->colors) value *= 257;
  });
}

// ---- Spot colours ----

constexpr ::OPPNewSpotColorProc& OPPNewSpotColorProc = NewObject;
constexpr ::OPPDeleteSpotColorProc& OPPDeleteSpotColorProc = DeleteObject;
constexpr ::OPPSpotColorSetNameProc& OPPSpotColorSetNameProc = Accept;
constexpr ::OPPSpotColorSetSolidityProc& OPPSpotColorSetSolidityProc = Accept;
// The space isn't stored because SpotMixer takes it from the alternate profile.
constexpr ::OPPSpotColorSetAlternateSpaceProc& OPPSpotColorSetAlternateSpaceProc = Accept;
constexpr TEQUncalledProc &OPPSpotColorGetNameProc = Uncalled,
                          &OPPSpotColorGetAlternateSpaceProc = Uncalled,
                          &OPPSpotColorGetAlternateSpaceProfileProc = Uncalled,
                          &OPPSpotColorGetIndexTableProc = Uncalled,
                          &OPPSpotColorGetSolidityProc = Uncalled;

// The status is 0 on success. A null on either side throws before the assignment, so the target
// then keeps its ink and null is returned.
OPPSpotColor* OPPAssignSpotColorProc(OPPSpotColor* target, OPPSpotColor* source) {
  return StatusOf([&] { *Require(target) = *Require(source); }) ? nullptr : target;
}
// The copy has its own tints but shares the alternate profile. It stays null when the spot is null
// or memory runs out.
OPPSpotColor* OPPCopySpotColorProc(OPPSpotColor* spot) {
  OPPSpotColor* copy = nullptr;
  StatusOf([&] { copy = new OPPSpotColor(*Require(spot)); });
  return copy;
}
// Takes what `process` holds at this moment; a profile set in it later doesn't reach the spot.
TEQStatus OPPSpotColorSetAlternateSpaceProfileProc(OPPSpotColor* spot, OPPProfile* process) {
  return StatusOf([&] { Require(spot)->alternate = Require(Require(process)->process); });
}
// Copies the colours, so the table may change or go afterwards. Whether their number suits the
// alternate profile is checked only when SpotMixer is made.
TEQStatus OPPSpotColorSetIndexTableProc(OPPSpotColor* spot, OPPTable* table) {
  return StatusOf([&] { Require(spot)->tints = Require(table)->colors; });
}

// Tints run evenly from white to the colour.
TEQStatus OPPSpotColorSetAltSpaceAndColorsProc(OPPSpotColor* spot, uint32_t space,
                                               const float* color) {
  return StatusOf([&] {
    const size_t components = ComponentsOf(space);
    // Both pointers are tested before the tints change.
    Require(Require(spot) && color);
    spot->tints.resize(256 * components);
    for (size_t c = 0; c < components; ++c) {
      // No ink is 0 in CMYK, and 1, full light, in the other spaces.
      double none = space == TEQSpaceCMYK ? 0 : 1, full = color[c];
      // Lab is brought to the range from 0 to 1: a lightness of 50 becomes 0.5, and a or b runs
      // from -128 at 0 to 127 at 1. White therefore has 128 / 255 for a and b.
      if (space == TEQSpaceLab) {
        none = c == 0 ? 1 : 128 / 255.0;
        full = c == 0 ? full / 100 : (full + 128) / 255;
      }
      // Clamps to that range. A NaN fails the comparison and becomes 0, so the rounding below
      // stays within 16 bits.
      full = full > 0 ? std::min(full, 1.0) : 0;
      // Tint 0 is exactly `none` and tint 255 exactly `full`. For a component that goes from 1 to
      // 0, tint 51 is a fifth of the way: 0.8, stored as 52428.
      for (size_t tint = 0; tint < 256; ++tint)
        spot->tints[tint * components + c] = static_cast<uint16_t>(
            std::lround(65535 * std::lerp(none, full, static_cast<double>(tint) / 255)));
    }
  });
}

// ---- Profiles ----

constexpr ::OPPNewProfileProc& OPPNewProfileProc = NewObject;
constexpr ::OPPDeleteProfileProc& OPPDeleteProfileProc = DeleteObject;
constexpr ::OPPProfileSetTypeProc& OPPProfileSetTypeProc = Accept;  // what it holds tells the type
constexpr TEQUncalledProc &OPPProfileGetTypeProc = Uncalled, &OPPProfileGetSpotColorProc = Uncalled;

// Makes a new handle with each call, on the same shared ICC profile. Fails while no process
// profile has been set.
TEQStatus OPPProfileGetProcessProfileDataProc(OPPProfile* profile, TEQProfile** process) {
  return StatusOf([&] { *process = new TEQProfile{Require(Require(profile)->process)}; });
}
// Keeps a share of the ICC profile and not the TEQProfile itself, so the caller may drop that
// handle at once.
TEQStatus OPPProfileSetProcessProfileDataProc(OPPProfile* profile, TEQProfile* process) {
  return StatusOf([&] { Require(profile)->process = Require(process)->icc; });
}
uint32_t OPPProfileGetSpotCountProc(OPPProfile* profile) {
  return profile ? static_cast<uint32_t>(profile->spots.size()) : 0;
}
TEQStatus OPPProfileMakeProc(OPPProfile* profile, OPPProfile* process, OPPSpotColor* const* spots,
                             uint32_t count) {
  return StatusOf([&] {
    // Clears first so that making a profile twice doesn't add up the inks.
    Require(profile)->spots.clear();
    // Without a process here, one that was set earlier stays. If there is none at all, the profile
    // consists of spot inks alone.
    if (process && process->process) profile->process = process->process;
    // The inks are copied, in the order in which their channels will follow the process channels.
    // A null among them ends the call with a failure.
    for (const OPPSpotColor* spot : std::span(spots, count))
      profile->spots.push_back(*Require(spot));
  });
}

// ---- Transforms ----

constexpr ::OPPNewTransformProc& OPPNewTransformProc = NewObject;
constexpr ::OPPDeleteTransformProc& OPPDeleteTransformProc = DeleteObject;
constexpr TEQUncalledProc& OPPTransformApplyProc = Uncalled;

TEQStatus OPPTransformMakeProc(OPPTransform* transform, OPPProfile* inks, OPPProfile* process,
                               int32_t intentCode, uint32_t, int32_t* unchanged) {
  return StatusOf([&] {
    const auto intent = static_cast<uint32_t>(intentCode);
    const IccProfile::Ptr destination = Require(Require(process)->process);
    // Lab has no amounts of light to multiply.
    const IccProfile::Ptr mixing =
        destination->Space() == TEQSpaceLab ? IccProfile::XYZ() : destination;
    // The mixer goes from the inks to the mixing space, and the empty chain means that its result
    // is final.
    TEQTransform made{
        std::make_shared<SpotMixer>(Require(inks)->process, inks->spots, mixing, intent), {}};
    // For a Lab destination the mixer stops at XYZ, and this chain goes on from there to Lab.
    if (mixing != destination) made.chain.emplace(mixing, destination, intent, true);
    // Stored only when everything is built, so that a failure before this leaves an earlier
    // transform in place.
    Require(transform)->made = std::move(made);
    if (unchanged) *unchanged = inks->spots.empty();
  });
}
// Hands out a copy that shares the mixer. It outlives this object, and making the transform anew
// doesn't alter it.
TEQStatus OPPTransformGetDataProc(OPPTransform* transform, TEQTransform** data) {
  return StatusOf([&] { *data = new TEQTransform(*Require(Require(transform)->made)); });
}

}  // namespace

std::vector<OfferedInterface> SpotColorProcs() {
  return {{"OPPSpotColorInterface", {OPPSpotColorInterface_PROCS(ENGINE_ROW)}},
          {"OPPProfileInterface", {OPPProfileInterface_PROCS(ENGINE_ROW)}},
          {"OPPTableInterface", {OPPTableInterface_PROCS(ENGINE_ROW)}},
          {"OPPTransformInterface", {OPPTransformInterface_PROCS(ENGINE_ROW)}}};
}

}  // namespace color_engine
