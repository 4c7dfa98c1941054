// The exports that translate between the names that menus show and PostScript names.
#include "export_guard.h"
#include "kerjet.h"
#include "menu_names.h"
#include "named_face.h"
#include "shadow_font_table.h"

using namespace kerjet;

KJStatus KJGetFontNamesFromMenuName(KJFontContext* context, const char* menuName,
                                    const size_t* menuLength, const KJStyleRequest* style,
                                    KJFontNamesRequest* names, int32_t platform, int32_t script,
                                    KJBool ignoreCase) {
  // The length is dereferenced for the query below, so these tests can't wait for the guarded
  // body.
  if (!menuName || !menuLength || !names) return KJStatusRefused;
  // The query refers to the caller's text by pointer and length, so no terminating zero is needed.
  // A null style becomes a value-initialized request.
  const MenuQuery query = {{menuName, *menuLength},
                           style ? *style : KJStyleRequest{},
                           platform,
                           script,
                           ignoreCase != 0};
  return ExportedStatus([&] {
    const Status status = GetFontNamesFromMenuName(context, query, *names);
    ShadowFontTable* const table = ShadowFontTable::Get();
    // The shadow table is a second chance for a family that the first search didn't know. Any
    // other status, success or failure, is final.
    if (status != Status::BadFont || !table) return status;
    const KJFontDict* const font = FindFaceOfMenuFamily(table->known, context, query);
    // When the table has no such face either, the caller gets the BadFont of the first search.
    return font ? CopyFontNamesOut(*font, *names) : status;
  });
}

KJStatus KJGetPSNameFromMenuName(KJFontContext* context, const char* menuName,
                                 const size_t* menuLength, const KJStyleRequest* style,
                                 char* buffer, size_t* length, int32_t platform, int32_t script,
                                 KJBool ignoreCase) {
  // The length works both ways: the room in the buffer on entry, the length of the name on return.
  if (!length) return KJStatusRefused;
  // Only the PostScript name gets a buffer, and the other fields stay zero.
  KJFontNamesRequest names{};
  names.postScriptName = {buffer, *length};
  // This export has its own guard, so none is needed here. If it refuses its arguments, the
  // request is untouched and the length goes back as it came.
  const KJStatus status = KJGetFontNamesFromMenuName(context, menuName, menuLength, style, &names,
                                                     platform, script, ignoreCase);
  *length = names.postScriptName.length;
  return status;
}

KJStatus KJGetMenuName(KJFontDict* font, char* buffer, size_t* length, int32_t platform,
                       int32_t script, int32_t) {
  // Both places are needed here, and a null buffer can't be used to ask for the length alone. The
  // last parameter is ignored.
  if (!buffer || !length) return KJStatusRefused;
  return ExportedStatus([&] {
    return IsFontUsable(font) ? GetMenuName(*font, platform, script, buffer, *length)
                              : Status::BadFont;
  });
}
