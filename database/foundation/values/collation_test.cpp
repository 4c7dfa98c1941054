/*
 * Checks text comparison with its sort prefixes and letter weights, LIKE matching, text search,
 * and the conversions between one-byte text, UTF-16 and UTF-8. Much of it gives the same input to
 * the one-byte and the wide functions and expects the same answer from both. In the comparison
 * tests the full comparison sets the order; prefixes, cut letters and bounds may leave a pair
 * undecided but may not contradict it. Other tests set a function against a simpler one on random
 * input with fixed seeds, so that a failure comes back on the next run.
 */
#include "collation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "code_page.h"
#include "letter_order.h"
#include "text_search.h"

namespace krv {
namespace {

// The count constructor makes a text of one character even from byte 0, where a C string would
// come out empty.
std::string Character(int byte) { return std::string(1, static_cast<char>(byte)); }

TEST(Collation, OrdersSymbolsDigitsAndLetters) {
  // Each before the next, in both kinds of text. \xE4 is a with diaeresis, \xE6 the letter ae.
  const char* const words[] = {"",
                               " ",
                               "-",
                               "_",
                               "\x80",
                               "0",
                               "10",
                               "2",
                               "a",
                               "A",
                               "\xE4",
                               "\xC4",
                               "aa",
                               "Aa",
                               "AA",
                               "ab",
                               "Ab",
                               "\xC4"
                               "b",
                               "az",
                               "\xE6",
                               "b",
                               "z"};
  // The size goes in as bytes, two to a char16_t. The result is a plain number, so `wide` may go
  // once the call is over.
  const auto prefixOf = [](const char* word) {
    const std::u16string wide = WidenText(word);
    return GetWideTextPrefix(reinterpret_cast<const std::byte*>(wide.data()), 2 * wide.size());
  };
  // Pairs are tried both ways round and with themselves, so an answer that depends on which text
  // comes first shows up.
  for (size_t i = 0; i < std::size(words); ++i) {
    for (size_t k = 0; k < std::size(words); ++k) {
      const int sign = (i > k) - (i < k);
      // Comparisons also return 2 and -2, which have to shrink to a sign before they can be held
      // against the positions.
      const auto signOf = [](int result) { return (result > 0) - (result < 0); };
      EXPECT_EQ(signOf(CompareText(words[i], words[k])), sign) << words[i] << " " << words[k];
      EXPECT_EQ(signOf(CompareWideText(WidenText(words[i]), WidenText(words[k]))), sign)
          << words[i] << " " << words[k];
      // A prefix has eight bytes, so different words may share one. Where two prefixes differ,
      // they must point the same way as the list.
      const uint64_t left = GetTextPrefix(words[i]);
      const uint64_t right = GetTextPrefix(words[k]);
      EXPECT_TRUE(left == right || (left < right) == (i < k)) << words[i] << " " << words[k];
      const uint64_t wideLeft = prefixOf(words[i]), wideRight = prefixOf(words[k]);
      EXPECT_TRUE(wideLeft == wideRight || (wideLeft < wideRight) == (i < k))
          << words[i] << " " << words[k];
    }
  }
  // These pairs differ in their last character alone, so a prefix must reach the seventh character
  // of one-byte text and the fourth of wide text. Equal prefixes, which the loop above lets pass,
  // fail here.
  EXPECT_LT(GetTextPrefix("abcdefg"), GetTextPrefix("abcdefh"));
  EXPECT_LT(prefixOf("abcd"), prefixOf("abce"));
}

TEST(Collation, TellsLettersFromAccentsAndCase) {
  // The size of the result tells what decided: 2 for letters, 1 for accents or case. Here e comes
  // before f, and that outweighs the small letters against the capitals.
  EXPECT_EQ(CompareText("apple", "APPLF"), -2);
  EXPECT_EQ(CompareText("apple", "Apple"), -1);
  EXPECT_EQ(CompareText("\xE4pple", "Apple"),
            1);  // the accent counts, though it comes with the case
  EXPECT_EQ(CompareText("apple", "APPLE", true), 0);
  // Ignoring case leaves accents in force, so this is 1 and not 0.
  EXPECT_EQ(CompareText("\xE4pple", "apple", true), 1);
  EXPECT_EQ(CompareText("a\x01", "a"), 2) << "no character is passed over";
  // The string_view with its explicit length carries the zero and the b into the call; a plain
  // literal would already end at the zero.
  EXPECT_EQ(CompareText(std::string_view("a\0b", 3), "a"), 0) << "text ends at a zero";
  EXPECT_EQ(CompareWideText(u"\u010D\u0416", u"\u010C\u0436", true), 0);
  EXPECT_EQ(CompareWideText(u"\u010Dz", u"d"), -2) << "c with caron sorts as c";
}

TEST(Collation, FollowsTheAlphabets) {
  // In ascending order throughout. A word put in the wrong place fails against others too, since
  // each is compared with all that follow it.
  const std::vector<std::u16string> words = {
      u"\u2603", u"7", u"\u0667", u"Stefan", u"\u0219tefan", u"\u0218tefan", u"Zamfir",
      // Greek: an accent doesn't tell letters apart.
      u"\u0391\u03B3\u03B3\u03B5\u03BB\u03B9\u03BA\u03AE", u"\u0386\u03BD\u03BD\u03B1",
      u"\u0392\u03B1\u03C3\u03AF\u03BB\u03B7\u03C2", u"\u0388\u03BB\u03B5\u03BD\u03B1",
      // Ukrainian: he, ghe, ie, ye, i, yi, ya.
      u"\u0433", u"\u0491", u"\u0435", u"\u0454", u"\u0438", u"\u0456", u"\u0457", u"\u044F",
      // Persian: be, pe, te, che, gaf.
      u"\u0628", u"\u067E", u"\u062A", u"\u0686", u"\u06AF",
      // Thai: the vowel of the third word is written before its consonant, and tones don't count.
      u"\u0E01\u0E21\u0E25", u"\u0E01\u0E49\u0E2D\u0E07", u"\u0E40\u0E01\u0E48\u0E07",
      u"\u0E02\u0E27\u0E31\u0E0D", u"\u4E00"};
  const auto bytesOf = [](const std::u16string& text) {
    return reinterpret_cast<const std::byte*>(text.data());
  };
  for (size_t i = 0; i < words.size(); ++i)
    for (size_t k = i + 1; k < words.size(); ++k) {
      EXPECT_LT(CompareWideText(words[i], words[k]), 0) << i << " " << k;
      EXPECT_GT(CompareWideText(words[k], words[i]), 0) << i << " " << k;
      // Equality is allowed because words with the same beginning can have the same prefix.
      EXPECT_LE(GetWideTextPrefix(bytesOf(words[i]), 2 * words[i].size()),
                GetWideTextPrefix(bytesOf(words[k]), 2 * words[k].size()))
          << i << " " << k;
    }
  // Without the mark the letters are e, a against e, b, so a before b gives -2. Counted as a
  // letter, the mark would have met the b instead.
  EXPECT_EQ(CompareWideText(u"e\u0301a", u"\u00E9b"), -2) << "a mark is an accent, not a letter";
}

// Marks and vowels in front of their consonants, anywhere in a text and also cut off.
TEST(Collation, IsOneOrderForTextsWithMarks) {
  // Texts are built from shorter ones, and the loop ends at the first text of four characters. By
  // then all lengths up to four are there: 1 + 7 + 49 + 343 + 2401 = 2801 texts.
  std::vector<std::u16string> texts = {u""};
  for (size_t i = 0; texts[i].size() < 4; ++i)
    for (const char16_t c : {u'a', u'B', u'\u0301', u'\u0E01', u'\u0E02', u'\u0E40', u'\u0E48'})
      texts.push_back(texts[i] + c);
  // Sorting needs a consistent order to begin with. The loops below then compare texts far apart
  // in the result, which fails if the order runs in a circle somewhere.
  std::ranges::sort(texts, [](const auto& a, const auto& b) { return CompareWideText(a, b) < 0; });
  // Cuts a text to four bytes, which is two wide characters. If its letters can be read where they
  // stand, the result points into the text itself, otherwise into `room`, so both must outlive the
  // comparison. WriteLetters gets the whole text and not just the cut part.
  const auto lettersOf = [](const std::u16string& text, std::array<std::byte, 4>& room) {
    const auto* const bytes = reinterpret_cast<const std::byte*>(text.data());
    const size_t cut = std::min(room.size(), 2 * text.size());
    if (HasLettersInPlace(bytes, cut)) return TCutWideText{{bytes, cut}, false};
    WriteLetters(bytes, 2 * text.size(), room);
    return TCutWideText{room, true};
  };
  // Comparing all pairs would be millions of calls, so k moves on by 1 to 5: from 10 it goes to
  // 11, 13, 17 and 20. Neighbours are still compared for each i, as k starts at i + 1.
  for (size_t i = 0; i < texts.size(); ++i)
    for (size_t k = i + 1; k < texts.size(); k += 1 + k % 5) {
      const std::u16string &a = texts[i], &b = texts[k];
      ASSERT_LT(CompareWideText(a, b), 0) << WideTextToUtf8(a) << " " << WideTextToUtf8(b);
      ASSERT_GT(CompareWideText(b, a), 0) << WideTextToUtf8(a) << " " << WideTextToUtf8(b);
      std::array<std::byte, 4> roomOfA = {}, roomOfB = {};
      // Cut letters may come out equal for different texts, but never in the opposite order.
      ASSERT_LE(CompareLetters(lettersOf(a, roomOfA), lettersOf(b, roomOfB)), 0)
          << WideTextToUtf8(a) << " " << WideTextToUtf8(b);
    }
}

TEST(Collation, KnowsWhereTextsWithAPrefixLie) {
  // The last but one character takes two units here, and units are picked singly, so halves of it
  // also turn up alone or in the wrong order.
  const std::u16string_view letters =
      u"aZ\u00E9\u00DF\u0301\u043F\u0406\u044F\u0E01\u0E40\u3042\U0001F600\uFFFF";
  std::minstd_rand random(1);
  // The length stays below `most`: any(4) gives 0 to 3 characters, and a prefix can be empty.
  const auto any = [&](size_t most) {
    std::u16string text(random() % most, u'a');
    for (char16_t& c : text) c = letters[random() % letters.size()];
    return text;
  };
  // Counts the prefixes that got an upper bound. An empty `behind` means there is none and passes
  // the check below, so without this count a function that never gives a bound would pass too.
  size_t bounds = 0;
  for (int i = 0; i < 20000; ++i) {
    const std::u16string prefix = any(4), text = prefix + any(4);
    // `first` may itself be one of the texts with the prefix, so it is compared with "not
    // greater"; `behind` lies past them all, so that comparison is strict.
    const auto [first, behind] = GetWideTextsAround(prefix);
    bounds += !behind.empty();
    for (const bool ignoreCase : {false, true}) {
      ASSERT_LE(CompareWideText(first, text, ignoreCase), 0) << WideTextToUtf8(text);
      ASSERT_TRUE(behind.empty() || CompareWideText(text, behind, ignoreCase) < 0)
          << WideTextToUtf8(text);
    }
  }
  EXPECT_GT(bounds, 5000);
}

// Properties that the present order and that of older indexes share.
TEST(Collation, KeepsTheOrderOfLatinTextAndWhatIsEqual) {
  for (char16_t a = 1; a < 0x180; ++a)
    for (char16_t b = 1; b < 0x180; ++b) {
      // Both characters lie in one array and are compared as two texts of two bytes each. The
      // results must agree exactly, including 1 against 2, and not just in sign.
      const char16_t pair[] = {a, b};
      const auto* const bytes = reinterpret_cast<const std::byte*>(pair);
      for (const bool ignoreCase : {false, true})
        ASSERT_EQ(CompareWideText(bytes, 2, bytes + 2, 2, ignoreCase),
                  CompareWideTextByNumbers(bytes, bytes + 2, 2, ignoreCase))
            << int(a) << " " << int(b);
    }
  // Maps the three weights to the character that had them first. When a key is taken, emplace
  // leaves the map alone and returns the older entry, which the message then names.
  std::map<std::tuple<int, int, int>, char16_t> seen;
  // An int, because a char16_t would wrap round to 0 before reaching the limit and the loop would
  // not end.
  for (int c = 1; c < 0x10000; ++c) {
    const auto one = static_cast<char16_t>(c);
    const TTextWeight& weight = GetWideTextWeights()[c];
    const auto [other, isNew] =
        seen.emplace(std::tuple(weight.letter, weight.accent, weight.capital), one);
    ASSERT_TRUE(isNew) << c << " " << int(other->second);
  }
}

TEST(Collation, TakesOnlyEqualCharactersForEqual) {
  for (int a = 0; a < 256; ++a) {
    for (int b = 0; b < 256; ++b) {
      // Byte 0 ends a text and so compares like an empty one; it too may equal only itself.
      EXPECT_EQ(CompareText(Character(a), Character(b)) == 0, a == b) << a << " " << b;
    }
  }
}

TEST(Collation, FoldsWhatIsEqualButForCase) {
  for (char32_t c = 1; c < 0x10000; ++c) {
    const std::u16string text(1, static_cast<char16_t>(c)), folded = FoldCase(text);
    for (const std::u16string& other : {UpperCase(text), LowerCase(text), folded}) {
      // Case mapping can lead to a character that the comparison holds for a different one.
      // Folding owes nothing to such a pair, so it is left out.
      if (CompareWideText(text, other, true) == 0) {
        EXPECT_EQ(FoldCase(other), folded) << int(c);
      }
    }
  }
  for (int a = 1; a < 256; ++a) {
    for (int b = 1; b < 256; ++b) {
      const std::string x = Character(a), y = Character(b);
      // Here the demand goes both ways: texts fold alike exactly when the comparison that ignores
      // case finds them equal.
      EXPECT_EQ(FoldCase(WidenText(x)) == FoldCase(WidenText(y)), CompareText(x, y, true) == 0)
          << a << " and " << b;
    }
  }
}

TEST(Like, MatchesPatterns) {
  // "%" stands for any run of characters, also an empty one, and "_" for exactly one. That is why
  // "%%" matches the empty text and "_" doesn't.
  const struct {
    const char* text;
    const char* pattern;
    bool matches;
  } cases[] = {{"abc", "a%", true},
               {"abc", "%c", true},
               {"abc", "a_c", true},
               {"abc", "%", true},
               {"abc", "abc%", true},
               {"abc", "ab", false},
               {"", "%%", true},
               {"", "_", false},
               {"", "", true},
               {"a", "a%%", true},
               {"ab", "a%c", false},
               {"abcbcd", "a%bcd", true},
               {"aXbXc", "%X%X_", true},
               {"100%", "100%", true},
               {"mississippi", "%iss%ip%i", true},
               {"mississippi", "%iss%pi_", false},
               {"mississippi", "%issip%", true},
               {"abab", "%ab", true},
               {"abab", "%_ab_", false},
               {"ab", "%_b%_%", false},
               {"a_b", "%_b", true},
               {"", "%a%", false}};
  for (const auto& c : cases) {
    EXPECT_EQ(MatchLikePattern(c.text, c.pattern, false), c.matches) << c.text << " " << c.pattern;
    EXPECT_EQ(MatchLikePatternWide(WidenText(c.text), WidenText(c.pattern), false), c.matches);
  }
  EXPECT_TRUE(MatchLikePattern("ABC\xC4", "abc\xE4", true));
  EXPECT_FALSE(MatchLikePattern("ABC", "abc", false));
  // Many runs cost no more than the lengths multiplied.
  std::string runs;
  // The closing b occurs nowhere in the text, so the match must fail. A matcher that tried all
  // lengths for each "%" again would practically never finish.
  for (int i = 0; i < 1000; ++i) runs += "%a";
  EXPECT_FALSE(MatchLikePattern(std::string(5000, 'a'), runs + "b", false));
}

TEST(Like, FindsWhatTryingAllLengthsFinds) {
  // "%" tries every length.
  const auto matches = [](auto& self, std::string_view text, std::string_view pattern) -> bool {
    if (pattern.empty()) return text.empty();
    // Either "%" takes nothing more and is dropped, or it takes one character and stays. For "ab"
    // and "%b", dropping it at once fails on a against b; taking the a first leaves "b" and "%b",
    // which match.
    if (pattern[0] == '%')
      return self(self, text, pattern.substr(1)) ||
             (!text.empty() && self(self, text.substr(1), pattern));
    return !text.empty() && (pattern[0] == '_' || pattern[0] == text[0]) &&
           self(self, text.substr(1), pattern.substr(1));
  };
  std::mt19937 random(1);
  // Unlike the helper of the prefix test, this one can reach `most` itself.
  const auto any = [&](std::string_view characters, size_t most) {
    std::string text(random() % (most + 1), '\0');
    for (char& c : text) c = characters[random() % characters.size()];
    return text;
  };
  for (int i = 0; i < 20000; ++i) {
    // Patterns stay within 7 characters because the recursion above grows quickly with the number
    // of "%". Repeated characters in the sets make them likelier: a comes up twice as often as b.
    const std::string text = any("aab", i % 2 ? 12 : 40), pattern = any("aab%%_", 7);
    const bool expected = matches(matches, text, pattern);
    ASSERT_EQ(MatchLikePattern(text, pattern, false), expected) << text << " " << pattern;
    // All letters are small, so ignoring case may not change the result.
    ASSERT_EQ(MatchLikePattern(text, pattern, true), expected) << text << " " << pattern;
    ASSERT_EQ(MatchLikePatternWide(WidenText(text), WidenText(pattern), false), expected)
        << text << " " << pattern;
  }
}

TEST(TextSearch, FindsTheFirstPlaceInTextOfAnyLength) {
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    std::string text(random() % 70, 'a'), part(random() % 5, 'a');
    for (char& c : text) c = static_cast<char>(c + random() % 3);
    for (char& c : part) c = static_cast<char>(c + random() % 3);
    // `from` can lie behind the end of the text, and `part` can be empty; std::string::find sets
    // what is expected in both cases.
    const size_t from = random() % 72, expected = text.find(part, from);
    ASSERT_EQ(FindText(text, part, from), expected) << text << " " << part << " " << from;
    ASSERT_EQ(FindText(WidenText(text), WidenText(part), from), expected);
  }
  // A zero byte is the half of many characters.
  std::u16string text = u"\u0100a\u0200bcdefghijklmnopqrst";
  // With the low byte first, the text begins 00 01 61 00 00 02. The two zeros in the middle belong
  // to different characters, so they don't end the text.
  const auto* const bytes = reinterpret_cast<const std::byte*>(text.data());
  for (size_t size = 0; size <= text.size(); ++size) {
    EXPECT_EQ(GetWideTextSize(bytes, 2 * size), 2 * size);
    // An odd byte at the end is half a character and isn't counted.
    EXPECT_EQ(GetWideTextSize(bytes, 2 * size + 1), 2 * size);
  }
  // Zeros are set from the back and stay, so each round has one more and the foremost must win.
  // Writing in place doesn't move the text, which keeps `bytes` valid.
  for (size_t end = text.size(); end-- > 0;) {
    text[end] = 0;
    EXPECT_EQ(GetWideTextSize(bytes, 2 * text.size()), 2 * end);
  }
}

TEST(CodePage, GoesToUtf8AndBack) {
  std::string all;
  for (int byte = 1; byte < 256; ++byte) all += static_cast<char>(byte);
  EXPECT_EQ(TextFromUtf8(TextToUtf8(all)), all);
  EXPECT_EQ(NarrowText(WidenText(all)), all);
  EXPECT_EQ(TextToUtf8("\x80 5"), "\u20AC 5");
  EXPECT_EQ(NarrowText(u"\u0416"), "?");
  // The second character is half of a pair without its partner and becomes the replacement
  // character.
  EXPECT_EQ(WideTextToUtf8(u"\U0001F600\xD800"), "\U0001F600\uFFFD");
  // The first is sound UTF-8 but has no place in the code page. The others are a lead byte alone,
  // a continuation byte alone and a character that lacks its last byte.
  for (const char* wrong : {"\u0416", "\xC3", "\x80", "\xE2\x82"}) {
    EXPECT_EQ(TextFromUtf8(wrong), std::nullopt);
  }
  EXPECT_TRUE(IsUtf8("a\u0416\U0001F600"));
  // In turn: a byte that can't begin a character, a number above U+10FFFF, half of a surrogate
  // pair, and U+007F written in two bytes instead of one.
  for (const char* wrong : {"\xFA\xA7\x87\xB5", "\xF4\x90\x80\x80", "\xED\xA0\x80", "\xC1\xBF"}) {
    EXPECT_EQ(WideTextFromUtf8(wrong), std::nullopt);
    EXPECT_FALSE(IsUtf8(wrong));
  }
}

TEST(CodePage, ChangesCase) {
  // The literal is split because a hexadecimal escape would take in the e that follows. \xDF stays
  // as it is, having no capital of one byte here.
  EXPECT_EQ(UpperCase("stra\xDF"
                      "e \x9E\xFF"),
            "STRA\xDF"
            "E \x8E\x9F");
  // \xD7 is the multiplication sign. Adding 0x20, as for the letters around it, would make it the
  // division sign \xF7.
  EXPECT_EQ(LowerCase("\xC4.\xD7"), "\xE4.\xD7");
  EXPECT_EQ(UpperCase(u"\u0436\u03C9\u010D\u017E"), u"\u0416\u03A9\u010C\u017D");
  EXPECT_TRUE(EqualIgnoringCase("Orders", "ORDERS"));
  EXPECT_FALSE(EqualIgnoringCase("Orders", "Order"));
  EXPECT_TRUE(EqualIgnoringCase("Größe Š", "GRÖßE š"));
  EXPECT_FALSE(EqualIgnoringCase("Größe", "Grüße"));
  // \xC3 is the first of the two bytes of ä, so the texts agree as far as the shorter one goes.
  EXPECT_FALSE(EqualIgnoringCase("a\xC3", "aä")) << "cut within a character";
  EXPECT_EQ(UpperCaseName("größe š"), "GRÖßE Š");
}

}  // namespace
}  // namespace krv
