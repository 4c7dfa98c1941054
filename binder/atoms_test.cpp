/*
 * Tests the string procs as a client calls them: equal texts must share one address, and an atom
 * that outlives a stop must stay readable and be ignored when it is released in a later run.
 */
#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

using AtomTest = BinderTest;

TEST_F(AtomTest, EqualTextsAreOneAtom) {
  ZEVStringAtom* abc = strings.NewStringAtom("abc");
  ZEVStringAtom* again = strings.NewStringAtom("abc");
  ZEVStringAtom* upper = strings.NewStringAtom("ABC");
  ZEVStringAtom* none = strings.NewStringAtom(nullptr);
  EXPECT_EQ(abc, again);
  EXPECT_NE(abc, upper);
  EXPECT_STREQ(strings.GetCString(abc), "abc");
  EXPECT_STREQ(strings.GetCString(none), "");
  EXPECT_EQ(strings.GetCString(nullptr), nullptr);
  strings.AddRef(upper);
  // One release for each reference: abc and again are the same atom with a count of 2, and upper
  // has 2 from its making and AddRef.
  for (ZEVStringAtom* atom : {abc, again, upper, upper, none}) strings.DeleteStringAtom(atom);
}

TEST(AtomLeak, IsReportedOnceAndLateReleasesAreHarmless) {
  reports.clear();
  HostHeap heap;
  ZEVGetProcAddress* find = ZEVInitialize(HostHeap::Allocate, HostHeap::Free, Record);
  const auto strings = Fetch<_t_ZEVStringInterface>(find);
  const auto errors = Fetch<_t_ZEVErrorInterface>(find);
  const auto memory = Fetch<_t_ZEVMemoryInterface>(find);
  ZEVStringAtom* atom = strings.NewStringAtom("left");
  ZEVError* error = errors.NewError("left too", "test", 0, nullptr, nullptr);
  void* block = memory.Alloc(10);
  ZEVTerminate();
  // The error's text comes first because Stop ends errors before atoms. The plain block isn't
  // reported.
  EXPECT_EQ(reports, (Texts{"left too", "string memory leak"}));

  EXPECT_STREQ(strings.GetCString(atom), "left");
  EXPECT_EQ(strings.NewStringAtom("new"), nullptr);
  ZEVInitialize(nullptr, nullptr, Record);
  ZEVStringAtom* next = strings.NewStringAtom("left");
  EXPECT_NE(next, atom);
  // The old atom's count falls from 1 to 0, but its session isn't the current one, so DropAtom
  // returns before it touches the table, where next now has the same text.
  strings.DeleteStringAtom(atom);
  errors.Release(error);
  memory.Free(block);
  EXPECT_EQ(strings.NewStringAtom("left"), next);
  strings.DeleteStringAtom(next);
  strings.DeleteStringAtom(next);
  ZEVTerminate();
  EXPECT_EQ(reports.size(), 2u);
}

// Names in great number, made and dropped in another order.
TEST_F(BinderTest, AMillionAtomsStayQuick) {
  constexpr int kAtoms = 1 << 20;
  std::vector<ZEVStringAtom*> atoms;
  for (int i = 0; i < kAtoms; ++i)
    atoms.push_back(strings.NewStringAtom(std::to_string(i).c_str()));
  for (const int odd : {1, 0})
    for (int i = 0; i < kAtoms; ++i) {
      if (i % 2 != odd) continue;
      // The look-up raises the count from 1 to 2, hence two releases; the second takes the atom
      // out of the table.
      ASSERT_EQ(strings.NewStringAtom(std::to_string(i).c_str()), atoms[i]);
      strings.DeleteStringAtom(atoms[i]);
      strings.DeleteStringAtom(atoms[i]);
    }
}

}  // namespace
}  // namespace binder
