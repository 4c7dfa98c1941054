// Pallix runs an SQL script on a database file and prints the rows of its last statement.

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <new>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "database.h"
#include "dialogs.h"
#include "heap.h"
#include "lexer.h"
#include "query.h"
#include "standard_streams.h"
#include "string_formats.h"

namespace {

using namespace krv;

constexpr const char* kUsage =
    R"(Pallix runs an SQL script on a database file and prints the rows of its last statement.

  Pallix [--password-file FILE] [--repair] DATABASE [SCRIPT]

  DATABASE              is created when there is no such file and the script makes tables
  SCRIPT                a file of SQL statements; without it they come from standard input
  --password-file FILE  the database's password is the first line of this file; without it you are
                        asked when one is needed. A new DATABASE is encrypted with it; one without a
                        password stays readable: copy its tables into a new one
  --repair              repairs the database first, whether it asks for that or not; it does after a
                        program was killed while it wrote. Nobody else may use it meanwhile. No
                        script is needed then. Where data is lost, Pallix ends with 1

The first line of the output has the names of the fields; then each row is a line, its values
separated by |, those that are NULL as <null>. Statements that change or copy data say how many rows
they affected. Other programs may use the database at the same time.

The SQL dialect is described in sql.md, in docs/ or, installed, in share/doc/Quennel/docs/.
)";

struct Options {
  std::string database;
  std::string script;  // empty: standard input
  std::optional<std::string> passwordFile;
  bool repair = false;
};

// The words on the command line can't be understood.
struct UsageError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

Options ParseOptions(const std::vector<std::string>& words) {
  Options options;
  std::vector<std::string> names;
  for (size_t i = 0; i < words.size(); ++i) {
    if (words[i] == "--password-file") {
      if (++i == words.size()) throw UsageError("--password-file needs a FILE");
      options.passwordFile = words[i];
    } else if (words[i] == "--repair") {
      options.repair = true;
    } else if (words[i].starts_with('-')) {  // a file of such a name is "./-name"
      throw UsageError("There is no option '" + words[i] + "'");
    } else {
      names.push_back(words[i]);
    }
  }
  if (names.empty()) throw UsageError("The DATABASE is missing");
  if (names.size() > 2) {
    throw UsageError("'" + names[2] + "' is one word too many");
  }
  options.database = names[0];
  if (names.size() == 2) options.script = names[1];
  return options;
}

// A terminal passes on the beginning of a long line, and drops the rest.
void CheckTypedLines(const std::string& text) {
  constexpr size_t kLongest = 4095;
  size_t line = 1;
  for (size_t start = 0, end; start < text.size(); start = end + 1, ++line) {
    end = std::min(text.find('\n', start), text.size());
    if (end - start < kLongest) continue;
    throw std::runtime_error("Line " + std::to_string(line) +
                             " is too long for a terminal, which has dropped its end. Nothing was "
                             "done: put the script into a file, and name that behind the DATABASE");
  }
}

std::string ReadAll(std::FILE* file, const std::string& name) {
  std::string text;
  struct stat status;
  if (fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode))
    text.reserve(static_cast<size_t>(status.st_size) + 1);
  char part[1 << 16];
  // A short read is the end of the input. Reading on would make a user type the end of file twice.
  for (size_t count = sizeof part; count == sizeof part;) {
    count = std::fread(part, 1, sizeof part, file);
    text.append(part, count);
  }
  if (std::ferror(file)) throw std::runtime_error("Cannot read '" + name + "'");
  if (isatty(fileno(file))) CheckTypedLines(text);
  if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);                // byte order mark
  if (const size_t zero = text.find('\0'); zero != std::string::npos) {  // C strings end at a zero
    const auto line =
        1 + std::count(text.begin(), text.begin() + static_cast<ptrdiff_t>(zero), '\n');
    throw std::runtime_error("Line " + std::to_string(line) + " of '" + name +
                             "' has a zero: it is no text");
  }
  return text;
}

std::string ReadFile(const std::string& name) {
  std::FILE* const file = std::fopen(name.c_str(), "rb");
  if (!file) throw std::runtime_error("Cannot open '" + name + "': " + std::strerror(errno));
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> closer(file, std::fclose);
  return ReadAll(file, name);
}

bool HasStatements(const std::string& script) { return TKRVLexer(script, nullptr).NextCommand(); }

// Whether a script makes tables: without any, a new database is of no use to it, and the name of
// the file is probably mistyped.
bool MakesTables(const std::string& script) {
  TKRVLexer lexer(script, nullptr);
  while (lexer.NextCommand()) {
    TToken token;
    lexer.GetCurrentToken(token);
    if (IsReservedWord(token, Keyword::Create)) return true;
    if (IsReservedWord(token, Keyword::Insert)) continue;
    while (lexer.GetNextToken(token)) {
      if (IsReservedWord(token, Keyword::Into)) return true;
    }
  }
  return false;
}

// Deletes the new database after a script that has failed, so that a typing error leaves no file.
// Another program may have made tables in it by now: it stays then.
void DeleteWhenEmpty(TKRVDatabase& database) {
  try {
    database.Close();
    database.Exclusive = true;
    database.Open();
    if (database.GetTablesList().empty()) std::filesystem::remove(database.DatabaseFileName());
  } catch (const std::exception&) {
    // Another program uses the database: it stays.
  }
}

void AppendValue(const TField& field, std::string& text) {
  const TKRVVariant value = field.GetValue();
  if (value.IsNull()) {
    text += "<null>";
  } else if (value.DataType() == BaseType::Blob || value.DataType() >= BaseType::Bytes) {
    const auto bytes = value.Data();
    text += EncodeToFormat({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, kFormatHex);
  } else {
    text += value.GetAsString();
  }
}

void PrintRows(TKRVQuery& query) {
  std::string text;
  const auto flushOver = [&text](size_t size) {
    if (text.size() <= size) return;
    std::fwrite(text.data(), 1, text.size(), stdout);
    text.clear();
  };
  for (const auto& field : query.Fields()) {
    if (field != query.Fields().front()) text += '|';
    text += field->FieldName;
  }
  text += '\n';
  for (query.First(); !query.Eof(); query.Next()) {
    for (const auto& field : query.Fields()) {
      if (field != query.Fields().front()) text += '|';
      AppendValue(*field, text);
    }
    text += '\n';
    flushOver(1 << 16);
  }
  flushOver(0);
}

std::string TextOf(const std::exception& error) {
  return dynamic_cast<const std::bad_alloc*>(&error) ? "There is not enough memory" : error.what();
}

// Returns whether the last statement gave rows. An error's message tells how far the script came.
bool RunScript(TKRVQuery& query, const TKRVDatabase& database) {
  const auto printNotes = [&query] {
    for (const std::string& note : query.Notes()) std::fprintf(stderr, "%s\n", note.c_str());
  };
  try {
    const bool hasRows = query.Run();
    printNotes();
    return hasRows;
  } catch (const std::exception& error) {
    printNotes();
    const int32_t line = query.FailedLine();
    if (line <= 1) throw;
    throw std::runtime_error(
        TextOf(error) + "\nThe statement on line " + std::to_string(line) + " failed; " +
        (database.InTransaction() ? "its transaction is undone" : "those before it are done"));
  }
}

// Returns false when the repair lost data, after a message that says which.
bool Repair(TKRVDatabase& database) {
  database.Close();
  std::string errors;
  const bool isRepaired = database.RepairDatabase(errors);
  if (!isRepaired) throw std::runtime_error("Cannot repair the database. " + errors);
  if (!errors.empty()) Dialogs().ShowMessage(errors);
  database.Open();
  return errors.empty();
}

// Repairs the file if the user has `wanted` it, or if it needs that and the user agrees. Returns
// false when the repair couldn't save all data.
bool Open(TKRVDatabase& database, bool wanted) {
  bool isNeeded = false;
  database.OnNeedRepair = [&](TKRVDatabase&, bool&) {
    isNeeded = true;
    wanted = wanted || Dialogs().Confirm(database.RepairQuestion());
  };
  try {
    database.Open();
  } catch (const std::exception&) {
    if (!wanted) throw;  // a repair may succeed where Open fails
  }
  database.OnNeedRepair = nullptr;
  const bool isWhole = !wanted || Repair(database);
  if (wanted)
    std::fputs(isNeeded ? "The database is repaired. Its last transaction may be half applied.\n"
                        : "The database is repaired.\n",
               stderr);
  else if (isNeeded)
    std::fputs("The database is used as it is; --repair repairs it.\n", stderr);
  return isWhole;
}

// `isNew`: the file was made for the script.
void RunAndPrint(const std::string& script, TKRVDatabase& database, bool isNew) {
  TKRVQuery query;
  query.SetDatabaseName(database.DatabaseName());
  query.ParamCheck = false;  // a script has no parameters
  query.SetSQL(script);
  bool hasRows = false;
  try {
    hasRows = RunScript(query, database);
  } catch (...) {
    if (isNew) DeleteWhenEmpty(database);
    throw;
  }
  if (hasRows && !query.IsResultStored()) {
    PrintRows(query);
  } else {
    std::printf("RowsAffected: %lld\n", static_cast<long long>(query.RowsAffected()));
  }
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
    throw std::runtime_error(std::string("Cannot write the result: ") + std::strerror(errno));
  }
  if (database.InTransaction()) {
    throw std::runtime_error(
        "The script ended without a COMMIT: what it changed since START TRANSACTION is undone");
  }
}

struct OpenedFile {
  bool isNew, isWhole;
};

// Tries again when the file vanishes before it is open: another program may delete a new database
// that it left empty.
OpenedFile OpenOrCreate(TKRVDatabase& database, const std::string& file, const std::string& script,
                        bool repair) {
  constexpr int kMostTries = 10;
  for (int tries = 1;; ++tries) {
    // Setting the name looks for the file. If it appears later, CreateDatabase doesn't replace it.
    database.SetDatabaseFileName({});
    database.SetDatabaseFileName(file);
    const bool isNew = !std::filesystem::exists(file);
    if (isNew && !MakesTables(script))
      throw std::runtime_error("There is no file '" + file +
                               "', and the script makes no tables for a new one");
    if (isNew) database.CreateDatabase();
    try {
      return {isNew, Open(database, repair)};
    } catch (const std::exception&) {
      if (std::filesystem::exists(file) || tries == kMostTries) throw;
    }
  }
}

std::string ReadScript(const Options& options) {
  if (!options.script.empty()) return ReadFile(options.script);
  if (isatty(STDIN_FILENO)) {
    if (options.repair) return {};
    std::fputs("Type SQL statements. Ctrl-D on a new line runs them.\n", stderr);
  }
  return ReadAll(stdin, "standard input");
}

void Run(const Options& options) {
  SetDialogs(MakeTerminalDialogs());
  const std::string script = ReadScript(options);

  TKRVDatabase database;
  database.SetDatabaseName("Pallix");
  database.MultiUser = true;
  if (options.passwordFile) {
    const std::string text = ReadFile(*options.passwordFile);
    database.Settings.Password.Text = text.substr(0, text.find_first_of("\r\n"));
  }
  const auto [isNew, isWhole] = OpenOrCreate(database, options.database, script, options.repair);
  if (options.passwordFile && database.Settings.Password.Text.empty())
    std::fputs("The database has no password: everybody can read it.\n", stderr);
  if (!options.repair || HasStatements(script)) RunAndPrint(script, database, isNew);
  if (!isWhole) throw std::runtime_error("The repair could not save all data");
}

}  // namespace

int main(int count, char** words) {
  platform::OccupyStandardStreams();
  PrepareHeap();
  const std::vector<std::string> arguments(words + 1, words + count);
  const bool wantsHelp = std::ranges::count(arguments, "--help") != 0;
  if (wantsHelp || arguments.empty()) {
    std::fputs(kUsage, wantsHelp ? stdout : stderr);
    return wantsHelp ? 0 : 2;
  }
  try {
    Run(ParseOptions(arguments));
    return 0;
  } catch (const UsageError& error) {
    std::fprintf(stderr, "%s. Pallix --help tells more.\n", error.what());
    return 2;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", TextOf(error).c_str());
    return 1;
  }
}
