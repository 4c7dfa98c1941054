// A print-device controller, bound for one call of the font server, and the writing of commands to
// it. Every failure throws.
#pragma once

#include <span>
#include <string_view>

#include "engine_status.h"
#include "postscript_text.h"
#include "print_device_controller.h"

namespace kerjet {

class PrintDevice : public ControllerRef {
 public:
  explicit PrintDevice(ZEVContainer* controller) : ControllerRef(controller) {
    if (!*this) throw StatusError(Status::Refused);
  }

  void Write(std::string_view text) const { Send(Call<&Controller::GetASCIIStream>(), text); }
  void WriteBinary(std::string_view data) const {
    Send(Call<&Controller::GetBinaryStream>(), data);
  }

  template <typename... Arguments>
  void WriteLine(std::string_view format, const Arguments&... arguments) const {
    Write(FormatText(format, arguments...).append(kLineEnd));
  }

 private:
  static void Send(KJStream* stream, std::string_view text) {
    if (WriteToStream(stream, BytesOf(text)) != text.size()) throw StatusError(Status::Failed);
  }
};

// The numbers, each followed by a blank.
inline String NumbersText(std::initializer_list<Fixed> numbers) {
  String text;
  for (Fixed number : numbers) text += FormatReal(FixedToDouble(number)) + ' ';
  return text;
}

}  // namespace kerjet
