// The commands of the editing window's script that neither set a control nor belong to the viewer.
// All that is passed here must outlive the last script that the window runs.
#pragma once

#include "render_queue.h"
#include "renderer.h"
#include "tk_window.h"
#include "window_operations.h"

namespace kvx {

//   process                       kvx_reset_defaults, kvx_reset_matte ...
//   between_renders script        interrupt script
//   kvx_open path                 kvx_save_as path      kvx_save      logString text
//   kvx_isLocked                  kvxPlatform           kvxGlueVersion
//   image_name_from_index slot    getLogicString        open_bank number
void DefineRendererCommands(TkWindow& window, kvxRenderer& renderer, WindowOperations& operations,
                            RenderQueue& queue);

//   appendHistory entry word ...      appendHistoryTriple entry entry entry word ...
//   goToBookmark number               kvx_undo          kvx_redo
void DefineHistoryCommands(TkWindow& window, kvxRenderer& renderer, WindowOperations& operations,
                           RenderQueue& queue);

//   getPrefsPath      kvx_load_prefs path      kvx_save_prefs path      kvx_reset_prefs
//
// `settings` runs the files.
void DefinePreferenceCommands(TkWindow& window, ControlTable& controls, ScriptHost& settings);

}  // namespace kvx
