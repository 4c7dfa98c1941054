#include "font_handler.h"

#include <algorithm>

#include "cache_file.h"
#include "folder_handlers.h"
#include "font_list_text.h"
#include "installed_fonts_handler.h"

namespace kerjet {
namespace {

constinit EngineLocal<Vector<std::unique_ptr<FontHandler>>> handlers;
constinit FontChange announced = FontChange::None;

// Reads the old text of the cache file and writes the new one, which has a record for every font
// that the scan meets.
class CachedScan final : public FontScan {
 public:
  CachedScan(const ScanRequest& request, ScanResult& result) : request_(request), result_(result) {
    new_.time = FileTimeNow();
    if (!request.cachePath.empty()) {
      cacheFile_ = GetCacheFile(request.cachePath);
      old_ = cacheFile_->Load();
    }
    new_.text.reserve(old_.text.size());
    new_.text.append(kFontListHeader).append("\n\n");
    records_ = ReadFontList(old_.text);
    for (CachedFontInfo& record : records_) byFile_.push_back(&record);
    std::ranges::sort(byFile_, {}, [](auto* info) { return std::pair(FileOf(info), info); });
    result_.fonts.reserve(result_.fonts.size() + records_.size());
  }

  void Finish() {
    if (cacheFile_) cacheFile_->Store(std::move(new_), dirty_);
  }

  const ScanRequest& Request() const override { return request_; }

  std::span<ScannedFont> AddFile(const FontHandler& handler, std::string_view path,
                                 const FileStatus& status, std::string_view winName) override {
    const size_t first = result_.fonts.size();
    const Atom pathAtom = InternString(path);
    const auto locate = [&](FontRecord& record) {
      record.handler = handler.id;
      record.outlinePath = pathAtom;
      record.fileTime = status.time;
      record.fileLength = status.length;
    };

    if (const auto cached = TrustedRecords(handler, path, status); !cached.empty()) {
      for (CachedFontInfo* info : cached) {
        new_.text.append(info->text).append("\n\n");
        info->isValid = false;  // used up
        locate(info->font.record);
        AddFont(std::move(info->font));
      }
    } else if (const Ref<FontData> data = FontData::Glance(pathAtom.c_str())) {
      const bool fitsOneLine = path.find_first_of("\r\n") == path.npos;
      dirty_ |= fitsOneLine;
      for (ScannedFont& font : RecognizeFonts(*data)) {
        locate(font.record);
        if (fitsOneLine) WriteFontListRecord(new_.text, handler.name, font, winName);
        AddFont(std::move(font));
      }
    }
    return std::span(result_.fonts).subspan(first);
  }

  void AddFont(ScannedFont font) override {
    if (font.record.technology != Technology::Invalid) result_.fonts.push_back(std::move(font));
  }

  void QueueFontPath(std::string_view instanceName) override {
    result_.instanceNames.emplace_back(instanceName);
  }

 private:
  using FileKey = std::pair<std::string_view, std::string_view>;
  static FileKey FileOf(const CachedFontInfo* info) { return {info->path, info->handler}; }

  // Packages install files with old times, so the length must agree too.
  std::span<CachedFontInfo*> TrustedRecords(const FontHandler& handler, std::string_view path,
                                            const FileStatus& status) {
    const std::span<CachedFontInfo*> records =
        std::ranges::equal_range(byFile_, FileKey(path, handler.name), {}, FileOf);
    const bool trusted = status.time < old_.time && std::ranges::all_of(records, [&](auto* info) {
                           return info->isValid && info->font.record.fileLength == status.length;
                         });
    return trusted ? records : records.first(0);
  }

  const ScanRequest& request_;
  ScanResult& result_;
  Locked<KJCacheFile> cacheFile_;
  KJCacheFile::Contents old_, new_;
  Vector<CachedFontInfo> records_;
  Vector<CachedFontInfo*> byFile_;
  bool dirty_ = false;
};

}  // namespace

// In the order in which a scan asks them.
void BuildFontHandlers() {
  handlers->push_back(std::make_unique<RUXDataHandler>());
  handlers->push_back(std::make_unique<WinDirectoryHandler>());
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

void SetFontChangeFlag(FontChange change) { announced = std::max(announced, change); }

FontChange PollFontChanges() {
  for (auto& handler : *handlers) {
    if (handler->CheckForChanges()) SetFontChangeFlag(FontChange::Pending);
  }
  return std::exchange(announced, FontChange::None);
}

}  // namespace kerjet
