// Sessions: the names that they give and keep apart, and their end.

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "database_session.h"
#include "expect_error.h"
#include "table.h"

namespace krv {
namespace {

TEST(Session, KeepsNamesApart) {
  TKRVSession first, second;
  first.SetSessionName("Work");
  EXPECT_THROW(second.SetSessionName("WORK"), EDatabaseError);
  EXPECT_EQ(FindSession("work"), &first);
  EXPECT_EQ(FindSession(""), &DefaultSession());
  EXPECT_KRV_ERROR(GetSession("none"), 20002, "Invalid session name 'none'");
  EXPECT_THROW(second.SetActive(true), EDatabaseError) << "without a name";

  TComponent form;
  auto* session = new TKRVSession(&form);
  session->SetName("Session1");
  auto* table = new TKRVTable(&form);
  session->SetAutoSessionName(true);
  EXPECT_EQ(session->SessionName(), "Session1_1");
  EXPECT_EQ(table->SessionName(), "Session1_1");
  EXPECT_EQ((new TKRVTable(&form))->SessionName(), "Session1_1");
  EXPECT_THROW(new TKRVSession(&form), EDatabaseError);

  second.SetSessionName("Main_1");
  session->SetName("Main");
  EXPECT_EQ(session->SessionName(), "Main_2") << "the other one has that name";
  table->SetInMemory(true);
  table->SetTableName("x");
  table->FieldDefs = {{.Name = "a", .DataType = ftInteger}};
  table->CreateTable();
  table->Open();
  EXPECT_THROW(session->SetName("Other"), EDatabaseError);
  EXPECT_EQ(session->Name() + " " + session->SessionName(), "Main Main_2");
  table->DeleteTable();
}

TEST(SessionDeathTest, LetsAProgramExitWhileADatabaseLives) {
  const auto leave = [] {
    alarm(20);
    const TKRVDatabase database;
    std::exit(0);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
}

TEST(Session, LeavesDatabasesOfOneNameBehind) {
  TKRVDatabase databases[2];
  TKRVSession sessions[2];
  for (int i = 0; i < 2; ++i) {
    sessions[i].SetSessionName("thread" + std::to_string(i));
    databases[i].SetSessionName(sessions[i].SessionName());
    databases[i].SetDatabaseName("Requests");
  }
}

}  // namespace
}  // namespace krv
