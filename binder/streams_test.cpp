/*
 * Exercises streams over memory, a shared buffer, files and client callbacks through procs looked
 * up by name, as a host would use them. The fixture's helpers turn results into strings, so a test
 * compares the bytes it read or the message of an error, with "" for success. Many failures also
 * leave a report in a list outside the fixture; a test must take those it expects, since the base
 * fixture's destructor fails on leftovers. Streams given to Keep live until the test ends, while
 * tests that count closings hold and release their own references.
 */
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <numeric>

#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

class StreamTest : public BinderTest {
 protected:
  // This body runs before the base destructor calls ZEVTerminate, so the streams are released
  // while the binder is still running.
  ~StreamTest() override {
    for (ZEVContainer* container : kept) containers.Release(container);
  }

  // Takes the first reference, hence the expected count of 1: a new container starts with none. A
  // container that is already held would fail here.
  ZEVContainer* Keep(ZEVContainer* container) {
    EXPECT_EQ(containers.AddRef(container), 1);
    return kept.emplace_back(container);
  }
  ZEVContainer* NewMemoryStream() {
    ZEVContainer* stream = nullptr;
    EXPECT_EQ(factory.NewPositionableMemoryStream(&stream), nullptr);
    return Keep(stream);
  }
  ZEVContainer* NewFileStream(const std::string& name, const char* mode) {
    ZEVContainer* stream = nullptr;
    EXPECT_EQ(factory.NewPositionableFileStream(&stream, name.c_str(), mode), nullptr);
    return Keep(stream);
  }
  // Returns only the bytes that the proc counted, so a short read gives a shorter string and the
  // end of a stream gives "". An error fails the test.
  std::string Read(ZEVContainer* stream, uint32_t length) {
    std::string text(length, '?');
    uint32_t count = 0;
    EXPECT_EQ(simple.Read(stream, &count, text.data(), length), nullptr);
    text.resize(count);
    return text;
  }
  std::string Write(ZEVContainer* stream, const std::string& text) {
    return MessageOf(simple.Write(stream, text.data(), text.size()));
  }
  std::string Seek(ZEVContainer* stream, int32_t offset, int32_t origin) {
    return MessageOf(positionable.Seek(stream, offset, origin));
  }
  // Starts at -1, which is no valid position, so a proc that leaves the result unset is noticed.
  int32_t Mark(ZEVContainer* stream) {
    int32_t position = -1;
    EXPECT_EQ(positionable.Mark(stream, &position), nullptr);
    return position;
  }

  // The base class is built first, so find is already set when these initializers use it. Fetch
  // fails the test for a proc that is not found.
  _t_ZEVStreamFactoryInterface factory = Fetch<_t_ZEVStreamFactoryInterface>(find);
  _t_ZEVSimpleStreamInterface simple = Fetch<_t_ZEVSimpleStreamInterface>(find);
  _t_ZEVRewindableStreamInterface rewindable = Fetch<_t_ZEVRewindableStreamInterface>(find);
  _t_ZEVPositionableStreamInterface positionable = Fetch<_t_ZEVPositionableStreamInterface>(find);
  _t_ZEVNewStreamInterface older = Fetch<_t_ZEVNewStreamInterface>(find);
  _t_ZEVStreamInterface plain = Fetch<_t_ZEVStreamInterface>(find);
  std::vector<ZEVContainer*> kept;
};

// The message expected where a failure has no text of its own, such as a seek out of range or a
// write that does not fit.
constexpr char kUnknown[] = "Unknown Hovan Error";

TEST_F(StreamTest, MemoryGrowsAndIsSharedByCopies) {
  ZEVContainer* stream = NewMemoryStream();
  EXPECT_STREQ(containers.GetSignature(stream),
               "ZEVPositionableStreamInterface.ZEVStreamInterface."
               "ZEVRewindableStreamInterface.ZEVSimpleStreamInterface");
  std::string text(300, 'a');
  // The values run upwards from 'a' and wrap, so 300 bytes include every byte value. One of them
  // is 0, at index 159, which would cut the text short if a terminator were used instead of the
  // count.
  std::iota(text.begin(), text.end(), 'a');
  EXPECT_EQ(Write(stream, text), "");
  EXPECT_EQ(Mark(stream), 300);
  EXPECT_EQ(Read(stream, 10), "");

  ZEVContainer* copy = nullptr;
  EXPECT_EQ(positionable.CreateIndependentlyPositionableStream(stream, &copy), nullptr);
  // The copy starts at 0 although its source stands at 300, and reading it does not move the
  // source.
  EXPECT_EQ(Read(Keep(copy), 1000), text);
  EXPECT_EQ(Mark(stream), 300);

  // Position 299 is the last byte, so "xyz" fills 299 to 301 and the size becomes 302. The copy
  // stopped at 300 and therefore reads "yz": bytes are shared, positions are not.
  EXPECT_EQ(Seek(stream, -1, ZEVSeekFromEnd), "");
  EXPECT_EQ(Write(stream, "xyz"), "");
  EXPECT_EQ(Read(copy, 10), "yz");
  // Three refusals: 303 is past the end at 302, 3 is no known origin, and 302 - 303 is negative.
  // The position stays at 302 after them.
  EXPECT_EQ(Seek(stream, 1, ZEVSeekFromEnd), kUnknown);
  EXPECT_EQ(Seek(stream, 0, 3), kUnknown);
  EXPECT_EQ(Seek(stream, -303, ZEVSeekFromHere), kUnknown);
  EXPECT_EQ(Mark(stream), 302);
  EXPECT_EQ(Reports(), Texts(3, kUnknown));
}

TEST_F(StreamTest, MemoryReadsBackAcrossManyChunks) {
  ZEVContainer* stream = NewMemoryStream();
  std::string all;
  // The lengths are 1, 4, 13, 40 and so on up to 88573, which makes 132854 bytes in eleven writes
  // of very different sizes.
  for (uint32_t length = 1; length < 200000; length = length * 3 + 1) {
    std::string text(length, 0);
    // The index times 7, offset by the length so far, makes neighbouring bytes differ, so
    // misplaced bytes show up.
    for (char& c : text) c = static_cast<char>(all.size() + (&c - text.data()) * 7);
    EXPECT_EQ(Write(stream, text), "");
    all += text;
  }
  // From 60000 and 100000 fewer than 90000 bytes remain, and both the read and substr stop at the
  // end. The final 5 seeks back from there.
  for (uint32_t start : {0u, 255u, 256u, 60000u, 100000u, 5u}) {
    EXPECT_EQ(Seek(stream, start, ZEVSeekFromStart), "");
    EXPECT_TRUE(Read(stream, 90000) == all.substr(start, 90000)) << "from " << start;
  }
  EXPECT_EQ(rewindable.Rewind(stream), nullptr);
  EXPECT_TRUE(Read(stream, 1000000) == all);
}

TEST_F(StreamTest, ABufferKeepsItsSize) {
  const auto buffers = Fetch<_t_ZEVSharedBuffInterface>(find);
  char bytes[] = "0123456789";
  // Static because a lambda without captures can still reach it. It is set to 0 on entry since it
  // outlives a single run of the test.
  static int ends;
  ends = 0;
  ZEVSharedBuff* buffer = buffers.NewBuffer(10, bytes, [](void*) { ++ends; });
  ZEVContainer* stream = nullptr;
  EXPECT_EQ(factory.NewPositionableBufferStream(&stream, buffer), nullptr);
  containers.AddRef(stream);
  // The stream holds a reference of its own, so the bytes are not given up here but when the
  // stream is released below.
  buffers.Release(buffer);

  EXPECT_EQ(Read(stream, 4), "0123");
  // Six bytes remain after position 4. Seven are refused as a whole, without a partial write or a
  // move, so the six that follow land at 4.
  EXPECT_EQ(Write(stream, "abcdefg"), kUnknown);
  EXPECT_EQ(Write(stream, "abcdef"), "");
  EXPECT_STREQ(bytes, "0123abcdef");
  EXPECT_EQ(Read(stream, 1), "");
  EXPECT_EQ(ends, 0);
  containers.Release(stream);
  EXPECT_EQ(ends, 1);
  EXPECT_EQ(MessageOf(factory.NewPositionableBufferStream(&stream, nullptr)), "Missing ZEV Method");
  EXPECT_EQ(Reports(), Texts{kUnknown});
}

TEST_F(StreamTest, AFileReadsWritesAndGrows) {
  const std::string name = testing::TempDir() + "zev_stream_test_" + std::to_string(getpid());
  ZEVContainer* stream = NewFileStream(name, "w+");
  EXPECT_EQ(Write(stream, "hello world"), "");
  EXPECT_EQ(Seek(stream, 6, ZEVSeekFromStart), "");
  EXPECT_EQ(Read(stream, 2), "wo");
  // The position is 8 after reading "wo". C's stdio wants a seek or flush between reading and
  // writing, which callers of these procs need not supply.
  EXPECT_EQ(Write(stream, "RLD"), "") << "turning round needs no seek";
  // Two past the end of 11 is 13. Unlike a memory stream, a file accepts this, and the write of
  // "!" leaves zeros at 11 and 12. The expected string needs its explicit length of 14 because of
  // them.
  EXPECT_EQ(Seek(stream, 2, ZEVSeekFromEnd), "");
  EXPECT_EQ(Write(stream, "!"), "");
  EXPECT_EQ(rewindable.Rewind(stream), nullptr);
  EXPECT_EQ(Read(stream, 100), std::string("hello woRLD\0\0!", 14));

  // Opened while the first stream is still open, so a position of 14 also shows that the first
  // stream's bytes have reached the file.
  ZEVContainer* appended = NewFileStream(name, "a+");
  EXPECT_EQ(Mark(appended), 14);
  EXPECT_EQ(rewindable.Rewind(appended), nullptr);
  EXPECT_EQ(Read(appended, 5), "hello");
  EXPECT_EQ(Write(appended, "x"), "");
  EXPECT_EQ(Mark(appended), 15) << "written at the end, wherever the stream was";
  EXPECT_EQ(Read(appended, 5), "");
  std::filesystem::remove(name);
}

// A limit on the size of files stands for a full disk. What was accepted arrives once there is
// room, and what was refused can be written again, in small records and in large ones.
TEST_F(StreamTest, AFullDiskLosesNothingThatWasAccepted) {
  const std::string name = testing::TempDir() + "zev_full_disk_" + std::to_string(getpid());
  // Changes only the soft limit, which can be raised again up to the hard one. An unprivileged
  // process could not undo a lower hard limit.
  const auto limitFiles = [](rlim_t size) {
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = std::min(size, limit.rlim_max);
    setrlimit(RLIMIT_FSIZE, &limit);
  };
  // Exceeding the limit raises SIGXFSZ, which ends the process by default. When it is ignored, the
  // write fails with an error instead.
  const auto former = std::signal(SIGXFSZ, SIG_IGN);
  for (const char* mode : {"w", "a"})
    for (const size_t record : {100, 3000, 10000}) {
      std::filesystem::remove(name);
      ZEVContainer* stream = NewFileStream(name, mode);
      std::string expected;
      int refused = 0;
      limitFiles(15000);
      // The letter moves on only after an accepted record, so a refused one is tried again
      // unchanged. A record that was lost, doubled or partly written would then show in the
      // comparison. The third refusal lifts the limit.
      for (char letter = 'a'; expected.size() < 30000;) {
        const std::string text(record, letter);
        if (Write(stream, text).empty()) {
          expected += text;
          letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1);
        } else if (++refused == 3) {
          limitFiles(RLIM_INFINITY);
        }
      }
      EXPECT_EQ(refused, 3);
      Reports();
      EXPECT_EQ(Mark(stream), static_cast<int32_t>(expected.size()));
      // The file is read back through a separate ifstream while this stream is still open, so
      // whatever it buffered has to be in the file after this seek.
      EXPECT_EQ(Seek(stream, 0, ZEVSeekFromEnd), "");
      std::ifstream file(name, std::ios::binary);
      const std::string found(std::istreambuf_iterator<char>(file), {});
      EXPECT_TRUE(found == expected) << mode << ' ' << record << ": " << found.size() << " bytes";
    }
  std::signal(SIGXFSZ, former);
  std::filesystem::remove(name);
}

TEST_F(StreamTest, AFileGetsNothingThatAHostWithoutAnOutputPrints) {
  const std::string name = testing::TempDir() + "zev_no_output_" + std::to_string(getpid());
  const int output = dup(STDOUT_FILENO);
  // POSIX gives a newly opened file the lowest free descriptor, which is now that of the standard
  // output. A stream that kept it would receive whatever the host prints.
  close(STDOUT_FILENO);
  NewFileStream(name, "w+");
  const ssize_t printed = write(STDOUT_FILENO, "printed", 7);
  // Restored before the check, so that a failure can be printed.
  dup2(output, STDOUT_FILENO);
  close(output);
  EXPECT_EQ(printed, -1);
  std::filesystem::remove(name);
}

TEST_F(StreamTest, AMissingFileReadsNothingAndRefusesWrites) {
  // Creating the stream succeeds although the file cannot be opened. Reads then find nothing, and
  // the reason appears with the first write.
  ZEVContainer* stream = NewFileStream("/nowhere/at all", "r+");
  EXPECT_EQ(Read(stream, 10), "");
  EXPECT_EQ(Write(stream, "lost"),
            "/nowhere/at all could not be opened: No such file or directory");
  EXPECT_EQ(Reports().size(), 1u);
  EXPECT_EQ(older.NewFileStream(&stream, "/nowhere/at all", "r"), nullptr);
  EXPECT_EQ(plain.Read(Keep(stream), nullptr, 0), 0u);
}

TEST_F(StreamTest, PlainProcsAnswerWithCounts) {
  ZEVContainer* stream = nullptr;
  EXPECT_EQ(older.NewMemoryStream(&stream), nullptr);
  Keep(stream);
  const auto write =
      Find<ZEVStreamWriteProc2>("ZEVStreamInterface", "Write", "ZEVStreamWriteProc2");
  const auto seek = Find<ZEVStreamSeekProc2>("ZEVStreamInterface", "Seek", "ZEVStreamSeekProc2");
  // These variants return 1 for success and 0 for failure instead of an error. Their seek takes
  // just a position from the start, so seeking to 1 leaves the two bytes "bc".
  EXPECT_EQ(write(stream, "abc", 3), 1);
  EXPECT_EQ(seek(stream, 1), 1);
  char bytes[10];
  EXPECT_EQ(plain.Read(stream, bytes, 10), 2u);
  EXPECT_EQ(plain.Mark(stream), 3);
  // Position 4 is past the end at 3. No reports are taken in this test, so these failures must not
  // leave any.
  EXPECT_EQ(seek(stream, 4), 0);
  EXPECT_EQ(write(nullptr, "abc", 3), 0);
  EXPECT_EQ(MessageOf(plain.Write(nullptr, "abc", 3)), "Missing ZEV Method");
}

// A client's stream over a text that it owns.
struct Client {
  std::string text;
  size_t position = 0;
  // Returned by the next read and then cleared, so it fails one read only.
  ZEVError* failure = nullptr;
  int closes = 0;

  static Client& Of(void* user) { return *static_cast<Client*>(user); }
  static ZEVError* Read(void* user, uint32_t* count, void* buffer, uint32_t length) {
    // string::copy stops at the end of the text, giving 0 there, but throws if the position lies
    // beyond it.
    Client& client = Of(user);
    *count = client.text.copy(static_cast<char*>(buffer), length, client.position);
    client.position += *count;
    return std::exchange(client.failure, nullptr);
  }
  static ZEVError* Write(void* user, const void* buffer, uint32_t length) {
    // Appends wherever the position is and does not move it, so a read after a write continues
    // where the last read stopped.
    Of(user).text.append(static_cast<const char*>(buffer), length);
    return nullptr;
  }
  // The copy is the same client, so copies share text and position, and closing each of them adds
  // to the same count.
  static ZEVError* Copy(void* user, void** copy) {
    *copy = user;
    return nullptr;
  }
  static ZEVError* Rewind(void* user) {
    Of(user).position = 0;
    return nullptr;
  }
  static ZEVError* Mark(void* user, int32_t* position) {
    *position = Of(user).position;
    return nullptr;
  }
  // Ignores the origin and takes the offset as counted from the start, so tests should pass
  // ZEVSeekFromStart.
  static ZEVError* Seek(void* user, int32_t offset, int32_t) {
    Of(user).position = offset;
    return nullptr;
  }
  static void Close(void* user) { ++Of(user).closes; }

  static uint32_t PlainRead(void* user, void* buffer, uint32_t length) {
    uint32_t count;
    Read(user, &count, buffer, length);
    return count;
  }
  // Returns 0, which the stream has to treat as a failed write.
  static int32_t PlainWrite(void*, const void*, uint32_t) { return 0; }
  static int32_t PlainSeek(void* user, int32_t position) {
    Of(user).position = position;
    return 1;
  }
  static int32_t Tell(void* user) { return Of(user).position; }
};

TEST_F(StreamTest, ClientStreamsOfferWhatTheirClientCan) {
  Client client{"some text"};
  ZEVContainer* stream = nullptr;
  EXPECT_EQ(
      factory.NewClientSimpleStream(&stream, &client, Client::Read, Client::Write, Client::Close),
      nullptr);
  containers.AddRef(stream);
  EXPECT_STREQ(containers.GetSignature(stream), "ZEVSimpleStreamInterface");
  EXPECT_EQ(Read(stream, 4), "some");
  EXPECT_EQ(Write(stream, "!"), "");
  EXPECT_EQ(client.text, "some text!");
  EXPECT_EQ(MessageOf(rewindable.Rewind(stream)), "Missing ZEV Method");
  // The error passes from the client's read to the caller, where MessageOf releases it.
  client.failure = errors.NewError("torn", "test", 0, nullptr, nullptr);
  char byte;
  uint32_t count;
  EXPECT_EQ(MessageOf(simple.Read(stream, &count, &byte, 1)), "torn");
  EXPECT_EQ(Reports(), Texts{"torn"});
  containers.Release(stream);
  EXPECT_EQ(client.closes, 1);

  // Assigning a new Client also sets closes back to 0, so the 2 expected below are the stream and
  // its copy.
  client = {"more"};
  EXPECT_EQ(factory.NewClientPositionableStream(&stream, &client, Client::Read, Client::Write,
                                                Client::Copy, Client::Rewind, Client::Copy,
                                                Client::Mark, Client::Seek, Client::Close),
            nullptr);
  containers.AddRef(stream);
  EXPECT_EQ(Seek(stream, 2, ZEVSeekFromStart), "");
  EXPECT_EQ(Mark(stream), 2);
  ZEVContainer* copy = nullptr;
  // The kind of the copy follows the proc that made it: a positionable source gives a copy that is
  // merely rewindable.
  EXPECT_EQ(rewindable.CreateIndependentlyRewindableStream(stream, &copy), nullptr);
  containers.AddRef(copy);
  EXPECT_STREQ(containers.GetSignature(copy),
               "ZEVRewindableStreamInterface.ZEVSimpleStreamInterface");
  containers.Release(copy);
  containers.Release(stream);
  EXPECT_EQ(client.closes, 2);
}

TEST_F(StreamTest, ExternalStreamsSeekButNotFromTheEnd) {
  Client client{"0123456789"};
  const auto make = Find<ZEVNewExternalStreamProc3>("ZEVNewStreamInterface", "NewExternalStream",
                                                    "ZEVNewExternalStreamProc3");
  ZEVContainer* stream = make(&client, Client::PlainRead, Client::PlainWrite, Client::PlainSeek,
                              Client::Tell, Client::Close);
  containers.AddRef(stream);
  EXPECT_EQ(Read(stream, 2), "01");
  // The client's seek knows only absolute positions. Tell gives 2 after the first read, and 3 more
  // makes 5, so "56" comes next.
  EXPECT_EQ(Seek(stream, 3, ZEVSeekFromHere), "");
  EXPECT_EQ(Read(stream, 2), "56");
  EXPECT_EQ(rewindable.Rewind(stream), nullptr);
  EXPECT_EQ(Mark(stream), 0);
  EXPECT_EQ(Write(stream, "x"), kUnknown);
  EXPECT_EQ(Seek(stream, 0, ZEVSeekFromEnd), "Cannot seek from end on old client stream");
  // Set to something other than null first, to show that the failing proc clears it.
  ZEVContainer* copy = stream;
  EXPECT_EQ(MessageOf(rewindable.CreateIndependentlyRewindableStream(stream, &copy)),
            "Cannot create independently rewindable stream from old client stream");
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(Reports().size(), 3u);
  containers.Release(stream);
  EXPECT_EQ(client.closes, 1);
}

// A client may return the result of read(), which is -1 after a failure.
TEST_F(StreamTest, ACountBeyondTheBufferIsAFailure) {
  const auto read = [](void*, uint32_t* count, void*, uint32_t) -> ZEVError* {
    *count = static_cast<uint32_t>(-1);
    return nullptr;
  };
  // One more than the buffer holds, 5 for 4 bytes, is the smallest count that must be refused.
  const auto readExternal = [](void*, void*, uint32_t length) { return length + 1; };
  ZEVContainer* streams[2] = {};
  EXPECT_EQ(factory.NewClientSimpleStream(&streams[0], nullptr, read, nullptr, nullptr), nullptr);
  EXPECT_EQ(older.NewExternalStream(&streams[1], nullptr, readExternal, nullptr, nullptr, nullptr,
                                    nullptr),
            nullptr);
  for (ZEVContainer* stream : streams) {
    containers.AddRef(stream);
    char bytes[4];
    // Starts at 9 to show that the failure sets the count to 0 rather than leaving it or passing
    // on the client's number.
    uint32_t count = 9;
    EXPECT_EQ(MessageOf(simple.Read(stream, &count, bytes, sizeof bytes)), kUnknown);
    EXPECT_EQ(count, 0u);
    containers.Release(stream);
  }
  Reports();
}

// The client may copy 0 bytes to this pointer, and copying to null is undefined, even 0 bytes.
TEST_F(StreamTest, AClientGetsTheCallersPointerWithALengthOfZero) {
  void* given = nullptr;
  // Stores the buffer pointer it receives in the variable that user points to, for comparison with
  // the caller's own.
  const auto read = [](void* user, uint32_t* count, void* buffer, uint32_t) -> ZEVError* {
    *static_cast<void**>(user) = buffer;
    *count = 0;
    return nullptr;
  };
  ZEVContainer* stream = nullptr;
  EXPECT_EQ(factory.NewClientSimpleStream(&stream, &given, read, nullptr, nullptr), nullptr);
  char byte;
  uint32_t count = 9;
  EXPECT_EQ(simple.Read(Keep(stream), &count, &byte, 0), nullptr);
  EXPECT_EQ(given, &byte);
}

TEST_F(StreamTest, EveryKindOfClientStreamReadsAgainFromItsStart) {
  Client client{"0123"};
  ZEVContainer* streams[4] = {};
  EXPECT_EQ(factory.NewClientRewindableStream(&streams[0], &client, Client::Read, Client::Write,
                                              Client::Copy, Client::Rewind, Client::Close),
            nullptr);
  // The variant of the external seek that returns an error, where Client::PlainSeek returns 1 for
  // success.
  const auto seek = [](void* user, int32_t position) {
    return Client::Seek(user, position, ZEVSeekFromStart);
  };
  EXPECT_EQ(older.NewExternalStream(&streams[1], &client, Client::PlainRead, Client::Write, seek,
                                    Client::Tell, Client::Close),
            nullptr);
  EXPECT_EQ(factory.NewClientPositionableStream(&streams[2], &client, Client::Read, Client::Write,
                                                Client::Copy, Client::Rewind, Client::Copy,
                                                Client::Mark, Client::Seek, Client::Close),
            nullptr);
  EXPECT_EQ(positionable.CreateIndependentlyPositionableStream(streams[2], &streams[3]), nullptr);
  // The four streams share one client, and each leaves its position at 2. The next would read "23"
  // if its Rewind did nothing.
  for (ZEVContainer* stream : streams) {
    containers.AddRef(stream);
    EXPECT_EQ(Write(stream, "x"), "");
    EXPECT_EQ(rewindable.Rewind(stream), nullptr);
    EXPECT_EQ(Read(stream, 2), "01");
    containers.Release(stream);
  }
  EXPECT_EQ(client.text, "0123xxxx");
  // One closing for each stream, the copy included, although they share a client.
  EXPECT_EQ(client.closes, 4);
}

}  // namespace
}  // namespace binder
