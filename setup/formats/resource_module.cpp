// The file is a header of 512 bytes and one section: the resource tree, then the resources.
// pe_resources.cpp draws the formats.

#include "resource_module.h"

#include <initializer_list>

#include "pe_layout.h"
#include "utf16.h"

namespace dorwin {
namespace {

constexpr uint32_t kHeaderSize = 512, kSectionAddress = 0x1000, kEnglish = 0x409;

using Resources = std::map<ResourceType, std::map<uint32_t, std::string>>;

void PutWords(std::string& out, std::initializer_list<size_t> words) {
  for (size_t word : words) out += {static_cast<char>(word), static_cast<char>(word >> 8)};
}

void PutLongs(std::string& out, std::initializer_list<size_t> longs) {
  for (size_t number : longs) PutWords(out, {number, number >> 16});
}

std::string Characters(std::string_view text) {
  std::string bytes;
  for (char16_t unit : platform::Utf16Of(text)) PutWords(bytes, {unit});
  return bytes;
}

std::string Terminated(std::string_view text) { return Characters(text).append(2, '\0'); }

std::string Padded(std::string bytes) {
  bytes.resize(AlignedToFour(bytes.size()));
  return bytes;
}

std::string VersionNode(std::string_view name, const std::string& value, bool isText,
                        const std::string& children) {
  const std::string body = Padded(std::string(6, '\0') + Terminated(name)) + Padded(value);
  std::string node;
  PutWords(node, {body.size() + children.size(), value.size() / (isText ? 2 : 1), isText});
  return node + body.substr(6) + children;
}

std::string VersionBlock(const ResourceModule& module) {
  constexpr uint32_t kSignature = 0xFEEF04BD, kLayoutVersion = 0x10000;
  std::string fixed, texts;
  PutLongs(fixed, {kSignature, kLayoutVersion, module.versionHigh, module.versionLow,
                   module.versionHigh, module.versionLow});
  fixed.resize(VersionResource::kFixedBlockSize);
  for (const auto& [name, text] : module.versionTexts)
    texts += VersionNode(name, Terminated(text), true, "");
  const std::string block = VersionNode(kEnglishVersionBlock, "", true, texts);
  return VersionNode("VS_VERSION_INFO", fixed, false,
                     VersionNode("StringFileInfo", "", true, block));
}

std::string StringBlock(const std::map<int, std::string>& strings, int first) {
  std::string block;
  for (int number = first; number < first + kStringsPerBlock; ++number) {
    const auto found = strings.find(number);
    const std::string text = found == strings.end() ? "" : Characters(found->second);
    PutWords(block, {text.size() / 2});
    block += text;
  }
  return block;
}

std::string DialogBlock(const DialogTexts& dialog) {
  constexpr uint16_t kClassByNumber = 0xFFFF, kStaticClass = 0x82;
  std::string block(8, '\0');                                   // styles
  PutWords(block, {dialog.controls.size(), 0, 0, 0, 0, 0, 0});  // no rectangle, menu or class
  block += Terminated(dialog.caption);
  for (const auto& [id, text] : dialog.controls) {
    block = Padded(std::move(block)).append(16, '\0');  // styles and rectangle
    PutWords(block, {static_cast<uint16_t>(id), kClassByNumber, kStaticClass});
    block += Terminated(text).append(2, '\0');  // no creation data
  }
  return block;
}

// The section. Each folder is followed by what its entries lead to, and each leaf by its data.
std::string ResourceSection(const Resources& resources) {
  std::string out;
  const auto addFolder = [&](size_t entries) {
    out.append(14, '\0');
    PutWords(out, {entries});
    out.append(8 * entries, '\0');
    return out.size() - 8 * entries;
  };
  const auto pointHere = [&](size_t& entry, uint32_t number, uint32_t kindBit) {
    std::string bytes;
    PutLongs(bytes, {number, out.size() | kindBit});
    out.replace(entry, 8, bytes);
    entry += 8;
  };
  size_t typeEntry = addFolder(resources.size());
  for (const auto& [type, numbered] : resources) {
    pointHere(typeEntry, static_cast<uint32_t>(type), kSubfolderBit);
    size_t numberEntry = addFolder(numbered.size());
    for (const auto& [number, data] : numbered) {
      pointHere(numberEntry, number, kSubfolderBit);
      size_t languageEntry = addFolder(1);
      pointHere(languageEntry, kEnglish, 0);
      PutLongs(out, {kSectionAddress + out.size() + 16, data.size(), 0, 0});
      out += Padded(data);
    }
  }
  out.resize((out.size() + kHeaderSize - 1) / kHeaderSize * kHeaderSize);
  return out;
}

std::string Headers(size_t sectionSize) {
  constexpr size_t kPeHeader = 64, kOptionalHeader = kPeHeader + 24, kOptionalSize = 224;
  constexpr uint32_t kI386 = 0x14C, kLibrary = 0x2102, kReadOnlyData = 0x40000040;
  constexpr uint32_t kImageBase = 0x10000000, kDirectories = 16;
  const size_t imageSize = (2 * kSectionAddress + sectionSize - 1) & ~size_t{kSectionAddress - 1};
  std::string out = "MZ";
  const auto at = [&](size_t offset) -> std::string& {
    out.resize(offset);
    return out;
  };
  PutWords(at(24), {kPeHeader});  // the relocation table here announces a new header
  PutLongs(at(kNewHeaderPointer), {kPeHeader});
  out += "PE";
  PutWords(at(kPeHeader + 4), {kI386, 1});
  PutWords(at(kPeHeader + 20), {kOptionalSize, kLibrary, kPe32Magic});
  PutLongs(at(kOptionalHeader + 28), {kImageBase, kSectionAddress, kHeaderSize});
  PutLongs(at(kOptionalHeader + 56), {imageSize, kHeaderSize});
  PutLongs(at(kOptionalHeader + 92), {kDirectories});
  PutLongs(at(kOptionalHeader + 112), {kSectionAddress, sectionSize});
  at(kOptionalHeader + kOptionalSize).append(".rsrc").append(3, '\0');
  PutLongs(out, {sectionSize, kSectionAddress, sectionSize, kHeaderSize, 0, 0, 0, kReadOnlyData});
  return at(kHeaderSize);
}

}  // namespace

std::string ResourceModule::Write() const {
  Resources resources;
  resources[ResourceType::Version][1] = VersionBlock(*this);
  for (const auto& entry : strings) {
    const int block = entry.first / kStringsPerBlock;
    resources[ResourceType::Strings][block + 1] = StringBlock(strings, block * kStringsPerBlock);
  }
  for (const auto& [number, dialog] : dialogs)
    resources[ResourceType::Dialog][number] = DialogBlock(dialog);
  const std::string section = ResourceSection(resources);
  return Headers(section.size()) + section;
}

}  // namespace dorwin
