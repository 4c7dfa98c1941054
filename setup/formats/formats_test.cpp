#include <gmock/gmock.h>

#include <random>

#include "exe_file.h"
#include "resource_module.h"
#include "szdd.h"
#include "version_record.h"

namespace dorwin {
namespace {

using namespace std::string_literals;
using View = platform::LittleEndianView;

ResourceModule Sample() {
  return {3 << 16 | 10,
          2 << 16 | 500,
          {{"OriginalFilename", "A.lDe"}},
          {{15, "Grüße \U0001F511"}, {16, std::string(300, 'x')}},
          {{134, {"Ende", {{1, "&Ja"}, {-1, "Text"}}}}}};
}

TEST(PeResources, ReadsWhatAModuleWasWrittenWith) {
  const std::string file = Sample().Write();
  const PeResources resources{View(file)};
  const VersionResource version = resources.Version().value();
  EXPECT_EQ(std::pair(version.high, version.low), std::pair(0x3000Au, 0x201F4u));
  EXPECT_EQ(version.texts.at("040904e4\\originalfilename"), "A.lDe");
  EXPECT_EQ(resources.String(15), "Grüße \U0001F511");
  EXPECT_EQ(resources.String(16), std::string(255, 'x'));
  EXPECT_EQ(resources.String(14), std::nullopt);
  EXPECT_EQ(resources.Dialog(134).value().caption, "Ende");
  EXPECT_EQ(resources.Dialog(134).value().controls, Sample().dialogs[134].controls);
  EXPECT_FALSE(resources.Dialog(133));
  EXPECT_EQ(CBsrExeFile::Read(View(file)).kind, 0x542);
}

TEST(PeResources, DamageReadsAsAbsenceOrAsOtherTexts) {
  const std::string sound = Sample().Write();
  std::minstd_rand random(1);
  int lost = 0;
  for (int round = 0; round < 2000; ++round) {
    std::string file = sound.substr(0, round % 10 ? sound.size() : 1 + random() % sound.size());
    for (int i = 0; i < 8; ++i) file[random() % file.size()] = static_cast<char>(random());
    const PeResources resources{View(file)};
    lost += !resources.Version() + !resources.String(16) + !resources.Dialog(134);
  }
  EXPECT_GT(lost, 0);
}

TEST(ExeFile, TellsKindAndProcessor) {
  const auto withHeader = [](std::string header, size_t size) {
    header.resize(size);
    return "MZ"s.append(58, '\0') + "\x40\0\0\0"s + header;
  };
  const std::tuple<std::string, int, ProcessorFamily> cases[] = {
      {"a text file of more than 28 bytes", 0, ProcessorFamily::Unknown},
      {"MZ"s.append(30, '\0'), 0x101, ProcessorFamily::I386},
      {withHeader("NE\4", 64), 0x521, ProcessorFamily::I386},
      {withHeader("LE", 2), 0x543, ProcessorFamily::I386},
      {withHeader("PE\0\0\x64\x86"s.append(14, '\0') + "\xF0", 248), 0x561,
       ProcessorFamily::Unknown}};
  for (const auto& [file, kind, family] : cases) {
    EXPECT_EQ(CBsrExeFile::Read(View(file)).kind, kind);
    EXPECT_EQ(CBsrExeFile::Read(View(file)).Family(), family);
  }
  EXPECT_THROW(CBsrExeFile::Read(View(withHeader("PE", 100))), platform::DamagedData);
}

TEST(VersionRecord, BothFormsAreFoundAmongOtherBytes) {
  const std::string forms[] = {"\xF0\0duvo\x0F\0\1\0\x09\0\x1B\0\3\0\x0A\0\2\0\xF4\1"s,
                               "\xF0"
                               "duvo\x0F\1\x09\x1B\3\x0A?\xF4\1\2\0"s};
  for (const std::string& form : forms) {
    const std::string file = "\xF0\0duvx\xF0\xF0"s + form;
    const VersionRecord record = FindVersionRecord(View(file), "duvo").value();
    EXPECT_EQ(record.version, (Version{3, 10, 2, 500}));
    EXPECT_EQ(record.date, (Date{2001, 9, 27}));
    EXPECT_FALSE(FindVersionRecord(View(file).Slice(0, file.size() - 1), "duvo"));
    // The search goes block by block.
    for (size_t offset = 0; offset < 1100; ++offset) {
      const std::string padded = std::string(offset, '\xF0') + form + std::string(600, 'd');
      ASSERT_TRUE(FindVersionRecord(View(padded), "duvo")) << offset;
    }
  }
}

// Random items, with the text that the format's ring of 4096 bytes makes of them.
TEST(Szdd, ExpandsLikeTheRingAndRefusesAShortFile) {
  std::minstd_rand random(1);
  std::string items, expected, ring(4096, ' ');
  const auto put = [&](char c) {
    ring[(4080 + expected.size()) % 4096] = c;
    expected += c;
  };
  while (expected.size() < 600'000) {
    const auto flags = static_cast<uint8_t>(random() % 2 ? 0xFF : random());
    items += static_cast<char>(flags);
    for (int bit = 0; bit < 8; ++bit) {
      const size_t position = random() % 4096, length = random() % 16;
      items += static_cast<char>(position);
      if (flags >> bit & 1) {
        put(items.back());
        continue;
      }
      items += static_cast<char>(position >> 8 << 4 | length);
      for (size_t i = 0; i < length + 3; ++i) put(ring[(position + i) % 4096]);
    }
  }
  std::string file = std::string(kSzddSignature) + "A_", result;
  for (int shift = 0; shift < 32; shift += 8) file += static_cast<char>(expected.size() >> shift);
  file += items;
  const auto collect = [&](std::string_view block) { return !result.append(block).empty(); };
  EXPECT_TRUE(ExpandSzdd(View(file), collect));
  EXPECT_TRUE(result == expected);
  EXPECT_FALSE(ExpandSzdd(View(file).Slice(0, file.size() - 1), collect));
}

}  // namespace
}  // namespace dorwin
