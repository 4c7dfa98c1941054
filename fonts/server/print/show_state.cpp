/*
 * Gathers glyph codes into a string for as long as the printer's own advances, kept up in next_,
 * lead to the place of the next glyph. A gap may be absorbed as an extra advance; otherwise the
 * string is written and a new one starts. Add leaves the last string pending, so the caller has to
 * finish with WriteShow.
 */
#include "show_state.h"

#include <algorithm>
#include <cstdlib>

namespace kerjet {
namespace {

constexpr size_t kMaxStringCodes = 127;
constexpr Fixed kPlaceTolerance = 16;

bool IsStringDelimiter(uint8_t byte) { return byte == '(' || byte == ')' || byte == '\\'; }

void WriteStringByte(String& text, uint8_t byte) {
  if (IsStringDelimiter(byte)) text += '\\';
  if (byte >= ' ' && byte < 128) {
    text += static_cast<char>(byte);
  } else {
    // Byte 138 becomes \212. All three digits are written, so that a digit that follows in the
    // text isn't read as part of the escape.
    text += FormatText("\\%d%d%d", byte >> 6, byte >> 3 & 7, byte & 7);
  }
}

}  // namespace

void ShowState::Add(const ShownGlyph& glyph) {
  if (!codes_.empty() && !Reaches(glyph.place)) WriteShow();
  if (codes_.empty()) {
    start_ = next_ = glyph.place;
    alternateStart_ = glyph.alternatePlace;
  }
  codes_.push_back(glyph.code.code);
  if (glyph.code.alternate) alternateCodes_.push_back(glyph.code.alternate);
  // Reaches may just have set an extra advance. It holds for this glyph too, so it has to be
  // counted here.
  next_ += glyph.advance + everyCode_.value_or(FixedPoint{});
  if (oneCode_ && glyph.code.code == widenedCode_) next_ += *oneCode_;
}

// Whether the string can go on at `place`, if need be by an extra advance that is still free.
bool ShowState::Reaches(FixedPoint place) {
  if (codes_.size() == kMaxStringCodes) return false;
  // Small differences pass without moving next_, so they are measured against the printer's real
  // position and can't add up unnoticed.
  const FixedPoint gap = place - next_;
  if (std::abs(int64_t{gap.x}) < kPlaceTolerance && std::abs(int64_t{gap.y}) < kPlaceTolerance)
    return true;
  if (!mayAddAdvances_) return false;
  if (codes_.size() == 1) {
    everyCode_ = gap;
  } else if (!oneCode_ && std::ranges::count(codes_, codes_.back()) == 1) {
    oneCode_ = gap;
    widenedCode_ = codes_.back();
  } else {
    return false;
  }
  next_ = place;
  return true;
}

const char* ShowState::Operator() const {
  if (mode_ == ShowMode::Path) return "false chp";
  if (oneCode_) return everyCode_ ? "awsh" : "wsh";
  return everyCode_ ? "ash" : "sh";
}

// `text` is what waits for the ASCII stream; it goes out before any bytes for the binary stream.
void ShowState::WriteString(String& text, std::span<const Code> codes) const {
  const bool binary = device_.Call<&Controller::GetCanDoBinary>();
  String raw;
  const auto flushRaw = [&] {
    if (raw.empty()) return;
    device_.Write(text);
    device_.WriteBinary(raw);
    text.clear();
    raw.clear();
  };
  text += '(';
  for (const Code& code : codes) {
    for (uint8_t byte : code.Bytes()) {
      // Line ends are escaped even here, because PostScript reads a bare carriage return in a
      // string as a newline.
      if (binary && byte != '\n' && byte != '\r' && !IsStringDelimiter(byte)) {
        raw += static_cast<char>(byte);
      } else {
        flushRaw();
        WriteStringByte(text, byte);
      }
    }
  }
  flushRaw();
  text += ')';
}

void ShowState::WriteShow() {
  if (codes_.empty()) return;
  String text = NumbersText({start_.x, start_.y});
  text += alternateStart_ ? NumbersText({alternateStart_->x, alternateStart_->y}) + "?mv" : "mov";
  text += kLineEnd;
  // awidthshow takes the single code's advance and the code first, then the advance for all codes,
  // then the string.
  if (oneCode_)
    text += FormatText("%s%d ", NumbersText({oneCode_->x, oneCode_->y}), widenedCode_.Value());
  if (everyCode_) text += NumbersText({everyCode_->x, everyCode_->y});
  if (!alternateCodes_.empty()) WriteString(text, alternateCodes_);
  WriteString(text, codes_);
  device_.WriteLine("%s%s %s", text, alternateCodes_.empty() ? "" : "?sh", Operator());
  codes_.clear();
  alternateCodes_.clear();
  everyCode_ = oneCode_ = std::nullopt;
}

}  // namespace kerjet
