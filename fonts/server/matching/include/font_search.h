// The search that answers every name with a font: a policy lists the steps to try (kerjet.h tells
// them), and the first that yields a font ends it. A step that fails, even for lack of memory,
// yields none.
#pragma once

#include <optional>
#include <string_view>

#include "panose.h"
#include "roman_faux_handler.h"

namespace kerjet {

class ShadowFontTable;

// How a stand-in is built.
struct StandInPlan {
  KJFontDict* base = nullptr;
  Ref<FittedHandler> handler;    // none for a substitute
  uint32_t syntheticStyles = 0;  // font flags
};

// A copy of a host's request, so that the same search can be run again later.
class SearchRequest final : public RefCounted {
 public:
  SearchRequest(std::string_view askedName, const KJSearchParam& asked);

  const String name;
  KJSearchParam param;  // points into this object

 private:
  String baseName_;
  KJStyleRequest style_{};
  KJFauxInfo info_{};
  std::optional<RomanFauxHandler::WidthList> widths_;  // to which `info_` points
  Panose panose_{};
  KJPanoseRequest panoseRequest_{};
};

// The body of KJFindOrFauxFont.
KJFontDict* FindOrFauxFontFor(ShadowFontTable& table, KJFontContext* context, std::string_view name,
                              const KJFontPolicy* policy, KJSearchParam* searchParam,
                              KJFindOrFauxFontResult& result);

// Searches anew for a font that is unusable or a stand-in, but makes no font. For a stand-in it
// repeats the request that made it; for a font whose file is gone it searches by name and style. A
// policy and parameters that the host gave the font take precedence. The plan's base is genuine, or
// null.
StandInPlan FindShadowFor(ShadowFontTable& table, KJFontDict& font);

// The name without the tag of a subset: a font of which a document embeds a part is called
// "ABCDEF+ArialMT" there. Other names stay.
std::string_view WithoutSubsetTag(std::string_view name);

// The longest name of a known CMap that ends `name` after a "-"; or no atom.
Atom FindCMapSuffix(std::string_view name);

struct NameScript {
  int32_t script = KJScriptAny;
  bool isOfFont = false;  // there is a font of that name; otherwise the CMap told the script
  Atom cmapName;
};
NameScript ScriptOfPSName(KJFontContext* context, std::string_view name, Technology technology);

}  // namespace kerjet
