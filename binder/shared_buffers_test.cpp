/*
 * Covers the three kinds of buffers: a client's data with a release proc, lent data without one,
 * and the binder's own bytes, also of size 0.
 */
#include "test_binder.h"

namespace binder {
namespace {

TEST_F(BinderTest, SharedBuffersEndTheirData) {
  const auto buffers = Fetch<_t_ZEVSharedBuffInterface>(find);
  int ends = 0;
  const auto end = [](void* data) { ++*static_cast<int*>(data); };
  ZEVSharedBuff* clients = buffers.NewBuffer(sizeof ends, &ends, end);
  ZEVSharedBuff* lent = buffers.NewBuffer(sizeof ends, &ends, nullptr);
  ZEVSharedBuff* own = buffers.NewBuffer(100, nullptr, nullptr);
  ZEVSharedBuff* empty = buffers.NewBuffer(0, nullptr, nullptr);
  EXPECT_EQ(buffers.NewBuffer(16, nullptr, end), nullptr);
  EXPECT_EQ(buffers.GetBuffer(clients), &ends);
  EXPECT_EQ(buffers.GetSize(own), 100u);
  EXPECT_TRUE(buffers.GetBuffer(own));
  EXPECT_TRUE(empty);
  buffers.AddRef(clients);
  // The client's buffer has two references and loses one here, so its proc must not run yet.
  for (ZEVSharedBuff* buffer : {lent, own, empty, clients}) buffers.Release(buffer);
  EXPECT_EQ(ends, 0);
  buffers.Release(clients);
  EXPECT_EQ(ends, 1);
}

}  // namespace
}  // namespace binder
