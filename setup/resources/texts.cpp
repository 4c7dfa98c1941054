#include "texts.h"

namespace dorwin {
namespace {

std::string moduleBytes;

PeResources Module() { return PeResources(platform::LittleEndianView(moduleBytes)); }

}  // namespace

std::string GetText(int number) {
  const auto translated = moduleBytes.empty() ? std::nullopt : Module().String(number);
  return translated ? *translated : GetProgramText(number);
}

void SetLanguageModule(std::string bytes) { moduleBytes = std::move(bytes); }

std::optional<DialogTexts> TranslatedDialog(int number) {
  return moduleBytes.empty() ? std::nullopt : Module().Dialog(number);
}

std::string FormatArgs(std::string_view pattern, std::span<const std::string> arguments) {
  constexpr std::string_view kPlaces = "123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::string text;
  for (size_t i = 0; i < pattern.size(); ++i) {
    const bool escaped = pattern[i] == '%' && i + 1 < pattern.size();
    const size_t place = escaped ? kPlaces.find(pattern[++i]) : kPlaces.npos;
    if (place == kPlaces.npos)
      text += pattern[i];
    else if (place < arguments.size())
      text += arguments[place];
  }
  return text;
}

std::string FormatText(std::string_view pattern, std::initializer_list<std::string> arguments) {
  const auto take = [&](std::string_view start) {
    if (!pattern.starts_with(start)) return false;
    pattern.remove_prefix(start.size());
    return true;
  };
  std::string text;
  for (auto next = arguments.begin(); !pattern.empty();) {
    if (take("%s") || take("%d") || take("%ld") || take("%u")) {
      if (next != arguments.end()) text += *next++;
    } else if (take("%%")) {
      text += '%';
    } else {
      text += pattern[0];
      pattern.remove_prefix(1);
    }
  }
  return text;
}

}  // namespace dorwin
