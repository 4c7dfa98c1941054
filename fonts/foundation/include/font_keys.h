// Constants for the atoms of names that the code itself uses: key::fontbbox is the atom of
// "fontbbox". Every atom pool starts with them. kerjet.h tells what the keys of a font hold.
#pragma once

#include "atom.h"

// clang-format off
// Keys whose values are atoms.
#define KERJET_NAME_KEYS(KEY)                                                                     \
  KEY(fullname) KEY(familyname) KEY(stylename) KEY(fullnameNative) KEY(familynameNative)          \
  KEY(stylenameNative) KEY(fontname) KEY(registry) KEY(ordering) KEY(kj_OS2VendorID)              \
  KEY(boldTogglePSName) KEY(italicTogglePSName) KEY(FONDPSName) KEY(CMapFromFONDName)             \
  KEY(kj_OTFFeatures)

#define KERJET_DATA_KEYS(KEY)                                                                     \
  KERJET_NAME_KEYS(KEY)                                                                           \
  /* An integer */                                                                                \
  KEY(weightclass) KEY(widthclass) KEY(angleclass) KEY(fonttype) KEY(numdesignaxes)               \
  KEY(usesstandardencoding) KEY(technology) KEY(supplement) KEY(numglyphs) KEY(writingscript)     \
  KEY(stylebits) KEY(betaformat) KEY(fontiscff) KEY(syntheticstyle) KEY(haspropvertmetrics)       \
  KEY(cjkhasprophorizmetrics) KEY(hasproproman) KEY(unitsPerEm) KEY(kj_suspicious)                \
  KEY(kj_OS2fsSelection) KEY(charsetvariant) KEY(notdefglyphid) KEY(hasoutlines)                  \
  KEY(NumOKZComponents) KEY(type13Font) KEY(OKZSwitchVerticalBaselineShift) KEY(version)          \
  KEY(protection)                                                                                 \
  /* Numbers in 16.16 */                                                                          \
  KEY(italicangle) KEY(fontbbox) KEY(embox) KEY(icfbox) KEY(horizontalmetrics)                    \
  KEY(ideoUnderline) KEY(underlineposition) KEY(kj_baselines) KEY(defaultdesignvector)            \
  KEY(designaxeslimits) KEY(installedmminstances) KEY(kj_MMMasterDesignVector) KEY(OKZMatrices)   \
  /* Integers */                                                                                  \
  KEY(kj_defaulttype1bytemap) KEY(kj_currenttype1bytemap) KEY(kj_platformtype1bytemap)            \
  KEY(kj_type1accentmap) KEY(availablecmaps) KEY(availablebitmapsizes)                            \
  /* Atoms or pointers */                                                                         \
  KEY(defaulttype1encoding) KEY(platformtype1encoding) KEY(kj_currentencodingvector)              \
  KEY(kj_type1accencencode) KEY(designaxes) KEY(charstringnames) KEY(installedmminstancenames)    \
  KEY(availableCMaps) KEY(fullpath) KEY(OKZEncodings) KEY(OKZComponentDicts)                      \
  /* Bytes */                                                                                     \
  KEY(PANOSE) KEY(fauxinfo) KEY(kj_MMExtrapLimits) KEY(OKZRLBL) KEY(OKZCFMA) KEY(winlogfont)

// Keys of values that only the engine makes, mostly objects such as font programs and tables.
#define KERJET_OBJECT_KEYS(KEY) \
  KEY(codepages) KEY(kj_type1program) KEY(kj_CIDprogram) KEY(kj_rearrangedprogram)                \
  KEY(kj_truetypedecoder) KEY(kj_sfntkerntable) KEY(kj_GSUBTable) KEY(kj_GPOSTable)               \
  KEY(kj_GDEFTable) KEY(kj_BASETable) KEY(kj_mortTable) KEY(kj_MMHandler) KEY(kj_ttprep)          \
  KEY(kj_ttfpgm) KEY(kj_tthead) KEY(kj_menunames) KEY(kj_subFontNameIx) KEY(kj_OTGAcc)            \
  KEY(kj_CFFCharRanges) KEY(fauxbasefont)

#define KERJET_FONT_KEYS(KEY) KERJET_DATA_KEYS(KEY) KERJET_OBJECT_KEYS(KEY)

#define KERJET_COMMON_NAMES(NAME) \
  NAME(kEmpty, "") NAME(kNotdef, ".notdef") NAME(kQuennel, "Quennel") NAME(kJapan1, "Japan1") \
  NAME(kIdentity, "Identity") NAME(kIdentityH, "Identity-H") NAME(kIdentityV, "Identity-V")
// clang-format on

#define KERJET_DEFINE_ATOM(name, text)       \
  inline constexpr char name##Text[] = text; \
  inline constexpr Atom name = Atom::FromPooled(name##Text);
#define KERJET_DEFINE_KEY(name) KERJET_DEFINE_ATOM(name, #name)
#define KERJET_LIST_KEY(name) key::name,
#define KERJET_LIST_NAME(name, text) atom::name,

namespace kerjet {

namespace key {
KERJET_FONT_KEYS(KERJET_DEFINE_KEY)
}

namespace atom {
KERJET_COMMON_NAMES(KERJET_DEFINE_ATOM)
}

inline constexpr Atom kKnownAtoms[] = {KERJET_FONT_KEYS(KERJET_LIST_KEY)
                                           KERJET_COMMON_NAMES(KERJET_LIST_NAME)};

}  // namespace kerjet
