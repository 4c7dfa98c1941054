#include "font_glyph_tree.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "code_pages.h"
#include "font_queries.h"

namespace kerjet {
namespace {

constexpr uint16_t kFirstFreeCode = 32;
constexpr uint32_t kEncodingVM = 2500;
constexpr uint32_t kSmallFontGlyphs = 350;
constexpr size_t kNamesPerLine = 8;

enum ProgressCode : intptr_t { kProgressDone = 0, kProgressDownloadingFont = 3 };
enum ReportedKind : int32_t { kType1 = 0, kTrueType = 1, kSystemOutlines = 3, kOtherKind = 4 };

bool IsIncremental(Technology technology, uint32_t glyphCount, const PrintDevice& device) {
  const bool large = glyphCount > kSmallFontGlyphs;
  if (technology == Technology::System) return true;
  if (technology != Technology::TrueType) {
    const int32_t setting = device.Call<&Controller::GetPSFontDownload>();
    if (setting == KJPSDownloadLargeByGlyph) return large || technology == Technology::CID;
    return setting == KJPSDownloadDefault || setting == KJPSDownloadByGlyph;
  }
  switch (device.Call<&Controller::GetTTFontDownload>()) {
    case KJTTDownloadDefault:
    case KJTTDownloadCID:
    case KJTTDownloadType1:
    case KJTTDownloadBitmaps:
    case KJTTDownloadType42:
      return true;
    case KJTTDownloadCIDLarge:
    case KJTTDownloadType1Large:
    case KJTTDownloadBitmapsLarge:
    case KJTTDownloadType42Large:
      return large;
    default:
      return false;
  }
}

bool IsDownloadForbidden(Technology technology, const PrintDevice& device) {
  if (technology == Technology::Type1)
    return device.Call<&Controller::GetPSFontDownload>() == KJPSDownloadNever;
  return technology == Technology::TrueType &&
         device.Call<&Controller::GetTTFontDownload>() == KJTTDownloadNever;
}

KJPSDownloadOptions OptionsFor(const KJFontDict& font, const PrintDevice& device) {
  KJPSDownloadOptions options = {false, KJPSFormatOwn, {}, 2, 0};
  if (font.technology() != Technology::Type1 && font.technology() != Technology::CID) {
    options.format = IsCJKScript(font.script)
                         ? KJPSFormatCID
                         : FormatOfSetting(device.Call<&Controller::GetTTFontDownload>());
  }
  if (device.Call<&Controller::GetPSSupportLevel>() < 2)
    options.flags = KJPSOptionLevel1 | KJPSOptionOtherSubrs;
  return options;
}

// True when the host asks to stop.
bool UpdateProgress(const PrintDevice& device, const char* fontName, ProgressCode code) {
  const auto* procs = zev::GetInterfaceProcs<_t_ZEVProgressInterface>();
  ZEVProgress* progress = procs ? device.Call<&Controller::GetProgress>() : nullptr;
  if (!progress) return false;
  const bool stop = procs->Update(progress, 0, reinterpret_cast<intptr_t>(fontName), code);
  procs->Release(progress);
  return stop;
}

[[noreturn]] void AbortJob(const PrintDevice& device) {
  device.Call<&Controller::AbortJob>();
  throw StatusError(Status::Failed);
}

}  // namespace

FontGlyphTree& FontGlyphTree::Of(KJFontDict& font, const PrintDevice& device) {
  if (KJPSResource* record = device.Call<&Controller::FindPSResource>(&font)) {
    auto& tree = *static_cast<FontGlyphTree*>(record);
    // Another font may have taken the address, or the same handle another name.
    if (tree.fontSerial_ != font.serial || tree.fontName_ != font.FontName())
      tree.Adopt(font, device);
    return tree;
  }
  auto tree = std::make_unique<FontGlyphTree>(font, device);
  if (!device.Call<&Controller::RegisterPSResource>(tree.get())) throw StatusError(Status::Refused);
  return *tree.release();
}

FontGlyphTree::FontGlyphTree(KJFontDict& font, const PrintDevice& device) : KJPSResource{} {
  key = &font;
  Purge = [](KJPSResource* record, ZEVContainer* controller, int32_t kind) {
    static_cast<FontGlyphTree*>(record)->PurgeFromPrinter(kind, controller);
  };
  Free = [](KJPSResource* record) { delete static_cast<FontGlyphTree*>(record); };
  Adopt(font, device);
}

void FontGlyphTree::Adopt(KJFontDict& font, const PrintDevice& device) {
  Forget();
  glyphCount_ = GlyphCountOf(font);
  notdef_ = font.GetInt(key::notdefglyphid).value_or(0);
  if (notdef_ >= glyphCount_) throw StatusError(Status::BadFont);
  font_ = &font;
  fontSerial_ = font.serial;
  fontName_ = font.FontName();
  axisCount_ = font.axisCount;

  uint8_t download = true, keep = false;
  device.Call<&Controller::QueryPrinterRes>("font", fontName_.c_str(), &download, &keep);
  // Glyph ids mean nothing to the printer's own copy of a font, so such fonts are sent anyway.
  const bool byIDs = font.technology() == Technology::CID || IsCJKScript(font.script);
  mustDownload_ = download || byIDs;
  keep_ = keep;
  incremental_ = !download || IsIncremental(font.technology(), glyphCount_, device);
}

void FontGlyphTree::OpenFont(const PrintDevice& device) {
  if (mustDownload_) {
    stream_ = Guarded([&] {
      return std::make_unique<KJPSFontStream>(*font_, device, OptionsFor(*font_, device),
                                              ProcSetSender::Stream);
    });
    if (!stream_ || stream_->Kind() == PSFontKind::File) AbortJob(device);
  }
  if (!ShowsGlyphIDs()) {
    glyphNames_ = PrinterGlyphNames(*font_);
    const bool type1 = font_->technology() == Technology::Type1;
    translator_ = Guarded([&] {
      return NewTranslator(*font_,
                           GetPredefinedEncoding(type1 ? KJEncodingFont : KJEncodingPlatform));
    });
  }
  opened_ = true;
}

// The glyph's usual code keeps the job's strings readable.
std::optional<uint16_t> FontGlyphTree::FreeCode(const Component& component, uint32_t glyph) {
  if (component.defined) return std::nullopt;
  if (ShowsGlyphIDs()) return static_cast<uint16_t>(glyph);
  if (translator_) {
    const CodeRun usual = Guarded([&] { return translator_->TranslateGlyph(glyph, 0); });
    if (usual.Bytes().size() == 1 && !component.names[usual.Bytes()[0]]) return usual.Bytes()[0];
  }
  for (uint16_t code = kFirstFreeCode; code < kCodeCount; ++code) {
    if (!component.names[code]) return code;
  }
  return std::nullopt;
}

GlyphCode FontGlyphTree::AssignGlyphCode(uint32_t glyph, const PrintDevice& device) {
  if (glyph >= glyphCount_) glyph = notdef_;
  if (const auto found = codes_.find(glyph); found != codes_.end()) return found->second;
  if (!opened_) OpenFont(device);

  std::optional<uint16_t> code;
  if (!components_.empty()) code = FreeCode(components_.back(), glyph);
  if (!code) code = FreeCode(components_.emplace_back(), glyph);
  Component& component = components_.back();
  component.glyphs.push_back(glyph);
  if (!ShowsGlyphIDs()) component.names[*code] = &glyphNames_->names.at(glyph);
  return codes_[glyph] = {static_cast<uint32_t>(components_.size() - 1), *code};
}

void FontGlyphTree::SetupComponent(uint32_t index, const PrintDevice& device) {
  Component& component = components_[index];
  if (component.defined) return;
  if (!mustDownload_) {
    if (!std::exchange(defined_, true)) ReportStatus(KJFontResident, device);
  } else if (!defined_) {
    DownloadFirst(component, device);
  } else if (incremental_) {
    Download({.ids = component.glyphs}, KJFontMoreGlyphsBegin, KJFontMoreGlyphsEnd, device);
  }
  if (!ShowsGlyphIDs()) WriteEncoding(index, device);
  component.defined = true;
}

void FontGlyphTree::DownloadFirst(const Component& component, const PrintDevice& device) {
  const bool stop = UpdateProgress(device, fontName_.c_str(), kProgressDownloadingFont);
  if (incremental_) {
    Download({.ids = component.glyphs}, KJFontFirstGlyphsBegin, KJFontFirstGlyphsEnd, device);
  } else if (stop) {
    return;
  } else if (IsDownloadForbidden(font_->technology(), device)) {
    ReportStatus(KJFontResident, device);
    AbortJob(device);
  } else {
    Download(GlyphList::WholeFont(), KJFontWholeBegins, KJFontWholeEnds, device);
  }
  defined_ = true;
  UpdateProgress(device, nullptr, kProgressDone);
}

// The Encoding of the font itself stays empty: the components have their own.
void FontGlyphTree::Download(const GlyphList& glyphs, int32_t before, int32_t after,
                             const PrintDevice& device) {
  Reserve(stream_->EstimateMemory(glyphs), device);
  ReportStatus(before, device);
  const bool sent = Guarded([&] { return stream_->Download(glyphs); });
  ReportStatus(after, device);
  if (!sent) AbortJob(device);
}

void FontGlyphTree::WriteEncoding(uint32_t index, const PrintDevice& device) {
  const auto& names = components_[index].names;
  String vector;
  size_t items = 0;
  for (auto name = names.begin(); name != names.end();) {
    const auto unused = std::find_if(name, names.end(), std::identity()) - name;
    if (unused > 1) {
      vector += FormatText("%d{/.notdef}repeat ", unused);
    } else {
      vector += PSName(unused ? atom::kNotdef.view() : **name) + ' ';
    }
    name += std::max<ptrdiff_t>(unused, 1);
    if (++items % kNamesPerLine == 0 || name == names.end()) vector += kLineEnd;
  }
  Reserve(kEncodingVM, device);
  device.WriteLine("%s \r\n[\r\n%s] %s nfnt", PSName(ComponentName(index)), vector,
                   PSName(fontName_.view()));
}

String FontGlyphTree::ComponentName(uint32_t component,
                                    const std::optional<DesignVector>& design) const {
  if (ShowsGlyphIDs()) return FormatText("%s-Identity-H", fontName_.view());
  String name = FormatText("%s*%d", fontName_.view(), component + 1);
  if (design && axisCount_ > 0) {
    name += '_';
    for (size_t i = 0; i < axisCount_; ++i) name += FormatReal(FixedToDouble((*design)[i])) + '_';
  }
  return name;
}

void FontGlyphTree::Reserve(uint32_t bytes, const PrintDevice& device) {
  const auto room = static_cast<int32_t>(std::min<uint32_t>(bytes, INT32_MAX - vmInUse));
  device.Call<&Controller::MakePSVMAvail>(room);
  vmInUse += room;
}

void FontGlyphTree::ReportStatus(int32_t status, const PrintDevice& device) const {
  const Technology technology = font_->technology();
  const ReportedKind kind = technology == Technology::Type1      ? kType1
                            : technology == Technology::TrueType ? kTrueType
                            : BitmapFontHasOutlines(*font_)      ? kSystemOutlines
                                                                 : kOtherKind;
  const auto text = [&](Atom key) {
    const Atom value = font_->GetAtom(key);
    return value.empty() ? nullptr : value.c_str();
  };
  const String supplement = FormatText("%d", font_->GetInt(key::supplement).value_or(0));
  const bool knownScript = font_->script >= 0 && font_->script < KJScriptCount;
  device.Call<&Controller::FontResStatusChng>(
      fontName_.c_str(), kind, knownScript ? font_->script : KJScriptCount, text(key::registry),
      text(key::ordering), technology == Technology::CID ? supplement.c_str() : nullptr, status);
}

void FontGlyphTree::PurgeFromPrinter(int32_t kind, ZEVContainer* controller) noexcept {
  if (kind == KJPurgeUndefine) {
    Guarded([&] {
      const PrintDevice device(controller);
      for (uint32_t i = 0; i < components_.size() && !ShowsGlyphIDs(); ++i) {
        if (components_[i].defined) device.WriteLine("%s ufnt", PSName(ComponentName(i)));
      }
      if (defined_ && mustDownload_ && !keep_ && !incremental_)
        device.WriteLine("%s ufnt", PSName(fontName_.view()));
    });
  }
  if (kind == KJPurgeEncodings && !incremental_) {
    for (Component& component : components_) component.defined = false;
  } else {
    Forget();
  }
  vmInUse = vmBaseline;
}

void FontGlyphTree::Forget() noexcept {
  codes_.clear();
  components_.clear();
  stream_.reset();
  translator_.reset();
  opened_ = defined_ = false;
}

}  // namespace kerjet
