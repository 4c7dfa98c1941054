// Runs the program as its users do.

#include <embedded/sql_md.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <string_view>

namespace {

struct Outcome {
  int status;
  std::string output;  // and errors
};

class Pallix : public testing::Test {
 protected:
  void SetUp() override {
    folder_ = std::filesystem::temp_directory_path() / ("pallix_test_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder_);
  }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  std::string Path(const std::string& name) const { return folder_ / name; }
  std::string Write(const std::string& name, const std::string& text) const {
    std::ofstream(Path(name)) << text;
    return Path(name);
  }

  // A running Pallix. It has no terminal, so that nobody can be asked.
  FILE* Start(const std::string& arguments, const std::string& script) {
    const std::string input = Write("script" + std::to_string(++scripts_), script);
    return popen(("setsid -w " PROGRAM " " + arguments + " < " + input + " 2>&1").c_str(), "r");
  }
  static Outcome Finish(FILE* program) {
    Outcome outcome;
    for (int c; (c = std::fgetc(program)) != EOF;) outcome.output += static_cast<char>(c);
    const int status = pclose(program);
    outcome.status = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return outcome;
  }
  Outcome Run(const std::string& arguments, const std::string& script) {
    return Finish(Start(arguments, script));
  }
  // Runs Pallix at a terminal at which a user types `text`, and returns what it prints.
  static Outcome Type(const std::string& arguments, const std::string& text) {
    const int user = posix_openpt(O_RDWR | O_NOCTTY);
    grantpt(user);
    unlockpt(user);
    const std::string terminal = ptsname(user);
    FILE* const program =
        popen(("setsid -w " PROGRAM " " + arguments + " < " + terminal + " 2>&1").c_str(), "r");
    const int line = open(terminal.c_str(), O_RDWR | O_NOCTTY);
    termios silent;
    tcgetattr(line, &silent);
    silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    tcsetattr(line, TCSANOW, &silent);
    for (std::string_view rest = text; !rest.empty();)
      rest.remove_prefix(
          static_cast<size_t>(std::max<ssize_t>(write(user, rest.data(), rest.size()), 0)));
    Outcome outcome = Finish(program);
    close(line);
    close(user);
    return outcome;
  }

 private:
  std::filesystem::path folder_;
  int scripts_ = 0;
};

TEST_F(Pallix, PrintsTheRowsOfTheLastStatement) {
  const std::string file = Path("a.krv");
  Outcome run =
      Run(file,
          "CREATE TABLE t (id INTEGER PRIMARY KEY, name VARCHAR(20), price MONEY, b BYTES(2));"
          "INSERT INTO t (id, name, price) VALUES (1, 'Käse', 2.5);"
          "INSERT INTO t (id, name) VALUES (2, NULL);");
  EXPECT_EQ(run.output, "RowsAffected: 2\n");
  EXPECT_EQ(run.status, 0);
  run = Run(file, "SELECT * FROM t ORDER BY id");
  EXPECT_EQ(run.output, "id|name|price|b\n1|Käse|2.5|<null>\n2|<null>|<null>|<null>\n");
  run = Run(file,
            "CREATE TABLE w (name WIDESTRING(20), code VARCHAR(9)); INSERT INTO w VALUES "
            "('Stanisław', 'ü'); SELECT * FROM w WHERE name = 'Stanisław' AND code = 'ü'");
  EXPECT_EQ(run.output, "name|code\nStanisław|ü\n");
  run = Run(file, "INSERT INTO w (code) VALUES ('Łódź')");
  EXPECT_NE(run.output.find("cannot hold the character 'Ł'"), std::string::npos) << run.output;
  run = Run(file, "SELECT * INTO copy FROM t");
  EXPECT_EQ(run.output, "RowsAffected: 2\n");
  run = Run(file,
            "CREATE TABLE z (b BLOB BLOBCOMPRESSIONALGORITHM ZLIP, c BLOB "
            "BLOBCOMPRESSIONALGORITHM NONE)");
  EXPECT_EQ(run.output,
            "Line 1: column 'b' is made without BLOBCOMPRESSIONALGORITHM ZLIP, which has "
            "no effect here\nRowsAffected: 0\n");
  // UTF-8 also works in the names of other files.
  const std::string other = Path("Łódź.krv");
  run = Run(other, "CREATE TABLE o (n VARCHAR(9)); INSERT INTO o VALUES ('one'); SELECT * FROM o");
  run = Run(file,
            "DELETE FROM \"" + other + "\".o WHERE n <> 'one'; SELECT * FROM \"" + other + "\".o");
  EXPECT_EQ(run.output, "n\none\n");
  run = Run(file + " " + Write("query.sql", "SELECT id FROM t WHERE id > 5"), "");
  EXPECT_EQ(run.output, "id\n");
}

TEST_F(Pallix, ReportsErrors) {
  Run(Path("a.krv"),
      "\xEF\xBB\xBF"
      "CREATE TABLE t (a VARCHAR(5))");
  const Outcome unknown = Run(Path("a.krv"), "SELECT * FROM nothing");
  EXPECT_EQ(unknown.status, 1);
  EXPECT_NE(unknown.output.find(" - Native error: "), std::string::npos) << unknown.output;
  const Outcome second = Run(Path("a.krv"), "SELECT * FROM t;\n\nSELECT * FROM nothing");
  EXPECT_NE(second.output.find("on line 3 failed"), std::string::npos) << second.output;
  EXPECT_EQ(Run(Path("a.krv"), "INSERT INTO t VALUES ('\xFF')").status, 1);
  EXPECT_EQ(Run(Path("no/folder.krv"), "CREATE TABLE t (a INTEGER)").status, 1);
  EXPECT_EQ(Run(Path("b.krv"), "INSERT INTO t VALUES ('x'); SELECT * FROM t").status, 1);
  EXPECT_FALSE(std::filesystem::exists(Path("b.krv"))) << "the name is probably mistyped";
  for (const char* script : {"CREATE TABLE t (a INTEGER); SELEC a FROM t", "CREATE TABLE t (a)"}) {
    EXPECT_EQ(Run(Path("b.krv"), script).status, 1);
    EXPECT_FALSE(std::filesystem::exists(Path("b.krv"))) << script;
  }
  const Outcome open = Run(Path("a.krv"), "START TRANSACTION; INSERT INTO t VALUES ('x')");
  EXPECT_EQ(open.status, 1) << "nothing was stored";
  EXPECT_EQ(Run("", "").status, 2);
  EXPECT_EQ(Run("-h", "CREATE TABLE t (a INTEGER)").status, 2) << "no file of that name";
  const Outcome mistyped = Run("--password secret " + Path("a.krv"), "");
  EXPECT_EQ(mistyped.status, 2);
  EXPECT_EQ(mistyped.output, "There is no option '--password'. Pallix --help tells more.\n");
}

// Some services start their programs with closed standard streams.
TEST_F(Pallix, KeepsItsOutputOutOfTheDatabaseWhenThereIsNowhereToWrite) {
  const std::string file = Path("a.krv");
  Run(file, "CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (7)");
  const std::string query = Write("query.sql", "SELECT a FROM t");
  for (const char* streams : {">&- 2>/dev/null", ">&- 2>&-", "<&- >&- 2>/dev/null"}) {
    const std::string command = PROGRAM " " + file + " " + query + " " + streams;
    EXPECT_NE(std::system(command.c_str()), 0) << streams;
    EXPECT_EQ(Run(file, "SELECT a FROM t").output, "a\n7\n") << streams;
  }
}

TEST_F(Pallix, KeepsAPassword) {
  const std::string file = Path("secret.krv");
  const std::string password = "--password-file " + Write("password", "Tür und Tor\n") + " ";
  Run(password + file, "CREATE TABLE t (a INTEGER); INSERT INTO t (a) VALUES (7);");
  EXPECT_EQ(Run(password + file, "SELECT a FROM t").output, "a\n7\n");
  const Outcome refused = Run(file, "SELECT a FROM t");
  EXPECT_EQ(refused.status, 1);
  EXPECT_NE(refused.output.find("30445"), std::string::npos) << refused.output;

  const std::string open = Path("open.krv");
  Run(open, "CREATE TABLE t (a INTEGER); INSERT INTO t (a) VALUES (7);");
  EXPECT_EQ(Run(password + open, "SELECT a FROM t").output,
            "The database has no password: everybody can read it.\na\n7\n");
}

TEST_F(Pallix, WorksOnAFileBesideOthers) {
  const std::string file = Path("shared.krv");
  constexpr int kPrograms = 3, kRows = 20;
  Run(file, "CREATE TABLE log (id AUTOINC PRIMARY KEY, who INTEGER)");
  FILE* programs[kPrograms];
  for (int who = 0; who < kPrograms; ++who) {
    std::string script;
    for (int i = 0; i < kRows; ++i) {
      script += "INSERT INTO log (who) VALUES (" + std::to_string(who) + ");\n";
    }
    programs[who] = Start(file, script);
  }
  for (FILE* program : programs) EXPECT_EQ(Finish(program).output, "RowsAffected: 20\n");
  EXPECT_EQ(Run(file, "SELECT who, COUNT(*) AS n FROM log GROUP BY who").output,
            "who|n\n0|20\n1|20\n2|20\n");
  EXPECT_EQ(Run(file, "SELECT MIN(id) AS a, MAX(id) AS b FROM log").output, "a|b\n1|60\n");
}

// The mark in the file's header that a process leaves when it is killed while it writes.
TEST_F(Pallix, SaysThatAFileWasNotClosedWhenNobodyCanBeAsked) {
  const std::string file = Path("a.krv");
  Run(file, "CREATE TABLE t (id INTEGER); INSERT INTO t VALUES (7);");
  std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(42).put(1);
  const Outcome run = Run(file, "SELECT id FROM t;");
  EXPECT_NE(run.output.find("not correctly closed"), std::string::npos) << run.output;
  EXPECT_NE(run.output.find("7"), std::string::npos) << run.output;

  EXPECT_EQ(Run("--repair " + file, "SELECT id FROM t;").output,
            "The database is repaired. Its last transaction may be half applied.\nid\n7\n");
  EXPECT_EQ(Run(file, "SELECT id FROM t;").output, "id\n7\n");
  // Only that mark makes Pallix offer a repair; --repair also works without it.
  EXPECT_EQ(Run("--repair " + file, "SELECT id FROM t;").output,
            "The database is repaired.\nid\n7\n");
  const Outcome alone = Run("--repair " + file, "");
  EXPECT_EQ(alone.output, "The database is repaired.\n");
  EXPECT_EQ(alone.status, 0);
}

TEST_F(Pallix, FailsWhenARepairLosesATable) {
  const std::string file = Path("a.krv");
  Run(file, "CREATE TABLE t (id INTEGER); CREATE TABLE lost (id INTEGER)");
  std::string bytes;
  {
    std::ifstream stream(file, std::ios::binary);
    bytes.assign(std::istreambuf_iterator<char>(stream), {});
  }
  // Finds the page with the definitions of one table.
  constexpr size_t kFirstPage = 380, kPageSize = 4096, kType = 8, kHeader = 40;
  constexpr char kDefinitions = 8;
  size_t page = kFirstPage;
  while (page < bytes.size() && bytes[page + kType] != kDefinitions) page += kPageSize;
  ASSERT_LT(page, bytes.size());
  std::fstream(file, std::ios::in | std::ios::out | std::ios::binary)
          .seekp(static_cast<std::streamoff>(page + kHeader))
      << std::string(200, '\xFF');
  for (const char* script : {"", "CREATE TABLE other (id INTEGER)"}) {
    Write("copy", "");
    std::filesystem::copy_file(file, Path("copy"),
                               std::filesystem::copy_options::overwrite_existing);
    const Outcome run = Run("--repair " + Path("copy"), script);
    EXPECT_EQ(run.status, 1) << run.output;
    EXPECT_NE(run.output.find("could not save all data"), std::string::npos) << run.output;
  }
}

// A statement whose condition is cut off could delete other rows.
TEST_F(Pallix, RunsNothingOfALineThatATerminalHasCut) {
  const std::string file = Path("a.krv");
  Run(file, "CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (7)");
  std::string condition = "a <> 7";
  while (condition.size() < 11000) condition += " AND a > 0";
  const Outcome cut = Type(file, "DELETE FROM t WHERE a > 0 AND\n" + condition + "\n\4");
  EXPECT_EQ(cut.status, 1);
  EXPECT_NE(cut.output.find("Line 2 is too long"), std::string::npos) << cut.output;
  EXPECT_NE(Type(file, "SELECT a\nFROM t\n\4").output.find("a\n7\n"), std::string::npos);
}

TEST_F(Pallix, RepairsAtATerminalWithoutAskingForAScript) {
  const std::string file = Path("a.krv");
  Run(file, "CREATE TABLE t (a INTEGER)");
  EXPECT_EQ(Type("--repair " + file, "").output, "The database is repaired.\n");
}

TEST_F(Pallix, SaysThatAShortFileIsNoDatabase) {
  for (const char* content : {"", "milk, eggs"}) {
    const Outcome run = Run(Write("list.txt", content), "SELECT * FROM t");
    EXPECT_EQ(run.status, 1);
    EXPECT_NE(run.output.find("list.txt' is not a database"), std::string::npos) << run.output;
  }
  const Outcome zeros = Run(Write("zeros", std::string(5000, '\0')), "SELECT * FROM t");
  EXPECT_NE(zeros.output.find("Found signature: '................', expected: '"),
            std::string::npos)
      << zeros.output;
}

// docs/sql.md promises that its examples run in their order on one new file. The comments at the end of an
// example are the rows that it gives.
TEST_F(Pallix, RunsTheExamplesOfTheGuideToSQL) {
  constexpr std::string_view kStart = "```sql\n";
  std::string_view guide = embedded::sql_md;
  int examples = 0;
  for (size_t at; (at = guide.find(kStart)) != guide.npos; ++examples) {
    guide.remove_prefix(at + kStart.size());
    const std::string example(guide.substr(0, guide.find("```")));
    const Outcome run = Run(Path("new.krv"), example);
    EXPECT_EQ(run.status, 0) << example << run.output;
    if (const size_t comments = example.find("-- "); comments != example.npos) {
      std::istringstream output(run.output);
      std::string line, rows;
      std::getline(output, line);  // the names of the columns
      while (std::getline(output, line)) rows += "-- " + line + '\n';
      EXPECT_EQ(rows, example.substr(comments));
    }
  }
  EXPECT_GT(examples, 0);
}

}  // namespace
