// Small types that the parsers and the query operators share.
#pragma once

#include <cstdint>
#include <string>

namespace krv {

enum class TKRVJoinType : uint8_t { Cross, Inner, Left, Right, Full };
enum class TKRVSetOperation : uint8_t { None, Union, Except, Intersect };

// A table as statements name it.
struct TKRVTableName {
  std::string DatabaseName;  // the qualifier: a database file; empty: the query's database
  std::string TableName;
  std::string Password;  // of that file
  bool InMemory = false;

  bool operator==(const TKRVTableName&) const = default;
};

}  // namespace krv
