#include "test_binder.h"

namespace binder {
namespace {

void OfA() {}
void OfC() {}

class ContainerTest : public BinderTest {
 protected:
  ~ContainerTest() override {
    for (ZEVStringAtom* atom : atoms) strings.DeleteStringAtom(atom);
  }
  ZEVStringAtom* Atom(const char* text) { return atoms.emplace_back(strings.NewStringAtom(text)); }
  ZEVContainer* NewFull(int* ends, const char* implementation, const char* interfaceName) {
    ZEVContainer* container = nullptr;
    EXPECT_EQ(containers.NewFullContainer(&container, ends, Atom(implementation), CountEnd,
                                          Atom(interfaceName)),
              nullptr);
    containers.AddRef(container);
    return container;
  }
  static void CountEnd(void* ends) { ++*static_cast<int*>(ends); }

  std::vector<ZEVStringAtom*> atoms;
};

TEST_F(ContainerTest, SearchesTheLatestInterfaceFirst) {
  base.ZEVRegisterProcAddress("A", "Get", "GetProc", OfA);
  base.ZEVRegisterProcAddress("C", "Get", "GetProc", OfC);
  ZEVContainer* container = nullptr;
  EXPECT_EQ(containers.NewContainer(&container), nullptr);
  EXPECT_STREQ(containers.GetSignature(container), "");
  for (const char* name : {"A", "B", "C", "B"})
    EXPECT_EQ(containers.RegisterInterface(container, Atom(name)), nullptr);
  EXPECT_STREQ(containers.GetSignature(container), "A.B.C");

  ZEVStringAtom* get = Atom("Get");
  ZEVStringAtom* getProc = Atom("GetProc");
  ZEVProc found;
  EXPECT_EQ(containers.GetMethod(&found, container, get, getProc, 1), nullptr);
  EXPECT_EQ(found, OfC);
  EXPECT_EQ(containers.GetParentMethod(&found, container, Atom("C"), get, getProc), nullptr);
  EXPECT_EQ(found, OfA);
  EXPECT_EQ(MessageOf(containers.GetParentMethod(&found, container, Atom("A"), get, getProc)),
            "Missing ZEV Method");
  EXPECT_EQ(found, nullptr);

  EXPECT_EQ(containers.GetMethod(&found, container, getProc, get, 0), nullptr);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(Reports().size(), 0u);
  EXPECT_EQ(MessageOf(containers.GetMethod(&found, container, getProc, get, 1)),
            "Missing ZEV Method");
  const auto getMethod =
      Find<ZEVGetMethodProc>("ZEVContainerInterface", "GetMethod", "ZEVGetMethodProc");
  EXPECT_EQ(getMethod(container, get, getProc), OfC);
  EXPECT_EQ(getMethod(container, getProc, get), nullptr);
  EXPECT_EQ(Reports().size(), 2u);
  EXPECT_EQ(MessageOf(containers.GetMethod(&found, nullptr, get, getProc, 0)),
            "Missing ZEV Method");
  EXPECT_EQ(Reports().size(), 0u);
  containers.Release(container);  // never adopted: the first release ends it
}

TEST_F(ContainerTest, IsBuiltAndSearchedByEarlierProcs) {
#define EARLIER(method) \
  Find<ZEV##method##Proc>("ZEVContainerInterface", #method, "ZEV" #method "Proc")
  base.ZEVRegisterProcAddress("A", "Get", "GetProc", OfA);
  base.ZEVRegisterProcAddress("C", "Get", "GetProc", OfC);
  ZEVStringAtom *get = Atom("Get"), *getProc = Atom("GetProc");
  int ends = 0;
  ZEVContainer* piecemeal = EARLIER(NewContainer)();
  EARLIER(RegisterInstance)(piecemeal, &ends, Atom("Impl"), CountEnd);
  EARLIER(RegisterInterface)(piecemeal, Atom("A"));
  for (ZEVContainer* container :
       {piecemeal, EARLIER(NewFullContainer)(&ends, Atom("Impl"), CountEnd, Atom("A"))}) {
    containers.AddRef(container);
    EARLIER(RegisterInterface)(container, Atom("C"));
    EXPECT_EQ(containers.GetInstance(container, Atom("Impl")), &ends);
    EXPECT_EQ(EARLIER(GetParentMethod)(container, Atom("C"), get, getProc), OfA);
    EXPECT_EQ(EARLIER(GetParentMethod)(container, Atom("A"), get, getProc), nullptr);
    containers.Release(container);
  }
  EXPECT_EQ(ends, 2);
#undef EARLIER
}

TEST_F(ContainerTest, ShowsItsPrimaryInstance) {
  int ends = 0, other = 0;
  ZEVContainer* container = NewFull(&ends, "Impl", "I");
  const auto& primary = *reinterpret_cast<const ZEVPrimaryInstance*>(
      reinterpret_cast<char*>(container) + containers.GetOffsetToPrimaryInstance(nullptr));
  EXPECT_EQ(primary.implementation, strings.GetCString(Atom("Impl")));
  EXPECT_EQ(primary.signature, strings.GetCString(Atom("I")));
  EXPECT_EQ(primary.instance, &ends);

  EXPECT_EQ(containers.RegisterInstance(container, &other, Atom("Other"), nullptr), nullptr);
  EXPECT_EQ(primary.instance, &other);
  EXPECT_EQ(containers.GetInstance(container, Atom("Impl")), &ends);
  EXPECT_EQ(primary.instance, &other) << "reading changes nothing";
  EXPECT_EQ(containers.GetInstance(container, Atom("None")), nullptr);
  void* instance = &ends;
  EXPECT_EQ(MessageOf(containers.NGetInstance(&instance, container, Atom("None"))),
            "Missing ZEV Method");
  EXPECT_EQ(instance, nullptr);
  containers.Release(container);
  EXPECT_EQ(ends, 1);
}

TEST_F(ContainerTest, ASpareIsUsedAgain) {
  int first = 0, second = 0;
  ZEVContainer* container = NewFull(&first, "Impl", "I");
  containers.AddRef(container);
  containers.DecrementWithoutDelete(container);
  containers.Release(container);
  EXPECT_EQ(first, 1);
  EXPECT_EQ(NewFull(&second, "Impl2", "J"), container);
  EXPECT_STREQ(containers.GetSignature(container), "J");
  EXPECT_EQ(containers.GetInstance(container, Atom("Impl")), nullptr);
  EXPECT_EQ(containers.GetInstance(container, Atom("Impl2")), &second);
  containers.Release(container);
  EXPECT_EQ(first, 1);
  EXPECT_EQ(second, 1);
}

TEST_F(ContainerTest, AnObjectMayUseItsHandleWhileItEnds) {
  struct Object {
    _t_ZEVContainerInterface* containers;
    ZEVContainer* handle = nullptr;
    int ends = 0;
  };
  Object objects[2] = {{&containers}, {&containers}};
  for (int round = 0; round < 2; ++round) {
    for (Object& object : objects) {
      const auto end = [](void* ended) {
        auto* self = static_cast<Object*>(ended);
        if (self->ends++ > 3) return;
        self->containers->AddRef(self->handle);
        self->containers->Release(self->handle);
      };
      containers.NewFullContainer(&object.handle, &object, Atom("Impl"), end, Atom("I"));
    }
    EXPECT_NE(objects[0].handle, objects[1].handle);
    for (Object& object : objects) containers.Release(object.handle);
    for (const Object& object : objects) EXPECT_EQ(object.ends, round + 1);
  }
}

TEST_F(ContainerTest, ACloneKeepsItsSource) {
  int ends = 0;
  ZEVContainer* source = NewFull(&ends, "Impl", "I");
  ZEVContainer* clone = nullptr;
  EXPECT_EQ(containers.CloneContainer(&clone, source), nullptr);
  containers.AddRef(clone);
  containers.Release(source);
  EXPECT_EQ(ends, 0);
  EXPECT_EQ(containers.GetInstance(clone, Atom("Impl")), &ends);
  EXPECT_STREQ(containers.GetSignature(clone), "I");
  containers.Release(clone);
  EXPECT_EQ(ends, 1);
}

TEST(LateContainer, IsLeftAlone) {
  HostHeap heap;
  ZEVGetProcAddress* find = ZEVInitialize(HostHeap::Allocate, HostHeap::Free, nullptr);
  const auto containers = Fetch<_t_ZEVContainerInterface>(find);
  ZEVContainer* container = nullptr;
  EXPECT_EQ(containers.NewContainer(&container), nullptr);
  containers.AddRef(container);
  ZEVTerminate();
  containers.Release(container);
  ZEVInitialize(nullptr, nullptr, nullptr);
  containers.Release(container);
  ZEVTerminate();
}

}  // namespace
}  // namespace binder
