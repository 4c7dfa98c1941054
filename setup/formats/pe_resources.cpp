// Numbers are little-endian, texts UTF-16. An address is an offset in the loaded image; the section
// table maps it to the file.
//
//   file         60: offset of "PE\0\0"
//   PE header     6: sections (2)   20: size of the optional header (2)   24: the optional header,
//                    with the address of the resources at its offset 112 (128 in PE32+)
//   section      12: address   16: size in the file   20: offset in the file       (40 bytes each)
//   folder       12: named entries (2)   14: numbered entries (2)   16: entries of number
//                    and offset (4 + 4). Three levels: type, number, language. The last leads to
//                    address and size.
//   strings      block n holds the numbers 16(n-1) to 16n-1, each as length (2) and characters
//   version node  0: size (2)   2: size of the value (2)   4: 1 if the value is text, counted in
//                    characters   6: name; then the value and the child nodes, each aligned to 4
//   dialog       a header, menu, class, caption and font; then the controls, each aligned to 4

#include "pe_resources.h"

#include <algorithm>

#include "pe_layout.h"
#include "utf16.h"

namespace dorwin {
namespace {

using platform::DamagedData;
using View = platform::LittleEndianView;

// The file's bytes from an address to the end of its section.
View AtAddress(View file, View header, uint32_t address) {
  constexpr uint32_t kSectionSize = 40;
  const View sections = header.Array(24 + header.U16(20), header.U16(6), kSectionSize);
  for (size_t at = 0; at < sections.Size(); at += kSectionSize) {
    const uint32_t start = sections.U32(at + 12), size = sections.U32(at + 16);
    if (address >= start && address - start < size)
      return file.Slice(sections.U32(at + 20), size).From(address - start);
  }
  throw DamagedData();
}

// The offset that a folder gives for a number, or for its first entry.
uint32_t Descend(View tree, uint32_t folderOffset, std::optional<uint32_t> number) {
  const View folder = tree.From(folderOffset);
  const View entries = folder.Array(16, folder.U16(12) + folder.U16(14), 8);
  for (size_t at = 0; at < entries.Size(); at += 8)
    if (!number || entries.U32(at) == number) return entries.U32(at + 4) & ~kSubfolderBit;
  throw DamagedData();
}

View FindResource(View file, ResourceType type, std::optional<uint32_t> number) {
  if (!file.Text().starts_with("MZ")) throw DamagedData();
  const View header = file.From(file.U32(kNewHeaderPointer));
  if (!header.Text().starts_with("PE")) throw DamagedData();
  const uint32_t address = header.U32(24 + (header.U16(24) == kPe32Magic ? 112 : 128));
  const View tree = AtAddress(file, header, address);
  const uint32_t numbers = Descend(tree, 0, static_cast<uint32_t>(type));
  const View leaf = tree.From(Descend(tree, Descend(tree, numbers, number), std::nullopt));
  return AtAddress(file, header, leaf.U32(0)).Slice(0, leaf.U32(4));
}

// Reads up to a zero character or the end of the view, and moves `at` behind it.
std::string TakeText(View data, size_t& at) {
  std::u16string text;
  for (; data.Has(at, 2) && data.U16(at) != 0; at += 2) text += data.U16(at);
  at += 2;
  return platform::Utf8Of(text);
}

// In a dialog a name may be given as 0xFFFF and a number instead.
std::string TakeTextOrNumber(View data, size_t& at) {
  if (data.U16(at) != 0xFFFF) return TakeText(data, at);
  at += 4;
  return {};
}

struct VersionNode {
  std::string name;
  View value, children;
};

std::vector<VersionNode> VersionNodes(View data) {
  std::vector<VersionNode> nodes;
  for (size_t start = 0; data.Has(start, 6) && data.U16(start) != 0;) {
    const View node = data.Slice(start, data.U16(start));
    size_t at = 6;
    std::string name = TakeText(node, at);
    at = std::min(AlignedToFour(at), node.Size());
    const size_t size = std::min<size_t>(node.U16(2) * (node.U16(4) ? 2 : 1), node.Size() - at);
    nodes.push_back({std::move(name), node.Slice(at, size),
                     node.From(std::min(AlignedToFour(at + size), node.Size()))});
    start += AlignedToFour(node.Size());
  }
  return nodes;
}

}  // namespace

std::optional<VersionResource> PeResources::Version() const try {
  const auto roots = VersionNodes(FindResource(file_, ResourceType::Version, std::nullopt));
  if (roots.empty()) return std::nullopt;
  const View fixed = roots[0].value;
  VersionResource version;
  version.fixedBlockSize = fixed.Size();
  if (fixed.Size() == VersionResource::kFixedBlockSize) {
    version.high = fixed.U32(8);
    version.low = fixed.U32(12);
  }
  for (const VersionNode& info : VersionNodes(roots[0].children)) {
    if (info.name != "StringFileInfo") continue;
    for (const VersionNode& block : VersionNodes(info.children)) {
      for (const VersionNode& entry : VersionNodes(block.children)) {
        size_t at = 0;
        version.texts.emplace(block.name + '\\' + entry.name, TakeText(entry.value, at));
      }
    }
  }
  return version;
} catch (const DamagedData&) {
  return std::nullopt;
}

std::optional<std::string> PeResources::String(int number) const try {
  constexpr uint32_t kLongest = 255;
  if (number < 0) return std::nullopt;
  const View block = FindResource(file_, ResourceType::Strings, number / kStringsPerBlock + 1);
  size_t at = 0;
  for (int i = 0; i < number % kStringsPerBlock; ++i) at += 2 + 2 * size_t{block.U16(at)};
  const View text = block.Array(at + 2, std::min<uint32_t>(block.U16(at), kLongest), 2);
  if (text.Empty()) return std::nullopt;
  at = 0;
  return TakeText(text, at);
} catch (const DamagedData&) {
  return std::nullopt;
}

std::optional<DialogTexts> PeResources::Dialog(int number) const try {
  constexpr uint32_t kExtendedSignature = 0xFFFF0001, kHasFont = 0x40;
  const View data = FindResource(file_, ResourceType::Dialog, number);
  const bool extended = data.U32(0) == kExtendedSignature;
  size_t at = extended ? 26 : 18;
  TakeTextOrNumber(data, at);  // menu
  TakeTextOrNumber(data, at);  // class
  DialogTexts dialog = {TakeText(data, at), {}};
  if (data.U32(extended ? 12 : 0) & kHasFont) {
    at += extended ? 6 : 2;
    TakeText(data, at);
  }
  for (int left = data.U16(extended ? 16 : 8); left > 0; --left) {
    at = AlignedToFour(at);
    const int id = data.I16(at + (extended ? 20 : 16));
    at += extended ? 24 : 18;
    TakeTextOrNumber(data, at);  // class
    dialog.controls.push_back({id, TakeTextOrNumber(data, at)});
    at += 2 + size_t{data.U16(at)};  // creation data
  }
  return dialog;
} catch (const DamagedData&) {
  return std::nullopt;
}

}  // namespace dorwin
