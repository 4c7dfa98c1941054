// The server objects: each operation calls an export, with the object's context and with floats
// converted.
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "default_search.h"
#include "export_guard.h"
#include "float_arguments.h"
#include "server_object.h"

namespace kerjet {
namespace {

// Sizes the result buffers of Get1Kern, which cuts its run to one glyph more than this: six glyphs
// have five neighbouring pairs.
constexpr int32_t kMaxKernPairs = 5;
constexpr int32_t kMaxComposedParts = 16;

// Turns the 16.16 numbers of a value that was just copied into floats, for the keys that ask it.
void ConvertValue(KJFontDict* font, const char* name, std::byte* value) {
  // This value starts with a 32-bit count, which has to stay an integer; the numbers follow it.
  constexpr std::string_view kCountedKey = "installedmminstances";
  constexpr std::string_view kFloatKeys[] = {kCountedKey, "fontbbox", "italicangle",
                                             "designaxeslimits", "defaultdesignvector"};
  // A key that isn't listed keeps the bytes that the export copied, so a new key with 16.16
  // numbers has to be added to the list or its callers get raw integers.
  if (!std::ranges::count(kFloatKeys, name)) return;
  // A faux font's "italicangle" is in whole degrees, not a 16.16 number.
  const bool isWhole = std::string_view(name) == "italicangle" && KJIsKeyDefed(font, "fauxinfo");
  const size_t length = KJGetValDataLength(font, name);
  // Converts in place, as both forms take four bytes. With a length of 12, "installedmminstances"
  // has its numbers at 4 and 8 converted and the count at 0 skipped, while "designaxeslimits" has
  // those at 0, 4 and 8 converted. Bytes at the end that don't make up a whole number are left
  // alone.
  for (size_t at = name == kCountedKey ? sizeof(int32_t) : 0; at + sizeof(Fixed) <= length;
       at += sizeof(Fixed)) {
    Fixed number;
    std::memcpy(&number, value + at, sizeof number);
    // The stored integer 0x00018000 becomes 1.5 as a 16.16 number, whereas a faux font's -12
    // becomes -12.0.
    const float converted = isWhole ? float(number) : ToFloat(number);
    std::memcpy(value + at, &converted, sizeof converted);
  }
}

// Holds a context, a handle for temporary fonts and its own copy of a font policy, and adds them
// to the calls that need them. Where an export works in 16.16 numbers, the method converts
// arguments before the call and results after it; other arguments are passed on. An object starts
// with one reference, and the Release that drops the last one deletes it.
class KJServer_API final : public zpk_BaseClass<KJServer_API, KJServer> {
 public:
  KJServer_API(KJFontContext* context, const KJFontPolicy* policy, KJTempFontsHandle* tempFonts)
      : context_(context), tempFonts_(tempFonts) {
    // The members' own initializers have run by now, so `steps_` and `policy_` are ready to take
    // the copy. The caller's list isn't needed after this.
    SetParamList(policy);
  }

  const OLMFontServer* GetOLMFontServer() override { return fontServer_; }

  KJBool DefKeyVal(KJFontDict* font, const char* key, const void* value) override {
    return KJDefKeyVal(font, key, value);
  }
  KJBool UndefKey(KJFontDict* font, const char* key) override { return KJUndefKey(font, key); }
  KJBool ShareVal(KJFontDict* font, const char* key, KJFontDict* other) override {
    return KJShareVal(font, key, other);
  }
  KJBool IsKeyDefed(KJFontDict* font, const char* key) override { return KJIsKeyDefed(font, key); }
  size_t GetValDataLength(KJFontDict* font, const char* key) override {
    return KJGetValDataLength(font, key);
  }

  KJBool GetVal(KJFontDict* font, const char* key, void* buffer, size_t length) override {
    // On failure the buffer stays as the export left it, since converting it could take bytes that
    // were never copied for numbers.
    if (!KJGetVal(font, key, buffer, length)) return false;
    ConvertValue(font, key, static_cast<std::byte*>(buffer));
    return true;
  }

  KJFontDict* FindFont(const char* postScriptName, int32_t technology) override {
    return KJFindFont(context_, postScriptName, technology);
  }

  KJFontDict* FindFontPS(const char* name, int32_t technology, const char** cmapName,
                         int32_t* cmapValue, float* designVector, int32_t* designCount,
                         KJBool excludeStandIns) override {
    // The caller's count is the room in `designVector` on the way in and the number of axes on the
    // way out. It is compared unsigned, so what the export gets lies between 0 and kMaxDesignAxes,
    // the size of `design`.
    if (designCount) *designCount = std::min<uint32_t>(*designCount, kMaxDesignAxes);
    FloatResults<kMaxDesignAxes> design(designVector);
    KJFontDict* font = KJFindFontPS(context_, name, technology, cmapName, cmapValue, design,
                                    designCount, excludeStandIns);
    // `*designCount` is read again here because the export may have changed it. The floats are
    // delivered just when a font was found and a count was given.
    if (font && designCount) design.Deliver(*designCount);
    return font;
  }

  KJFontDict* FindOrFauxFont(const char* name, KJSearchParam* searchParam,
                             KJFindOrFauxFontResult* result) override {
    return KJFindOrFauxFont(context_, name, GetParamList(), searchParam, result);
  }

  KJEncoding* GetPreDefinedEncoding(int32_t number) override {
    return KJGetPreDefinedEncoding(number);
  }
  KJEncoding* NewEncoding() override { return KJNewEncoding(); }
  void DeleteEncoding(KJEncoding* encoding) override { KJDeleteEncoding(encoding); }
  KJBool SetType1Encoding(KJEncoding* encoding, const char* const* names, KJBool keepBuiltIn,
                          KJBool matchTrueTypeNames) override {
    return KJSetType1Encoding(encoding, names, keepBuiltIn, matchTrueTypeNames);
  }
  KJBool SetTrueTypeEncoding(KJEncoding* encoding, int32_t platform, int32_t encodingID,
                             int32_t option, int32_t language) override {
    return KJSetTrueTypeEncoding(encoding, platform, encodingID, option, language);
  }
  KJBool SetCIDEncoding(KJEncoding* encoding, const char* cmapName, KJBool useCMap) override {
    return KJSetCIDEncoding(encoding, cmapName, useCMap);
  }
  KJTranslator* NewTranslator(KJFontDict* font, const KJEncoding* target) override {
    return KJNewTranslator(font, target);
  }
  // The three DeleteObject methods are told apart by the static type of the pointer, so a caller
  // has to pass a typed pointer; a bare nullptr would be ambiguous.
  void DeleteObject(KJTranslator* translator) override { KJDeleteTranslator(translator); }
  KJStatus TranslateEncoding(KJTranslator* translator, const uint8_t* source, int32_t* sourceLength,
                             const KJEncoding* encoding, uint8_t* output, int32_t* outputSize,
                             int32_t* written, uint32_t flags) override {
    return KJTranslateEncoding(translator, source, sourceLength, encoding, output, outputSize,
                               written, flags);
  }

  KJStatus GetGlyphIDs(KJFontDict* font, const uint8_t* text, int32_t length,
                       const KJEncoding* encoding, int32_t direction, KJGlyphEntry* glyphs,
                       int32_t* count) override {
    return KJGetGlyphIDs(font, text, length, encoding, direction, glyphs, count);
  }

  KJStatus GetGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                             const KJFloatMatrix* matrix, const float* designVector,
                             KJFloatPoint* position, KJBool vertical) override {
    KJFixedPoint pen{};
    if (position) pen = {TruncateToFixed(position->x), TruncateToFixed(position->y)};
    const KJStatus status = KJGetGlyphLocations(font, glyphs, count, MatrixArgument(matrix),
                                                DesignArgument(font, designVector),
                                                position ? &pen : nullptr, vertical);
    if (status != KJStatusOk) return status;
    *position = {ToFloat(pen.x), ToFloat(pen.y)};
    PositionsToFloats(glyphs, count);
    return status;
  }

  KJStatus GetGlyphMaps(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                        const KJFloatMatrix* matrix, const float* designVector, int32_t kind,
                        int32_t* depth, float* roundX, float* roundY, void** lock) override {
    // The export reads the entries' positions as 16.16 numbers, so this object has to be made
    // before the call and stay alive until the return. It looks unused, but removing it would hand
    // the export raw floats.
    const FixedPositions positions(glyphs, count);
    FloatResults<> x(roundX), y(roundY);
    const KJStatus status =
        KJGetGlyphMaps(font, glyphs, count, MatrixArgument(matrix),
                       DesignArgument(font, designVector), kind, depth, x, y, lock);
    x.Deliver();
    y.Deliver();
    return status;
  }

  void ReleaseGlyphMapLocks(void* lock) override { KJReleaseGlyphMapLocks(lock); }

  KJFontInst* CreateFontInstance(KJFontDict* font, const KJFloatMatrix* matrix,
                                 const float* designVector, const KJEncoding* encoding,
                                 uint32_t options) override {
    // The temporaries live until the end of the full expression, thus through the whole call, and
    // so the pointers that they give the export stay valid. DesignArgument takes the font too, as
    // the bare float pointer doesn't tell how many axes it has.
    return KJCreateFontInstance(font, MatrixArgument(matrix), DesignArgument(font, designVector),
                                encoding, options);
  }
  void DeleteObject(KJFontInst* instance) override { KJDeleteFontInstance(instance); }
  uint32_t Get1GlyphID(KJFontInst* instance, const uint8_t* text, int32_t length,
                       int32_t* used) override {
    return KJGet1GlyphID(instance, text, length, used);
  }

  void Get1GlyphMetrics(KJFontInst* instance, uint32_t glyph, float* advanceX, float* advanceY,
                        float* box, float* originX, float* originY) override {
    // Each object gives the export a place for 16.16 numbers and remembers the caller's float
    // pointer, to which Deliver writes the converted values. Without a Deliver the caller would
    // see nothing.
    FloatResults<> dx(advanceX), dy(advanceY), x(originX), y(originY);
    FloatResults<4> bounds(box);
    KJGet1GlyphMetrics(instance, glyph, dx, dy, bounds, x, y);
    // The braces copy the four objects, so the list must be built after the export has filled
    // them; each copy still delivers to the caller's own float. `bounds` has another type, with
    // four numbers, and can't join the list.
    for (const FloatResults<>& result : {dx, dy, x, y}) result.Deliver();
    bounds.Deliver();
  }

  KJBool HasKerningTable(KJFontInst* instance) override { return KJHasKerningTable(instance); }

  int32_t Get1Kern(KJFontInst* instance, const uint32_t* glyphs, int32_t count, float* adjustX,
                   float* adjustY) override {
    FloatResults<kMaxKernPairs> x(adjustX), y(adjustY);
    // A run of nine glyphs is cut to six, so that there are no more than the five pairs that `x`
    // and `y` have room for. A shorter run goes through whole: three glyphs stay three.
    const int32_t pairs = KJGet1Kern(instance, glyphs, std::min(count, kMaxKernPairs + 1), x, y);
    x.Deliver(pairs);
    y.Deliver(pairs);
    return pairs;
  }

  KJOutlineIter* CreateOutlineIter(KJFontDict* font, const KJFloatMatrix* matrix,
                                   const float* designVector, KJGlyphEntry* glyphs, int32_t count,
                                   int32_t kind) override {
    const FixedPositions positions(glyphs, count);
    return KJCreateOutlineIter(font, MatrixArgument(matrix), DesignArgument(font, designVector),
                               glyphs, count, kind);
  }

  void DeleteOutlineIter(KJOutlineIter* iterator) override { KJDeleteOutlineIter(iterator); }

  int32_t NextOutlineSegment(KJOutlineIter* iterator, float* x1, float* y1, float* x2, float* y2,
                             float* x3, float* y3) override {
    FloatResults<> ax(x1), ay(y1), bx(x2), by(y2), cx(x3), cy(y3);
    const int32_t segment = KJNextOutlineSegment(iterator, ax, ay, bx, by, cx, cy);
    for (const FloatResults<>& result : {ax, ay, bx, by, cx, cy}) result.Deliver();
    return segment;
  }

  KJBool StreamPSFont(KJFontDict* font, const KJPSDownloadOptions* options,
                      const KJPSDeviceSettings* device, KJStream* output) override {
    return KJStreamPSFont(font, options, device, output);
  }
  int32_t GetFindOrFauxFontStatus(KJFontDict* font) override {
    return KJGetFindOrFauxFontStatus(font);
  }
  KJFontDict* GetShadowFont(KJFontDict* font) override { return KJGetShadowFont(font); }
  int32_t GetContextType() override { return KJGetContextType(context_); }
  KJFontDict* GetSystemDefaultFont(int32_t script) override {
    return KJGetSystemDefaultFont(script);
  }
  void SetFontPolicy(KJFontDict* font, const KJFontPolicy* policy) override {
    KJSetFontPolicy(font, policy);
  }
  const KJFontPolicy* GetFontPolicy(KJFontDict* font) override { return KJGetFontPolicy(font); }
  void SetSearchParam(KJFontDict* font, const KJSearchParam* searchParam) override {
    KJSetSearchParam(font, searchParam);
  }
  const KJSearchParam* GetSearchParam(KJFontDict* font) override { return KJGetSearchParam(font); }

  KJFontDict* NewTempFont(KJStream* stream, int32_t index) override {
    return KJNewTempFont(context_, stream, index, tempFonts_);
  }
  KJBool CMapIsAvailable(const char* name) override { return KJCMapIsAvailable(context_, name); }
  KJStatus StreamFont(KJFontDict* font, size_t* size, KJStream* output) override {
    // This interface has no parameters for the export's last two arguments, so they are fixed at
    // zero.
    return KJStreamFont(font, size, output, 0, 0);
  }
  KJStatus StreamCMap(const char* name, size_t* size, KJStream* output) override {
    return KJStreamCMap(name, size, output);
  }
  KJFontDict* NewFauxFont(KJFontDict* base, FauxHandler* handler) override {
    return KJNewFauxFont(context_, base, handler);
  }

  KJFontDict* ComposeFont(const char* name, const char* const* components,
                          const KJFloatMatrix2x3* const* matrices,
                          const KJEncoding* const* encodings, int32_t count) override {
    // The arrays below have room for 16 parts. A larger count gives null, not a font made of the
    // first 16.
    if (count > kMaxComposedParts) return nullptr;
    std::array<KJMatrix2x3, kMaxComposedParts> copies;
    // Starts as all null, and an entry that stays null stands for a part without a matrix. If
    // parts 0 and 2 of three have matrices, entries 0 and 2 point into `copies` and entry 1 is
    // null; with no `matrices` at all, every entry is null.
    std::array<const KJMatrix2x3*, kMaxComposedParts> given{};
    for (int32_t i = 0; matrices && i < count; ++i) {
      if (!matrices[i]) continue;
      // Six floats are taken in the order of the struct's members, so that order and the one in
      // KJMatrix2x3 must agree. 1.5 becomes 0x00018000.
      const auto [a, b, c, d, tx, ty] = *matrices[i];
      copies[i] = {TruncateToFixed(a), TruncateToFixed(b),  TruncateToFixed(c),
                   TruncateToFixed(d), TruncateToFixed(tx), TruncateToFixed(ty)};
      given[i] = &copies[i];
    }
    return KJComposeFont(context_, name, components, given.data(), encodings, count);
  }

  KJBool ConvertDesignVector(KJFontDict* font, const float* designVector,
                             float* weightVector) override {
    const DesignArgument design(font, designVector);
    FloatResults<kMaxMasters> weights(weightVector);
    // A failed conversion returns before Deliver, so `weightVector` isn't written.
    if (!KJConvertDesignVector(font, design, weights)) return false;
    weights.Deliver(design.Count());
    return true;
  }

  KJStatus OTFeature(KJFontDict* font, const KJOTRequest* request, KJGlyphEntry* run,
                     int32_t* count, int32_t* capacity, const KJFloatMatrix* matrix) override {
    FixedPositions positions(run, count ? *count : 0);
    const KJStatus status =
        KJOTFeature(font, request, run, count, capacity, MatrixArgument(matrix));
    // A feature can lengthen the run. If it goes from three entries to five, the two new ones also
    // hold 16.16 positions, so the object has to learn of them before it ends. After a failure it
    // keeps to the entries it began with.
    if (status == KJStatusOk) positions.GrowTo(*count);
    return status;
  }

  KJStatus OTAvailableFeatures(KJFontDict* font, int32_t kind, const char* tag, char* tags,
                               int32_t* count) override {
    return KJOTAvailableFeatures(font, kind, tag, tags, count);
  }

  KJStatus OTNumberOfAlternates(KJFontDict* font, const char* tag, KJGlyphEntry* run,
                                int32_t* capacity, int32_t* alternates) override {
    // One glyph goes in, so just its position is converted at first. On success the run holds the
    // alternates, say four, and GrowTo extends the conversion to them.
    FixedPositions positions(run, 1);
    const KJStatus status = KJOTNumberOfAlternates(font, tag, run, capacity, alternates);
    if (status == KJStatusOk) positions.GrowTo(*alternates);
    return status;
  }

  int32_t GetFontScriptAndEncodingFromPSFontName(const char* name, int32_t technology,
                                                 int32_t* script, const char** cmapName) override {
    return KJGetFontScriptAndEncodingFromPSFontName(context_, name, technology, script, cmapName);
  }
  KJBool RomanFauxFontAddWidths(KJFontDict* font, const int16_t* widths, int32_t count,
                                const KJEncoding* encoding) override {
    return KJRomanFauxFontAddWidths(font, widths, count, encoding);
  }
  int32_t Version() override { return KJVersion(); }
  KJBool SetTrueTypeEncodingCodePage(KJEncoding* encoding, int32_t codePage) override {
    return KJSetTrueTypeEncodingCodePage(encoding, codePage);
  }

  KJBool StreamPSProcSet(const char* name, int16_t level, int32_t* size,
                         KJStream* output) override {
    return KJStreamPSProcSet(name, level, size, output);
  }
  KJPSFontStream* NewPSFontStream(KJFontDict* font, const KJPSDownloadOptions* options,
                                  const KJPSDeviceSettings* device, KJStream* output,
                                  int32_t* kind) override {
    return KJNewPSFontStream(font, options, device, output, kind);
  }
  KJBool PSFontStreamDownloadIncr(KJPSFontStream* stream, int32_t count, const uint32_t* glyphs,
                                  const char* const* names, const uint16_t* codes,
                                  uint32_t* vm) override {
    return KJPSFontStreamDownloadIncr(stream, count, glyphs, names, codes, vm);
  }
  KJBool ClearIncrGlyphList(KJPSFontStream* stream) override {
    return KJClearIncrGlyphList(stream);
  }
  void DeleteObject(KJPSFontStream* stream) override { KJDeletePSFontStream(stream); }

  KJStatus GetPSNameFromMenuName(const char* menuName, const size_t* menuLength,
                                 const KJStyleRequest* style, char* buffer, size_t* length,
                                 int32_t platform, int32_t script, KJBool ignoreCase) override {
    return KJGetPSNameFromMenuName(context_, menuName, menuLength, style, buffer, length, platform,
                                   script, ignoreCase);
  }
  KJStatus TranslateGlyphID(KJTranslator* translator, uint32_t glyph, uint8_t* output,
                            int32_t* outputSize, uint32_t flags) override {
    return KJTranslateGlyphID(translator, glyph, output, outputSize, flags);
  }
  void AddFontsInCurDirectory(int32_t depth, uint32_t flags) override {
    KJAddFontsInCurDirectory(context_, depth, flags);
  }

  const KJFontPolicy* SetParamList(const KJFontPolicy* policy) override {
    // A null `policy` and a pointer to a null list both count as no policy, which puts the default
    // in force.
    const int32_t* given = policy ? *policy : nullptr;
    // Copies up to and including the end mark: of two steps, kjPolicyEnd and a further number, the
    // first three entries are taken and the last isn't read. Passing in this server's own
    // GetParamList result copies the list onto itself and changes nothing.
    for (size_t i = 0; given && i < steps_.size(); ++i) {
      steps_[i] = given[i];
      if (given[i] == kjPolicyEnd) break;
    }
    policy_ = given ? steps_.data() : nullptr;
    return GetParamList();
  }

  // Gives the address of the member, not of a copy, so a pointer from here ends with the server
  // and shows whatever a later SetParamList put in place.
  const KJFontPolicy* GetParamList() override { return policy_ ? &policy_ : nullptr; }

  KJStatus GetMenuName(KJFontDict* font, char* buffer, size_t* length, int32_t platform,
                       int32_t script, int32_t reserved) override {
    return KJGetMenuName(font, buffer, length, platform, script, reserved);
  }
  KJBool GetType1Encoding(const KJEncoding* encoding, const char** names, KJBool* keepBuiltIn,
                          KJBool* matchTrueTypeNames) override {
    return KJGetType1Encoding(encoding, names, keepBuiltIn, matchTrueTypeNames);
  }
  KJBool GetTrueTypeEncoding(const KJEncoding* encoding, int32_t* platform, int32_t* encodingID,
                             int32_t* option, int32_t* language) override {
    return KJGetTrueTypeEncoding(encoding, platform, encodingID, option, language);
  }
  KJBool GetTrueTypeEncodingCodePage(const KJEncoding* encoding, int32_t* codePage) override {
    return KJGetTrueTypeEncodingCodePage(encoding, codePage);
  }
  KJBool GetCIDEncoding(const KJEncoding* encoding, const char** cmapName,
                        KJBool* useCMap) override {
    return KJGetCIDEncoding(encoding, cmapName, useCMap);
  }

  KJStatus NewCreateOutlineIter(KJFontDict* font, KJOutlineIter** iterator,
                                const KJFloatMatrix* matrix, const float* designVector,
                                KJGlyphEntry* glyphs, int32_t* count, uint32_t flags) override {
    // Here `count` is a pointer that the export gets too, so its value is read before the call;
    // null counts as no entries.
    const FixedPositions positions(glyphs, count ? *count : 0);
    return KJNewCreateOutlineIter(font, iterator, MatrixArgument(matrix),
                                  DesignArgument(font, designVector), glyphs, count, flags);
  }

  KJFontDict* ShallowCopyFont(KJFontDict* font) override {
    return KJShallowCopyFont(context_, font);
  }

 private:
  // The server doesn't delete the context or the handle, so both have to outlive it.
  KJFontContext* const context_;
  KJTempFontsHandle* const tempFonts_;
  const OLMFontServer* const fontServer_ = KJGetOLMFontServer();
  std::array<int32_t, kMaxPolicySteps> steps_ = {kjPolicyEnd};
  KJFontPolicy policy_ = nullptr;  // steps_, or null for the default policy
};

// Lists font groups and the fonts in them, by passing each call on with the context; it handles no
// floats, so nothing is converted. The caller walks from a group count to a group by index, then
// from the group's font count to a font. Its references work as in KJServer_API.
class KJUIServer_API final : public zpk_BaseClass<KJUIServer_API, KJUIServer> {
 public:
  explicit KJUIServer_API(KJFontContext* context) : context_(context) {}

  int32_t GetNumFontGroups(const char* kind) override { return KJGetNumFontGroups(context_, kind); }
  KJFontGroup* GetIndexedFontGroup(const char* kind, int32_t index) override {
    return KJGetIndexedFontGroup(context_, kind, index);
  }
  KJFontGroup* GetNamedFontGroup(const char* kind, const char* name, int32_t technology) override {
    return KJGetNamedFontGroup(context_, kind, name, technology);
  }
  int32_t GetNumFontsInGroup(KJFontGroup* group) override {
    return KJGetNumFontsInGroup(context_, group);
  }
  KJFontDict* GetIndexedFont(KJFontGroup* group, int32_t index) override {
    return KJGetIndexedFont(context_, group, index);
  }
  int32_t GetFontSetSeed(int32_t depth, uint32_t flags) override {
    return KJGetFontSetSeed(context_, depth, flags);
  }

 private:
  KJFontContext* const context_;
};

}  // namespace
}  // namespace kerjet

using namespace kerjet;

KJServer* KJNewServer(KJFontContext* context, const KJFontPolicy* policy,
                      KJTempFontsHandle* tempFonts) {
  // The new object's one reference belongs to the caller, who ends it with Release.
  return Exported([&] { return new KJServer_API(context, policy, tempFonts); });
}

KJUIServer* KJNewUIServer(KJFontContext* context) {
  return Exported([&] { return new KJUIServer_API(context); });
}
