/*
 * Tests how fonts, their list and their stored values behave together: the order of preference in
 * searches, what a copy shares, the deletion of a component and the sorting of instances. The
 * fixture registers the makers that the dictionary lookups need and deletes the remaining fonts at
 * the end, so a test needn't free what it creates.
 */
#include "font_dict.h"

#include <gtest/gtest.h>

#include "font_list.h"

namespace kerjet {
namespace {

class FontDictionary : public testing::Test {
 protected:
  FontDictionary() {
    systemFontContext = &system;
    SetFieldValueMakers();
  }
  ~FontDictionary() override {
    // Runs before the contexts are destroyed, as members outlive the destructor's body, and the
    // fonts point to them.
    DeleteAllFonts();
    systemFontContext = nullptr;
  }

  KJFontDict* NewFont(KJFontContext& context, FontStatus status = FontStatus::Genuine) {
    FontRecord record;
    record.technology = Technology::Type1;
    // The constructor enters the font in the font list, through which DeleteAllFonts finds it.
    auto* font = new KJFontDict(&context, &record);
    font->SetFontName(InternString("Sample"));
    font->findOrFauxStatus = status;
    return font;
  }

  KJFontContext system{KJContextSystem}, local{KJContextLocalFolders}, other{KJContextLocalFolders};
};

TEST_F(FontDictionary, SearchesPreferGenuineFontsThenTheirOwnContextThenYouth) {
  const Atom name = InternString("Sample");
  KJFontDict* older = NewFont(local);
  // Listed from best to worst for a search in the local context. Being genuine counts 2 and being
  // in that context counts 1, so the ranks are 3, 3, 2, 1 and 0. The two fonts of rank 3 differ by
  // age alone, and the younger comes first.
  KJFontDict* best[] = {NewFont(local), older, NewFont(system), NewFont(local, FontStatus::Faux),
                        NewFont(system, FontStatus::Substitute)};
  NewFont(other);
  EXPECT_EQ(FindFontByName(nullptr, name), best[2]);
  EXPECT_EQ(FindFontByName(&local, name, {Technology::CID}), nullptr);
  for (KJFontDict* font : best) {
    EXPECT_EQ(FindFontByName(&local, name), font);
    EXPECT_EQ(FindFontByPredicate(&local, [](auto&) { return true; }), font);
    EXPECT_EQ(FindFontByName(&local, name, {.genuineOnly = true}),
              font->IsGenuine() ? font : nullptr);
    // Takes the winner out of the race, so the next round must find the next font.
    font->Set(kFontUnusable);
  }
  EXPECT_EQ(FindFontByName(&local, name), nullptr);
}

TEST_F(FontDictionary, ACopySharesValuesButOwnsItsPolicy) {
  KJFontDict* source = NewFont(local);
  const int32_t steps[] = {9, 10, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  source->SetPolicy(&policy);
  // Requested before the copy is made, so there is a stored value to share.
  const Ref<DictVal> value = source->GetDictVal(key::technology);

  auto* copy = new KJFontDict(&other, *source);
  delete source;
  EXPECT_EQ(copy->GetDictVal(key::technology), value);
  EXPECT_EQ((*copy->GetPolicy(false))[1], 10);
  EXPECT_EQ(FindFontByName(&other, InternString("Sample")), copy);
}

TEST_F(FontDictionary, NoFontKeepsADeletedComponent) {
  KJFontDict *whole = NewFont(local), *part = NewFont(local);
  whole->componentFonts = {part};
  // This request stores the list, so the check below also shows that the deletion dropped the
  // stored one.
  ASSERT_TRUE(whole->GetDictVal(key::OKZComponentDicts));
  delete part;
  EXPECT_EQ(whole->GetDictVal(key::OKZComponentDicts)->As<const void*>()[0], nullptr);
}

TEST_F(FontDictionary, InstalledInstancesStayInOrder) {
  KJFontDict* font = NewFont(local);
  font->axisCount = 2;
  EXPECT_FALSE(font->ParseDesignVector("1_2_3_"));
  for (const char* name : {"400_600_", "-1.5_SB_7_inf", "400_300_"}) {
    font->AddInstalledInstance(font->ParseDesignVector(name).value(), name);
  }
  // The 6 is a plain count, 3 instances times 2 axes, and the coordinates are 16.16 numbers, where
  // -1.5 is -0x18000.
  EXPECT_EQ(font->Get<FixedArrayObj>(key::installedmminstances)->items,
            (Vector<Fixed>{6, -0x18000, 7 << 16, 400 << 16, 300 << 16, 400 << 16, 600 << 16}));
  EXPECT_EQ(font->Get<AtomArrayObj>(key::installedmminstancenames)->items[1].view(), "400 300 ");
}

}  // namespace
}  // namespace kerjet
