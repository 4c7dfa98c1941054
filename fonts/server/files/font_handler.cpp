/*
 * Holds the list of font handlers, runs scans through them and gathers their reports of changed
 * fonts. For a scan, each handler gets the same CachedScan, which adds fonts to the shared result,
 * from cached records where these still match the file and from the font file otherwise. Finish
 * must come after the last handler, since it builds the new cache text from what all of them met.
 * BuildFontHandlers has to run before a scan or poll can find anything.
 */
#include "font_handler.h"

#include <algorithm>

#include "cache_file.h"
#include "folder_handlers.h"
#include "font_list_text.h"
#include "installed_fonts_handler.h"
#include "rux_font_handler.h"
#include "sfnt.h"

namespace kerjet {
namespace {

constinit EngineLocal<Vector<std::unique_ptr<FontHandler>>> handlers;
constinit FontChange announced = FontChange::None;

// Opens the font file. It gives 0 when that fails, which can't equal the count of cached records,
// as that is at least 1 where this is called.
size_t CountOfCollection(std::string_view path) {
  const Ref<FontData> data = FontData::Glance(String(path).c_str());
  return data ? CollectionOffsets(platform::ByteView(data->Bytes())).size() : 0;
}

// A scan that uses a cache file. If it learns something new, the file gets a record for every font
// that the scan met.
class CachedScan final : public FontScan {
 public:
  CachedScan(const ScanRequest& request, ScanResult& result) : request_(request), result_(result) {
    // Without a cache path `records_` stays empty, so every file is read afresh and Finish stores
    // nothing.
    if (request.cachePath.empty()) return;
    cacheFile_ = GetCacheFile(request.cachePath);
    const KJCacheFile::Contents& contents = cacheFile_->Load();
    cacheTime_ = contents.time;
    records_ = ReadFontList(contents.text);
    // AddCachedFonts searches by path and handler, so the records must be sorted by these. The
    // address of the text comes last to keep the records of one file in their written order, which
    // the sort alone wouldn't promise.
    const auto order = [](auto& info) { return std::pair(FileOf(info), info.text.data()); };
    if (!std::ranges::is_sorted(records_, {}, order)) std::ranges::sort(records_, {}, order);
    result_.fonts.reserve(result_.fonts.size() + records_.size());
  }

  void Finish() {
    // With nothing new the old text stays as it is, including records of files that the scan no
    // longer met.
    if (!cacheFile_ || newRecords_.empty()) return;
    String text(kFontListHeader);
    text += "\n\n";
    for (std::string_view record : keptRecords_) text.append(record).append("\n\n");
    // `keptRecords_` are views into the old text, so the new one is built in full before it
    // replaces that. The time is that of the scan's start: if a scan runs from 40 to 60 and a font
    // changes at 50, the next scan sees 50 >= 40 and reads the font again.
    cacheFile_->Store({std::move(text += newRecords_), startTime_});
  }

  const ScanRequest& Request() const override { return request_; }

  // The returned span points into `result_.fonts`, so adding further fonts may invalidate it.
  std::span<ScannedFont> AddFile(const FontHandler& handler, std::string_view path,
                                 const FileStatus& status, std::string_view winName) override {
    Vector<ScannedFont>& fonts = result_.fonts;
    const size_t first = fonts.size();
    const Atom pathAtom = InternString(path);
    const bool isCached = AddCachedFonts({path, handler.name}, status);
    if (!isCached) {
      // AddCachedFonts may have added some fonts before it failed.
      fonts.resize(first);
      if (const Ref<FontData> data = FontData::Glance(pathAtom.c_str())) {
        std::ranges::move(RecognizeFonts(*data), std::back_inserter(fonts));
      }
    }
    for (ScannedFont& font : std::span(fonts).subspan(first)) {
      font.record.handler = handler.id;
      font.record.outlinePath = pathAtom;
      font.record.fileTime = status.time;
      font.record.fileLength = status.length;
      font.record.fileNode = status.inode;
      // The writer turns line ends into blanks, so a record for such a path would name another
      // file. The file is read again in each scan instead.
      if (!isCached && path.find_first_of("\r\n") == path.npos) {
        WriteFontListRecord(newRecords_, handler.name, font, winName);
      }
    }
    const auto isInvalid = [](auto& font) { return font.record.technology == Technology::Invalid; };
    // Invalid fonts go after their records are written, so the next scan can learn from the cache
    // that the file is of no use.
    fonts.erase(std::remove_if(fonts.begin() + first, fonts.end(), isInvalid), fonts.end());
    return std::span(fonts).subspan(first);
  }

  void AddFont(ScannedFont font) override { result_.fonts.push_back(std::move(font)); }

  void QueueFontPath(std::string_view instanceName) override {
    result_.instanceNames.emplace_back(instanceName);
  }

 private:
  using FileKey = std::pair<std::string_view, std::string_view>;
  static FileKey FileOf(const CachedFontInfo& info) { return {info.path, info.handler}; }

  // False, maybe after adding some, unless all records of the file can be trusted. A package or a copy
  // may bring a file that is older than the cache, so its own time and length must agree too.
  bool AddCachedFonts(const FileKey& file, const FileStatus& status) {
    const std::span<const CachedFontInfo> cached(
        std::ranges::lower_bound(records_, file, {}, FileOf),
        std::ranges::upper_bound(records_, file, {}, FileOf));
    // An equal time is rejected too, as the file may have changed just after it was read.
    if (cached.empty() || status.time >= cacheTime_) return false;
    bool isCollection = false;
    for (const CachedFontInfo& info : cached) {
      ScannedFont& font = result_.fonts.emplace_back();
      if (!ReadFontListRecord(info, font) || font.record.fileLength != status.length ||
          font.record.fileTime != status.time) {
        return false;
      }
      isCollection |= font.record.offset != 0;
    }
    // The cache file may have been cut off between the records of a collection's fonts.
    if (isCollection && CountOfCollection(file.first) != cached.size()) return false;
    // Kept once all checks are passed; otherwise a rejected file's old records would be stored
    // beside its new ones.
    for (const CachedFontInfo& info : cached) keptRecords_.push_back(info.text);
    return true;
  }

  const ScanRequest& request_;
  ScanResult& result_;
  const int64_t startTime_ = FileTimeNow();
  Locked<KJCacheFile> cacheFile_;
  int64_t cacheTime_ = 0;
  Vector<CachedFontInfo> records_;  // ordered by file
  Vector<std::string_view> keptRecords_;
  String newRecords_;
};

}  // namespace

// A scan asks the handlers in this order.
void BuildFontHandlers() {
  handlers->push_back(std::make_unique<RUXDataHandler>());
  handlers->push_back(std::make_unique<WinDirectoryHandler>());
  handlers->push_back(std::make_unique<RUXFontHandler>());
  handlers->push_back(std::make_unique<WinTTFontHandler>());
}

void ShutdownFontAccess() noexcept {
  handlers.Reset();
  announced = FontChange::None;
  DeleteAllCacheFiles();
}

void ScanFontSources(const ScanRequest& request, ScanResult& result) {
  CachedScan scan(request, result);
  for (auto& handler : *handlers) handler->Scan(scan);
  scan.Finish();
}

// The greater value wins, so a lesser change can't hide one already noted.
void SetFontChangeFlag(FontChange change) { announced = std::max(announced, change); }

FontChange PollFontChanges() {
  // All handlers are asked, even after one has reported a change.
  for (auto& handler : *handlers) {
    if (handler->CheckForChanges()) SetFontChangeFlag(FontChange::Pending);
  }
  // Asking clears the flag, so a change is reported once.
  return std::exchange(announced, FontChange::None);
}

}  // namespace kerjet
