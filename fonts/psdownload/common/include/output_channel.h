// The way from the download library to the printer, and the status codes of the library.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <span>
#include <string_view>

#include "engine_memory.h"
#include "fixed_point.h"
#include "postscript_text.h"

namespace kerjet {

enum class DownloadStatus : uint16_t {
  Success = 0,
  NoFont = 2,
  NoSuchOperation = 3,
  WrongState = 4,
  BadArgument = 5,
  OutOfMemory = 6,
  BadTable = 7,
  BadOutline = 11,
  ShortWrite = 12,
  ProcSetRefused = 13,
  ReadFailed = 14,
  WholeFontRefused = 4096,
  ConversionFailed = 4097,
};

// Ends a call of the library. The entries of DownloadFont catch it and return the status.
struct DownloadError : std::exception {
  explicit DownloadError(DownloadStatus why) : status(why) {}
  const char* what() const noexcept override { return "a font download failed"; }

  DownloadStatus status;
};

// The procedure sets that downloaded fonts need in the printer.
enum class ProcSet {
  Type3Header = 1,
  Cff,
  Type42Header,
  WideCMaps,
  MMFauxFont,
  MakeComposite,
  Mix
};

enum class OutputKind { Text = 1, Binary = 2 };

// Where a client's output goes. The library's caller implements it.
class DownloadStream {
 public:
  // Returns the number of bytes written.
  virtual size_t Write(OutputKind kind, std::span<const uint8_t> data) = 0;
  // True when the set is sent now or was sent before.
  virtual bool NeedProcSet(ProcSet set) = 0;

 protected:
  ~DownloadStream() = default;
};

// Gathers small writes for the stream. All functions that write may throw DownloadError
// (ShortWrite); the entries of DownloadFont flush at their end.
class OutputChannel {
 public:
  // The stream never gets more at once.
  static constexpr size_t kPieceSize = 2048;

  OutputChannel(DownloadStream& stream, bool asciiOnly) : stream_(stream), asciiOnly_(asciiOnly) {}

  bool AsciiOnly() const { return asciiOnly_; }

  // Everything goes to the binary stream, except text for a device that takes no binary data.
  void Write(std::span<const uint8_t> data, OutputKind kind);
  void Flush();
  void Discard();  // drops data that isn't flushed yet

  // Flushes first. Throws DownloadError (ProcSetRefused).
  void NeedProcSet(ProcSet set);

  // How many characters the hexadecimal and base-85 writers have put on the current line.
  size_t column = 0;

 private:
  DownloadStream& stream_;
  bool asciiOnly_;
  OutputKind pendingKind_ = OutputKind::Text;
  size_t pendingSize_ = 0;
  uint8_t pending_[kPieceSize];
};

void ChannelWriteString(OutputChannel& channel, std::string_view text);
void ChannelWriteLine(OutputChannel& channel, std::string_view text = {});  // and CR LF
// Lower case; ends a line whenever the column reaches 60.
void ChannelWriteHex(OutputChannel& channel, std::span<const uint8_t> data);
void ChannelWriteHex4(OutputChannel& channel, uint16_t value);  // "<01ab>"
// The body of a string literal, as binary data.
void ChannelWritePSString(OutputChannel& channel, std::span<const uint8_t> data);
void ChannelWriteInt(OutputChannel& channel, int32_t value);
void ChannelWriteFixed(OutputChannel& channel, Fixed value);  // 4 decimals and a blank
// "[a b c d ] ", or with six values.
void ChannelWriteMatrix(OutputChannel& channel, std::span<const Fixed> values);
// Starts at column 0; writes no end marker.
void ChannelWriteASCII85(OutputChannel& channel, std::span<const uint8_t> data);

// A line made by FormatText.
template <typename... Arguments>
void ChannelFormatLine(OutputChannel& channel, std::string_view format,
                       const Arguments&... arguments) {
  ChannelWriteLine(channel, FormatText(format, arguments...));
}

}  // namespace kerjet
