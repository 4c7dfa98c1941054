// For tests of libKerjet.so: a host that calls functions with arguments made up by their types.
//
// Handles are those that earlier calls gave, or null. Numbers are small or negative, and every
// array has room for all of them, so the calls are senseless but never break the contract.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <tuple>
#include <vector>

#include "kerjet_server.h"
#include "test_memory_stream.h"

// Call makes one argument for each parameter type, runs the function and turns its result into
// text that a test can compare. Make is overloaded on type tags: numbers come from short lists,
// arrays from Array, objects that must outlive the call from Lasting, and handles from the pools.
// Keep puts new handles back into the pools, which is how one call's result becomes a later call's
// argument. All choices draw on one seeded generator, so the order of the draws decides everything
// that follows.
class RandomFontHost {
 public:
  using Words = std::vector<const char*>;

  template <typename... Objects>
  struct PoolsOf : std::tuple<std::vector<Objects*>...> {
    template <typename T>
    static constexpr bool kHas = (std::is_same_v<T, Objects> || ...);
  };
  using Pools = PoolsOf<KJFontDict, KJFontContext, KJEncoding, KJFontGroup, KJTempFontsHandle,
                        KJTranslator, KJUniTranslator, KJFontInst, KJOutlineIter, KJPSFontStream,
                        KJServer, KJUIServer, void>;  // the last: locks of glyph maps

  // `files` are what the host's streams hold.
  RandomFontHost(uint32_t seed, std::vector<std::string> files)
      : random(seed), files_(std::move(files)) {}

  // The bound must not be zero, which is why OneOf tests for an empty list first.
  size_t Below(size_t bound) { return random() % bound; }
  bool OneIn(size_t odds) { return Below(odds) == 0; }
  template <typename T>
  T OneOf(const std::vector<T>& choices) {
    // An empty list gives T(), which is a null pointer for handles and an empty string for texts.
    return choices.empty() ? T() : choices[Below(choices.size())];
  }

  template <typename T>
  std::vector<T*>& Pool() {
    return std::get<std::vector<T*>>(pools);
  }
  // Takes a handle out of its pool, so that it is never used again; null when there is none.
  template <typename T>
  T* Take() {
    T* handle = OneOf(Pool<T>());
    // Keep adds a handle each time a call answers it, so a pool can hold the same one several
    // times. std::erase drops all the copies; one left behind could be handed out after the
    // handle's end.
    std::erase(Pool<T>(), handle);
    return handle;
  }

  // Calls `function`, keeps the handles that it gives, and tells what it answered.
  template <typename... Parameters, typename Function>
  std::string Call(Function function) {
    // The arrays of the previous call are freed here and not at its end, so that a caller can
    // still read them. The numbers point into those arrays and have to go with them.
    scratch_.clear();
    numbers_.clear();
    // Reset before the arguments are made, or a call that sets neither would have Keep store the
    // previous call's iterator or lock again.
    newIterator_ = nullptr;
    newLock_ = nullptr;
    // The braces matter: they make the arguments from left to right, while the order in plain
    // parentheses would be up to the compiler, and with it which argument gets which random
    // number.
    const std::tuple<Parameters...> arguments{Make(Tag<Parameters>())...};
    std::string answer;
    if constexpr (std::is_void_v<decltype(std::apply(function, arguments))>) {
      std::apply(function, arguments);
    } else {
      answer = Keep(std::apply(function, arguments));
    }
    Keep(newIterator_);
    Keep(newLock_);
    // Adds the first element of each int32_t array that the function could write to. A result of 1
    // with a first element of 5 gives "1 5".
    for (const int32_t* number : numbers_) answer += ' ' + std::to_string(*number);
    return answer;
  }

  template <typename T>
  T Any() {
    return Make(Tag<T>());
  }

  std::mt19937 random;
  Pools pools;
  // Only the address is kept, so a list that a test puts here must outlive the calls.
  const Words* words = &kFontNames;  // for parameters that are texts

  static inline const Words kFontNames = {"TestTrueType",
                                          "TestOpenType",
                                          "TestCID",
                                          "TestCID-83pv-RKSJ-H",
                                          "TestCID-Streamed-H",
                                          "TestType1-BoldIt",
                                          "TestCIDType1",
                                          "TestMM",
                                          "TestMM_400_600_",
                                          "TestMember-Two",
                                          "TestBare",
                                          "Mixed",
                                          "Layout",
                                          "Unicode-JP",
                                          "Dots",
                                          "Missing",
                                          "Missing-Bold",
                                          "Missing-90ms-RKSJ-H",
                                          ""};

 private:
  template <typename T>
  using Tag = std::type_identity<T>;

  static constexpr size_t kRoom = 272;  // the longest array has 256 glyph names
  static constexpr size_t kNullOdds = 16;

  // An array that lasts until the next call.
  template <typename T, typename Fill>
  T* Array(Fill fill) {
    if (OneIn(kNullOdds)) return nullptr;
    auto items = std::make_shared<std::vector<T>>(kRoom);
    constexpr size_t kDifferent = 8;
    // Only eight elements are made up and the rest repeat them, so element 271 equals element 7.
    // This keeps the number of random draws small whatever kRoom is.
    for (size_t i = 0; i < kRoom; ++i)
      (*items)[i] = i < kDifferent ? T(fill()) : (*items)[i - kDifferent];
    scratch_.push_back(items);
    return items->data();
  }

  // A value that lasts as long as this object, since the engine may keep its address.
  template <typename T>
  T* Lasting(T value) {
    // The value is kept even when null is answered. A shared_ptr to void still destroys it as its
    // own type, so one list can hold all kinds.
    auto kept = std::make_shared<T>(std::move(value));
    lasting_.push_back(kept);
    return OneIn(kNullOdds) ? nullptr : kept.get();
  }

  // ---- Numbers and texts ----

  int32_t Make(Tag<int32_t>) {
    // Repeated values are more likely: zero comes up 4 times in 19. The largest, 25, is far below
    // kRoom, so it can serve as the count of any array made here.
    return OneOf<int32_t>({-1, -1, -1, 0, 0, 0, 0, 1, 1, 1, 2, 2, 3, 4, 5, 8, 12, 25, INT32_MIN});
  }
  int16_t Make(Tag<int16_t>) { return OneOf<int16_t>({0, 3, 500, 1000, -1, INT16_MAX}); }
  uint16_t Make(Tag<uint16_t>) { return OneOf<uint16_t>({0, 65, 66, 255, 256, UINT16_MAX}); }
  uint32_t Make(Tag<uint32_t>) {
    if (OneIn(12)) return random();
    return OneOf<uint32_t>({0, 0, 1, 2, 2, 3, 4, 34, 55, 0x10002, 0x20037, UINT32_MAX});
  }
  // Sizes stay within kRoom as well, since they may go with any char or void buffer.
  size_t Make(Tag<size_t>) { return OneOf<size_t>({0, 4, 8, 16, 256, 256}); }
  uint8_t Make(Tag<uint8_t>) {
    return OneOf<uint8_t>({0, 0, 'A', 'A', 'V', 'a', 0x82, 0xA0, 0xD8});
  }
  float Make(Tag<float>) {
    return OneIn(12) ? OneOf<float>({NAN, INFINITY, -1e9}) : OneOf<float>({0, 0, 1, 12, -9, 500});
  }
  KJFixed Fixed() {
    // The list holds whole numbers, and the factor turns them into 16.16 fixed point: 12 becomes
    // 0xC0000. The rare values are used as they are.
    return OneIn(12) ? OneOf<KJFixed>({INT32_MIN, INT32_MAX, 1})
                     : OneOf<KJFixed>({0, 0, 1, 12, -9, 30}) * 0x10000;
  }
  const char* Make(Tag<const char*>) { return OneIn(kNullOdds) ? nullptr : OneOf(*words); }

  // ---- Handles and arrays ----

  template <typename T>
  T* Make(Tag<T*>) {
    using Plain = std::remove_const_t<T>;
    // Overloads for exact pointer types win over this template. What remains is either a handle,
    // which must come from its pool, or an array whose elements are made by their own type, as in
    // an array of handles.
    if constexpr (kIsHandle<Plain>) {
      return OneIn(kNullOdds) ? nullptr : OneOf(Pool<Plain>());
    } else {
      return Array<Plain>([&] { return Make(Tag<Plain>()); });
    }
  }
  int32_t* Make(Tag<int32_t*>) {
    // At least three in four elements are 8, a count for which every array has room. Call later
    // reports the first element, so a null array must not be recorded.
    int32_t* number = Array<int32_t>([&] { return OneIn(4) ? Any<int32_t>() : 8; });
    if (number) numbers_.push_back(number);
    return number;
  }
  const int32_t* Make(Tag<const int32_t*>) {
    // The type does not tell fixed-point numbers from plain ones, so both are mixed.
    return Array<int32_t>([&] { return OneIn(2) ? Fixed() : Any<int32_t>(); });
  }
  const size_t* Make(Tag<const size_t*>) { return Lasting(size_t{0}); }
  char* Make(Tag<char*>) {
    // Filled with zeros, so that a buffer the function leaves alone reads as an empty text.
    return Array<char>([] { return 0; });
  }
  // Goes through int64_t for its alignment and size: 272 elements are 2176 bytes, more than any
  // size made here.
  void* Make(Tag<void*>) { return Make(Tag<int64_t*>()); }
  int64_t Make(Tag<int64_t>) { return 0; }
  // The function writes the lock into the member, and Call then moves it to the pool for void.
  void** Make(Tag<void**>) { return OneIn(kNullOdds) ? nullptr : &newLock_; }
  KJOutlineIter** Make(Tag<KJOutlineIter**>) { return OneIn(kNullOdds) ? nullptr : &newIterator_; }
  FauxHandler* Make(Tag<FauxHandler*>) { return nullptr; }  // no export gives one
  KJStream* Make(Tag<KJStream*>) {
    MemoryStream stream(OneOf(files_));
    // One stream in eight runs out of room while it is written, which takes the function down its
    // path for failed writes.
    if (OneIn(8)) stream.room = Below(2000);
    return Lasting(std::move(stream));
  }

  // ---- Records ----

  template <typename Matrix, typename Number>
  Matrix Scaling(Number number) {
    Matrix m{};
    // Two in three matrices scale both axes alike. In the others a, b and c are drawn again while
    // d stays.
    m.a = m.d = number();
    if (OneIn(3)) m.a = number(), m.b = number(), m.c = number();
    if constexpr (requires { m.tx; }) m.tx = number(), m.ty = number();
    return m;
  }
  KJMatrix Make(Tag<KJMatrix>) {
    return Scaling<KJMatrix>([&] { return Fixed(); });
  }
  KJMatrix2x3 Make(Tag<KJMatrix2x3>) {
    return Scaling<KJMatrix2x3>([&] { return Fixed(); });
  }
  // Serves each matrix type whose d is a float; the two fixed-point ones have overloads of their
  // own.
  template <typename Matrix>
  requires std::is_same_v<decltype(Matrix::d), float> Matrix Make(Tag<Matrix>) {
    return Scaling<Matrix>([&] { return Any<float>(); });
  }
  KJFixedPoint Make(Tag<KJFixedPoint>) { return {Fixed(), Fixed()}; }
  kerjet::KJFloatPoint Make(Tag<kerjet::KJFloatPoint>) { return {Any<float>(), Any<float>()}; }
  KJGlyphEntry Make(Tag<KJGlyphEntry>) {
    return {Fixed(), Fixed(), OneIn(4) ? Any<uint32_t>() : uint32_t(Below(4)), nullptr};
  }
  KJStyleRequest Make(Tag<KJStyleRequest>) { return {OneIn(3), OneIn(3)}; }
  KJFindOrFauxFontResult Make(Tag<KJFindOrFauxFontResult>) { return {}; }
  KJFontNamesRequest Make(Tag<KJFontNamesRequest>) {
    // The buffer and its size are drawn apart, so a null buffer may come with a size above zero.
    const auto name = [&] { return KJNameBuffer{Any<char*>(), Any<size_t>()}; };
    return {name(), name(), name(), name(), name()};
  }
  const KJFontPolicy* Make(Tag<const KJFontPolicy*>) {
    if (OneIn(3)) return nullptr;
    // The range runs one past kjCopyAnyFont, so that a step beyond that value is tried too.
    const auto step = [&] { return int32_t(Below(kjCopyAnyFont + 2)); };
    const auto* steps = Lasting(std::array<int32_t, 4>{step(), step(), step(), kjPolicyEnd});
    return Lasting<KJFontPolicy>(steps ? steps->data() : nullptr);
  }
  KJSearchParam Make(Tag<KJSearchParam>) {
    static constexpr uint8_t kPanose[] = {2, 11, 6, 3, 3, 8, 4, 2, 2, 4};
    // The 100 widths are more than widthCount can ask for, which is 25 at most. They are static
    // because the record holds only their address.
    static constexpr std::array<int16_t, 100> kWidths = {500, -1, INT16_MAX};
    KJFauxInfo faux{};
    faux.flags = OneIn(2) ? random() : 0;
    faux.stemWidth = Any<int16_t>();
    faux.capHeight = faux.xHeight = Any<int16_t>();
    faux.italicAngle = Any<int32_t>();
    faux.widthCount = Any<int32_t>();
    faux.widths = OneIn(4) ? nullptr : kWidths.data();
    return {Any<int32_t>(),   Any<int32_t>(),
            Any<int32_t>(),   Lasting(KJPanoseRequest{OneIn(2) ? kPanose : nullptr, 0}),
            Lasting(faux),    Lasting(Any<KJStyleRequest>()),
            OneOf(kFontNames)};
  }
  KJSystemDefaultFonts Make(Tag<KJSystemDefaultFonts>) {
    return {Any<KJFontDict* const*>(), Any<const int32_t*>(), Any<int32_t>()};
  }
  KJPanoseMatchingPolicy Make(Tag<KJPanoseMatchingPolicy>) {
    return {OneIn(2), Any<const uint8_t*>()};
  }
  // Five tags of four characters each. The counts below are drawn from 0 to 5 and so never run
  // past the end.
  static constexpr char kTags[] = "ligakernvertaaltsalt";
  KJOTRequest Make(Tag<KJOTRequest>) {
    const auto range = [&] { return KJOTRange{Any<int32_t>(), Any<int32_t>()}; };
    return {int32_t(Below(3)),
            0,
            kTags,
            int32_t(Below(6)),
            OneIn(2) ? nullptr : Any<const int32_t*>(),
            OneIn(2) ? nullptr : Array<KJOTRange>(range),
            OneIn(2) ? nullptr : "latn",
            nullptr,
            Any<uint8_t*>()};
  }
  // The generic lambda fits whatever callback type the field has, ignores its arguments and
  // answers KJStatusOk.
  KJOTAccessRequest Make(Tag<KJOTAccessRequest>) {
    return {KJOTSubstitution,
            kTags,
            int32_t(Below(6)),
            Any<KJTranslator*>(),
            nullptr,
            nullptr,
            [](auto...) { return KJStatus{KJStatusOk}; },
            nullptr};
  }
  KJPSDownloadOptions Make(Tag<KJPSDownloadOptions>) {
    return {OneIn(2), Any<int32_t>(), {Fixed(), Fixed()}, 2, OneIn(2) ? 0 : uint32_t(Below(64))};
  }
  KJPSDeviceSettings Make(Tag<KJPSDeviceSettings>) {
    return {OneIn(2), int32_t(Below(16)), int32_t(Below(8)), Any<int32_t>()};
  }

  // ---- Answers ----

  template <typename T>
  std::string Keep(T answer) {
    if constexpr (std::is_pointer_v<T>) {
      using Object = std::remove_pointer_t<T>;
      if constexpr (kIsHandle<Object> || std::is_void_v<Object>) {
        // KJ_FONT_IS_CMAP is a marker and not an object; in the pool it would be passed on as a
        // handle.
        const bool isHandle = answer && static_cast<void*>(answer) != KJ_FONT_IS_CMAP;
        if (isHandle) {
          std::vector<Object*>& pool = Pool<Object>();
          // The answer is the first place of the handle in its pool and not its address, which
          // would differ from run to run. If a pool holds A and B and A is answered again, it is
          // added third, but the text is "handle 0".
          pool.push_back(answer);
          if constexpr (!std::is_void_v<Object>)
            return "handle " + std::to_string(std::ranges::find(pool, answer) - pool.begin());
        }
      }
      return answer ? "some" : "null";
    } else {
      return std::to_string(answer);
    }
  }

  // Void has a pool, for locks, but is no handle here: a void pointer parameter gets a buffer. A
  // test that wants a lock has to take it from the pool itself.
  template <typename T>
  static constexpr bool kIsHandle = Pools::kHas<T> && !std::is_void_v<T>;

  const std::vector<std::string> files_;
  std::vector<std::shared_ptr<void>> scratch_, lasting_;
  std::vector<const int32_t*> numbers_;  // those that the current call may change
  KJOutlineIter* newIterator_ = nullptr;
  void* newLock_ = nullptr;
};
