/*
 * Builds one DeviceN space out of several Separations and at most one process space, and tells
 * which of its channels a member paints. Arranged puts the given spaces in order, MakeInkProfile
 * turns them into an ink profile by way of a spot colour for each Separation, and the result is
 * kept in `latest` until other spaces or a new profile revision replace it. The process space has
 * to stay in front throughout, because the profile and the list of names both rely on that order.
 */
#include "composite_color_space.h"

#include <algorithm>

#include "color_converter.h"
#include "color_mgr.h"

namespace olm {
namespace {

struct Composite {
  Ref<ColorSpace> space;
  uint32_t revision;  // of the colour manager's profiles, of which the composite's is made
};
constinit zev::Lasting<Composite> latest;

bool IsSeparation(const ColorSpace& space) { return space.GetFamily() == ColorFamily::Separation; }

const ColorProfile& ProfileOf(const ColorSpace& space) {
  if (!space.GetEffectiveProfile())
    throw OLMInternalException("the process space of spot inks needs a profile");
  return *space.GetEffectiveProfile();
}

// The tints of a Separation as bytes of its alternate space.
OPPOwner<OPPTable> MakeTintTable(const Ref<ColorSpace>& spot, uint32_t signature) {
  const auto components = static_cast<size_t>(spot->GetBase()->NumComponents());
  const ColorConverter converter(spot, spot->GetBase(), nullptr);
  // With a CMYK alternate this is 1024 bytes, and tint i starts at byte 4 * i. The tints run from
  // 0 / 255 to 255 / 255, so no ink and full ink both have an exact entry.
  Vector<uint8_t> colors(256 * components);
  for (size_t i = 0; i < 256; ++i) {
    const float tint = static_cast<float>(i) / 255;
    converter.ConvertOneToBytes(&tint, &colors[i * components]);
  }
  const auto& procs = RequireOPP<_t_OPPTableInterface>();
  OPPOwner<OPPTable> table = OwnOPP(procs.NewTable(), procs.DeleteTable);
  CheckEngine(procs.SetBaseSpace(table.get(), signature));
  CheckEngine(procs.SetIndexTable(table.get(), colors.data()));
  return table;
}

OPPOwner<OPPSpotColor> MakeSpotColor(const Ref<ColorSpace>& space) {
  if (space->ColorantNames().empty()) throw OLMInternalException("a spot ink needs a name");
  const auto& procs = RequireOPP<_t_OPPSpotColorInterface>();
  OPPOwner<OPPSpotColor> spot = OwnOPP(procs.NewSpotColor(), procs.DeleteSpotColor);
  CheckEngine(procs.SetName(spot.get(), space->ColorantNames()[0].c_str(), 0));
  CheckEngine(procs.SetSolidity(spot.get(), space->Solidity()));

  // Indexed by ColorFamily, so the entries must stay in the order of that enumeration.
  constexpr uint32_t kSignatures[] = {TEQSpaceGray, TEQSpaceRGB, TEQSpaceCMYK, TEQSpaceLab};
  const ColorSpace& alternate = *space->GetBase();
  const uint32_t signature = kSignatures[static_cast<size_t>(alternate.GetFamily())];
  CheckEngine(procs.SetAlternateSpaceProfile(
      spot.get(), NewOPPProfile(OPPProcessOnly, ProfileOf(alternate).GetProfileRef()).get()));
  // A tint transform is sampled into a table of 256 colours. Without one, the single alternate
  // colour has to be there.
  if (space->TintTransform()) {
    CheckEngine(procs.SetAlternateSpace(spot.get(), signature));
    CheckEngine(procs.SetIndexTable(spot.get(), MakeTintTable(space, signature).get()));
  } else {
    if (space->AlternateColor().empty())
      throw OLMInternalException("a spot ink needs an alternate colour");
    CheckEngine(procs.SetAltSpaceAndColors(spot.get(), signature, space->AlternateColor().data()));
  }
  return spot;
}

// The process space, if there is one, comes first.
Ref<ColorProfile> MakeInkProfile(std::span<const Ref<ColorSpace>> spaces) {
  const bool hasProcess = !IsSeparation(*spaces.front());
  OLMTEQProfile process;
  int32_t intent = TEQPerceptual;
  if (hasProcess) {
    const ColorProfile& profile = ProfileOf(*spaces.front());
    process = profile.GetProfileRef();
    intent = profile.GetIntent();
    if (!process) throw OLMInternalException("the process space of spot inks needs an ICC profile");
  }
  // `spots` holds bare pointers to what `owners` owns, which therefore has to live until Make has
  // returned.
  Vector<OPPOwner<OPPSpotColor>> owners;
  Vector<OPPSpotColor*> spots;
  for (const Ref<ColorSpace>& space : spaces.subspan(hasProcess))
    spots.push_back(owners.emplace_back(MakeSpotColor(space)).get());

  OPPOwner<OPPProfile> inks =
      NewOPPProfile(hasProcess ? OPPProcessAndSpots : OPPSpotsOnly, process);
  CheckEngine(RequireOPP<_t_OPPProfileInterface>().Make(
      inks.get(), NewOPPProfile(OPPProcessOnly, process).get(), spots.data(),
      static_cast<uint32_t>(spots.size())));

  // The cell and the inks keep their owners until New has returned, so an exception in it frees
  // both. They are released only once there is a profile that holds them.
  std::unique_ptr<void, void (*)(void*)> cell(Allocate(sizeof(OPPProfile*)), Free);
  auto profile = New<ColorProfile>(intent, new (cell.get()) OPPProfile*(inks.get()), true);
  cell.release();
  inks.release();
  return profile;
}

// Returns each space once and without its alpha. A space that is no Separation comes first.
Vector<Ref<ColorSpace>> Arranged(std::span<const Ref<ColorSpace>> given) {
  Vector<Ref<ColorSpace>> spaces;
  for (const Ref<ColorSpace>& member : given) {
    const bool indexed = member->GetFamily() == ColorFamily::Indexed;
    Ref<ColorSpace> space = (indexed ? member->GetBase() : member)->WithAlpha(false);
    if (std::ranges::any_of(spaces, [&](const auto& other) { return other->Equal(*space); }))
      continue;
    // Separations keep their given order behind the process space: A, RGB, B becomes RGB, A, B. Of
    // two process spaces the later goes in front of the earlier, which then stands second and
    // fails the check below.
    spaces.insert(IsSeparation(*space) ? spaces.end() : spaces.begin(), space);
  }
  // The last space must be a Separation, so a process space alone is refused, as is an empty list.
  if (spaces.empty() || !IsSeparation(*spaces.back()) ||
      (spaces.size() > 1 && !IsSeparation(*spaces[1])))
    throw OLMInternalException("a composite is one of Separations, and at most one process space");
  return spaces;
}

}  // namespace

Ref<ColorSpace> MakeCompositeColorSpace(std::span<const Ref<ColorSpace>> given) {
  const Vector<Ref<ColorSpace>> spaces = Arranged(given);
  // Spaces that are Equal may still have different effective profiles. The ink profile is made
  // from those, so they must match too.
  const auto equal = [](const auto& a, const auto& b) {
    const ColorProfile *own = a->GetEffectiveProfile().get(),
                       *other = b->GetEffectiveProfile().get();
    return a->Equal(*b) && (own == other || (own && other && own->SameUse(*other)));
  };
  // The spaces are compared in order, so the same inks given in another order make a new
  // composite, which takes the place of the kept one.
  if (const Composite* kept = latest.get();
      kept && kept->revision == ColorRevision() &&
      std::ranges::equal(spaces, kept->space->GetCsList()->Objects(), equal))
    return kept->space;

  // A ProcessIndex of 0 or more marks a Separation that is a channel of its base space. If all are
  // such and share one base, that base itself serves as the composite and the cache is left alone.
  // Mixed with other spaces they are refused.
  const auto isProcessColorant = [](const auto& space) { return space->ProcessIndex() >= 0; };
  if (std::ranges::any_of(spaces, isProcessColorant)) {
    const Ref<ColorSpace>& process = spaces.front()->GetBase();
    for (const Ref<ColorSpace>& space : spaces)
      if (!isProcessColorant(space) || space->GetBase() != process)
        throw OLMInternalException(
            "inks of a process space can be put together only with others of the same space");
    return process;
  }

  auto list = New<ColorSpaceList>();
  Vector<const char*> names;
  for (const Ref<ColorSpace>& space : spaces) {
    list->Add(space);
    for (const String& name : space->ColorantNames()) names.push_back(name.c_str());
  }
  if (names.size() > TEQMostChannels) throw OLMInternalException("a composite has too many inks");
  return latest
      .Emplace(ColorSpace::NewDeviceN2(names, MakeInkProfile(spaces), list, false), ColorRevision())
      .space;
}

void FlushCompositeSpaceCache() { latest.Terminate(); }

// A process colorant is placed by its index if the composite has the family of its base, otherwise
// by name like a spot. With four process names in front, the first spot is found at 4. "All" is
// answered before the search, since it stands for no single channel.
CompositeChannels CompositeChannelIndex(const ColorSpace& member, const ColorSpace& composite) {
  const ColorSpace& space = member.GetFamily() == ColorFamily::Indexed ? *member.GetBase() : member;
  if (!IsSeparation(space)) return {.subtractive = !IsAdditive(space.GetFamily())};
  if (space.ProcessIndex() >= 0 && composite.GetFamily() == space.GetBase()->GetFamily())
    return {.first = space.ProcessIndex()};
  if (space.ColorantNames().empty()) throw OLMInternalException("a spot ink needs a name");
  const String& name = space.ColorantNames()[0];
  if (name == "All") return {.isAll = true};
  const std::span<const String> names = composite.ColorantNames();
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) throw OLMInternalException("the composite has no such ink");
  return {.first = static_cast<int>(found - names.begin())};
}

}  // namespace olm
