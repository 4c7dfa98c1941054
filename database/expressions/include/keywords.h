// The reserved words of SQL.
#pragma once

#include <cstdint>
#include <string_view>

namespace krv {

// F marks function names. Without a parenthesis behind it, such a word is an ordinary name, so that
// a new function doesn't reserve a column's name. Mark every word that is only ever written with a
// parenthesis.
// clang-format off
#define KRV_KEYWORDS(X, F) \
  X(Absolute, "ABSOLUTE") X(Action, "ACTION") X(Add, "ADD") X(All, "ALL") X(Allocate, "ALLOCATE") \
  X(Alter, "ALTER") X(And, "AND") X(Any, "ANY") X(Are, "ARE") X(As, "AS") X(Asc, "ASC") \
  X(Assertion, "ASSERTION") X(At, "AT") X(Authorization, "AUTHORIZATION") F(Avg, "AVG") \
  X(Begin, "BEGIN") X(Between, "BETWEEN") X(Bit, "BIT") F(BitLength, "BIT_LENGTH") \
  X(Both, "BOTH") X(By, "BY") X(Cascade, "CASCADE") X(Cascaded, "CASCADED") X(Case, "CASE") \
  F(Cast, "CAST") X(Catalog, "CATALOG") X(Char, "CHAR") X(Character, "CHARACTER") \
  F(CharLength, "CHAR_LENGTH") F(CharacterLength, "CHARACTER_LENGTH") X(Check, "CHECK") \
  X(Close, "CLOSE") F(Coalesce, "COALESCE") X(Collate, "COLLATE") X(Collation, "COLLATION") \
  X(Column, "COLUMN") X(Commit, "COMMIT") X(Connect, "CONNECT") X(Connection, "CONNECTION") \
  X(Constraint, "CONSTRAINT") X(Constraints, "CONSTRAINTS") X(Continue, "CONTINUE") \
  F(Convert, "CONVERT") X(Corresponding, "CORRESPONDING") F(Count, "COUNT") X(Create, "CREATE") \
  X(Cross, "CROSS") X(Current, "CURRENT") X(CurrentDate, "CURRENT_DATE") \
  X(CurrentTime, "CURRENT_TIME") X(CurrentTimestamp, "CURRENT_TIMESTAMP") \
  X(CurrentUser, "CURRENT_USER") X(Cursor, "CURSOR") X(Date, "DATE") X(Day, "DAY") \
  X(Deallocate, "DEALLOCATE") X(Dec, "DEC") X(Decimal, "DECIMAL") X(Declare, "DECLARE") \
  X(Default, "DEFAULT") X(Deferrable, "DEFERRABLE") X(Deferred, "DEFERRED") X(Delete, "DELETE") \
  X(Desc, "DESC") X(Describe, "DESCRIBE") X(Descriptor, "DESCRIPTOR") \
  X(Diagnostics, "DIAGNOSTICS") X(Disconnect, "DISCONNECT") X(Distinct, "DISTINCT") \
  X(Domain, "DOMAIN") X(Double, "DOUBLE") X(Drop, "DROP") X(Else, "ELSE") X(End, "END") \
  X(EndExec, "END-EXEC") X(Escape, "ESCAPE") X(Except, "EXCEPT") X(Exception, "EXCEPTION") \
  X(Exec, "EXEC") X(Execute, "EXECUTE") X(Exists, "EXISTS") X(External, "EXTERNAL") \
  F(Extract, "EXTRACT") X(False, "FALSE") X(Fetch, "FETCH") X(First, "FIRST") X(Float, "FLOAT") \
  X(For, "FOR") X(Foreign, "FOREIGN") X(Found, "FOUND") X(From, "FROM") X(Full, "FULL") \
  X(Get, "GET") X(Global, "GLOBAL") X(Go, "GO") X(Goto, "GOTO") X(Grant, "GRANT") \
  X(Group, "GROUP") X(Having, "HAVING") X(Hour, "HOUR") X(Identity, "IDENTITY") \
  X(Immediate, "IMMEDIATE") X(In, "IN") X(Indicator, "INDICATOR") X(Initially, "INITIALLY") \
  X(Inner, "INNER") X(Input, "INPUT") X(Insensitive, "INSENSITIVE") X(Insert, "INSERT") \
  X(Int, "INT") X(Integer, "INTEGER") X(Intersect, "INTERSECT") X(Interval, "INTERVAL") \
  X(Into, "INTO") X(Is, "IS") X(Isolation, "ISOLATION") X(Join, "JOIN") X(Key, "KEY") \
  X(Language, "LANGUAGE") X(Last, "LAST") X(Leading, "LEADING") X(Left, "LEFT") X(Level, "LEVEL") \
  X(Like, "LIKE") X(Local, "LOCAL") F(Lower, "LOWER") X(Match, "MATCH") F(Max, "MAX") \
  X(Memory, "MEMORY") F(Min, "MIN") X(Minus, "MINUS") X(Minute, "MINUTE") X(Module, "MODULE") \
  X(Month, "MONTH") X(Names, "NAMES") X(National, "NATIONAL") X(Natural, "NATURAL") \
  X(NChar, "NCHAR") X(Next, "NEXT") X(No, "NO") X(Not, "NOT") X(Null, "NULL") F(NullIf, "NULLIF") \
  X(Numeric, "NUMERIC") F(OctetLength, "OCTET_LENGTH") X(Of, "OF") X(On, "ON") X(Only, "ONLY") \
  X(Open, "OPEN") X(Option, "OPTION") X(Or, "OR") X(Order, "ORDER") X(Outer, "OUTER") \
  X(Output, "OUTPUT") X(Overlaps, "OVERLAPS") X(Pad, "PAD") X(Partial, "PARTIAL") \
  F(Position, "POSITION") X(Precision, "PRECISION") X(Prepare, "PREPARE") X(Preserve, "PRESERVE") \
  X(Primary, "PRIMARY") X(Prior, "PRIOR") X(Privileges, "PRIVILEGES") X(Procedure, "PROCEDURE") \
  X(Public, "PUBLIC") X(Read, "READ") X(Real, "REAL") X(References, "REFERENCES") \
  X(Relative, "RELATIVE") X(Restrict, "RESTRICT") X(Revoke, "REVOKE") X(Right, "RIGHT") \
  X(Rollback, "ROLLBACK") X(Rows, "ROWS") X(Schema, "SCHEMA") X(Scroll, "SCROLL") \
  X(Second, "SECOND") X(Section, "SECTION") X(Select, "SELECT") X(Session, "SESSION") \
  X(SessionUser, "SESSION_USER") X(Set, "SET") X(Size, "SIZE") X(Smallint, "SMALLINT") \
  X(Some, "SOME") X(Space, "SPACE") X(Sql, "SQL") X(SqlCode, "SQLCODE") X(SqlError, "SQLERROR") \
  X(SqlState, "SQLSTATE") F(Substring, "SUBSTRING") F(Sum, "SUM") X(SystemUser, "SYSTEM_USER") \
  X(Table, "TABLE") X(Temporary, "TEMPORARY") X(Then, "THEN") X(Time, "TIME") \
  X(Timestamp, "TIMESTAMP") X(TimezoneHour, "TIMEZONE_HOUR") X(TimezoneMinute, "TIMEZONE_MINUTE") \
  X(To, "TO") X(Top, "TOP") X(Trailing, "TRAILING") X(Transaction, "TRANSACTION") \
  F(Translate, "TRANSLATE") X(Translation, "TRANSLATION") F(Trim, "TRIM") X(True, "TRUE") \
  X(Union, "UNION") X(Unique, "UNIQUE") X(Unknown, "UNKNOWN") X(Update, "UPDATE") \
  F(Upper, "UPPER") X(Usage, "USAGE") X(User, "USER") X(Using, "USING") X(Value, "VALUE") \
  X(Values, "VALUES") X(Varchar, "VARCHAR") X(Varying, "VARYING") X(View, "VIEW") X(When, "WHEN") \
  X(Whenever, "WHENEVER") X(Where, "WHERE") X(With, "WITH") X(Work, "WORK") X(Write, "WRITE") \
  X(Year, "YEAR") X(Zone, "ZONE") X(Password, "PASSWORD") X(BlobBlockSize, "BLOBBLOCKSIZE") \
  X(BlobCompressionMode, "BLOBCOMPRESSIONMODE") \
  X(BlobCompressionAlgorithm, "BLOBCOMPRESSIONALGORITHM") F(LastAutoInc, "LASTAUTOINC") \
  X(Modify, "MODIFY") X(New, "NEW") X(Index, "INDEX") X(NoCase, "NOCASE") F(LTrim, "LTRIM") \
  F(RTrim, "RTRIM") F(Pos, "POS") F(Length, "LENGTH") X(SysDate, "SYSDATE") X(Now, "NOW") \
  F(ToDate, "TODATE") F(ToString, "TOSTRING") X(AutoIndexes, "AUTOINDEXES") \
  X(NoAutoIndexes, "NOAUTOINDEXES") X(Increment, "INCREMENT") X(LastValue, "LASTVALUE") \
  X(MaxValue, "MAXVALUE") X(MinValue, "MINVALUE") X(Cycled, "CYCLED") X(NoMaxValue, "NOMAXVALUE") \
  X(NoMinValue, "NOMINVALUE") X(NoCycled, "NOCYCLED") X(InitialValue, "INITIALVALUE") \
  X(Rename, "RENAME") X(Start, "START") X(Flush, "FLUSH") X(AutoInc, "AUTOINC") \
  F(MimeToBin, "MIMETOBIN") X(RowNum, "ROWNUM") X(If, "IF") X(Truncate, "TRUNCATE") F(Abs, "ABS") \
  F(Acos, "ACOS") F(Asin, "ASIN") F(Atan, "ATAN") F(Ceil, "CEIL") F(Cos, "COS") F(Exp, "EXP") \
  F(Floor, "FLOOR") F(Log, "LOG") F(Power, "POWER") F(Rand, "RAND") F(Round, "ROUND") \
  F(Sign, "SIGN") F(Sin, "SIN") F(Sqr, "SQR") F(Sqrt, "SQRT")
// clang-format on

// A word's value is its place in the table. It never changes, so new words go to the end.
enum class Keyword : int16_t {
#define KRV_KEYWORD(name, text) name,
  KRV_KEYWORDS(KRV_KEYWORD, KRV_KEYWORD)
#undef KRV_KEYWORD
      None,  // no keyword
};

// The keyword that `word` is in any mix of cases, or None. ABSOLUTE is never found: it stands in
// the table for its number only and can name a column.
Keyword FindKeyword(std::string_view word);

bool IsFunctionName(Keyword keyword);

// The keyword in capitals.
std::string_view KeywordText(Keyword keyword);

}  // namespace krv
