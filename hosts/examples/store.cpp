// store FILE: writes down a sale in a database file, and prints how often each thing was sold.
#include <korvel/query.h>
#include <korvel/table.h>

#include <cstdio>
#include <filesystem>

int main(int argc, char** argv) {
  if (argc != 2) return std::fputs("usage: store FILE\n", stderr), 2;
  try {
    krv::TKRVDatabase database;
    database.SetDatabaseName("shop");  // tables and queries find it by this name
    database.SetDatabaseFileName(argv[1]);
    database.MultiUser = true;  // other programs may use the file, too
    if (!std::filesystem::exists(argv[1])) database.CreateDatabase();
    database.Open();

    krv::TKRVQuery query;
    query.SetDatabaseName("shop");
    // If several programs start at once, only one makes the table.
    query.SetSQL("CREATE TABLE IF NOT EXISTS Sales (Thing VARCHAR(30) NOT NULL, Price CURRENCY)");
    query.ExecSQL();

    krv::TKRVTable sales;
    sales.SetDatabaseName("shop");
    sales.SetTableName("Sales");
    database.StartTransaction();  // both sales or, after an error, none
    sales.Open();
    sales.AppendRecord({"Käse", 4.5});
    sales.Append();
    sales.FieldByName("Thing").SetAsString("Crème brûlée");
    sales.FieldByName("Price").SetAsFloat(6.9);
    sales.Post();
    database.Commit();

    query.SetSQL("SELECT Thing, COUNT(*) AS Sold FROM Sales WHERE Price > :Least GROUP BY Thing");
    query.Params.ParamByName("Least").SetValue(1);
    for (query.Open(); !query.Eof(); query.Next()) {
      std::printf("%s: %d\n", query.FieldByName("Thing").AsString().c_str(),
                  query.FieldByName("Sold").AsInteger());
    }
    return 0;
  } catch (const std::exception& error) {  // also says what the database refused, and why
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
