// Makes a component of a PrinterFont usable in the printer: procedure sets, the font or its new
// glyphs, and the encoding vector. A conditional download stands in a procedure, which the printer
// runs only if it lacks the font:
//
//     /NAME-CMAP /NAME-CMAP-Identity-H { the font }/NAME-CMAP+ ?set
//     /NAME-CMAP+ { more glyphs } ?add

#include <algorithm>
#include <functional>
#include <numeric>
#include <utility>

#include "faux_font_download.h"
#include "font_queries.h"
#include "printer_font.h"

namespace kerjet {
namespace {

constexpr uint32_t kEncodingVM = 2500;
constexpr size_t kNamesPerLine = 8;
// Lies outside the one-byte codes, so it can't be mistaken for one.
constexpr uint16_t kNotEncoded = UINT16_MAX;

enum ProgressCode : intptr_t { kProgressDone = 0, kProgressDownloadingFont = 3 };
enum ReportedKind : int32_t { kType1 = 0, kTrueType = 1, kSystemOutlines = 3, kOtherKind = 4 };

// True when the host asks to stop.
bool UpdateProgress(const PrintDevice& device, const char* fontName, ProgressCode code) {
  // Without the interface or a progress object nobody can ask to stop, so the download goes on. An
  // object that was obtained is released after its single update.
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

// The stream comes first because its kind decides whether glyphs are chosen by name: a CID stream
// shows glyph ids and needs no names. For a font that the printer has, there is no stream and
// composite_ decides. opened_ is set last, so an exception leaves the font to be opened again.
void PrinterFont::OpenFont(const PrintDevice& device) {
  if (MustDownload()) OpenStream(device);
  const bool named = stream_ ? stream_->Kind() != PSFontKind::CID : !composite_;
  if (!glyphNames_ && named) glyphNames_ = PrinterGlyphNames(font_, glyphCount_, MustDownload());
  opened_ = true;
}

// A procedure can't hold binary data.
void PrinterFont::OpenStream(const PrintDevice& device) {
  const KJBool canDoBinary = device.Call<&Controller::GetCanDoBinary>();
  if (IsConditional()) device.Call<&Controller::SetCanDoBinary>(false);
  // A failure in here has to come back as a null stream rather than an exception, because the
  // controller's binary setting, changed above, must be restored before AbortJob throws.
  stream_ = Guarded([&] {
    // A blended font is sent as its base font; SendWholeFont then writes the PostScript that
    // derives the faux font from it.
    KJFontDict& source = blended_ ? *font_.GetFauxBaseFont() : font_;
    const StreamRole role = {blended_ ? source.FontName() : InternString(ownName_),
                             IsConditional()};
    KJPSDownloadOptions options = {
        IsConditional(), plan_.asCIDFont ? KJPSFormatCID : KJPSFormatOwn, {}, 2, 0};
    if (device.Call<&Controller::GetPSSupportLevel>() < 2)
      options.flags = KJPSOptionLevel1 | KJPSOptionOtherSubrs;
    return std::make_unique<KJPSFontStream>(source, ChooseDownloadKind(source, device, options),
                                            device, options, ProcSetSender::Stream, role);
  });
  if (IsConditional()) device.Call<&Controller::SetCanDoBinary>(canDoBinary);
  if (!stream_ || stream_->Kind() == PSFontKind::File) AbortJob(device);
}

// Sends the procedure sets that a blended or composite font needs before the font itself. Other
// fonts request theirs while they are sent. Inside the procedure of a conditional download, which
// the printer may skip, such a set would count as sent and be missing for the next font.
Vector<ResourceInUse> PrinterFont::HoldProcSets(const PrintDevice& device) {
  Vector<ResourceInUse> sets;
  const auto hold = [&](ProcSet set) {
    std::optional<ResourceInUse> held = HoldProcSet(device, set);
    if (!held) AbortJob(device);
    sets.push_back(std::move(*held));
  };
  // Stands before the early return, since a blended font needs this set even if it isn't
  // composite.
  if (blended_) hold(ProcSet::MMFauxFont);
  if (!composite_ || !MustDownload()) return sets;
  // A CID stream of a System font holds three sets: MakeComposite, Mix and Type3Header. A
  // composite font sent as Type3 holds Type3Header alone.
  const bool cidKeyed = stream_->Kind() == PSFontKind::CID;
  const bool systemOutlines = cidKeyed && font_.technology() == Technology::System;
  if (cidKeyed) hold(ProcSet::MakeComposite);
  if (systemOutlines) hold(ProcSet::Mix);
  if (systemOutlines || stream_->Kind() == PSFontKind::Type3) hold(ProcSet::Type3Header);
  return sets;
}

// When the host's progress object asks to stop, only single glyphs are sent.
void PrinterFont::SetupComponent(uint32_t index, const PrintDevice& device) {
  Component& component = components_[index];
  // sentGlyphs counts the glyphs at the front of the list that the printer has. If 7 of 10 are
  // sent and glyphs go later, even a defined component is set up again, for the last three.
  const bool isComplete = !SendsGlyphsLater() || component.sentGlyphs == component.glyphs.size();
  if (component.defined && isComplete) return;
  // Component 0 carries the font itself and defines the name that ?add extends, so it has to
  // precede the others.
  if (IsConditional() && index != 0) SetupComponent(0, device);
  // Must happen while the component is undefined: the encoding vector is written once, and a name
  // listed later would not reach the printer.
  if (NeedsEncoding(component) && !IsConditional()) ListUsualGlyphs(component);
  const bool withFont = MustDownload() && !defined_ &&
                        !UpdateProgress(device, font_.FontName().c_str(), kProgressDownloadingFont);
  // A printer that makes room loses other fonts and sets. Their commands have no place in a
  // procedure, so all memory is asked for first, and the sets are held until the font is sent.
  if (const uint32_t bytes = MemoryFor(component, withFont)) Reserve(bytes, device);
  const Vector<ResourceInUse> sets = HoldProcSets(device);
  if (!IsConditional()) {
    DownloadComponent(index, withFont, device);
  } else if (index == 0) {
    device.WriteLine("%s %s {", PSName(downloadName_), PSName(OwnFontName(0)));
    DownloadComponent(0, withFont, device);
    device.WriteLine("\r\n}%s ?set", PSName(ShownFontName(0)));
  } else {
    device.WriteLine("%s %s{", PSName(ShownFontName(0)),
                     HasGlyphNames() ? FormatText("%d ", index + 1) : "");
    DownloadComponent(index, withFont, device);
    device.WriteLine("\r\n} ?add");
  }
  // Set only when all went out. An exception on the way leaves the component undefined, and the
  // next call tries again.
  component.defined = true;
}

uint32_t PrinterFont::MemoryFor(const Component& component, bool withFont) {
  const uint32_t encoding = NeedsEncoding(component) ? kEncodingVM : 0;
  // With no font data to send, only the encoding counts. Returning here also keeps stream_
  // untouched, which is null for a font that the printer has.
  if (!withFont && !SendsGlyphsLater()) return encoding;
  const std::span newGlyphs = std::span(component.glyphs).subspan(component.sentGlyphs);
  const uint32_t font =
      stream_->EstimateMemory(SendsGlyphsLater() ? GlyphList{newGlyphs} : GlyphList::WholeFont());
  // The limit keeps the sum from wrapping: 2500 + 2147483647 still fits in 32 unsigned bits.
  return encoding + std::min<uint32_t>(font, INT32_MAX);
}

template <typename Send>
void PrinterFont::Download(int32_t before, int32_t after, const PrintDevice& device, Send send) {
  // The closing status is reported after a failure too, so the host sees each begin matched by an
  // end before the job is aborted.
  ReportStatus(before, device);
  const bool sent = Guarded(send);
  ReportStatus(after, device);
  if (!sent) AbortJob(device);
}

void PrinterFont::DownloadComponent(uint32_t index, bool withFont, const PrintDevice& device) {
  Component& component = components_[index];
  if (!MustDownload()) {
    // A font that the printer has is announced and reported once, with its first component; later
    // components add only their encodings.
    if (!std::exchange(defined_, true)) {
      AnnounceName(device);
      ReportStatus(KJFontResident, device);
    }
  } else if (withFont) {
    DownloadFirst(component, device);
  } else if (SendsGlyphsLater()) {
    Download(KJFontMoreGlyphsBegin, KJFontMoreGlyphsEnd, device,
             [&] { return SendGlyphsOf(component); });
  }
  // Comes after the font data, because nfnt builds the re-encoded copy from the font named
  // ownName_.
  WriteEncoding(index, device);
}

void PrinterFont::DownloadFirst(Component& component, const PrintDevice& device) {
  if (plan_.isForbidden) {
    ReportStatus(KJFontResident, device);
    // AbortJob throws, so the progress display has to be closed before it.
    UpdateProgress(device, nullptr, kProgressDone);
    AbortJob(device);
  }
  const bool byGlyph = SendsGlyphsLater();
  AnnounceName(device);
  Download(plan_.byGlyph ? KJFontFirstGlyphsBegin : KJFontWholeBegins,
           plan_.byGlyph ? KJFontFirstGlyphsEnd : KJFontWholeEnds, device,
           [&] { return byGlyph ? SendGlyphsOf(component) : SendWholeFont(device); });
  // Reached only if Download didn't throw; after a failure the font still counts as missing.
  defined_ = true;
  UpdateProgress(device, nullptr, kProgressDone);
}

bool PrinterFont::SendGlyphsOf(Component& component) {
  // Glyphs without names have no entries in codes. With 7 glyphs sent and an empty code list, the
  // offset is cut to 0, where subspan(7) would be out of range.
  const auto unsent = [&](const auto& list) {
    return std::span(list).subspan(std::min(component.sentGlyphs, list.size()));
  };
  if (!stream_->Download({.ids = unsent(component.glyphs), .codes = unsent(component.codes)}))
    return false;
  // Moves on only after success, so that glyphs of a failed download still count as unsent.
  component.sentGlyphs = component.glyphs.size();
  return true;
}

bool PrinterFont::SendWholeFont(const PrintDevice& device) {
  Vector<uint32_t> ids(glyphCount_);
  std::iota(ids.begin(), ids.end(), 0);
  // With 600 glyphs, the procedures take ids 0 to 255, 256 to 511 and 512 to 599.
  if (IsConditional()) {
    // A procedure holds at most 65535 objects, so the font goes in nested ones.
    for (size_t first = 0; first < ids.size(); first += kCodeCount) {
      device.WriteLine("{");
      if (!stream_->Download(
              {std::span(ids).subspan(first, std::min(kCodeCount, ids.size() - first))}))
        return false;
      device.WriteLine("\r\n} exec");
    }
    return true;
  }
  if (font_.technology() != Technology::Type1 || !HasGlyphNames())
    return stream_->Download(GlyphList::WholeFont());

  Vector<uint16_t> builtInCodes;
  // The stream reads ids and codes side by side, so a glyph without a usual code needs an entry as
  // well.
  for (uint32_t id : ids) builtInCodes.push_back(UsualCode(id).value_or(kNotEncoded));
  if (!stream_->Download({.ids = ids, .codes = builtInCodes})) return false;
  if (!blended_) return true;
  // AssignGlyphCode compares these widths with the current ones and gives no code to a glyph whose
  // faux width has changed since.
  blendedWidths_.resize(ids.size());
  for (uint32_t id : ids) blendedWidths_[id] = FauxWidth(id);
  return WriteFauxFontPS(font_, stream_->Output(), /*withChecks=*/true);
}

bool PrinterFont::NeedsEncoding(const Component& component) const {
  // An unchanged component is shown through ownName_ itself and needs no vector; a defined one has
  // its vector already.
  return HasGlyphNames() && !component.unchanged && !component.defined;
}

void PrinterFont::WriteEncoding(uint32_t index, const PrintDevice& device) {
  if (!NeedsEncoding(components_[index])) return;
  const auto& names = components_[index].names;
  String vector;
  size_t items = 0;
  for (auto name = names.begin(); name != names.end();) {
    // Counts the free codes from here to the next name. If codes 0 to 31 are free, 32 gives
    // "32{/.notdef}repeat " and the loop goes on at the space. A single free code is written as a
    // plain /.notdef, and 0 means that this code has a name.
    const auto unused = std::find_if(name, names.end(), std::identity()) - name;
    if (unused > 1) {
      vector += FormatText("%d{/.notdef}repeat%s", unused, unused < names.end() - name ? " " : "");
    } else {
      vector += PSName(unused ? atom::kNotdef.view() : **name) + ' ';
    }
    // A name counts as 0 unused codes but still takes one place, hence at least 1.
    name += std::max<ptrdiff_t>(unused, 1);
    // Lines break after eight written items, not eight codes; a repeat counts as one.
    if (++items % kNamesPerLine == 0 || name == names.end()) vector += kLineEnd;
  }
  device.WriteLine("%s \r\n[\r\n%s] %s nfnt", PSName(OwnFontName(index)), vector, PSName(ownName_));
}

void PrinterFont::Reserve(uint32_t bytes, const PrintDevice& device) {
  // Keeps the running total within INT32_MAX: with 2147483000 in use, a request for 2500 is cut to
  // 647.
  const auto room = static_cast<int32_t>(std::min<uint32_t>(bytes, INT32_MAX - record_.vmInUse));
  device.Call<&Controller::MakePSVMAvail>(room);
  record_.vmInUse += room;
}

// A host learns from this query which name the job uses; its answer changes nothing.
void PrinterFont::AnnounceName(const PrintDevice& device) const {
  // A downloaded font without glyph names is shown through its "-Identity-H" name, so that is the
  // one to announce.
  const String name = MustDownload() && !HasGlyphNames() ? OwnFontName(0) : ownName_;
  uint8_t download = true, keep = false;
  if (name != font_.FontName().view())
    device.Call<&Controller::QueryPrinterRes>("font", name.c_str(), &download, &keep);
}

void PrinterFont::ReportStatus(int32_t status, const PrintDevice& device) const {
  const Technology technology = font_.technology();
  const ReportedKind kind = technology == Technology::Type1      ? kType1
                            : technology == Technology::TrueType ? kTrueType
                            : BitmapFontHasOutlines(font_)       ? kSystemOutlines
                                                                 : kOtherKind;
  const auto text = [&](Atom key) {
    const Atom value = font_.GetAtom(key);
    // An absent registry or ordering reaches the controller as null, not as an empty string.
    return value.empty() ? nullptr : value.c_str();
  };
  // Kept in a variable because the call below takes a pointer into it. A CID font without the
  // entry reports "0"; other technologies pass null.
  const String supplement = FormatText("%d", font_.GetInt(key::supplement).value_or(0));
  // A script outside the known range is reported as KJScriptCount, one past the last valid value.
  const bool knownScript = font_.script >= 0 && font_.script < KJScriptCount;
  device.Call<&Controller::FontResStatusChng>(
      downloadName_.c_str(), kind, knownScript ? font_.script : KJScriptCount, text(key::registry),
      text(key::ordering), technology == Technology::CID ? supplement.c_str() : nullptr, status);
}

}  // namespace kerjet
