/*
 * Takes typed values through setting, conversion, copying, arithmetic, comparison and storage.
 * Results are mostly compared as the text that Show makes, with the type's name in front, so a
 * right value of the wrong type fails too. Make puts a number under a type as it is, while Text
 * goes through SetAsString and thus through UTF-8 and the conversion to the wanted type.
 * Conversions and arithmetic change a value in place, so the tables copy a row before they work on
 * it and can still show the original when a check fails.
 */
#include "typed_value.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "expect_error.h"
#include "field_order.h"
#include "stream.h"

namespace krv {
namespace {

using enum BaseType;

// T has to be the C++ type in which `type` is kept, such as int16_t for a LOGICAL or TKRVTimeStamp
// for a DATETIME.
template <class T>
TKRVVariant Make(BaseType type, T value) {
  TKRVVariant result;
  result.Put(type, value);
  return result;
}

// `text` is UTF-8, except for types that hold bytes, which take it unchanged. Empty text would
// give a null.
TKRVVariant Text(std::string_view text, BaseType type = String) {
  TKRVVariant result(type);
  result.SetAsString(text);
  return result;
}

TKRVVariant Int(int32_t value) { return Make(Integer, value); }
TKRVVariant Double(double value) { return Make(Float, value); }

// A value with its type, as text.
std::string Show(const TKRVVariant& value) {
  // Null has to be asked for first, because GetAsString throws on it.
  std::string text(BaseTypeToSQLName(value.DataType()));
  text += ' ';
  text += value.IsNull() ? "null" : value.GetAsString();
  return text;
}

TEST(TypedValue, ConvertsWhatItIsGivenToItsOwnType) {
  TKRVVariant integer(Integer);
  integer.SetAsString("0");
  EXPECT_EQ(Show(integer), "INTEGER 0");
  // The fraction is cut off: 2.75 gives 2, not 3.
  integer.SetAsDouble(2.75);
  EXPECT_EQ(Show(integer), "INTEGER 2");
  integer.SetAsString("");
  EXPECT_EQ(Show(integer), "INTEGER null") << "empty text is null";
  EXPECT_KRV_ERROR(integer.GetAsInteger(), 30016, "Value is Null");

  TKRVVariant small(ShortInt);
  small.SetAsInteger(-128);
  EXPECT_EQ(Show(small), "SHORTINT -128");
  EXPECT_KRV_ERROR(small.SetAsInteger(300), 30610, "300 is out of range for SHORTINT");
  for (const double days : {1.7e9, -693594.0, std::nan("")})  // seconds, and the day before year 1
    EXPECT_KRV_ERROR(TKRVVariant(TDateTime{days}), 30610, "No date of the years 1 to 9999");
  // Days count from 30 December 1899, and -693593 is the first that is accepted; the loop above
  // refuses the one before it.
  EXPECT_EQ(TKRVVariant(TDateTime{-693593}).GetAsString(), "0001-01-01");

  TKRVVariant untyped;
  // A value without a type takes that of the text, here STRING because the characters are plain.
  untyped.SetAsString("text");
  EXPECT_EQ(Show(untyped), "STRING text");

  TKRVVariant logical(Logical);
  logical.SetAsString("true");
  EXPECT_EQ(Show(logical), "LOGICAL True");
  // True is kept as -1, a 16-bit number with all bits set, though it converts to the INTEGER 1.
  EXPECT_EQ(logical.As<int16_t>(), -1);
  logical.SetAsString("0");
  EXPECT_EQ(Show(logical), "LOGICAL False");

  TKRVVariant stamp(DateTime);
  // The whole part is the day and the fraction a part of its 86,400,000 milliseconds: 0.75 of them
  // are 64,800,000.
  stamp.SetAsDouble(2.75);
  EXPECT_EQ(stamp.GetAsTimeStamp(), (TKRVTimeStamp{2, 64800000}));
}

TEST(TypedValue, ConvertsBetweenTypes) {
  // Day 1 is 1 January of the year 1, which makes 731611 the 31st of January 2004; 43,200,000
  // milliseconds are 12 hours.
  const TKRVTimeStamp noon{731611, 43200000};
  // Numbers lose their fraction on the way to INTEGER, but not through binary rounding: 0.29 * 100
  // is slightly less than 29 as a double and still gives 29, while -2.9 gives -2. A negative TIME
  // wraps round the day: -57,600,000 + 86,400,000 = 28,800,000 milliseconds, which is 08:00.
  const struct {
    TKRVVariant value;
    BaseType type;
    // "STRING " with nothing behind it is an empty text that is not null; a null would show as
    // "STRING null". The empty date gives such a text.
    const char* result;
  } cases[] = {
      {Text("-12"), SmallInt, "SMALLINT -12"},
      {Text(" +12 "), LargeInt, "LARGEINT 12"},
      {Text("3000000000"), Cardinal, "CARDINAL 3000000000"},
      {Text("1.5"), Float, "FLOAT 1.5"},
      {Text("2.00004"), Currency, "CURRENCY 2"},
      {Text("-12345678901234.56"), Currency, "CURRENCY -12345678901234.56"},
      {Text("2004-01-31"), Date, "DATE 2004-01-31"},
      {Text("2004-01-31 12:00"), DateTime, "DATETIME 2004-01-31 12:00:00"},
      {Make(Cardinal, 4000000000u), LargeInt, "LARGEINT 4000000000"},
      {Text("-0.0"), Float, "FLOAT 0"},
      {Make(Single, 0.1f), String, "STRING 0.1"},
      {Double(0.1 + 0.2), String, "STRING 0.3"},
      {Double(-1e300), String, "STRING -1E300"},
      {Double(2.5e-7), WideString, "WIDESTRING 2.5E-7"},
      {Double(-2.9), Integer, "INTEGER -2"},
      {Make(DateTime, noon), Float, "FLOAT 731611.5"},
      {Make(DateTime, noon), Date, "DATE 2004-01-31"},
      {Make(DateTime, noon), Time, "TIME 12:00:00"},
      {Make(Date, 731611), Integer, "INTEGER 731611"},
      {Int(731611), Date, "DATE 2004-01-31"},
      {Make(Date, 731611), Time, "TIME 00:00:00"},
      {Text("false"), Logical, "LOGICAL False"},
      {Text(" true "), Logical, "LOGICAL True"},
      {Text("yes"), Logical, "LOGICAL True"},
      {Text("n"), Logical, "LOGICAL False"},
      {Make(Date, kEmptyDate), String, "STRING "},
      {Make(Time, 0), String, "STRING 00:00:00"},
      {Double(0.29 * 100), Integer, "INTEGER 29"},
      {Double(0.5 + 1.0 / 3), Time, "TIME 20:00:00"},  // a part of a day
      {Int(-57'600'000), Time, "TIME 08:00:00"},       // from 22:00 to 06:00
      {Make(Single, 19.99f), Currency, "CURRENCY 19.99"},
      {Make(Logical, int16_t{-1}), Integer, "INTEGER 1"},
      {Text("abc"), Memo, "MEMO abc"},
      {Text("Жук", WideString), Blob, "BLOB Жук"},
      {Text("Grüße"), VarBytes, "VARBYTES Grüße"},
      {Text("Grüße", Blob), WideString, "WIDESTRING Grüße"},
      {Text("Gr\xFC\xDF"
            "e",
            Blob),
       String, "STRING Grüße"},  // as older files have it
  };
  for (const auto& c : cases) {
    TKRVVariant value = c.value;
    value.ConvertToType(c.type);
    EXPECT_EQ(Show(value), c.result);
  }
}

TEST(TypedValue, RefusesWhatCannotBeConverted) {
  // 30610 stands for a value outside the range of the type, such as 5000000000 for INTEGER; the
  // other two codes come with a message that the cast is impossible. INTEGER 20260301 is not read
  // as year, month and day but as a day number, far beyond 3652059, the last day of the year 9999.
  const struct {
    TKRVVariant value;
    BaseType type;
    int32_t code;
  } cases[] = {{Text("abc"), Integer, 30051},
               {Text("12x"), Float, 30051},
               {Text("nan"), Float, 30051},
               {Text("5000000000"), Integer, 30610},
               {Text("99999999999999999999"), LargeInt, 30610},
               {Make(Cardinal, 4000000000u), Integer, 30610},
               {Int(-1), Word, 30610},
               {Double(1e300), Single, 30610},
               {Text("31.1.2004"), Date, 30051},
               {Double(1e30), LargeInt, 30610},
               {Text("maybe"), Logical, 30051},
               {Make(Time, 1000), Date, 30051},
               {Make(Time, 1000), DateTime, 30051},
               {Int(20260301), Date, 30610},
               {Int(0), DateTime, 30610},
               {Int(kMillisecondsPerDay), Time, 30610},
               {Double(1.25), Time, 30610},
               {Int(1), Bytes, 30052},
               {Int(1), Blob, 30052},
               {Make(Logical, int16_t{-1}), Date, 30052},
               {Make(Currency, 1.0), Time, 30052}};
  for (const auto& c : cases) {
    TKRVVariant value = c.value;
    EXPECT_KRV_ERROR(value.ConvertToType(c.type), c.code,
                     c.code == 30610 ? "" : "Cannot cast from '");
    // ConvertToType must fail before it touches the value.
    EXPECT_EQ(Show(value), Show(c.value)) << "unchanged";
    // The same conversion through SetDataType does not throw but leaves a null of the new type.
    value.SetDataType(c.type);
    EXPECT_TRUE(value.IsNull());
    EXPECT_EQ(value.DataType(), c.type);
  }
}

TEST(TypedValue, KeepsShortAndLongBytesThroughCopiesAndMoves) {
  // With the closing zero these take 2, 24, 25 and 1001 bytes, so that values kept inline and
  // values in a heap block both get copied and moved.
  for (size_t length : {1u, 23u, 24u, 1000u}) {
    const std::string text(length, 'x');
    TKRVVariant value = Text(text);
    TKRVVariant copy = value;
    TKRVVariant moved = std::move(value);
    EXPECT_EQ(moved.GetAsString(), text);
    EXPECT_EQ(copy.GetStringLength(), static_cast<int64_t>(length));
    // The span points into `copy` itself, so source and target overlap. It includes the closing
    // zero, at which SetData ends the text again.
    copy.SetData(copy.Data().subspan(length / 2), String);  // of its own bytes
    EXPECT_EQ(copy.GetAsString(), text.substr(length / 2));
    // The short value gives up the room of the long text, which the next assignment has to provide
    // anew.
    copy = Int(7);
    copy = moved;
    EXPECT_EQ(copy.GetAsString(), text);
  }
}

TEST(TypedValue, KeepsAllBytesAndRefusesTextBehindAZero) {
  // The lengths are given because a string made from the bare literal would end at its first zero.
  const std::string bytes("GIF\0\x89\xFF\0", 7), text("a\0b", 3);
  for (const BaseType type : {Blob, Bytes, VarBytes})
    EXPECT_EQ(Text(bytes, type).GetAsString(), bytes) << BaseTypeToSQLName(type);
  EXPECT_KRV_ERROR(TKRVVariant{text}, 30614, "Text (unlike a BLOB");
  EXPECT_KRV_ERROR(Text(text, WideString), 30614, "");
  EXPECT_KRV_ERROR(TKRVVariant(WideString).SetAsWideString({u"a\0b", 3}), 30614, "");
  EXPECT_EQ(Show(TKRVVariant(std::string_view("ab\0\0", 4))), "STRING ab") << "a fixed buffer";
  // Zeros alone count as filling, which leaves an empty text and therefore null.
  EXPECT_TRUE(TKRVVariant(std::string_view("\0\0", 2)).IsNull());

  TKRVVariant memo = Text(text, Memo);
  // As text a MEMO ends at its first zero; GetLargeObject below returns all three bytes.
  EXPECT_EQ(memo.GetAsString(), "a");
  EXPECT_EQ(Text("Grüße", String).GetLargeObject(), "Grüße");
  for (const BaseType type : {WideMemo, Memo}) {
    // Goes to WIDEMEMO and back to MEMO, and the zero with the "b" behind it must survive both
    // ways.
    memo.ConvertToType(type);
    EXPECT_EQ(memo.GetLargeObject(), text) << BaseTypeToSQLName(type);
  }
  // The memo itself may hold the zero, but a STRING would lose the "b" behind it.
  EXPECT_KRV_ERROR(CheckCharacters(memo, AdvancedType::String, "Name"), 30614, "Field 'Name'");
  // Four bytes: "a", the zero and two for the Cyrillic letter. A MEMO accepts the zero, so the
  // letter is what gets refused.
  EXPECT_KRV_ERROR(CheckCharacters(Text({"a\0Ж", 4}, WideMemo), AdvancedType::Memo), 30614,
                   "Text of type MEMO cannot hold the character 'Ж'");
}

// A MEMO keeps its bytes. Those of a BLOB become text, unless they can't be any.
TEST(TypedValue, KeepsLargeObjectsThroughOthers) {
  // Converts through the given types in turn and returns the whole content, zeros included.
  const auto through = [](TKRVVariant value, std::initializer_list<BaseType> types) {
    for (const BaseType type : types) value.ConvertToType(type);
    return value.GetLargeObject();
  };
  const std::string photo("\xFF\xD8\0\x01\xE9", 5);
  for (const BaseType type : {Memo, WideMemo}) {
    // Besides the photo, two that are easily mistaken: "H\0i\0" looks like wide text, and "--\0"
    // like a text with its terminator. Neither may be recoded or shortened on the way back to a
    // BLOB.
    for (const std::string& bytes : {photo, std::string("H\0i\0", 4), std::string("--\0", 3)})
      EXPECT_EQ(through(Text(bytes, Blob), {type, Blob}), bytes);
    EXPECT_EQ(through(Text("Grüße", Blob), {type}), "Grüße");
    EXPECT_EQ(through(Text("Grüße", type), {Blob, type}), "Grüße");
  }
  // A BLOB gets the bytes of a MEMO as they are, here the single code page byte E9, whereas UTF-8
  // would need two. A WIDEMEMO arrives as UTF-8.
  EXPECT_EQ(through(Text("é", Memo), {Blob}), "\xE9");
  EXPECT_EQ(through(Text("Жук", WideMemo), {Blob}), "Жук");
}

TEST(TypedValue, BorrowsTheFieldsOfARecord) {
  const char field[11] = "abc";  // of a STRING(10)
  TKRVVariant value;
  value.SetReference(std::as_bytes(std::span(field)), String);
  // The same address shows that nothing was copied.
  EXPECT_EQ(value.Text().data(), field);
  EXPECT_EQ(value.GetStringLength(), 3);
  // These two bytes have no terminator, so the value has to make its own copy, of 3 bytes with the
  // zero that is checked below.
  value.SetReference(std::as_bytes(std::span(field).first(2)), String);
  EXPECT_EQ(value.GetAsString(), "ab") << "without its closing zero";

  std::byte buffer[4];
  EXPECT_TRUE(value.GetData(buffer));
  EXPECT_EQ(buffer[2], std::byte{0});
  // A FLOAT takes 8 bytes, and the buffer has 4.
  EXPECT_KRV_ERROR(Double(1).GetData(buffer), 20056, "Buffer size exceeded");
}

TEST(TypedValue, Computes) {
  // On the left of + and - a null counts as zero: null - 5 is -5. On the right it makes a number
  // null, but leaves a text as it is. Products and quotients with a null are null.
  const TKRVVariant null(Integer);
  const TKRVVariant yes = Make(Logical, int16_t{-1}), no = Make(Logical, int16_t{0});
  // Integers are computed as LARGEINT, so INT32_MAX + 1 and 200 + 100 of two BYTE values do not
  // wrap, and 7 / 2 is 3. With a FLOAT or CURRENCY on either side the result takes that type, and
  // + with a text on either side joins texts.
  const struct {
    TKRVVariant left;
    char operation;
    TKRVVariant right;
    // Days and times carry over: 80,000,000 + 10,000,000 milliseconds are one day and 3,600,000
    // more, so day 10 becomes day 11 at 01:00. A TIME has no day to carry to, and 23:00 plus two
    // hours is 01:00. Two dates differ by days, two times by milliseconds.
    const char* result;
  } cases[] = {
      {Int(7), '+', Double(0.5), "FLOAT 7.5"},
      {Double(0.5), '+', Int(7), "FLOAT 7.5"},
      {Int(INT32_MAX), '+', Int(1), "LARGEINT 2147483648"},
      {Int(INT32_MAX), '*', Int(INT32_MAX), "LARGEINT 4611686014132420609"},
      {Make(Byte, uint8_t{200}), '+', Make(Byte, uint8_t{100}), "LARGEINT 300"},
      {null, '+', Int(5), "INTEGER 5"},
      {TKRVVariant(Float), '+', Int(5), "FLOAT 5"},
      {TKRVVariant(Currency), '-', Int(5), "CURRENCY -5"},
      {Int(5), '+', null, "INTEGER null"},
      {Text("ab"), '+', null, "STRING ab"},
      {Int(5), '*', null, "INTEGER null"},
      {null, '/', Int(5), "INTEGER null"},
      {Text("ab"), '+', Int(5), "STRING ab5"},
      {Int(5), '+', Text("a", WideString), "WIDESTRING 5a"},
      {Int(7), '/', Int(2), "LARGEINT 3"},
      {Int(7), '-', Make(Cardinal, 4000000000u), "LARGEINT -3999999993"},
      {Text("ab"), '-', null, "STRING ab"},
      {null, '-', Int(5), "LARGEINT -5"},
      {Double(7), '/', Int(2), "FLOAT 3.5"},
      {Int(3), '*', Make(Currency, 11.5), "CURRENCY 34.5"},
      {Make(Currency, 11.5), '*', Int(3), "CURRENCY 34.5"},
      {yes, '*', no, "LOGICAL True"},
      {Make(Date, 731611), '+', Int(1), "DATE 2004-02-01"},
      {Make(Date, 731611), '+', Make(Time, 43200000), "DATETIME 2004-01-31 12:00:00"},
      {Make(Time, 43200000), '+', Make(Date, 731611), "DATETIME 2004-01-31 12:00:00"},
      {Make(DateTime, TKRVTimeStamp{10, 80000000}), '+', Make(DateTime, TKRVTimeStamp{0, 10000000}),
       "DATETIME 0001-01-11 01:00:00"},
      {Make(DateTime, TKRVTimeStamp{731611, 21600000}), '+', Double(-0.75),
       "DATETIME 2004-01-30 12:00:00"},
      {Make(Date, 731611), '-', Make(Date, 731580), "LARGEINT 31"},
      {Make(DateTime, TKRVTimeStamp{731611, 21600000}), '-', Make(Date, 731612), "FLOAT -0.75"},
      {Make(Time, 3600000), '-', Make(Time, 7200000), "LARGEINT -3600000"},
      {Make(Date, 731611), '-', Make(Time, 3600000), "DATETIME 2004-01-30 23:00:00"},
      {Make(Time, 82800000), '+', Int(7200000), "TIME 01:00:00"},
      {Make(Date, 731611), '-', Int(31), "DATE 2003-12-31"},
  };
  for (const auto& c : cases) {
    TKRVVariant value = c.left;
    if (c.operation == '+') value.Add(c.right);
    if (c.operation == '-') value.Subtract(c.right);
    if (c.operation == '*') value.Multiply(c.right);
    if (c.operation == '/') value.Divide(c.right);
    EXPECT_EQ(Show(value), c.result) << Show(c.left) << c.operation << Show(c.right);
  }
}

TEST(TypedValue, RefusesWhatCannotBeComputed) {
  EXPECT_KRV_ERROR(Int(1).Divide(Int(0)), 30128, "Division error: Division by zero");
  // INT64_MIN has no positive counterpart: divided by -1 or negated it would be one more than
  // INT64_MAX.
  const TKRVVariant lowest = Make(LargeInt, INT64_MIN);
  EXPECT_KRV_ERROR(TKRVVariant(lowest).Add(Int(-1)), 30124, "Integer overflow");
  EXPECT_KRV_ERROR(TKRVVariant(lowest).Subtract(Int(1)), 30124, "Integer overflow");
  EXPECT_KRV_ERROR(TKRVVariant(lowest).Multiply(Int(2)), 30126, "Integer overflow");
  EXPECT_KRV_ERROR(TKRVVariant(lowest).Divide(Int(-1)), 30128, "Division error: Integer overflow");
  // Day 731611 + 3000000 = 3731611 lies behind the last day of the year 9999, 3652059.
  EXPECT_KRV_ERROR(Make(Date, 731611).Add(Int(3000000)), 30124, "Date out of range");
  EXPECT_KRV_ERROR(Make(Time, 1).Subtract(Make(Date, 1)), 30124, "Cannot take DATE from TIME");
  EXPECT_KRV_ERROR(Double(1e300).Divide(Double(1e-300)), 30128, "Division error: Floating");
  EXPECT_KRV_ERROR(Double(1e300).Multiply(Double(1e300)), 30126, "Floating point overflow");
  EXPECT_KRV_ERROR(Text("a").Multiply(Int(1)), 30126,
                   "Not numeric argument in numeric operator '*'");
  EXPECT_KRV_ERROR(Make(Logical, int16_t{1}).Add(Make(Date, 1)), 30124, "Not numeric argument");
  EXPECT_KRV_ERROR(Text("a").Negate(), 30123, "Cannot invert value with not numeric type 'STRING'");
  EXPECT_KRV_ERROR(TKRVVariant(lowest).Negate(), 30123, "Integer overflow");
}

TEST(TypedValue, NegatesUnsignedNumbersWithoutWrapping) {
  // The result is a LARGEINT because the negative may not fit the old type: that of INT32_MIN is
  // 2147483648, and a BYTE has no -200. A LOGICAL is inverted instead, and a null keeps its type.
  const struct {
    TKRVVariant value;
    const char* negative;
  } cases[] = {{Int(INT32_MIN), "LARGEINT 2147483648"},
               {Make(Byte, uint8_t{200}), "LARGEINT -200"},
               {Make(Cardinal, 4000000000u), "LARGEINT -4000000000"},
               {Make(Logical, int16_t{1}), "LOGICAL False"},
               {TKRVVariant(Float), "FLOAT null"}};
  for (const auto& c : cases) {
    TKRVVariant value = c.value;
    value.Negate();
    EXPECT_EQ(Show(value), c.negative);
  }
}

TEST(TypedValue, ComparesInATypeThatHoldsBoth) {
  // Neither side may be forced into a type that changes it. INT64_MAX would equal 2^63 as a
  // double, and 4000000000 and -294967296 have the same 32 bits. NaN sorts above infinity and
  // equals any other NaN; null sorts below every value and equals a null of another type. Results
  // of 2 and -2 come from texts, where "10" stands before "9".
  const struct {
    TKRVVariant left, right;
    int order;
  } cases[] = {
      {Make(Currency, 2.5), Int(2), 1},
      {Make(ShortInt, int8_t{-1}), Make(Word, uint16_t{5}), -1},
      {Make(LargeInt, INT64_MAX), Double(9223372036854775808.0), -1},
      {Make(Cardinal, 4000000000u), Int(-294967296), 1},
      {Make(Single, 0.5f), Int(0), 1},
      {Make(Date, 2), Double(2.5), -1},
      {Make(Logical, int16_t{-1}), Int(1), 0},
      {Text("2004-01-31"), Make(Date, 731611), 0},
      {Text("2004-01-31", WideString), Make(DateTime, TKRVTimeStamp{731611, 1}), -1},
      {Text("10"), Int(9), -2},  // as text
      {Text("abc"), Text("ABD", WideString), -2},
      {Text("abc"), Text("abc", Memo), 0},
      {Text("abc", WideMemo), Text("abd", WideMemo), -2},
      {Double(NAN), Double(INFINITY), 1},
      {Double(NAN), Make(Single, -NAN), 0},
      {TKRVVariant(Integer), Int(INT32_MIN), -1},
      {Int(0), TKRVVariant(String), 1},
      {TKRVVariant(Integer), TKRVVariant(Date), 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.left.Compare(c.right), c.order) << Show(c.left) << " " << Show(c.right);
    // Sorting needs this: with the sides exchanged, the order must turn round.
    EXPECT_EQ(c.right.Compare(c.left), -c.order);
  }
  EXPECT_EQ(Text("ab").Compare(Text("ABD"), true), -2);
  // The third argument limits the comparison to the beginning, here the two characters of "ab";
  // without it the shorter text comes first.
  EXPECT_EQ(Text("ab").Compare(Text("ABD"), true, true), 0);
  EXPECT_KRV_ERROR(Make(Logical, int16_t{1}).Compare(Make(Date, 1)), 30044,
                   "Cannot compare Incompatible DataTypes: 'LOGICAL' and 'DATE'");
  EXPECT_EQ(Text("a", Blob).Compare(Text("a", Blob)), 0);
  EXPECT_LT(Text("a", Blob).Compare(Text("ab")), 0);
  // The number lies in memory as 61 62 00 00, and the two bytes that the other side lacks count as
  // zeros.
  EXPECT_EQ(Text("ab", Bytes).Compare(Make(VarBytes, int32_t{'a' + ('b' << 8)})), 0) << "filled up";
  EXPECT_KRV_ERROR(Text("a", Blob).Compare(Int(1)), 30044, "Cannot compare Incompatible DataTypes");
}

TEST(FieldOrder, ComparesFieldsInPlace) {
  const auto compare = [](const TKRVVariant& left, const TKRVVariant& right, size_t size) {
    // At an odd address, as in a record.
    std::vector<std::byte> a(1), b(1);
    a.insert(a.end(), left.Data().begin(), left.Data().end());
    b.insert(b.end(), right.Data().begin(), right.Data().end());
    return GetFieldComparator(left.DataType(), false)(a.data() + 1, b.data() + 1, size);
  };
  EXPECT_EQ(compare(Int(-1), Int(1), 4), -1);
  EXPECT_EQ(compare(Make(Cardinal, 4000000000u), Make(Cardinal, 1u), 4), 1);
  // The day decides before the time: 5 is later than 4, though its milliseconds are fewer.
  EXPECT_EQ(compare(Make(DateTime, TKRVTimeStamp{5, 1}), Make(DateTime, TKRVTimeStamp{4, 2}), 8),
            1);
  EXPECT_EQ(compare(Text("abcd"), Text("abce"), 5), -2);
  EXPECT_EQ(compare(Text("abcd"), Text("abce"), 3), 0) << "only so many bytes";
  // 10 bytes are four wide characters and the terminator, at 2 bytes each.
  EXPECT_EQ(compare(Text("abcd", WideString), Text("abce", WideString), 10), -2);
  EXPECT_KRV_ERROR(GetFieldComparator(Memo, false), 30047, "Unknown DataType: 'MEMO'");
}

TEST(TypedValue, IsStoredAndReadBack) {
  TKRVMemoryStream stream;
  TKRVVariant(Integer).SaveToStream(stream);
  EXPECT_EQ(stream.GetSize(), 2);
  // The number of the type is part of the stored form, so renumbering BaseType would make stored
  // values unreadable.
  EXPECT_EQ(stream.Memory()[0], std::byte{7});
  EXPECT_EQ(stream.Memory()[1], std::byte{0xFF});

  const TKRVVariant values[] = {TKRVVariant(Integer), Int(-3), Text("abc"),
                                Text("a longer text that lies in a block"), Double(0.25)};
  stream.SetSize(0);
  for (const auto& value : values) value.SaveToStream(stream);
  stream.SetPosition(0);
  // The values lie one behind the other, so each load has to take exactly the bytes that its save
  // wrote, or the next one starts in the wrong place.
  for (const auto& value : values) {
    TKRVVariant read;
    read.LoadFromStream(stream);
    EXPECT_EQ(Show(read), Show(value));
  }

  TKRVMemoryStream damaged;
  SaveValue(Integer, damaged, 1);
  SaveValue(uint8_t{0}, damaged, 1);
  // Claims a size of 1 for an INTEGER, which needs 4 bytes. The one byte does follow, so it is the
  // check of the size that fails and not the reading.
  SaveValue(int32_t{1}, damaged, 1);
  SaveValue(uint8_t{9}, damaged, 1);
  damaged.SetPosition(0);
  EXPECT_KRV_ERROR(TKRVVariant().LoadFromStream(damaged), 10186, "Invalid size");
}

}  // namespace
}  // namespace krv
