// For tests: EXPECT_KRV_ERROR(statement, code, text) wants the engine's exception with that number
// and a message that starts with the text.
#pragma once

#include <gtest/gtest.h>

#include <string_view>

#include "krv_exception.h"

#define EXPECT_KRV_ERROR(statement, code, text)                                    \
  try {                                                                            \
    static_cast<void>(statement);                                                  \
    ADD_FAILURE() << #statement " raises nothing";                                 \
  } catch (const krv::EKRVException& error) {                                      \
    EXPECT_EQ(error.NativeError, code) << error.what();                            \
    EXPECT_TRUE(std::string_view(error.what()).starts_with(text)) << error.what(); \
  }
