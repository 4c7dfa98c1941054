/*
 * Sends scripts to a window that fails each of them and compares the log file with the expected
 * text to the letter, then checks how texts are quoted.
 */
#include "messenger.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "log.h"

namespace kvx {
namespace {

struct BrokenWindow : ScriptHost {
  Result Evaluate(const std::string& script) override {
    received = script;
    return {1, "no such thing"};
  }
  std::string received;
};

TEST(MessengerTest, WithoutAWindowNothingIsSent) {
  EXPECT_EQ(kvxMessenger(nullptr).Send("display %d", 23), 0);
}

TEST(MessengerTest, FailuresGoToTheLogWhileLoggingIsOn) {
  // The process id keeps runs at the same time out of each other's file.
  const std::string path = testing::TempDir() + "messenger_test.log" + std::to_string(getpid());
  std::remove(path.c_str());
  setenv("KVX_LOG_FILE", path.c_str(), 1);
  BrokenWindow window;
  const kvxMessenger messenger(&window);
  const std::string longText(5000, 'x');

  // Fails while logging is off: the log compared below must not have it.
  EXPECT_EQ(messenger.Send("lost %d", 1), 1);
  loggingEnabled = true;
  EXPECT_EQ(messenger.Send("update_progress {%s} %d\n", longText.c_str(), 100), 1);
  // Formatted a second time, the %s within this text would ask for an argument that isn't there.
  LogPrintf("%s", "100%s sure");
  loggingEnabled = false;
  unsetenv("KVX_LOG_FILE");

  EXPECT_EQ(window.received, "update_progress {" + longText + "} 100\n");
  std::ostringstream log;
  log << std::ifstream(path).rdbuf();
  EXPECT_EQ(log.str(), "Logger::kvxMessenger::bad message " + window.received +
                           " returned:no such thing  \nLogger::100%s sure  \n");
  std::remove(path.c_str());
}

TEST(MessengerTest, TextsBecomeOneWord) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "{}"},
      {"/shots/My key.txt", "{/shots/My key.txt}"},
      {"a {b} [exit] $c", "{a {b} [exit] $c}"},
      {"x} ; exit ; {", "x\\}\\ \\;\\ exit\\ \\;\\ \\{"},
      {"C:\\keys", "C:\\\\keys"},
      {"}\n", "\\}\\n"},
  };
  // In the fourth case the braces are equal in number, but one closes first, so every special
  // character gets a backslash.
  for (const auto& [text, word] : cases) EXPECT_EQ(ScriptWord(text), word);
}

}  // namespace
}  // namespace kvx
