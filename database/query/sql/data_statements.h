// INSERT, UPDATE and DELETE, as data_parser.h reads them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "query_parts.h"
#include "sql_command.h"
#include "sql_query.h"

namespace krv {

// INSERT INTO … VALUES, or INSERT INTO … SELECT.
class TKRVSQLInsert final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;
  std::optional<RecursiveLock::Purpose> KeepsDatabaseFor() const override;

  TKRVTableName Table;
  std::vector<std::string> FieldNames;  // empty: the table's fields in order
  std::vector<TKRVExpression> Values;   // for VALUES
  std::unique_ptr<TKRVSQLQuery> Query;  // for SELECT

 private:
  // Returns the fields that take the values, in the order of the values.
  std::vector<size_t> FindFields(const TKRVCursor& target, size_t valueCount) const;
  void InsertValues(TKRVSQLTables& tables, TOpenTable& target);
  void InsertFrom(TOpenTable& target, TKRVLocalCursor& source);
  // `next` returns records with these columns, and null behind the last one.
  void InsertRows(TOpenTable& target, const std::vector<TKRVColumn>& columns,
                  const std::function<const std::byte*()>& next);
};

class TKRVSQLUpdate final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;
  std::optional<RecursiveLock::Purpose> KeepsDatabaseFor() const override;

  TKRVTableName Table;
  std::string Pseudonym;
  std::vector<std::string> FieldNames;
  bool HasQuotedNames = false;         // of fields, in double quotes
  std::vector<TKRVExpression> Values;  // one for each field
  TKRVExpression Condition;            // empty: all records
  // In which the records change; empty: as they are stored.
  std::vector<TKRVSortSpecification> Order;
};

class TKRVSQLDelete final : public TKRVSQLCommand {
 public:
  void Execute(TKRVSQLTables& tables) override;
  std::optional<RecursiveLock::Purpose> KeepsDatabaseFor() const override;

  TKRVTableName Table;
  std::string Pseudonym;
  TKRVExpression Condition;  // empty: all records
};

}  // namespace krv
