/*
 * Opens font files and keeps their data in a list ordered by use, so that records of the same file
 * share one FontData. Opening a new file also trims the idle entries. Failed opens are counted,
 * and the count lets GetDictVal notice that a value was made without its file. Beside this, the
 * code compares records and finds face names in metrics files.
 */
#include "font_record.h"

#include <algorithm>
#include <string_view>

#include "byte_view.h"
#include "engine_file.h"

namespace kerjet {
namespace {

// Not a limit on the list: older files stay as long as someone else uses their data.
constexpr size_t kRecentFiles = 4;

struct OpenFile {
  Atom path;
  uint32_t streamNumber;
  int64_t time;
  uint64_t length, node;
  Ref<FontData> data;

  // Time, length and node are compared as well as the path, so data of a replaced file isn't used
  // for a record of the new one.
  bool IsOf(const FontRecord& record) const {
    return path == record.outlinePath && streamNumber == record.streamNumber &&
           time == record.fileTime && length == record.fileLength && node == record.fileNode;
  }
  // The one reference left is the list's own.
  bool IsIdle() const { return data->References() == 1; }
  // False for a file that was removed or replaced since.
  bool CanBeReadAgain() const {
    if (path.empty()) return true;
    const std::optional<FileStatus> now = GetFileStatus(path.c_str());
    return now && now->time == time && now->length == length;
  }
};

constinit EngineLocal<Vector<OpenFile>> openFiles;  // in order of use, the latest last
constinit size_t failedOpens = 0;
constinit EngineLocal<HashSet<Atom>> unopenedFiles;

String UpToNul(std::string_view text) { return String(text.substr(0, text.find('\0'))); }

String FaceNameInMetrics(platform::LittleEndianView file, bool multipleMaster) {
  constexpr size_t kMMMName = 208, kMMMNameLength = 32;
  constexpr size_t kPFMNameOffset = 105, kPFMNameLength = 60;
  if (multipleMaster) {
    if (!file.Has(kMMMName, kMMMNameLength + 1)) return {};
    return UpToNul(file.Slice(kMMMName, kMMMNameLength).Text());
  }
  // The four bytes at the first offset hold the position of the name. They must be known to exist
  // before they are read, and the position must lie within the file before it is followed.
  if (!file.Has(kPFMNameOffset, 4) || !file.Has(file.U32(kPFMNameOffset), 1)) return {};
  return UpToNul(file.From(file.U32(kPFMNameOffset)).Text().substr(0, kPFMNameLength));
}

}  // namespace

bool IsSameFontFile(const FontRecord& a, const FontRecord& b) {
  // Records without a handler match nothing, not even themselves. Time and length don't matter
  // here, unlike in OpenFile::IsOf.
  return a.handler != HandlerId::None && a.handler == b.handler && a.outlinePath == b.outlinePath &&
         a.streamNumber == b.streamNumber && a.offset == b.offset;
}

Ref<FontData> OpenFontData(const FontRecord& record) {
  Vector<OpenFile>& files = *openFiles;
  const auto open = std::ranges::find_if(files, [&](auto& file) { return file.IsOf(record); });
  if (open != files.end()) {
    // Moves the file found to the end as the latest: A B C D with a hit on B becomes A C D B.
    std::rotate(open, open + 1, files.end());
    return files.back().data;
  }

  Ref<FontData> data;
  if (record.stream) {
    data = FontData::FromStream(*record.stream);
  } else if (!record.outlinePath.empty()) {
    data = FontData::FromFile(record.outlinePath.c_str());
  }
  if (!data) {
    ++failedOpens;
    if (!record.stream && !record.outlinePath.empty()) unopenedFiles->insert(record.outlinePath);
    return nullptr;
  }
  files.push_back({record.outlinePath, record.streamNumber, record.fileTime, record.fileLength,
                   record.fileNode, data});
  // The new file survives this, being among the recent ones and also referenced by the local
  // variable.
  ReleaseIdleFontFiles(Keeping::Recent);
  return data;
}

bool IsOutOfReach(const FontRecord& record) {
  const Technology technology = record.technology;
  const bool hasFile = technology == Technology::Type1 || technology == Technology::TrueType ||
                       technology == Technology::CID;
  // This really opens the file, so a success leaves it in the list and a failure is counted. Other
  // technologies are never reported as out of reach.
  return hasFile && !OpenFontData(record);
}

size_t FailedOpens() noexcept { return failedOpens; }

HashSet<Atom>& UnopenedFontFiles() { return *unopenedFiles; }

// Drops the list's reference. Anyone who still holds the data can go on using it.
void ReleaseFontFile(const FontRecord& record) noexcept {
  if (auto* files = openFiles.IfMade()) {
    std::erase_if(*files, [&](const OpenFile& file) { return file.IsOf(record); });
  }
}

void ReleaseIdleFontFiles(Keeping keeping) noexcept {
  auto* files = openFiles.IfMade();
  if (!files) return;
  // Files at the end of the list are exempt: of 6 files, the first 2 are examined, or all 6 when
  // nothing is to be kept.
  const size_t kept = keeping == Keeping::Nothing ? 0 : std::min(files->size(), kRecentFiles);
  const auto end = files->end() - static_cast<ptrdiff_t>(kept);
  const auto isNeedless = [keeping](const OpenFile& file) {
    // An idle file that was removed or replaced on disk is spared under RecentAndLost, because its
    // data couldn't be read again. Idleness is tested first, which saves asking for the file's
    // status.
    return file.IsIdle() && (keeping != Keeping::RecentAndLost || file.CanBeReadAgain());
  };
  files->erase(std::remove_if(files->begin(), end, isNeedless), end);
}

void AttachMetricsFile(FontRecord& font, const FontRecord& metrics) {
  // A metrics file that tells the face name isn't replaced by one that doesn't.
  if (font.hasMetricsFile && metrics.technology != Technology::PFM) return;
  font.metricsPath = metrics.outlinePath;
  font.hasMetricsFile = metrics.technology == Technology::PFM;
}

String GetFaceName(const FontRecord& record) {
  // The size bounds the search, so a name that fills the whole array without a NUL is still read
  // correctly.
  if (record.logFont) return UpToNul({record.logFont->faceName, sizeof record.logFont->faceName});
  if (!record.hasMetricsFile) return {};
  const Ref<FontData> metrics = FontData::Glance(record.metricsPath.c_str());
  if (!metrics) return {};
  // A font with axes has its metrics in the multiple master layout, where the name stands at a
  // fixed place.
  return FaceNameInMetrics(platform::LittleEndianView(metrics->Bytes()), record.axisCount != 0);
}

}  // namespace kerjet
