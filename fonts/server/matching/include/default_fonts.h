// The default font of each script: the host's choice, or the first of a list of well-known fonts.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <tuple>

#include "face_style.h"
#include "font_dict.h"
#include "name_words.h"

namespace kerjet {

// The script of a font that is known from other systems, as "MS-Gothic" or "HeiseiMin-W3"; Roman for
// any other name.
int32_t ScriptOfWellKnownFont(std::string_view name);

// Whether fonts for that script are mostly drawn in one design with their Latin letters.
bool IsDrawnWithLatin(int32_t script);

class KnownFonts;

class DefaultFonts {
 public:
  explicit DefaultFonts(KnownFonts& known) : known_(&known) {}

  // A script out of range has no default.
  KJFontDict* Get(int32_t script) const { return IsScript(script) ? fonts_[script] : nullptr; }
  void Set(int32_t script, KJFontDict* font) {
    if (IsScript(script)) fonts_[script] = font;
  }
  bool IsChosen(int32_t script) const;  // by the host
  void Forget(const KJFontDict& font) noexcept;

  // Gives the scripts without a default one of the system context's fonts.
  void FillDefaultFonts();

  // The script's default font, else a well-known font, else the font that shows the script best.
  // For Roman the last is the serif font that fontconfig prefers. Null when there is none of these.
  KJFontDict* FindScriptDefault(KJFontContext* context, int32_t script);
  // A well-known East Asian font of that design; one with serifs needn't have fixed widths. Null when
  // there is none, when the host has chosen the script's default, and for any other script.
  KJFontDict* FindDefaultOfDesign(KJFontContext* context, int32_t script, EastAsianDesign design);
  // The context's font that shows the script best, else that of the system context. For other
  // scripts, fonts made for East Asian text are the last resort.
  KJFontDict* FindFontWithLetters(KJFontContext* context, int32_t script);

  // The installed font that fontconfig prefers among those that show the script best and have the
  // fewest faults (see Faults).
  KJFontDict* FindMachineFont(KJFontContext* context, int32_t script);
  // The installed font that fontconfig prefers among those that can continue text in `other`: they
  // have as many letters of the script, and the boldness, slant and width of `style`.
  KJFontDict* FindMachineFontLike(KJFontContext* context, int32_t script, KJFontDict& other,
                                  const FaceStyle& style);

  // The families, as PlainLetters gives them, by which fontconfig replaces that of a missing font.
  const Vector<String>& MachineFamiliesFor(std::string_view missingName);

 private:
  static bool IsScript(int32_t script) { return script >= 0 && script < KJScriptCount; }

  // The first of these names that has a font with the script's letters.
  KJFontDict* FirstNamed(KJFontContext* context, std::span<const std::string_view> names,
                         int32_t script) const;
  KJFontDict* FontWithLetters(KJFontContext* context, const KJFontContext* owner, int32_t script);
  KJFontDict* SearchFontWithLetters(KJFontContext* context, int32_t script);

  const Vector<Atom>& MachineFonts(int32_t script);
  // The faults of a font for plain text, the worst first: it lacks letters of rare languages; is
  // slanted; is a typewriter font or ornate; is bold, condensed or expanded.
  using Faults = std::tuple<bool, bool, bool, bool>;
  static Faults ToldFaultsOf(const KJFontDict& font);  // those known without reading its file
  Faults FaultsOf(KJFontContext* context, KJFontDict& font, int32_t script);
  // Whether the font is a typewriter font although `isFixed` is false, or whether only one of it
  // and `like` is ornate.
  bool IsForOtherUse(KJFontDict& font, const KJFontDict* like, bool isFixed);

  KnownFonts* known_;
  std::array<KJFontDict*, KJScriptCount> fonts_{};
  // The PostScript names of the installed fonts for each script, the preferred one first, once asked
  // for.
  std::array<std::optional<Vector<Atom>>, KJScriptCount> machineFonts_;
  HashMap<String, Vector<String>> machineFamilies_;  // by the name of a missing font
  // The results of FindFontWithLetters, since a folder may have thousands of fonts.
  Map<std::pair<const KJFontContext*, int32_t>, KJFontDict*> withLetters_;
};

}  // namespace kerjet
