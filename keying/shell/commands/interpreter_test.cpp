/*
 * Runs settings scripts through the interpreter and checks the code that Evaluate returns, along
 * with the values the scripts leave in the control table. A fixture gives each test a fresh block,
 * table and interpreter, so no test sees another's settings. Beyond plain setting and reading, the
 * tests pin down how numbers are read, that written settings load again unchanged, and that an
 * error ends a script without undoing it. One test feeds in scripts meant to use up time, memory
 * or stack, and expects each to fail quickly.
 */
#include "interpreter.h"

#include <gmock/gmock.h>

#include <ctime>
#include <thread>

#include "control_text.h"

namespace kvx {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class InterpreterTest : public testing::Test {
 protected:
  InterpreterTest() { controls.ResetAll(); }

  // The order of these members matters: the table is built on the block and the interpreter on the
  // table, so each must exist before the next.
  ControlBlock block;
  ControlTable controls{block};
  Interpreter interpreter{controls};
};

// Evaluate returns the result of the last command, here getTolerance. With PixMax at 65535 the raw
// values are 257 times the written ones: 5 becomes 1285 and 10 becomes 2570. Cleanup and CleanUp
// differ only in case but are two controls, so setting one must leave the other alone.
TEST_F(InterpreterTest, CommandsSetAndGetControls) {
  const auto result = interpreter.Evaluate("setPixMax 65535\nsetTolerance 5 5 10\ngetTolerance");
  EXPECT_EQ(result.code, 0);
  EXPECT_EQ(result.text, "5 5 10");
  EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(1285, 1285, 2570));
  EXPECT_EQ(interpreter.Evaluate("setCleanup 1; setCleanUp 90; setunpublished 3").code, 0);
  EXPECT_EQ(controls.GetCleanup(), 1);
  EXPECT_EQ(controls.GetCleanUp(), 90);
}

// Tcl by itself would read 010 as octal 8 and refuse 0090. The braces keep the blanks of " 12 "
// inside the one argument.
TEST_F(InterpreterTest, NumbersAreDecimal) {
  for (const auto& [text, expected] : {std::pair{"010", 10},
                                       {"-010", -10},
                                       {"+7", 7},
                                       {"0", 0},
                                       {"-00", 0},
                                       {"0090", 90},
                                       {" 12 ", 12},
                                       {"-2147483648", INT32_MIN}}) {
    const auto result = interpreter.Evaluate(std::string("setHue {") + text + "}");
    EXPECT_EQ(result.code, 0) << result.text;
    EXPECT_EQ(controls.GetHue(), expected) << text;
  }
}

TEST_F(InterpreterTest, WrittenSettingsComeBack) {
  controls.SetPixMax(65535);
  controls.SetInnerBlackGloss(7);
  controls.SetSolidBGColor(1, 2, 3);
  controls.SetCorrection(10, 20, 30);
  controls.SetHue(-12);
  ControlBlock other;
  ControlTable read(other);
  read.ResetAll();
  EXPECT_EQ(Interpreter(read).Evaluate(WriteSettings(controls)).code, 0);
  EXPECT_EQ(WriteSettings(read), WriteSettings(controls));
  // Equal text shows only that both tables write alike; the raw values show what was stored, such
  // as -7 for a gloss of 7.
  EXPECT_EQ(read.GetInnerBlackGlossRaw(), -7);
  EXPECT_THAT(read.GetSolidBGColorRaw(), ElementsAre(257, 514, 771));
}

// The bad line stands between two good ones: Gate1 keeps its new 1, while Gate2 still has the 100
// that ResetAll gave it.
TEST_F(InterpreterTest, AnErrorStopsTheScriptWhereItStands) {
  const std::pair<const char*, const char*> cases[] = {
      {"setNoSuchThing 1", "invalid command name \"setNoSuchThing\""},
      {"setHue", "wrong # args"},
      {"setBackingColor 1 2", "wrong # args"},
      {"setHue blue", "expected integer but got \"blue\""},
      {"setHue 3000000000", "too large"},
      {"setHue -3000000000", "too large"},
      {"exec touch /tmp/x", "invalid command name \"exec\""},
      {"open /etc/passwd", "invalid command name \"open\""},
      {"source /etc/passwd", "invalid command name \"source\""},
      {"exit", "invalid command name \"exit\""},
  };
  for (const auto& [line, message] : cases) {
    controls.ResetAll();
    const auto result = interpreter.Evaluate(std::string("setGate1 1\n") + line + "\nsetGate2 2\n");
    EXPECT_EQ(result.code, 1) << line;
    EXPECT_THAT(result.text, HasSubstr(message));
    EXPECT_EQ(controls.GetGate1(), 1);
    EXPECT_EQ(controls.GetGate2(), 100);
  }
}

// The sum is 6, and 6 * 1.5 rounds to 9. This needs round to survive the removal of Tcl's
// commands, which spares the functions of expressions.
TEST_F(InterpreterTest, FilesMayComputeALittle) {
  const auto result = interpreter.Evaluate(
      "set sum 0\nforeach step [list 1 2 3] {incr sum $step}\n"
      "if {[llength [getLevel]] == 3} {setHue [expr {round($sum * 1.5)}]} else {error no}");
  EXPECT_EQ(result.code, 0) << result.text;
  EXPECT_EQ(controls.GetHue(), 9);
}

TEST_F(InterpreterTest, NoFileHangsOrKillsTheHost) {
  std::string doubling = "set a x\n", loops = "set a {1 2 3 4 5 6 7 8 9}\n";
  // Seven doublings give 128 letters, which still pass; the eighth brings 256 plus the variable's
  // name, more than the 256 characters a command's arguments may have.
  for (int i = 0; i < 40; ++i) doubling += "set a $a$a\n";
  // A short script with small values, but twenty nested loops over nine items would take 9 to the
  // 20th rounds.
  for (int i = 0; i < 20; ++i) loops += "foreach i $a {";
  loops.append(20, '}');
  // The 128 nines just fit into a value, but setHue gets 5000 copies in one word. It isn't among
  // the wrapped Tcl commands, so its own reading of the number must refuse it.
  std::string joined = "set a " + std::string(128, '9') + "\nsetHue ";
  for (int i = 0; i < 5000; ++i) joined += "$a";
  // The first six call commands that aren't allowed. Limits apply to words after substitution, so
  // the shift is caught although it reaches expr through a variable. The 200000 brackets are
  // within the length limit for scripts but far beyond the 2000 allowed.
  const std::string scripts[] = {"while 1 {}",
                                 "vwait x",
                                 "after 100000000",
                                 "string repeat x 2000000000",
                                 "::tcl::string::repeat x 2000000000",
                                 "binary format x2147483647x2147483647x10",
                                 "if {9**99999999} {}",
                                 "set a 1<<2000000000; expr $a",
                                 "set a {foreach b $b$b$b $a}; set b x; if 1 $a",
                                 "set a {if 1 $a}; if 1 $a",
                                 std::string(200000, '['),
                                 "incr a " + std::string(250000, '9'),
                                 joined,
                                 doubling,
                                 loops};
  Interpreter hasty(controls, std::chrono::milliseconds(100));
  for (const std::string& script : scripts) {
    // Processor time, so that waiting on a busy machine doesn't count against the two seconds.
    const std::clock_t start = std::clock();
    EXPECT_EQ(hasty.Evaluate(script).code, 1) << script.substr(0, 50);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << script.substr(0, 50);
  }
  EXPECT_EQ(hasty.Evaluate("setHue 3").code, 0) << "each file has its own time";
  // Each wait sleeps longer than the whole limit of 100 ms but takes hardly any processor time, so
  // the limit must be extended for the script to finish.
  hasty.Define("wait", "",
               [](CommandCall&) { std::this_thread::sleep_for(std::chrono::milliseconds(150)); });
  EXPECT_EQ(hasty.Evaluate("wait; setHue 4; wait; setHue 5").code, 0) << "on a busy machine";
}

// The carriage return counts as a blank to Tcl, and a final return must still give code 0.
TEST_F(InterpreterTest, RetiredSettingsAndCommentsDoNothing) {
  ControlBlock before;
  std::ranges::copy(block, before);
  EXPECT_EQ(
      interpreter.Evaluate("#\n#\tSettings\n#\nsetRed_k2 1 x\r\nsetCompositeEdges\nreturn").code,
      0);
  EXPECT_THAT(block, testing::ElementsAreArray(before));
}

}  // namespace
}  // namespace kvx
