/*
 * Gathers output in one buffer and hands it to the stream in pieces of a single kind. The
 * formatting functions all end in OutputChannel::Write, which flushes when the buffer is full or
 * the kind changes; the last bytes wait there until Flush is called. The hexadecimal and base-85
 * writers break lines by the shared `column`, which ChannelWriteLine sets back to 0.
 */
#include "output_channel.h"

#include <algorithm>
#include <utility>

namespace kerjet {
namespace {

constexpr size_t kLineWidth = 60;
constexpr char kHexDigits[] = "0123456789abcdef";

}  // namespace

void OutputChannel::Write(std::span<const uint8_t> data, OutputKind kind) {
  if (!asciiOnly_) kind = OutputKind::Binary;
  while (!data.empty()) {
    // Flush needs the old pendingKind_, so the new one is stored after it. A full buffer waits for
    // the next byte: 5000 bytes into an empty one send 2048 twice and leave 904.
    if (kind != pendingKind_ || pendingSize_ == kPieceSize) Flush();
    pendingKind_ = kind;
    const size_t size = std::min(data.size(), kPieceSize - pendingSize_);
    std::copy_n(data.data(), size, pending_ + pendingSize_);
    pendingSize_ += size;
    data = data.subspan(size);
  }
}

void OutputChannel::Flush() {
  // Cleared before the stream is called, so that a later Flush doesn't repeat the data of a failed
  // write.
  const size_t size = std::exchange(pendingSize_, 0);
  if (size != 0 && stream_.Write(pendingKind_, {pending_, size}) != size) {
    throw DownloadError(DownloadStatus::ShortWrite);
  }
}

void OutputChannel::Discard() {
  pendingSize_ = 0;
  column = 0;
}

void OutputChannel::NeedProcSet(ProcSet set) {
  // Data written earlier must reach the stream ahead of the set.
  Flush();
  if (!stream_.NeedProcSet(set)) throw DownloadError(DownloadStatus::ProcSetRefused);
}

void ChannelWriteString(OutputChannel& channel, std::string_view text) {
  channel.Write(BytesOf(text), OutputKind::Text);
}

void ChannelWriteLine(OutputChannel& channel, std::string_view text) {
  ChannelWriteString(channel, text);
  ChannelWriteString(channel, kLineEnd);
  channel.column = 0;
}

void ChannelWriteHex(OutputChannel& channel, std::span<const uint8_t> data) {
  while (!data.empty()) {
    char line[kLineWidth];
    size_t length = 0;
    // The column carries over between calls: at column 50, eight bytes put 10 digits on this line
    // and 6 on the next. `length` stays even, so it can't pass the 60 characters of `line`.
    for (; !data.empty() && channel.column + length < kLineWidth; data = data.subspan(1)) {
      line[length++] = kHexDigits[data[0] >> 4];
      line[length++] = kHexDigits[data[0] & 15];
    }
    ChannelWriteString(channel, {line, length});
    channel.column += length;
    if (channel.column >= kLineWidth) ChannelWriteLine(channel);
  }
}

void ChannelWriteHex4(OutputChannel& channel, uint16_t value) {
  char text[] = "<....>";
  for (int i = 0; i < 4; ++i) text[4 - i] = kHexDigits[value >> 4 * i & 15];
  ChannelWriteString(channel, text);
}

void ChannelWritePSString(OutputChannel& channel, std::span<const uint8_t> data) {
  String escaped;
  for (uint8_t byte : data) {
    if (byte == '(' || byte == ')' || byte == '\\') escaped += '\\';
    // The scanner would read a bare CR as LF.
    if (byte == '\r') {
      escaped += "\\r";
    } else {
      escaped += static_cast<char>(byte);
    }
  }
  channel.Write(BytesOf(escaped), OutputKind::Binary);
}

void ChannelWriteInt(OutputChannel& channel, int32_t value) {
  ChannelWriteString(channel, FormatText("%ld", value));
}

void ChannelWriteFixed(OutputChannel& channel, Fixed value) {
  ChannelWriteString(channel, FormatFixed(value, 4));
}

void ChannelWriteMatrix(OutputChannel& channel, std::span<const Fixed> values) {
  ChannelWriteString(channel, "[");
  for (Fixed value : values) ChannelWriteFixed(channel, value);
  ChannelWriteString(channel, "] ");
}

void ChannelWriteASCII85(OutputChannel& channel, std::span<const uint8_t> data) {
  channel.column = 0;
  for (size_t start = 0; start < data.size(); start += 4) {
    const size_t size = std::min<size_t>(4, data.size() - start);
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i) value = value << 8 | (i < size ? data[start + i] : 0);
    char digits[5];
    // A short last group is padded with zero bytes and gets one digit more than it has bytes: the
    // single byte 1 gives "!<". Since z stands for four bytes, a short group of zeros can't use
    // it.
    const std::string_view group =
        size == 4 && value == 0 ? "z" : std::string_view(digits, size + 1);
    for (int i = 4; i >= 0; --i, value /= 85) digits[i] = static_cast<char>('!' + value % 85);
    ChannelWriteString(channel, group);
    channel.column += group.size();
    // Groups aren't split, so a line can reach 64 characters.
    if (channel.column >= kLineWidth) ChannelWriteLine(channel);
  }
}

}  // namespace kerjet
