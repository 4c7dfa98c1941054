// Pictures such as YYYY-MM-DD HH24:NN:SS, which TODATE and TOSTRING read and write dates by.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "date_time.h"
#include "sql_types.h"

namespace krv {

struct TDateFormatToken {
  uint8_t Kind;  // the number of a picture word, or literal text; see date_format.cpp
  std::string Text;
};

class TDateFormater {
 public:
  // Every text is a picture: letters that form no word stand for themselves, as does text in
  // single or double quotes.
  explicit TDateFormater(std::string_view picture);

  // Reads what DateTimeToText writes. DatePartInvalid when the text has no number or name where the
  // picture asks for one, or when they make no time or no whole date. With a picture of time words
  // alone, Date is kEmptyDate.
  TKRVTimeStamp TextToMoment(std::string_view text) const;
  std::string DateTimeToText(TDateTime value) const;

  // The type and length of a column for the results of DateTimeToText: String, or WideString for a
  // picture with letters that code page 1252 lacks.
  int MaxTextLength() const;
  AdvancedType TextType() const { return textType_; }

  // Date for a picture of date words alone, Time for one of time words alone, else DateTime.
  AdvancedType ResultType() const;

 private:
  std::vector<TDateFormatToken> tokens_;
  AdvancedType textType_;
};

}  // namespace krv
