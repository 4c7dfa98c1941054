// The fixture for tests that use the graphics manager as a host does.
#pragma once

#include <gmock/gmock.h>
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "olm.h"

// Every interface that the library offers.
#define ALL_INTERFACES(INTERFACE)          \
  INTERFACE(OLMNewColorProfileInterface)   \
  INTERFACE(OLMColorProfileInterface)      \
  INTERFACE(OLMNewColorSpaceInterface)     \
  INTERFACE(OLMColorSpaceInterface)        \
  INTERFACE(OLMNewColorSpaceListInterface) \
  INTERFACE(OLMColorSpaceListInterface)    \
  INTERFACE(OLMNewImageInterface)          \
  INTERFACE(OLMImageInterface)             \
  INTERFACE(OLMNewImageListInterface)      \
  INTERFACE(OLMImageListInterface)         \
  INTERFACE(OLMNewDataSourceInterface)     \
  INTERFACE(OLMDataSourceInterface)        \
  INTERFACE(OLMNewFunctionInterface)       \
  INTERFACE(OLMFunctionInterface)          \
  INTERFACE(OLMNewFunctionListInterface)   \
  INTERFACE(OLMFunctionListInterface)      \
  INTERFACE(OLMNewHalftoneInterface)       \
  INTERFACE(OLMHalftoneInterface)          \
  INTERFACE(OLMNewHalftoneListInterface)   \
  INTERFACE(OLMHalftoneListInterface)      \
  INTERFACE(OLMPaintInterface)             \
  INTERFACE(OLMNewVirtualImageInterface)   \
  INTERFACE(OLMVirtualImageInterface)      \
  INTERFACE(OLMNewPaintInterface)          \
  INTERFACE(OLMPortInterface)              \
  INTERFACE(OLMDisplayListPortInterface)   \
  INTERFACE(OLMMultiPlexPortInterface)     \
  INTERFACE(OLMResourcePortInterface)      \
  INTERFACE(OLMNewEPSClientInterface)      \
  INTERFACE(OLMEPSClientInterface)         \
  INTERFACE(OLMNewEPSImageInterface)       \
  INTERFACE(OLMUtilsInterface)             \
  INTERFACE(OLMGStatePortInterface)        \
  INTERFACE(OLMRasterDeviceInterface)      \
  INTERFACE(OLMNewRasterPortInterface)     \
  INTERFACE(OLMRasterPortInterface)

// A host with memory that the sanitizers watch. It counts the blocks that aren't freed.
class GraphicsManager : public testing::Test {
 protected:
  // The counters and the refusal are static and outlive a test, so they are reset before the
  // library makes its first allocation.
  GraphicsManager() {
    reports.clear();
    blocks = 0;
    isRefused = nullptr;
    find = ZEVInitialize2(
        nullptr, nullptr,
        [](size_t size) -> void* {
          // Null plays the part of exhausted memory. A refused request isn't counted.
          if (isRefused && isRefused()) return nullptr;
          return ++blocks, std::malloc(size);
        },
        [](void* block, size_t size) -> void* {
          if (isRefused && isRefused()) return nullptr;
          // Without an old block this is a new allocation and counts as one; resizing a block
          // leaves the count as it is.
          blocks += !block;
          return std::realloc(block, size);
        },
        [](void* block) {
          // Freeing null is allowed and mustn't lower the count.
          if (!block) return;
          --blocks;
          // Overwrites freed memory, so that later reads of it show. Most of a large block was
          // never touched, so only its beginning is overwritten.
          std::memset(block, 0xDD, std::min(malloc_usable_size(block), size_t{0x1000}));
          asm volatile("" : : "r"(block) : "memory");  // else the compiler leaves it out
          std::free(block);
        },
        malloc_usable_size, [](const char* text) { reports.push_back(text); });
    EXPECT_TRUE(FetchZEVContainerInterface(find, &containers));
    EXPECT_TRUE(FetchZEVErrorInterface(find, &errors));
    EXPECT_TRUE(FetchZEVStringInterface(find, &strings));
    EXPECT_TRUE(FetchZEVMemoryInterface(find, &memory));
    EXPECT_TRUE(FetchZEVSharedBuffInterface(find, &buffers));
    EXPECT_TRUE(FetchZEVStreamFactoryInterface(find, &streams));
  }
  ~GraphicsManager() override {
    // Newest first, since later objects may be built on earlier ones. Everything held goes before
    // the libraries stop, and the graphics manager stops before the binder it was started with.
    // Only then can the count of blocks be expected to be 0.
    for (auto handle = held.rbegin(); handle != held.rend(); ++handle) containers.Release(*handle);
    for (ZEVSharedBuff* buffer : heldBuffers) buffers.Release(buffer);
    OLMTerminate();
    ZEVTerminate();
    EXPECT_EQ(blocks, 0) << "blocks of memory were not given back";
  }

  void Start() {
    // On failure this leaves Start alone, not the test, and the interfaces below stay zeroed.
    ASSERT_EQ(OLMInitialize(find), 1);
    // A missing colour engine is reported once.
    const bool hasEngine = find("TEQInterface2", "Initialize", "TEQ_InitializeProc2");
    // Erasing returns how many messages there were and also removes them, so a test that looks at
    // `reports` later finds only what came after the start.
    EXPECT_EQ(std::erase(reports, "Missing Interface"), hasEngine ? 0u : 1u);
// Each member is named like its interface, so one name yields the fetching function, the member to
// fill and the text shown on failure.
#define FETCH(Interface) EXPECT_TRUE(Fetch##Interface(find, &Interface)) << #Interface;
    ALL_INTERFACES(FETCH)
#undef FETCH
  }

  // Takes a reference that the destructor gives back, so tests needn't release what they make.
  // Null fails the test but is still returned, and it isn't held, so the destructor never releases
  // null.
  ZEVContainer* Keep(ZEVContainer* handle) {
    EXPECT_TRUE(handle);
    if (handle) containers.AddRef(handle), held.push_back(handle);
    return handle;
  }
  // A copy of the values, held until the test ends.
  template <typename T>
  ZEVSharedBuff* NewBuffer(const std::vector<T>& values) {
    // The size is in bytes: three floats need 12. Buffers have a release function of their own,
    // hence the separate list.
    ZEVSharedBuff* buffer = buffers.NewBuffer(values.size() * sizeof(T), nullptr, nullptr);
    std::ranges::copy(values, static_cast<T*>(buffers.GetBuffer(buffer)));
    return heldBuffers.emplace_back(buffer);
  }
  template <typename T>
  ZEVContainer* NewStream(const std::vector<T>& values) {
    ZEVContainer* stream = nullptr;
    // The call returns an error, so null means success.
    EXPECT_FALSE(streams.NewPositionableBufferStream(&stream, NewBuffer(values)));
    return Keep(stream);
  }
  // c0 + x^exponent (c1 - c0), for x from 0 to 1.
  ZEVContainer* NewBlend(const std::vector<float>& c0, const std::vector<float>& c1,
                         float exponent = 1) {
    // Points into the callers' vectors, which live until the call is over. The number of outputs
    // comes from c0, so c1 must have at least as many values. With c0 = {0}, c1 = {1} and an
    // exponent of 2, x = 0.5 gives 0.25.
    const OLMInterpFunctionParams params = {c0.data(), c1.data(), exponent};
    return Keep(OLMNewFunctionInterface.NewInterpFunction(
        1, nullptr, static_cast<uint32_t>(c0.size()), nullptr, &params));
  }
  ZEVContainer* NewFunctionList(std::initializer_list<ZEVContainer*> functions) {
    ZEVContainer* list = Keep(OLMNewFunctionListInterface.NewFunctionList(nullptr));
    // The functions keep the order in which they are given.
    for (ZEVContainer* function : functions) OLMFunctionListInterface.AddFunction(list, function);
    return list;
  }
  ZEVContainer* NewSpace(int32_t family) {
    return Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(family, 0, 0));
  }
  ZEVContainer* NewGrayImage(int32_t width, int32_t height) {
    const OLMIntRect bounds = {0, 0, width, height};
    ZEVContainer* image = Keep(OLMNewImageInterface.NewAlloc(
        NewSpace(OLMFamilyGray), &bounds, 8, 0, 0, nullptr, nullptr, nullptr, nullptr));
    // New memory has no set contents, so the page is made white first.
    OLMImageInterface.InitBuffer(image, 255);
    return image;
  }
  // Draws on `image`, black.
  ZEVContainer* NewPort(ZEVContainer* image) {
    ZEVError* error = nullptr;
    return Keep(OLMNewRasterPortInterface.NewImagePort(image, &error));
  }
  // `x` counts bytes, which are pixels only in an 8-bit image with one component. The row's width
  // comes from the image, so padding does no harm: with rows of 16 bytes, (3, 2) is byte 35.
  int At(ZEVContainer* image, int x, int y) {
    const auto* pixels = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(image));
    return pixels[y * OLMImageInterface.GetByteWidth(image) + x];
  }
  // Copies the message and leaves the error to the caller, who must still release it. No error
  // gives an empty text.
  std::string TextOf(ZEVError* error) {
    return error ? strings.GetCString(errors.GetErrorMessage(error)) : "";
  }

// The list that Start fetches from also declares the members, so a new interface needs only one
// more entry there. The braces zero each one until it is fetched.
#define DECLARE(Interface) _t_##Interface Interface{};
  ALL_INTERFACES(DECLARE)
#undef DECLARE
  _t_ZEVContainerInterface containers;
  _t_ZEVErrorInterface errors;
  _t_ZEVStringInterface strings;
  _t_ZEVMemoryInterface memory;
  _t_ZEVSharedBuffInterface buffers;
  _t_ZEVStreamFactoryInterface streams;
  ZEVGetProcAddress* find;
  std::vector<ZEVContainer*> held;
  std::vector<ZEVSharedBuff*> heldBuffers;

  // The memory procedures are lambdas without captures, as plain function pointers require, so
  // what they use must be static. Tests in one process therefore share these and can't overlap.
  static inline std::vector<std::string> reports;
  static inline int blocks;
  // True makes that allocation fail. Freeing doesn't ask, so cleaning up works even while all
  // memory is refused.
  static inline std::function<bool()> isRefused;  // asked before each allocation, if set
};
