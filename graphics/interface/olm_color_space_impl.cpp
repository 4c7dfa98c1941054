// Colour spaces and lists of them.

#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Making ----

ZEVContainer* OLMNewColorSpaceBaseProcV3(int32_t family, int32_t hasAlpha, int32_t overprintMode) {
  return Made([&] { return ColorSpace::NewBase(ColorFamily{family}, hasAlpha, overprintMode); });
}
ZEVContainer* OLMNewColorSpaceBaseProcV2(int32_t family, int32_t hasAlpha) {
  // This proc has no overprint argument and stands for true, while the calibrated one below stands
  // for false. The two defaults can't be merged without changing the spaces that clients get.
  return OLMNewColorSpaceBaseProcV3(family, hasAlpha, true);
}
ZEVContainer* OLMNewColorSpaceUcrBgProc(int32_t family, ZEVContainer* undercolourRemoval,
                                        ZEVContainer* blackGeneration) {
  return Made([&] {
    // Both functions pass through Optional, not Required, so a client may leave either out.
    return ColorSpace::NewUcrBg(ColorFamily{family}, Optional<Function>(undercolourRemoval),
                                Optional<Function>(blackGeneration));
  });
}
ZEVContainer* OLMNewColorSpaceCalProcV3(ZEVContainer* profile, int32_t hasAlpha,
                                        int32_t overprintMode) {
  return Made(
      [&] { return ColorSpace::NewCal(Required<ColorProfile>(profile), hasAlpha, overprintMode); });
}
ZEVContainer* OLMNewColorSpaceCalProcV2(ZEVContainer* profile, int32_t hasAlpha) {
  return OLMNewColorSpaceCalProcV3(profile, hasAlpha, false);
}

ZEVContainer* OLMNewColorSpaceSeparationProcV3(const char* colorant, ZEVContainer* alternate,
                                               const float* alternateColor, int32_t isSpotColor,
                                               int32_t hasAlpha, float solidity) {
  return Made([&] {
    const auto space = Required<ColorSpace>(alternate);
    // The array comes without a length, so the alternate space gives it: with a CMYK alternate
    // four floats are read. A null array counts as 0, which makes an empty span instead of a read
    // through null.
    const size_t components = alternateColor ? static_cast<size_t>(space->NumComponents()) : 0;
    return ColorSpace::NewSeparation(colorant, space, {alternateColor, components}, isSpotColor,
                                     hasAlpha, solidity);
  });
}
ZEVContainer* OLMNewColorSpaceSeparation2ProcV3(const char* colorant, ZEVContainer* alternate,
                                                ZEVContainer* tintTransform, int32_t isSpotColor,
                                                int32_t hasAlpha, float solidity) {
  return Made([&] {
    // The tint function takes the place of the fixed alternate colour, so here it is required.
    return ColorSpace::NewSeparation2(colorant, Required<ColorSpace>(alternate),
                                      Required<Function>(tintTransform), isSpotColor, hasAlpha,
                                      solidity);
  });
}
ZEVContainer* OLMNewColorSpaceSeparation3ProcV2(ZEVContainer* process, uint32_t index,
                                                int32_t hasAlpha) {
  // Refused before Made, with a null result. The index is unsigned, so a -1 from the client
  // arrives as 4294967295 and is refused as well; what passes is 0 to 15 and fits in an int.
  if (index >= 16) return nullptr;
  return Made([&] {
    return ColorSpace::NewSeparation3(Required<ColorSpace>(process), static_cast<int>(index),
                                      hasAlpha);
  });
}

ZEVContainer* OLMNewColorSpaceDeviceNProcV3(const char* const* colorants, ZEVContainer* alternate,
                                            ZEVContainer* tintTransform,
                                            ZEVContainer* colorSpaceList, int32_t hasAlpha) {
  return Made([&] {
    // Fetched first because the count of names comes from it: a tint function with 3 inputs means
    // that 3 pointers are taken from `colorants`. The array has no length of its own, so the
    // client must keep the two in step.
    const auto tint = Required<Function>(tintTransform);
    return ColorSpace::NewDeviceN({&Given(colorants), static_cast<size_t>(tint->DimIn())},
                                  Required<ColorSpace>(alternate), tint,
                                  Optional<ColorSpaceList>(colorSpaceList), hasAlpha);
  });
}
ZEVContainer* OLMNewColorSpaceDeviceNProcV2(const char* const* colorants, ZEVContainer* alternate,
                                            ZEVContainer* tintTransform, int32_t hasAlpha) {
  return OLMNewColorSpaceDeviceNProcV3(colorants, alternate, tintTransform, nullptr, hasAlpha);
}
ZEVContainer* OLMNewColorSpaceDeviceN2Proc(const char* const* colorants, ZEVContainer* profile,
                                           ZEVContainer* colorSpaceList, int32_t hasAlpha) {
  return Made([&] {
    // Here the profile takes the part of the tint function: its number of components tells how
    // many names are read.
    const auto inks = Required<ColorProfile>(profile);
    return ColorSpace::NewDeviceN2(
        {&Given(colorants), static_cast<size_t>(inks->GetNumComponents())}, inks,
        Optional<ColorSpaceList>(colorSpaceList), hasAlpha);
  });
}

ZEVContainer* OLMNewColorSpaceIndexedProcV3(ZEVContainer* base, const void* table, int32_t entries,
                                            int32_t entryBytes, uint32_t encoding) {
  return Made([&] {
    return ColorSpace::NewIndexed(Required<ColorSpace>(base), static_cast<const std::byte*>(table),
                                  entries, entryBytes, encoding);
  });
}

// ---- Asking ----

int32_t AskFamily(ZEVContainer* space, bool ofBase) {
  return Reported(int32_t{OLMNoType}, [&] {
    const ColorSpace& s = ObjectOf<ColorSpace>(space);
    // A space without a base answers with its own family, so the question about the base has an
    // answer for it too. An indexed space over RGB gives Indexed or, with ofBase, RGB.
    return static_cast<int32_t>((ofBase && s.GetBase() ? *s.GetBase() : s).GetFamily());
  });
}
int32_t OLMColorSpaceGetFamilyProc(ZEVContainer* space) { return AskFamily(space, false); }
int32_t OLMColorSpaceGetBaseFamilyProc(ZEVContainer* space) { return AskFamily(space, true); }
int32_t OLMColorSpaceNumComponentsProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return s.NumComponents(); });
}
int32_t OLMColorSpaceNumColorComponentsProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return s.NumColorComponents(); });
}
int32_t OLMColorSpaceHasAlphaProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return int{s.HasAlpha()}; });
}
ZEVContainer* OLMColorSpaceGetProfileProcV2(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return HandleOf(s.GetProfile()); });
}
const float* OLMColorSpaceGetRangeProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return DataOf(s.GetRange()); });
}
ZEVContainer* OLMColorSpaceGetBaseCsProcV2(ZEVContainer* space) {
  // For a space without a base the client gets back the handle it passed in, not null, in line
  // with the base family above.
  return Ask<ColorSpace>(
      space, [&](ColorSpace& s) { return s.GetBase() ? HandleOf(s.GetBase()) : space; });
}
ZEVContainer* OLMColorSpaceGetUCRProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return HandleOf(s.GetUCR()); });
}
ZEVContainer* OLMColorSpaceGetBGProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return HandleOf(s.GetBG()); });
}
int32_t OLMColorSpaceGetOPMProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return int{s.GetOPM()}; });
}
const void* OLMColorSpaceGetIndexedTableProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space,
                         [](ColorSpace& s) -> const void* { return DataOf(s.IndexedTable()); });
}
int32_t OLMColorSpaceGetIndexedNumEntriesProcV2(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return s.IndexedEntries(); });
}
int32_t OLMColorSpaceGetIndexedNumCompsProcV2(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return s.IndexedEntryBytes(); });
}
uint32_t OLMColorSpaceGetIndexedEncodingProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return s.IndexedEncoding(); });
}
void OLMColorSpaceFillColorTabProc(ZEVContainer* space, OLMColorTab* tab) {
  Reported([&] {
    const ColorSpace& s = ObjectOf<ColorSpace>(space);
    // The count is in entries, not bytes. The pointer leads to the space's own table, so the
    // client must not free it, nor use it after the space is gone.
    Given(tab) = {static_cast<size_t>(s.IndexedEntries()), DataOf(s.IndexedTable())};
  });
}
const float* OLMColorSpaceGetAltColorsProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return DataOf(s.AlternateColor()); });
}
int32_t OLMColorSpaceGetSeparationIsSpotColorProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return int{s.IsSpotColor()}; });
}
ZEVContainer* OLMColorSpaceGetTintTransformProcV2(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return HandleOf(s.TintTransform()); });
}
const char* OLMColorSpaceGetDeviceNColorantProc(ZEVContainer* space, uint32_t index) {
  return Ask<ColorSpace>(space, [&](ColorSpace& s) {
    const std::span<const String> names = s.ColorantNames();
    // An index past the last name gives null without an error, so a client can count up until it
    // gets null. The string belongs to the space.
    return index < names.size() ? names[index].c_str() : nullptr;
  });
}
const char* OLMColorSpaceGetSeparationColorantProc(ZEVContainer* space) {
  // The colorant of a separation is the first name in the same list; a space without names gives
  // null.
  return OLMColorSpaceGetDeviceNColorantProc(space, 0);
}
ZEVContainer* OLMColorSpaceGetCsListProc(ZEVContainer* space) {
  return Ask<ColorSpace>(space, [](ColorSpace& s) { return HandleOf(s.GetCsList()); });
}
int32_t OLMColorSpaceColorSpaceEqualProc(ZEVContainer* space, ZEVContainer* other) {
  // Null handles are compared here, since they have no object to look up: two nulls are equal and
  // give 1, a single null gives 0.
  if (!space || !other) return space == other;
  return Ask<ColorSpace>(space,
                         [&](ColorSpace& s) { return int{s.Equal(ObjectOf<ColorSpace>(other))}; });
}

// ---- Converting ----

int32_t OLMColorSpaceConvertOneColor(ZEVContainer* space, ZEVContainer* destination,
                                     const float* in, float* out) {
  // 1 tells success and 0 failure, since the colour itself goes to `out`.
  return Reported(0, [&] {
    const ColorConverter converter(Required<ColorSpace>(space), Required<ColorSpace>(destination),
                                   nullptr);
    converter.ConvertOne(&Given(in), &Given(out));
    return 1;
  });
}

int32_t OLMColorSpaceConvertColorsV2(ZEVContainer* space, ZEVContainer* destination, int32_t pixels,
                                     const void* in, int32_t inBits, void* out, int32_t outBits) {
  return Reported(0, [&] {
    const auto from = Required<ColorSpace>(space), to = Required<ColorSpace>(destination);
    // Pixels for an indexed space are written as colours of its base, so the base sets how many
    // bytes a pixel needs.
    const ColorSpace& written = to->GetFamily() == ColorFamily::Indexed ? *to->GetBase() : *to;
    // 0 or 1 for the byte more that a pixel may have.
    const int inSpare = inBits / 8 - from->NumComponents();
    // RGB into 32 bits gives 32 / 8 - 3 = 1, a spare byte; into 24 bits it gives 0.
    const int outSpare = outBits / 8 - written.NumColorComponents();
    // Spaces with alpha, and pixels with too few bytes or more than one spare byte, end with 0 and
    // no exception. RGB in 16 bits, for one, gives -1, and grey in 24 bits gives 2.
    if (from->HasAlpha() || to->HasAlpha() || inSpare < 0 || inSpare > 1 || outSpare < 0 ||
        outSpare > 1 || pixels < 0)
      return 0;
    // Comes before the test for null arrays, so that converting nothing succeeds even without
    // arrays.
    if (!pixels) return 1;
    if (!in || !out) throw OLMBadParamException("the colours to convert are missing");
    // The spare byte of the output is told to the converter when it is made, that of the input
    // with the row. All pixels go as one row.
    ColorConverter converter(from, to, nullptr, nullptr, outSpare);
    converter.ConvertRow(static_cast<const uint8_t*>(in), static_cast<uint8_t*>(out), pixels,
                         inSpare);
    return 1;
  });
}

// ---- Lists ----

ZEVContainer* OLMNewColorSpaceListProc(ZEVContainer* first) {
  // Handles have the same type whatever their object is, so the templates name the classes of the
  // list and of its members.
  return NewListOf<ColorSpaceList, ColorSpace>(first);
}
void OLMColorSpaceListAddColorSpaceProc(ZEVContainer* list, ZEVContainer* space) {
  AddToList<ColorSpaceList, ColorSpace>(list, space);
}
int32_t OLMColorSpaceListGetNumColorSpacesProc(ZEVContainer* list) {
  return CountOfList<ColorSpaceList>(list);
}
ZEVContainer* OLMColorSpaceListGetNthColorSpaceProc(ZEVContainer* list, uint32_t index) {
  return NthOfList<ColorSpaceList>(list, index);
}

}  // namespace

std::span<const PublishedInterface> ColorSpaceInterfaces() {
  static const zev::ProcRow space[] = {OLMColorSpaceInterface_PROCS(ZEV_PROC_ROW)};
  // The two macros stand side by side without a comma, so the rows of the first have to end with
  // one of their own. Both sets go into one table, since they are registered under one name.
  static const zev::ProcRow newSpace[] = {OLMNewColorSpaceInterface_PROCS(
      ZEV_PROC_ROW) OLMNewColorSpaceInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow list[] = {OLMColorSpaceListInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newList[] = {OLMNewColorSpaceListInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMColorSpaceInterface", space},
                                                  {"OLMNewColorSpaceInterface", newSpace},
                                                  {"OLMColorSpaceListInterface", list},
                                                  {"OLMNewColorSpaceListInterface", newList}};
  return interfaces;
}

}  // namespace olm
