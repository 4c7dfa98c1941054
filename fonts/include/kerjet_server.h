// The font engine as objects, for C++ hosts: KJNewServer and KJNewUIServer of kerjet.h make them.
//
// An operation does what the function of its name with "KJ" before it does, in the object's
// context. Coordinates are floats, which become 16.16 numbers by truncation; so are x and y of the
// glyph entries, which an operation converts in place and back (see KJSetFloatPosition). An object
// owns nothing that passes through it, and must be released before the engine ends.
//
// The order of the operations is part of the interface. No exception leaves one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "kerjet.h"

namespace kerjet {

struct KJFloatPoint {
  float x, y;
};
// The linear part alone. It has no place for a translation, so an offset has to travel by another
// argument or in the glyph positions.
struct KJFloatMatrix {
  float a, b, c, d;
};
// ComposeFont takes this form, as each component may be moved as well as scaled; `tx` and `ty` are
// the translation.
struct KJFloatMatrix2x3 {
  float a, b, c, d, tx, ty;
};

// Reads the bits of the entry's fields as floats, without converting the number. It is right only
// for entries whose positions are floats: a 16.16 one, 0x00010000, would come out as about 9.2e-41
// instead of 1. memcpy is used because a cast pointer would break the aliasing rules.
inline KJFloatPoint KJFloatPosition(const KJGlyphEntry& entry) {
  KJFloatPoint position;
  std::memcpy(&position.x, &entry.x, sizeof position.x);
  std::memcpy(&position.y, &entry.y, sizeof position.y);
  return position;
}
// Stores the bits of the floats in the fields, where 16.16 numbers stand otherwise. 1.0 is stored
// as 0x3F800000, which the plain functions of kerjet.h would take for 16256. So convert the
// positions when one array goes both to this object and to those functions.
inline void KJSetFloatPosition(KJGlyphEntry& entry, KJFloatPoint position) {
  std::memcpy(&entry.x, &position.x, sizeof entry.x);
  std::memcpy(&entry.y, &position.y, sizeof entry.y);
}

// QueryInterface gives this answer whatever interface is asked for, so it tells a host nothing
// about the state of the object.
constexpr uint32_t KJNoInterface = 0x80000004;

// The three operations that begin the table of both servers. Hosts call by position in that table,
// so nothing may be put before, between or after them without moving all that follows in the
// derived classes.
class IzpkUnknown {
 public:
  // There are no other interfaces: sets `object` to null and answers KJNoInterface.
  virtual uint32_t QueryInterface(const void* interfaceID, void** object) = 0;
  // AddRef and Release answer the new count. At 0 the object is deleted.
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;

 protected:
  // Protected, so that a host can't delete an object through this type and has to call Release. It
  // isn't virtual, because a virtual destructor would take up room in the table and shift the
  // operations of the derived classes.
  ~IzpkUnknown() = default;
};

// A change of the order, or a new operation in the middle, makes hosts built earlier call the
// wrong one. Add operations only after the last.
class KJServer : public IzpkUnknown {
 public:
  // Printing through a controller goes by way of this table: DownloadProcSets, DocSetup,
  // PageSetup, PrepareDownload and the trailers are called there, not on this object.
  virtual const OLMFontServer* GetOLMFontServer() = 0;

  // The value comes without a type or a length, so it must have the layout that belongs to the
  // key.
  virtual KJBool DefKeyVal(KJFontDict* font, const char* key, const void* value) = 0;
  virtual KJBool UndefKey(KJFontDict* font, const char* key) = 0;
  virtual KJBool ShareVal(KJFontDict* font, const char* key, KJFontDict* other) = 0;
  virtual KJBool IsKeyDefed(KJFontDict* font, const char* key) = 0;
  // Ask for this before GetVal to size the buffer. It holds for the keys that give floats too,
  // since a float and a 16.16 number both take four bytes.
  virtual size_t GetValDataLength(KJFontDict* font, const char* key) = 0;
  // Gives floats for "fontbbox", "italicangle", "designaxeslimits", "defaultdesignvector" and,
  // after its count, "installedmminstances". Other values stay 16.16.
  virtual KJBool GetVal(KJFontDict* font, const char* key, void* buffer, size_t length) = 0;

  virtual KJFontDict* FindFont(const char* postScriptName, int32_t technology) = 0;
  virtual KJFontDict* FindFontPS(const char* name, int32_t technology, const char** cmapName,
                                 int32_t* cmapValue, float* designVector, int32_t* designCount,
                                 KJBool excludeStandIns) = 0;
  // Searches by the object's policy.
  virtual KJFontDict* FindOrFauxFont(const char* name, KJSearchParam* searchParam,
                                     KJFindOrFauxFontResult* result) = 0;

  virtual KJEncoding* GetPreDefinedEncoding(int32_t number) = 0;
  // The encoding gets its meaning from one of the Set...Encoding operations below, and is given
  // back with DeleteEncoding.
  virtual KJEncoding* NewEncoding() = 0;
  virtual void DeleteEncoding(KJEncoding* encoding) = 0;
  // No count is passed for `names`: a Type 1 encoding has 256 codes, and the array needs an entry
  // for each.
  virtual KJBool SetType1Encoding(KJEncoding* encoding, const char* const* names,
                                  KJBool keepBuiltIn, KJBool matchTrueTypeNames) = 0;
  virtual KJBool SetTrueTypeEncoding(KJEncoding* encoding, int32_t platform, int32_t encodingID,
                                     int32_t option, int32_t language) = 0;
  virtual KJBool SetCIDEncoding(KJEncoding* encoding, const char* cmapName, KJBool useCMap) = 0;
  // Only the target is fixed here. The source encoding comes with each call of TranslateEncoding,
  // so one translator serves texts in several encodings.
  virtual KJTranslator* NewTranslator(KJFontDict* font, const KJEncoding* target) = 0;
  // The overloads of DeleteObject are told apart by the type of the pointer alone, so a bare
  // nullptr is ambiguous and doesn't compile.
  virtual void DeleteObject(KJTranslator* translator) = 0;
  virtual KJStatus TranslateEncoding(KJTranslator* translator, const uint8_t* source,
                                     int32_t* sourceLength, const KJEncoding* encoding,
                                     uint8_t* output, int32_t* outputSize, int32_t* written,
                                     uint32_t flags) = 0;

  virtual KJStatus GetGlyphIDs(KJFontDict* font, const uint8_t* text, int32_t length,
                               const KJEncoding* encoding, int32_t direction, KJGlyphEntry* glyphs,
                               int32_t* count) = 0;
  // Works on the entries that GetGlyphIDs gave. They are converted in place during the call, so
  // the array must be writable, and no other thread may read it meanwhile.
  virtual KJStatus GetGlyphLocations(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                     const KJFloatMatrix* matrix, const float* designVector,
                                     KJFloatPoint* position, KJBool vertical) = 0;
  // What `lock` receives goes to ReleaseGlyphMapLocks later. Keep it until the maps have been
  // used.
  virtual KJStatus GetGlyphMaps(KJFontDict* font, KJGlyphEntry* glyphs, int32_t count,
                                const KJFloatMatrix* matrix, const float* designVector,
                                int32_t kind, int32_t* depth, float* roundX, float* roundY,
                                void** lock) = 0;
  virtual void ReleaseGlyphMapLocks(void* lock) = 0;

  // Binds font, matrix, design vector and encoding once, so the Get1 operations need only the
  // instance. Another size or encoding takes another instance.
  virtual KJFontInst* CreateFontInstance(KJFontDict* font, const KJFloatMatrix* matrix,
                                         const float* designVector, const KJEncoding* encoding,
                                         uint32_t options) = 0;
  virtual void DeleteObject(KJFontInst* instance) = 0;
  // Step through a text by `used`, not by one: in a multi-byte encoding such as Shift-JIS, a
  // character may take two bytes.
  virtual uint32_t Get1GlyphID(KJFontInst* instance, const uint8_t* text, int32_t length,
                               int32_t* used) = 0;
  virtual void Get1GlyphMetrics(KJFontInst* instance, uint32_t glyph, float* advanceX,
                                float* advanceY, float* box, float* originX, float* originY) = 0;
  virtual KJBool HasKerningTable(KJFontInst* instance) = 0;
  // Answers for the first five pairs at most.
  virtual int32_t Get1Kern(KJFontInst* instance, const uint32_t* glyphs, int32_t count,
                           float* adjustX, float* adjustY) = 0;

  virtual KJOutlineIter* CreateOutlineIter(KJFontDict* font, const KJFloatMatrix* matrix,
                                           const float* designVector, KJGlyphEntry* glyphs,
                                           int32_t count, int32_t kind) = 0;
  // For the iterators of both CreateOutlineIter and NewCreateOutlineIter; there is no DeleteObject
  // for them.
  virtual void DeleteOutlineIter(KJOutlineIter* iterator) = 0;
  // Coordinates that the segment doesn't have become 0.
  virtual int32_t NextOutlineSegment(KJOutlineIter* iterator, float* x1, float* y1, float* x2,
                                     float* y2, float* x3, float* y3) = 0;

  // Writes the font in one call. To send glyphs as they come into use, make a stream with
  // NewPSFontStream.
  virtual KJBool StreamPSFont(KJFontDict* font, const KJPSDownloadOptions* options,
                              const KJPSDeviceSettings* device, KJStream* output) = 0;
  virtual int32_t GetFindOrFauxFontStatus(KJFontDict* font) = 0;
  virtual KJFontDict* GetShadowFont(KJFontDict* font) = 0;
  virtual int32_t GetContextType() = 0;
  virtual KJFontDict* GetSystemDefaultFont(int32_t script) = 0;
  // This policy belongs to one font. The one that FindOrFauxFont searches by is the object's, set
  // with SetParamList.
  virtual void SetFontPolicy(KJFontDict* font, const KJFontPolicy* policy) = 0;
  virtual const KJFontPolicy* GetFontPolicy(KJFontDict* font) = 0;
  virtual void SetSearchParam(KJFontDict* font, const KJSearchParam* searchParam) = 0;
  virtual const KJSearchParam* GetSearchParam(KJFontDict* font) = 0;

  // Null when the object was made without a handle for temporary fonts.
  virtual KJFontDict* NewTempFont(KJStream* stream, int32_t index) = 0;
  virtual KJBool CMapIsAvailable(const char* name) = 0;
  virtual KJStatus StreamFont(KJFontDict* font, size_t* size, KJStream* output) = 0;
  virtual KJStatus StreamCMap(const char* name, size_t* size, KJStream* output) = 0;
  virtual KJFontDict* NewFauxFont(KJFontDict* base, FauxHandler* handler) = 0;
  // Takes at most 16 components.
  virtual KJFontDict* ComposeFont(const char* name, const char* const* components,
                                  const KJFloatMatrix2x3* const* matrices,
                                  const KJEncoding* const* encodings, int32_t count) = 0;
  // Gives only as many weights as the font has axes.
  virtual KJBool ConvertDesignVector(KJFontDict* font, const float* designVector,
                                     float* weightVector) = 0;

  // Changes the run in place, and its length may change: a ligature makes one glyph of two, so 10
  // become 9, while a decomposition into three makes 12 of 10. Give the array more room than the
  // run needs.
  virtual KJStatus OTFeature(KJFontDict* font, const KJOTRequest* request, KJGlyphEntry* run,
                             int32_t* count, int32_t* capacity, const KJFloatMatrix* matrix) = 0;
  // An OpenType tag takes four bytes, so `tags` needs at least four times as many as there are
  // tags to receive.
  virtual KJStatus OTAvailableFeatures(KJFontDict* font, int32_t kind, const char* tag, char* tags,
                                       int32_t* count) = 0;
  virtual KJStatus OTNumberOfAlternates(KJFontDict* font, const char* tag, KJGlyphEntry* run,
                                        int32_t* capacity, int32_t* alternates) = 0;

  // Goes by the name alone, so the font need not have been found.
  virtual int32_t GetFontScriptAndEncodingFromPSFontName(const char* name, int32_t technology,
                                                         int32_t* script,
                                                         const char** cmapName) = 0;
  // The widths are whole numbers and not floats, so the conversion of coordinates doesn't touch
  // them.
  virtual KJBool RomanFauxFontAddWidths(KJFontDict* font, const int16_t* widths, int32_t count,
                                        const KJEncoding* encoding) = 0;
  virtual int32_t Version() = 0;
  virtual KJBool SetTrueTypeEncodingCodePage(KJEncoding* encoding, int32_t codePage) = 0;

  virtual KJBool StreamPSProcSet(const char* name, int16_t level, int32_t* size,
                                 KJStream* output) = 0;
  // Begins a font that is sent piece by piece: PSFontStreamDownloadIncr adds glyphs as often as
  // needed, and DeleteObject ends it. `output` isn't owned, so the host keeps it alive until then.
  virtual KJPSFontStream* NewPSFontStream(KJFontDict* font, const KJPSDownloadOptions* options,
                                          const KJPSDeviceSettings* device, KJStream* output,
                                          int32_t* kind) = 0;
  // The arrays run in parallel, with `count` entries each: a glyph, its name and its code stand at
  // the same index.
  virtual KJBool PSFontStreamDownloadIncr(KJPSFontStream* stream, int32_t count,
                                          const uint32_t* glyphs, const char* const* names,
                                          const uint16_t* codes, uint32_t* vm) = 0;
  virtual KJBool ClearIncrGlyphList(KJPSFontStream* stream) = 0;
  virtual void DeleteObject(KJPSFontStream* stream) = 0;

  virtual KJStatus GetPSNameFromMenuName(const char* menuName, const size_t* menuLength,
                                         const KJStyleRequest* style, char* buffer, size_t* length,
                                         int32_t platform, int32_t script, KJBool ignoreCase) = 0;
  // Uses a translator as TranslateEncoding does, but starts from a glyph, so no source encoding is
  // passed.
  virtual KJStatus TranslateGlyphID(KJTranslator* translator, uint32_t glyph, uint8_t* output,
                                    int32_t* outputSize, uint32_t flags) = 0;
  virtual void AddFontsInCurDirectory(int32_t depth, uint32_t flags) = 0;

  // Replaces the object's policy by a copy, and answers that; null stands for the default policy.
  virtual const KJFontPolicy* SetParamList(const KJFontPolicy* policy) = 0;
  // Points to the object's copy. Changing the policy once given to SetParamList has no effect;
  // call that again instead, and then fetch this pointer anew.
  virtual const KJFontPolicy* GetParamList() = 0;

  virtual KJStatus GetMenuName(KJFontDict* font, char* buffer, size_t* length, int32_t platform,
                               int32_t script, int32_t reserved) = 0;
  // Counterpart of SetType1Encoding. Look at the outputs only when the answer isn't 0; the same
  // goes for the three operations that follow.
  virtual KJBool GetType1Encoding(const KJEncoding* encoding, const char** names,
                                  KJBool* keepBuiltIn, KJBool* matchTrueTypeNames) = 0;
  virtual KJBool GetTrueTypeEncoding(const KJEncoding* encoding, int32_t* platform,
                                     int32_t* encodingID, int32_t* option, int32_t* language) = 0;
  virtual KJBool GetTrueTypeEncodingCodePage(const KJEncoding* encoding, int32_t* codePage) = 0;
  virtual KJBool GetCIDEncoding(const KJEncoding* encoding, const char** cmapName,
                                KJBool* useCMap) = 0;
  // Differs from CreateOutlineIter in that it answers a status and gives the iterator through a
  // pointer, so a failure can be told by its cause.
  virtual KJStatus NewCreateOutlineIter(KJFontDict* font, KJOutlineIter** iterator,
                                        const KJFloatMatrix* matrix, const float* designVector,
                                        KJGlyphEntry* glyphs, int32_t* count, uint32_t flags) = 0;
  virtual KJFontDict* ShallowCopyFont(KJFontDict* font) = 0;

 protected:
  ~KJServer() = default;
};

// The font groups, for a host's font menus.
class KJUIServer : public IzpkUnknown {
 public:
  // A menu is built from the top down: count the groups of a kind, fetch each by an index below
  // that count, then do the same with GetNumFontsInGroup and GetIndexedFont. Use the same `kind`
  // for the count and the index, as the count holds for that kind.
  virtual int32_t GetNumFontGroups(const char* kind) = 0;
  virtual KJFontGroup* GetIndexedFontGroup(const char* kind, int32_t index) = 0;
  virtual KJFontGroup* GetNamedFontGroup(const char* kind, const char* name,
                                         int32_t technology) = 0;
  virtual int32_t GetNumFontsInGroup(KJFontGroup* group) = 0;
  virtual KJFontDict* GetIndexedFont(KJFontGroup* group, int32_t index) = 0;
  virtual int32_t GetFontSetSeed(int32_t depth, uint32_t flags) = 0;

 protected:
  // Not virtual, as in KJServer: only Release ends the object.
  ~KJUIServer() = default;
};

}  // namespace kerjet
