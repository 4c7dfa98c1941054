/*
 * Checks who deletes an object: its last Ref while it has no container, otherwise the last holder
 * of the container, be it client or library. A static count of living Things shows each deletion,
 * and the fixture checks after shutdown that none is left.
 */
#include "olm_object.h"

#include <gtest/gtest.h>

#include "zev_methods.h"

namespace olm {
namespace {

class Thing : public OLMObject {
 public:
  Thing() : OLMObject(ObjectClass::Paint) { ++alive; }
  ~Thing() override { --alive; }
  static inline int alive = 0;
};

TEST(Ref, KeepsAnObjectWithoutAHandle) {
  {
    const auto first = New<Thing>();
    const Ref<OLMObject> second = first;
    EXPECT_EQ(first.get(), second.get());
  }
  EXPECT_EQ(Thing::alive, 0);
}

class PublishedObject : public testing::Test {
 protected:
  PublishedObject() {
    static zev::LazyTerminate* const objects[] = {&olmAtoms};
    EXPECT_TRUE(zev::ZEVClientInitialize(ZEVInitialize(nullptr, nullptr, nullptr), objects));
    containers = zev::GetInterfaceProcs<_t_ZEVContainerInterface>();
  }
  ~PublishedObject() override {
    zev::ZEVClientTerminate();
    ZEVTerminate();
    EXPECT_EQ(Thing::alive, 0);
  }
  const _t_ZEVContainerInterface* containers;
};

TEST_F(PublishedObject, GoesWithItsLastHolderWhoeverThatIs) {
  // A client that keeps a new handle, and lets it go.
  ZEVContainer* handle = (new Thing)->GetContainer();
  // The handle came without a reference, so this adds the first, and the Release below drops the
  // last.
  containers->AddRef(handle);
  EXPECT_EQ(Thing::alive, 1);
  containers->Release(handle);
  EXPECT_EQ(Thing::alive, 0);

  // The library outlasts the client, and lends the same handle again.
  handle = (new Thing)->GetContainer();
  containers->AddRef(handle);
  // Raises the Ref count from 0 to 1, which adds a container reference that outlasts the client's.
  Ref<OLMObject> inside(GetContainerImpl(handle, ObjectClass::Paint));
  containers->Release(handle);
  EXPECT_EQ(Thing::alive, 1);
  EXPECT_EQ(inside->GetContainer(), handle);
  inside = nullptr;
  EXPECT_EQ(Thing::alive, 0);

  // The client outlasts the library.
  inside = New<Thing>();
  handle = inside->GetContainer();
  containers->AddRef(handle);
  inside = nullptr;
  EXPECT_EQ(Thing::alive, 1);
  EXPECT_EQ(FindContainerImpl(handle, ObjectClass::Port), nullptr);
  // Drops the last reference; the fixture's destructor checks the deletion.
  containers->Release(handle);
}

}  // namespace
}  // namespace olm
