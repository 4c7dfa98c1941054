// The glyphs of every Packed font after .notdef, in their order.
#pragma once

#include <array>
#include <string_view>

namespace kerjet {

// clang-format off
inline constexpr std::array<std::string_view, 314> kPackedGlyphSet = {
    "space", "exclam", "quotedbl", "numbersign", "dollar", "percent", "ampersand", "quotesingle",
    "parenleft", "parenright", "asterisk", "plus", "comma", "hyphen", "period", "slash", "zero",
    "one", "two", "three", "four", "five", "six", "seven", "eight", "nine", "colon", "semicolon",
    "less", "equal", "greater", "question", "at", "A", "B", "C", "D", "E", "F", "G", "H", "I", "J",
    "K", "L", "M", "N", "O", "P", "Q", "R", "S", "T", "U", "V", "W", "X", "Y", "Z", "bracketleft",
    "backslash", "bracketright", "asciicircum", "underscore", "grave", "a", "b", "c", "d", "e", "f",
    "g", "h", "i", "j", "k", "l", "m", "n", "o", "p", "q", "r", "s", "t", "u", "v", "w", "x", "y",
    "z", "braceleft", "bar", "braceright", "asciitilde", "Adieresis", "Aring", "Ccedilla", "Eacute",
    "Ntilde", "Odieresis", "Udieresis", "aacute", "agrave", "acircumflex", "adieresis", "atilde",
    "aring", "ccedilla", "eacute", "egrave", "ecircumflex", "edieresis", "iacute", "igrave",
    "icircumflex", "idieresis", "ntilde", "oacute", "ograve", "ocircumflex", "odieresis", "otilde",
    "uacute", "ugrave", "ucircumflex", "udieresis", "dagger", "degree", "cent", "sterling",
    "section", "bullet", "paragraph", "germandbls", "registered", "copyright", "trademark", "acute",
    "dieresis", "notequal", "AE", "Oslash", "plusminus", "lessequal", "greaterequal", "yen", "mu",
    "partialdiff", "summation", "ordfeminine", "ordmasculine", "ae", "oslash", "questiondown",
    "exclamdown", "logicalnot", "radical", "florin", "Delta", "guillemotleft", "guillemotright",
    "ellipsis", "Agrave", "Atilde", "Otilde", "OE", "oe", "endash", "emdash", "quotedblleft",
    "quotedblright", "quoteleft", "quoteright", "divide", "lozenge", "ydieresis", "Ydieresis",
    "fraction", "currency", "guilsinglleft", "guilsinglright", "fi", "fl", "daggerdbl",
    "quotesinglbase", "quotedblbase", "perthousand", "Acircumflex", "Ecircumflex", "Aacute",
    "Edieresis", "Egrave", "Iacute", "Icircumflex", "Idieresis", "Igrave", "Oacute", "Ocircumflex",
    "Ograve", "Uacute", "Ucircumflex", "Ugrave", "dotlessi", "circumflex", "tilde", "macron",
    "breve", "dotaccent", "ring", "cedilla", "hungarumlaut", "ogonek", "caron", "Lslash", "lslash",
    "Scaron", "scaron", "Zcaron", "zcaron", "brokenbar", "Eth", "eth", "Yacute", "yacute", "Thorn",
    "thorn", "minus", "multiply", "onesuperior", "twosuperior", "threesuperior", "onehalf",
    "onequarter", "threequarters", "Gbreve", "gbreve", "Idotaccent", "Scedilla", "scedilla",
    "Cacute", "cacute", "Ccaron", "ccaron", "dcroat", "Amacron", "amacron", "Abreve", "abreve",
    "Aogonek", "aogonek", "Dcaron", "dcaron", "Dcroat", "Emacron", "emacron", "Edotaccent",
    "edotaccent", "Eogonek", "eogonek", "Ecaron", "ecaron", "Gcommaaccent", "gcommaaccent",
    "Imacron", "imacron", "Iogonek", "iogonek", "Kcommaaccent", "kcommaaccent", "Lacute", "lacute",
    "Lcommaaccent", "lcommaaccent", "Lcaron", "lcaron", "Nacute", "nacute", "Ncommaaccent",
    "ncommaaccent", "Ncaron", "ncaron", "Omacron", "omacron", "Ohungarumlaut", "ohungarumlaut",
    "Racute", "racute", "Rcommaaccent", "rcommaaccent", "Rcaron", "rcaron", "Sacute", "sacute",
    "Tcommaaccent", "tcommaaccent", "Tcaron", "tcaron", "Umacron", "umacron", "Uring", "uring",
    "Uhungarumlaut", "uhungarumlaut", "Uogonek", "uogonek", "Zacute", "zacute", "Zdotaccent",
    "zdotaccent", "periodcentered", "Scommaaccent", "scommaaccent", "commaaccent"
};
// clang-format on

}  // namespace kerjet
