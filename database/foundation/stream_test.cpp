/*
 * Runs one set of checks over a stream in memory, one that can move to a file, and a temporary
 * file. Further tests cover copying between streams, the move to a file at the limit, and named
 * files. Expected errors are given by their code and by text from their message.
 */
#include "stream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "expect_error.h"

namespace krv {
namespace {

std::vector<std::byte> Bytes(size_t count) {
  std::vector<std::byte> bytes(count);
  // i * 7 alone would repeat every 256 bytes; i / 251 breaks that, so a block copied to the wrong
  // place shows up.
  for (size_t i = 0; i < count; ++i) bytes[i] = static_cast<std::byte>(i * 7 + i / 251);
  return bytes;
}

// Leaves the stream at its end.
std::vector<std::byte> ContentOf(TKRVStream& stream) {
  stream.SetPosition(0);
  return LoadBytes(stream.GetSize(), stream, 1);
}

// Behaviour that all streams share.
void CheckStream(TKRVStream& stream) {
  const auto data = Bytes(300);
  stream.SetPosition(10);
  EXPECT_EQ(stream.Write(data), 300u);
  EXPECT_EQ(stream.GetSize(), 310);
  EXPECT_EQ(stream.GetPosition(), 310);

  stream.SetPosition(0);
  EXPECT_EQ(LoadValue<int64_t>(stream, 1), 0) << "a gap is filled with zeros";
  stream.SetPosition(305);
  std::vector<std::byte> end(10);
  // The stream ends at 10 + 300 = 310, so only 5 of the 10 bytes are there.
  EXPECT_EQ(stream.Read(end), 5u);
  EXPECT_EQ(end[4], data[299]);
  stream.SetPosition(1000);
  EXPECT_EQ(stream.Read(end), 0u);

  stream.SetSize(12);
  EXPECT_EQ(stream.GetPosition(), 12);
  // The data began at position 10, so byte 11 is its second.
  EXPECT_EQ(ContentOf(stream)[11], data[1]);
  stream.SetPosition(8);
  EXPECT_KRV_ERROR(LoadValue<int64_t>(stream, 10401), 10401,
                   "Cannot read from stream. Position = 8, Stream size = 12, Block size = 8, Bytes "
                   "Read = 4 - Native error: 10401");
  EXPECT_KRV_ERROR(LoadBytes(int64_t{1} << 60, stream, 10402), 10402, "Cannot read from stream");
  // The short read above took the last 4 bytes and left the stream at 12, which the message gives
  // as the position before the attempt.
  EXPECT_KRV_ERROR(SetStreamPosition(stream, 10403, -1), 10403,
                   "Cannot set stream position to -1. Position = 12, Size = 12");
}

TEST(Streams, ReadWriteAndResize) {
  TKRVMemoryStream memory;
  CheckStream(memory);
  TKRVTemporaryStream temporary;
  CheckStream(temporary);
  CheckStream(*TKRVFileStream::CreateTemporary());
}

TEST(Streams, CopyWholeStreams) {
  TKRVMemoryStream source(Bytes(1000)), dest;
  source.BlockSize = 64;
  source.SetPosition(5);
  dest.SetPosition(100);
  source.SaveToStream(dest);
  EXPECT_EQ(source.GetPosition(), 5);
  EXPECT_EQ(dest.GetPosition(), 100);
  EXPECT_EQ(dest.GetSize(), 1100);

  TKRVMemoryStream part;
  part.LoadFromStreamRange(dest, 10, 300);
  // The source was written at position 100, so byte 300 of `dest` is its byte 200.
  EXPECT_TRUE(std::ranges::equal(part.Memory(), source.Memory().subspan(200, 10)));
  // Only 5 bytes are left at 1095.
  EXPECT_KRV_ERROR(part.LoadFromStreamRange(dest, 10, 1095), 10148, "Cannot read from stream");
  part.BlockSize = 0;
  EXPECT_KRV_ERROR(part.SaveToStream(dest), 10418, "Stream block size = 0 is not allowed");
}

TEST(Streams, MoveToAFileWhenTheyGrow) {
  const auto data = Bytes(TKRVTemporaryStream::InMemoryLimit);
  TKRVTemporaryStream stream;
  stream.Write(data);
  EXPECT_TRUE(stream.InMemory());
  // The limit itself still fits in memory; one byte more causes the move.
  stream.Write(std::span(data).first(1));
  EXPECT_FALSE(stream.InMemory());
  EXPECT_EQ(stream.GetPosition(), TKRVTemporaryStream::InMemoryLimit + 1);
  auto content = ContentOf(stream);
  // Removes that extra byte before comparing.
  content.pop_back();
  EXPECT_EQ(content, data);

  TKRVTemporaryStream memoryOnly(true);
  memoryOnly.SetSize(TKRVTemporaryStream::InMemoryLimit * 2);
  EXPECT_TRUE(memoryOnly.InMemory());
}

TEST(Streams, OpenFiles) {
  const std::string name =
      std::filesystem::temp_directory_path() / ("stream_test." + std::to_string(getpid()));
  {
    TKRVFileStream created(name, TKRVFileStream::Mode::Create);
    created.Write(Bytes(20));
  }
  TKRVFileStream opened(name, TKRVFileStream::Mode::Read);
  EXPECT_EQ(ContentOf(opened), Bytes(20));
  // The file is open for reading only, so Write returns 0.
  EXPECT_KRV_ERROR(SaveDataToStream(Bytes(1), opened, 10147), 10147, "Cannot write to stream");
  std::filesystem::remove(name);
  EXPECT_KRV_ERROR(TKRVFileStream(name, TKRVFileStream::Mode::Read), 10105, "Cannot open file");
  EXPECT_KRV_ERROR(TKRVFileStream("/no/file", TKRVFileStream::Mode::Create), 10104,
                   "Cannot create file. FileName = /no/file");
}

}  // namespace
}  // namespace krv
