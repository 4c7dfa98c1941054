// Each row of the table holds metric-compatible families, as fontconfig's 30-metric-aliases.conf
// lists them, and other families that may stand in for them.
#include "known_families.h"

#include <algorithm>
#include <array>

#include "coded_names.h"
#include "name_words.h"

namespace kerjet {
namespace {

using Names = std::string_view;  // plain letters of family names, parted by blanks

// clang-format off
// Installed families by their design, the best first.
constexpr Names kSans =
    "liberationsans arimo nimbussans texgyreheros helvetica arial freesans liberationsansnarrow "
    "nimbussansnarrow texgyreheroscn roboto robotocondensed sourcesanspro sourcesans3 opensans "
    "opensanscondensed notosans ubuntu firasans dejavusans";
// StandInFamiliesFor tells serif faces by comparing a row's kind with the text of this list, so a
// row of them must name this list itself. With any other text haveSerifs stays false. The same
// goes for kMonospaced and areFixed.
constexpr Names kSerif =
    "liberationserif tinos nimbusroman texgyretermes timesnewroman times freeserif sourceserifpro "
    "ptserif notoserif dejavuserif latinmodernroman";
constexpr Names kMonospaced =
    "liberationmono cousine nimbusmonops texgyrecursor couriernew courier freemono dejavusansmono "
    "notosansmono latinmodernmono";
// The lists for `similar` are tried before the whole kind and may repeat its names, as
// sourcesanspro here, so a family can come twice in the result.
constexpr Names kTextSans = "carlito lato sourcesanspro sourcesans3 ptsans";
constexpr Names kScreenSans = "opensans notosans droidsans dejavusans";
constexpr Names kGeometricSans = "urwgothic texgyreadventor centurygothic montserrat poppins";
constexpr Names kBookSerif = "ebgaramond p052 texgyrepagella palatinolinotype palatino";
constexpr Names kSturdySerif = "c059 texgyreschola centuryschoolbook";
constexpr Names kScreenMonospaced =
    "dejavusansmono bitstreamverasansmono notosansmono robotomono ubuntumono sourcecodepro firamono";
constexpr Names kHandwritten = "z003 texgyrechorus monotypecorsiva";
// Serves both as a row of kTwins, where these families stand in for one another, and as the
// similar ones for Wingdings and Webdings.
constexpr Names kDingbats = "zapfdingbats itczapfdingbats d050000l dingbats monotypesorts";

// Metric-compatible families of one design. Some have metric-compatible twins of another design.
constexpr Names kHelvetica =
    "helvetica nimbussans nimbussansl nimbussanl texgyreheros helveticanarrow nimbussansnarrow "
    "texgyreheroscn texgyreheroscondensed swis721 swiss721";
constexpr Names kArial =
    "arial liberationsans arimo albany albanyamt aerial arialnarrow liberationsansnarrow";
constexpr Names kTimes =
    "times nimbusroman nimbusromno9l nimbusromanno9l texgyretermes dutch801";
constexpr Names kTimesNewRoman =
    "timesnewroman timesnewromanps liberationserif tinos thorndale thorndaleamt tymes";
constexpr Names kCourier =
    "courier nimbusmonops nimbusmono nimbusmonol nimbusmonl texgyrecursor freemono";
constexpr Names kCourierNew =
    "couriernew couriernewps liberationmono cousine cumberland cumberlandamt";

// Metric-compatible families.
struct TwinRow {
  // Both the key and the first answer: a missing name is matched against these, and then they are
  // offered, so their order is an order of preference.
  Names alike;         // of one design
  // Offered next, but not matched. "Verdana" is a twin of DejaVu Sans here, yet a missing Verdana
  // is found by its own row in kDesigns.
  Names twins = {};    // the same metrics in another design
  Names similar = {};  // other metrics, but the nearest designs
  // Gives the last resort and also both flags of the result. The rows without it, such as that of
  // Symbol, leave the flags false and offer nothing beyond their own families.
  Names kind = {};     // the rest of this kind
};
constexpr TwinRow kTwins[] = {
    {kHelvetica, kArial, {}, kSans},
    {kArial, kHelvetica, {}, kSans},
    {kTimes, kTimesNewRoman, {}, kSerif},
    {kTimesNewRoman, kTimes, {}, kSerif},
    {kCourier, kCourierNew, {}, kMonospaced},
    {kCourierNew, kCourier, {}, kMonospaced},
    {"calibri carlito", {}, kTextSans, kSans},
    {"cambria caladea", {}, {}, kSerif},
    {"georgia gelasio", {}, kSturdySerif, kSerif},
    {"segoeui segoe selawik", {}, kScreenSans, kSans},
    {"bitstreamverasans dejavusans", "verdana", kScreenSans, kSans},
    {"bitstreamverasansmono dejavusansmono", {}, kScreenMonospaced, kMonospaced},
    {"bitstreamveraserif dejavuserif", {}, kSturdySerif, kSerif},
    {"avantgarde itcavantgarde itcavantgardegothic centurygothic urwgothic urwgothicl "
     "texgyreadventor", {}, kGeometricSans, kSans},
    {"palatino palatinolinotype bookantiqua p052 urwpalladio urwpalladiol palladiourw "
     "texgyrepagella", {}, kBookSerif, kSerif},
    {"newcenturyschlbk newcenturyschoolbook centuryschoolbook centuryschoolbookl "
     "centuryschoolbookurw centuryschl c059 texgyreschola", {}, {}, kSerif},
    {"bookman itcbookman bookmanoldstyle urwbookman urwbookmanl bookmanurw texgyrebonum", {},
     kSturdySerif, kSerif},
    {"zapfchancery itczapfchancery monotypecorsiva z003 urwchancery urwchanceryl chanceryurw "
     "texgyrechorus"},
    {"symbol symbolneu standardsymbolsps standardsymbolsl standardsyml"},
    {kDingbats},
    {"latinmodernroman lmroman cmuserif", {}, {}, kSerif},
    {"latinmodernsans lmsans cmusansserif", {}, {}, kSans},
    {"latinmodernmono lmmono cmutypewritertext cmutypewriter", {}, {}, kMonospaced}};

// Families without twins.
struct DesignRow {
  // Only the key: FindFirstFamily passes no twins for these rows, so a family here is offered only
  // if `similar` or `kind` names it too. "Garamond" gets the families of kBookSerif and then those
  // of kSerif.
  Names families;
  Names similar, kind = {};
};
// Matching skips spaces, hyphens and commas alone, so a family is written here in small letters
// without these but keeps other signs, as ".sfnstext" its full stop.
constexpr DesignRow kDesigns[] = {
    {"myriad myriadpro frutiger optima gillsans candara corbel comicsans humanst521 "
     "humnst777 zapfhumnst humanist521bt humanist777bt", kTextSans, kSans},
    {"verdana lucidasansunicode lucidasans lucidagrande", "dejavusans bitstreamverasans", kSans},
    {"tahoma trebuchet", kScreenSans, kSans},
    {"univers avenir aptos roboto lato montserrat proximanova din dinpro dinnext bahnschrift "
     "interstate swiss911 square721 incised901 newsgoth newsgothic sfuitext sfuidisplay sfpro .sfnstext .sfnsdisplay inter poppins "
     "raleway ubuntu eurostile geneva akkurat impact haettenschweiler oswald nunito rubik barlow "
     "karla mulish quicksand manrope figtree heebo cantarell oxygen brandon circular graphik "
     "bierstadt grandview seaford skeena tenorite ebrima gadugi leelawadee agencyfb franklin "
     "archivo cabin dosis titillium exo bebasneue anton syntax meta linbiolinum biolinum britannic "
     "eras dialog itcsymbol zurich bellcentennial microgramma skia seravek dubai comicneue chalkboard",
     {}, kSans},
    {"futura gotham twcen twentiethcentury geometr212 geometr231 geometr415 geometr706",
     kGeometricSans, kSans},
    {"garamond agaramond ebgaramond minion minionpro aldine401 revival565 venetian301", kBookSerif,
     kSerif},
    {"constantia", {}, kSerif},
    {"century rockwell clarendon americantypewriter centschbk geoslab703 geoslab712", kSturdySerif,
     kSerif},
    {"consolas menlo monaco lucidaconsole lucidasanstypewriter lettergothic andalemono ocra ocrb "
     "ocrastd ocrbstd ocraextended inconsolata prestigeelite fixedsys terminal dialoginput",
     kScreenMonospaced, kMonospaced},
    {"brushscript zapfino lucidahandwriting lucidacalligraphy mistral vivaldi snellroundhand",
     kHandwritten},
    {"wingdings wingdings2 wingdings3 webdings", kDingbats},
    {"nastaliq nastaleeq urdutypesetting", "notonastaliqurdu"}};
// clang-format on

// The table's entry for the family at the start of a name.
struct Known {
  // Zero while no family has been found, as a match takes at least one letter.
  size_t end = 0;  // of the family's part of the name
  // The second of `others` is the row's kind, from which StandInFamiliesFor sets its flags, so the
  // order of the pair matters.
  std::array<Names, 2> twins, others;
};

// The longest family that a name begins with.
Known FindFirstFamily(std::string_view name) {
  Known known;
  const auto offer = [&](Names families, const std::array<Names, 2>& twins,
                         const std::array<Names, 2>& others) {
    for (std::string_view rest = families; !rest.empty();) {
      const size_t end = LengthOfFirstWords(name, TakeWord(rest));
      // Strictly longer, so at equal length the earlier row stays. In "Courier New" the word
      // "courier" ends at 7 and "couriernew" at 11, so the row of kCourierNew replaces that of
      // kCourier.
      if (end > known.end) known = {end, twins, others};
    }
  };
  // A row's own families go before its twins: with both installed, "Times-Roman" gets Nimbus Roman
  // rather than Liberation Serif.
  for (const TwinRow& row : kTwins)
    offer(row.alike, {row.alike, row.twins}, {row.similar, row.kind});
  for (const DesignRow& row : kDesigns) offer(row.families, {}, {row.similar, row.kind});
  return known;
}

// The maker's name may stand before the family's, as in "ITC Garamond".
Known FindKnownFamily(std::string_view name) {
  constexpr size_t kLongestPrefix = 20;
  // The first place that has a family wins, even if a longer one begins later: "ITC Symbol" is
  // found whole at 0 among the sans-serif designs and doesn't reach the row of Symbol. A family
  // that begins at 20 or later isn't found.
  for (size_t start = 0; start < std::min(name.size(), kLongestPrefix); ++start) {
    // Without this, "Sometimes" would be taken for Times.
    if (!BeginsWord(name, start)) continue;
    Known known = FindFirstFamily(name.substr(start));
    if (known.end == 0) continue;
    // FindFirstFamily counted from `start`, but the caller cuts the whole name there.
    known.end += start;
    return known;
  }
  return {};
}

}  // namespace

StandInFamilies StandInFamiliesFor(std::string_view missingName) {
  const String name = SpellOutPSName(missingName);
  Known known = FindKnownFamily(name);
  // "RobotoMono" isn't of the design of "Roboto".
  const std::string_view ofWords = FontOfDesignWords(std::string_view(name).substr(known.end));
  // The words after the family outweigh it. "RobotoMono" leaves "Mono", which stands for Consolas,
  // whose row then replaces that of Roboto. Where no family was found, the end is 0 and the whole
  // name is read, so "SampleSans" is treated as Helvetica.
  if (!ofWords.empty()) known = FindKnownFamily(ofWords);
  StandInFamilies families;
  const auto add = [&](const std::array<Names, 2>& lists) {
    for (std::string_view rest : lists)
      while (!rest.empty()) families.names.emplace_back(TakeWord(rest));
  };
  add(known.twins);
  add(known.others);
  // With nothing known the kind is empty, so both flags are false and no names are offered.
  families.haveSerifs = known.others[1] == kSerif;
  families.areFixed = known.others[1] == kMonospaced;
  return families;
}

}  // namespace kerjet
