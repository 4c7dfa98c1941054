#include "start_steps.h"

#include "atom.h"
#include "cmap_obj.h"
#include "encoding.h"
#include "engine_file.h"
#include "engine_memory.h"
#include "engine_observer.h"
#include "font_database.h"
#include "font_dict.h"
#include "font_handler.h"
#include "font_instance_cache.h"
#include "font_list.h"
#include "font_names_database.h"
#include "font_program.h"
#include "gdi_text.h"
#include "glyph_name_vectors.h"
#include "opentype_layout.h"
#include "print_device_controller.h"
#include "rearranged_font.h"
#include "shadow_font_table.h"
#include "shared_folders.h"
#include "string_decoder.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

using Config = const KJInitConfig&;

// `start` fails by an exception. `undo` also follows a start that failed half-way, and must not
// throw. Either may be null: what lives in an EngineLocal needs no undoing, since that goes with
// the engine's memory, after all of these.
struct StartStep {
  void (*start)(Config config);
  void (*undo)();
};

template <void (*kStart)()>
void Plain(Config) {
  kStart();
}

void FindNamesFile(Config config) {
  if (const char* given = config.fontNamesFolder ? *config.fontNamesFolder : nullptr) {
    const std::optional<FileStatus> status = GetFileStatus(given);
    const String path = FullPath(given);
    OpenNamesFile(status && status->isFolder ? JoinPath(path, kFontNamesFileName) : path);
  } else if (std::optional<String> shared = FindInSharedFolders(kFontNamesFileName)) {
    OpenNamesFile(std::move(*shared));
  }
}

// Run from the top down, and undone from the bottom up.
constexpr StartStep kSteps[] = {
    // Names and keys.
    {Plain<MakeStringAtomPool>, nullptr},
    {Plain<MakeStandardGlyphNameTables>, FreeStandardGlyphNameTables},
    {Plain<CreatePredefinedEncodings>, nullptr},
    {Plain<SetFieldValueMakers>, nullptr},

    // The system context.
    {CreateSystemFontContext, DeleteSystemFontContext},

    // Font formats and scalers: their value makers, and what outlives the fonts.
    {Plain<SetProgramValueMakers>, nullptr},
    {FindNamesFile, nullptr},

    // The Unicode library, code pages, CMaps and decoders.
    {[](Config config) {
       InitUnicodeLibrary(config.unicodeDataLocation ? *config.unicodeDataLocation : nullptr);
     },
     TerminateUnicodeLibrary},
    {nullptr, DeleteAllCMaps},
    {Plain<StartDecoders>, DeleteDecodersAndTranslators},
    {Plain<StartLayout>, nullptr},
    {Plain<StartRearrangedFonts>, nullptr},

    // The fonts.
    {Plain<BuildFontHandlers>, ShutdownFontAccess},
    {PopulateSystemFontContext, DeleteAllFonts},

    // Services that use the fonts: instances, substitutes, the interfaces in the binder.
    {Plain<InitFontInstanceCaches>, nullptr},
    {Plain<StartGDIText>, StopGDIText},
    {Plain<ShadowFontTable::Start>, ShadowFontTable::Stop},
    {Plain<RegisterPrintDeviceControllerImpl>, UnregisterPrintDeviceControllerImpl},
};

size_t stepsBegun = 0;

}  // namespace

bool RunStartSteps(const KJMemProcs& memory, const KJInitConfig& config) {
  InitEngineMemory(memory);
  try {
    for (const StartStep& step : kSteps) {
      ++stepsBegun;
      if (step.start) step.start(config);
    }
    return true;
  } catch (...) {
    UndoStartSteps();
    return false;
  }
}

void UndoStartSteps() {
  while (stepsBegun > 0) {
    if (auto* undo = kSteps[--stepsBegun].undo) undo();
  }
  RemoveAllObservers();
  TerminateEngineMemory();
}

}  // namespace kerjet
