/*
 * Builds chains of filters and sinks through the looked-up procs and checks the text that client
 * callbacks leave in Log records. The fixture's helpers make the objects and keep them in
 * `objects`, which owns one reference per entry. Each object gets a pointer to its Log as `user`,
 * so the logs have to outlive the objects. At teardown the fixture releases the objects first and
 * then checks that every log was ended exactly once.
 */
#include <deque>

#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

// Records the calls of a client's sink or filter.
struct Log {
  std::string text;
  int ends = 0;
  static Log& Of(void* user) { return *static_cast<Log*>(user); }
  static ZEVError* Write(void* user, const void* buffer, uint32_t length) {
    Of(user).text.append(static_cast<const char*>(buffer), length);
    return nullptr;
  }
  static void Close(void* user) { Of(user).text += "|"; }
  static const char* Name(void*) { return "DCTDecode"; }
  // Packs the three numbers into digits, so that a swapped argument shows: 1, 2, 3 gives 100 + 20
  // + 3, the text "123".
  static void Image(void* user, int32_t a, int32_t b, int32_t c) {
    Of(user).text += std::to_string(a * 100 + b * 10 + c);
  }
  static void End(void* user) { ++Of(user).ends; }
};

class FilterTest : public BinderTest {
 protected:
  // Releases in order of creation, so a sink loses the fixture's reference before the filters that
  // write to it; they keep it alive until they go themselves. A log that no object ends would fail
  // here with 0.
  ~FilterTest() override {
    for (ZEVFilter* object : objects) filters.Release(object);
    for (const Log& log : logs) EXPECT_EQ(log.ends, 1);
  }
  ZEVFilter* Sink(Log& log) {
    ZEVFilter* sink = nullptr;
    EXPECT_EQ(filters.NewClientDataSink(&sink, &log, Log::Write, Log::End), nullptr);
    return objects.emplace_back(sink);
  }
  ZEVFilter* Identity(ZEVFilter* target) {
    ZEVFilter* filter = nullptr;
    EXPECT_EQ(filters.NewIdentityFilter(&filter, target), nullptr);
    return objects.emplace_back(filter);
  }
  // Without a write proc the filter hands bytes on to its target, and `log` shows only the close
  // and image calls.
  ZEVFilter* Closing(ZEVFilter* target, Log& log) {
    ZEVFilter* filter = nullptr;
    EXPECT_EQ(filters.NewFilterJPEG(&filter, target, &log, nullptr, Log::Close, Log::Name, Log::End,
                                    Log::Image, nullptr),
              nullptr);
    return objects.emplace_back(filter);
  }

  _t_ZEVFilterInterface filters = Fetch<_t_ZEVFilterInterface>(find);
  std::vector<ZEVFilter*> objects;
  // A deque, because adding a log must not move the earlier ones: clients and the tests hold their
  // addresses.
  std::deque<Log> logs;
};

TEST_F(FilterTest, BytesReachTheSinkOfTheChain) {
  Log &first = logs.emplace_back(), &second = logs.emplace_back(), &closed = logs.emplace_back();
  ZEVFilter* sink = Sink(first);
  ZEVFilter* last = Closing(sink, closed);
  ZEVFilter* chain = Identity(last);
  EXPECT_EQ(filters.Write(chain, "abc", 3), nullptr);
  EXPECT_EQ(first.text, "abc");
  EXPECT_EQ(filters.PeekTarget(chain), last);
  EXPECT_EQ(filters.IsFilter(chain), 1);
  EXPECT_EQ(filters.IsFilter(sink), 0);
  EXPECT_EQ(filters.IsFilter(nullptr), 0);
  EXPECT_STREQ(filters.GetPostScriptFilter(chain), "");
  EXPECT_STREQ(filters.GetPostScriptFilter(last), "DCTDecode");
  filters.SetImageParameters(last, 1, 2, 3);
  filters.SetImageParameters(chain, 1, 2, 3);
  filters.SetCompressionParameters(last, 0.5f);
  // Just one of the three calls leaves a trace: the identity filter ignores image parameters, and
  // `last` has no compression proc.
  EXPECT_EQ(closed.text, "123");

  ZEVFilterChainState* state = nullptr;
  EXPECT_EQ(filters.GetChainState(&state, chain), nullptr);
  // The new sink goes behind `last`, the end of the chain, and not directly behind `chain`;
  // closing `last` on the way adds the first bar.
  EXPECT_EQ(filters.SetDataSink(chain, Sink(second)), nullptr);
  EXPECT_EQ(closed.text, "123|");
  EXPECT_EQ(filters.Write(chain, "def", 3), nullptr);
  filters.ResetChainState(state);
  EXPECT_EQ(filters.Write(chain, "ghi", 3), nullptr);
  EXPECT_EQ(first.text, "abcghi");
  EXPECT_EQ(second.text, "def");
  filters.Close(chain);
  // One bar is from SetDataSink and one from Close, so ResetChainState put `first` back without
  // closing the filters.
  EXPECT_EQ(closed.text, "123||");
}

TEST_F(FilterTest, NoChainBecomesALoop) {
  Log& log = logs.emplace_back();
  ZEVFilter* last = Identity(Sink(log));
  ZEVFilter* chain = Identity(last);
  ZEVFilter* other = Identity(chain);  // leads to the chain from outside
  constexpr char kLoop[] = "illegal call to SetDataSink (would create loop)";
  // Three ways to a loop: the filter itself, one further down its own chain, and one outside that
  // leads back to it.
  for (ZEVFilter* sink : {chain, last, other})
    EXPECT_EQ(MessageOf(filters.SetDataSink(chain, sink)), kLoop);
  EXPECT_EQ(Reports(), Texts(3, kLoop));
  EXPECT_EQ(MessageOf(filters.SetDataSink(chain, nullptr)), "Missing ZEV Method");
  // objects[0] is the sink, made before the filters, and a sink has no target to set.
  EXPECT_EQ(MessageOf(filters.SetDataSink(objects[0], last)), "not a ZEVFilterImpl");
  EXPECT_EQ(Reports().size(), 1u);
  // The refused calls left every link as it was: the bytes still pass from `other` through `chain`
  // and `last` to the sink.
  EXPECT_EQ(filters.Write(other, "abc", 3), nullptr);
  EXPECT_EQ(log.text, "abc");
}

TEST_F(FilterTest, EarlierProcsAnswerWithFlags) {
  const auto newSink = Find<ZEVFilterNewClientDataSinkProc>(
      "ZEVFilterInterface", "NewClientDataSink", "ZEVFilterNewClientDataSinkProc");
  const auto write = Find<ZEVFilterWriteProc>("ZEVFilterInterface", "Write", "ZEVFilterWriteProc");
  // Static, so that the lambda below can read it without a capture; with one it would not convert
  // to a plain function pointer.
  static int32_t answer;
  answer = 1;
  objects.push_back(newSink(
      &logs.emplace_back(), [](void*, const void*, uint32_t) { return answer; }, Log::End));
  EXPECT_EQ(write(objects[0], "abc", 3), 1);
  answer = 0;
  EXPECT_EQ(write(objects[0], "abc", 3), 0);
  // The sink was made by the earlier proc, so its 0 has to be turned into an error for the newer
  // Write.
  EXPECT_EQ(MessageOf(filters.Write(objects[0], "abc", 3)), "Unknown Hovan Error");
  EXPECT_EQ(Reports().size(), 2u);

  Log& log = logs.emplace_back();  // ended though there is no filter
  // Starts non-null, so that the check for null below proves that the failing call cleared it.
  ZEVFilter* filter = objects[0];
  EXPECT_EQ(MessageOf(filters.NewClientFilter(&filter, nullptr, &log, Log::Write, Log::Close,
                                              Log::Name, Log::End)),
            "Missing ZEV Method");
  EXPECT_EQ(filter, nullptr);
}

TEST_F(FilterTest, EarlierProcsBuildAndRedirectAChain) {
// EARLIER(AddRef) looks up "AddRef" with the proc name "ZEVFilterAddRefProc" and returns it with
// the type of that name.
#define EARLIER(method) \
  Find<ZEVFilter##method##Proc>("ZEVFilterInterface", #method, "ZEVFilter" #method "Proc")
  // Log::Write returns null for success, which the negation turns into the 1 that earlier client
  // procs answer with.
  const auto accept = [](void* user, const void* buffer, uint32_t length) -> int32_t {
    return !Log::Write(user, buffer, length);
  };
  Log &jpeg = logs.emplace_back(), &client = logs.emplace_back(), &target = logs.emplace_back();
  ZEVFilter* nowhere = objects.emplace_back(EARLIER(NewNullDataSink)());
  ZEVFilter* chain = objects.emplace_back(EARLIER(NewIdentityFilter)(nowhere));
  ZEVFilterChainState* state = EARLIER(GetChainState)(chain);
  EXPECT_EQ(EARLIER(SetDataSink)(chain, Sink(target)), 1);
  EXPECT_EQ(EARLIER(SetDataSink)(chain, chain), 0);
  EXPECT_EQ(Reports().size(), 1u);
  EXPECT_EQ(filters.Write(chain, "kept", 4), nullptr);
  filters.ResetChainState(state);
  // The state remembered `nowhere`, so these bytes are discarded and `target` keeps only "kept".
  EXPECT_EQ(filters.Write(chain, "lost", 4), nullptr);
  EXPECT_EQ(target.text, "kept");

  // Not added to `objects`, since the test itself drops this reference below; a second release at
  // teardown would be one too many.
  ZEVFilter* inner = EARLIER(NewFilterJPEG)(chain, &jpeg, accept, Log::Close, Log::Name, Log::End,
                                            Log::Image, nullptr);
  ZEVFilter* outer = objects.emplace_back(
      EARLIER(NewClientFilter)(inner, &client, accept, Log::Close, Log::Name, Log::End));
  // The second entry for the same filter balances the added reference: teardown releases `outer`
  // twice.
  EXPECT_EQ(objects.emplace_back(EARLIER(AddRef)(outer)), outer);
  filters.SetImageParameters(inner, 1, 2, 3);
  filters.Release(inner);  // the outer filter holds it
  EXPECT_EQ(filters.Write(outer, "abc", 3), nullptr);
  filters.Close(outer);
  // The client's write proc passes nothing on, so "abc" stops in `client`, while Close reaches
  // both filters: "abc|" and "123|".
  EXPECT_EQ(client.text + jpeg.text, "abc|123|");
  // Still 0 after the release above, as `outer` holds the filter; teardown then expects 1.
  EXPECT_EQ(jpeg.ends, 0);
#undef EARLIER
}

}  // namespace
}  // namespace binder
