/*
 * Checks that a null progress answers 0, that a client's proc gets the values passed to Update,
 * and that its release proc runs once, with the last reference.
 */
#include "test_binder.h"

namespace binder {
namespace {

TEST_F(BinderTest, ProgressAsksItsClient) {
  const auto progress = Fetch<_t_ZEVProgressInterface>(find);
  ZEVProgress* none = progress.NewNullProgress();
  EXPECT_EQ(progress.Update(none, 0.5f, 0, 0), 0);
  progress.Release(none);

  struct Client {
    int32_t answer = 0;
    float fraction = 0;
    intptr_t detail = 0;
    int ends = 0;
  } client;
  ZEVProgress* asked = progress.NewClientProgress(
      &client,
      [](void* user, float fraction, intptr_t detail, intptr_t code) {
        auto* told = static_cast<Client*>(user);
        told->fraction = fraction;
        told->detail = detail;
        return told->answer + static_cast<int32_t>(code);
      },
      [](void* user) { ++static_cast<Client*>(user)->ends; });
  // A pointer as the detail would show if the value were cut short on its way.
  EXPECT_EQ(progress.Update(asked, 0.25f, reinterpret_cast<intptr_t>(&client), 0), 0);
  EXPECT_EQ(client.fraction, 0.25f);
  EXPECT_EQ(client.detail, reinterpret_cast<intptr_t>(&client));
  // The client answers 0 + 5 = 5, which Update turns into 1.
  EXPECT_EQ(progress.Update(asked, 0.25f, 0, 5), 1);
  progress.AddRef(asked);
  progress.Release(asked);
  EXPECT_EQ(client.ends, 0);
  progress.Release(asked);
  EXPECT_EQ(client.ends, 1);
}

}  // namespace
}  // namespace binder
