// A stream font is a font whose record names a stream instead of a file. The temporary copies of
// all handles stand in one list, since a copy may outlive its handle: copies of a font and faux
// fonts take over its record, and so read from the same file.
#include "stream_fonts.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string>

#include "cmap_obj.h"
#include "components.h"
#include "engine_observer.h"
#include "font_limits.h"
#include "font_list.h"
#include "font_naming.h"
#include "font_program.h"
#include "font_recognition.h"
#include "population.h"
#include "postscript_names.h"
#include "sfnt.h"
#include "temp_font_file.h"

namespace kerjet {
namespace {

constinit uint32_t lastStreamNumber = 0;

struct TempFont {
  const KJTempFontsHandle* owner;
  KJFontDict* font;  // null once it is deleted
  std::unique_ptr<TempFontFile> file;
};
constinit EngineLocal<Vector<TempFont>> tempFonts;

bool HasOtherReader(const KJStream* stream, const KJFontDict* dying) {
  for (const KJFontDict& font : AllFonts()) {
    if (&font != dying && font.fontRecord.stream == stream) return true;
  }
  return false;
}

// Deletes the files that no font reads from. `dying` may be null.
void RemoveTempFont(const KJFontDict* dying) noexcept {
  Vector<TempFont>* all = tempFonts.IfMade();
  if (!all) return;
  for (TempFont& temp : *all) {
    if (temp.font == dying) temp.font = nullptr;
  }
  std::erase_if(*all, [&](const TempFont& temp) {
    return !temp.font && !HasOtherReader(temp.file.get(), dying);
  });
}

struct TempFileKeeper final : EngineObserver {
  void FontDying(KJFontDict& font) noexcept override { RemoveTempFont(&font); }
};
constinit TempFileKeeper tempFileKeeper;

bool CopyStream(KJStream& from, KJFile& to) {
  size_t start = 0;
  from.proc(&from, KJStreamSeek, nullptr, &start);
  std::array<uint8_t, 16384> block;
  while (to.GetPosition() <= kMaxFontBytes) {
    size_t count = block.size();
    from.proc(&from, KJStreamRead, block.data(), &count);
    if (count == 0) return true;
    if (count > block.size() || !to.Write({block.data(), count})) return false;
  }
  return false;
}

struct StreamContents {
  bool IsCMap() const { return record.technology == Technology::CMap; }

  FontRecord record;
  FontNameRecord names;
};

// Nothing unless the stream holds a font or a CMap. Documents embed TrueType fonts without names.
std::optional<StreamContents> Recognize(KJStream& stream, int32_t index) {
  const Ref<FontData> data = FontData::FromStream(stream);
  if (!data) return std::nullopt;
  const platform::ByteView file(data->Bytes());
  StreamContents found;
  FontRecord& record = found.record;
  if (const auto members = CollectionOffsets(file); !members.empty()) {
    if (index < 0 || size_t(index) >= members.size()) return std::nullopt;
    record.offset = members[index];
  }
  record.streamNumber = ++lastStreamNumber;
  const std::string ownName = "Unnamed" + std::to_string(record.streamNumber);
  if (!ReadFontFileNames(file, record, found.names, ownName) ||
      record.technology == Technology::Invalid || IsMetricsFile(record.technology)) {
    return std::nullopt;
  }
  record.handler = HandlerId::Stream;
  record.stream = &stream;
  return found;
}

bool CanBeDrawn(KJFontDict& font) {
  if (font.technology() == Technology::Rearranged) return true;
  const Ref<FontProgram> program = GetFontProgram(font);
  return program && program->Scaler().CanScale();
}

// Null for a damaged font: a host can then take another.
KJFontDict* Register(KJFontContext& context, const StreamContents& found) {
  const auto& [record, names] = found;
  if (found.IsCMap()) {
    NewCMapObj(
        &context, &record,
        {InternString(names.fontName), InternString(names.registry), InternString(names.ordering),
         names.useCMap.empty() ? Atom() : InternString(names.useCMap)});
    UpdateFontSet(context);
    return KJ_FONT_IS_CMAP;
  }
  auto font = std::make_unique<KJFontDict>(&context, &record);
  font->Unlock();
  if (!CanBeDrawn(*font)) return nullptr;
  SetFontNames(*font, names);
  if (record.technology == Technology::Rearranged) ResolveComponents(*font);
  return font.release();
}

constinit EngineLocal<Vector<std::unique_ptr<TempFontFile>>> cmapFiles;

}  // namespace

KJFontDict* NewStreamFont(KJFontContext& context, KJStream& stream, int32_t index) {
  const std::optional<StreamContents> found = Recognize(stream, index);
  return found ? Register(context, *found) : nullptr;
}

KJFontDict* NewComposedFont(KJFontContext& context, Atom name, Vector<CompositePart> parts) {
  FontRecord record;
  record.handler = HandlerId::Stream;
  record.technology = Technology::Rearranged;
  record.streamNumber = ++lastStreamNumber;
  auto font = std::make_unique<KJFontDict>(&context, &record);
  font->Unlock();
  SetFontNames(*font, {});
  font->SetComposite(name, std::move(parts));
  if (!ResolveComponents(*font) && !font->componentNames.empty()) {
    if (const KJFontDict* first = FindFontByPSName(&context, font->componentNames[0].view()).font)
      font->script = first->script;
  }
  return font.release();
}

KJTempFontsHandle::~KJTempFontsHandle() {
  const auto isOurs = [this](const TempFont& temp) { return temp.owner == this && temp.font; };
  while (Vector<TempFont>* all = tempFonts.IfMade()) {
    const auto temp = std::ranges::find_if(*all, isOurs);
    if (temp == all->end()) break;
    delete temp->font;  // which changes the list
  }
  RemoveTempFont(nullptr);  // the stand-ins that read from a font's file have moved on by now
}

KJFontDict* KJTempFontsHandle::NewFont(KJFontContext& context, KJStream& stream, int32_t index) {
  std::unique_ptr<TempFontFile> file = CreateTempFontFile(folder_);
  if (!file || !CopyStream(stream, file->File())) return nullptr;
  const std::optional<StreamContents> found = Recognize(*file, index);
  if (!found) return nullptr;
  if (found->IsCMap()) {
    cmapFiles->push_back(std::move(file));
    return Register(context, *found);
  }
  AddObserver(tempFileKeeper);
  std::unique_ptr<KJFontDict> font(Register(context, *found));
  if (!font) return nullptr;
  tempFonts->push_back({this, font.get(), std::move(file)});
  return font.release();
}

}  // namespace kerjet
