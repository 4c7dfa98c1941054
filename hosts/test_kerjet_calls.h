// For tests of libKerjet.so: its exports and the operations of its server objects, as lists. Those
// that start or end the engine, delete something or take an untyped value stand apart.
#pragma once

// clang-format off
#define KERJET_PLAIN_EXPORTS(X) \
  X(KJVersion) X(KJRasterDevSetVal) X(KJRasterDevGetVal) X(KJMakeStringAtom) \
  X(KJBeginModalPurge) X(KJPurgeNextBlock) X(KJEndModalPurge) X(KJCreateFontContext) \
  X(KJGetContextType) X(KJCreateInternetFontContext) X(KJAddFontsInInternetDirectory) \
  X(KJAddFontsAndConfig) X(KJAddFontsInCurDirectory) X(KJGetFontSetSeed) X(KJFindFont) \
  X(KJFindFontPS) X(KJShallowCopyFont) X(KJNewFauxFont) X(KJConvertDesignVector) X(KJGetVal) \
  X(KJGetValDataLength) X(KJIsKeyDefed) X(KJUndefKey) X(KJShareVal) X(KJGetNumFontGroups) \
  X(KJGetIndexedFontGroup) X(KJGetNamedFontGroup) X(KJGetNumFontsInGroup) X(KJGetIndexedFont) \
  X(KJNewFont) X(KJNewTempFontsHandle) X(KJNewTempFont) X(KJComposeFont) X(KJStreamFont) \
  X(KJStreamCMap) X(KJStreamRearrangement) X(KJGetFontNamesFromMenuName) \
  X(KJGetPSNameFromMenuName) X(KJGetMenuName) X(KJFindOrFauxFont) X(KJGetFindOrFauxFontStatus) \
  X(KJGetShadowFont) X(KJGetFontScriptAndEncodingFromPSFontName) X(KJSetFontPolicy) \
  X(KJGetFontPolicy) X(KJSetSearchParam) X(KJGetSearchParam) X(KJSetSystemDefaultFonts) \
  X(KJGetSystemDefaultFont) X(KJVerifyPanose) X(KJSetPanoseMatchingPolicy) \
  X(KJGetPanoseMatchingPolicy) X(KJRomanFauxFontAddWidths) X(KJGetPreDefinedEncoding) \
  X(KJNewEncoding) X(KJSetType1Encoding) X(KJGetType1Encoding) X(KJSetTrueTypeEncoding) \
  X(KJGetTrueTypeEncoding) X(KJSetTrueTypeEncodingCodePage) X(KJGetTrueTypeEncodingCodePage) \
  X(KJSetCIDEncoding) X(KJGetCIDEncoding) X(KJGetGlyphIDs) X(KJEncodingIsValid) \
  X(KJCMapIsAvailable) X(KJGetCharacterBoundaries) X(KJNewTranslator) X(KJNewCIDTranslator) \
  X(KJTranslateEncoding) X(KJTranslateGlyphID) X(KJNewCMapUnicodeTranslator) \
  X(KJTranslateUnicode) X(KJGetGlyphLocations) X(KJGetHintedGlyphLocations) X(KJGetGlyphMaps) \
  X(KJTranslateBaseline) X(KJGetComponentGlyphID) X(KJGetOKZGlyphID) X(KJCreateFontInstance) \
  X(KJGet1GlyphID) X(KJGet1GlyphMetrics) X(KJHasKerningTable) X(KJGet1Kern) \
  X(KJGetOLMFontServer) X(KJCreateOutlineIter) X(KJNewCreateOutlineIter) \
  X(KJNextOutlineSegment) X(KJOTFeature) X(KJOTAvailableFeatures) X(KJOTNumberOfAlternates) \
  X(KJOTGlyphAccess) X(KJStreamPSProcSet) X(KJStreamPSFont) X(KJNewPSFontStream) \
  X(KJPSFontStreamDownloadIncr) X(KJClearIncrGlyphList) X(KJNewServer) X(KJNewUIServer)

// X is a macro with one parameter, applied to each name with nothing but a space in between, so it
// must bring its own commas or semicolons: with X(name) defined as +1, this list adds up to 11. No
// name here is also in the plain list, so both can be expanded into one table without duplicates.
// KJReleaseGlyphMapLocks belongs here although it isn't named like the others.
#define KERJET_DELETING_EXPORTS(X) \
  X(KJDeleteFontContext) X(KJDeleteInternetFontContext) X(KJDeleteFont) \
  X(KJDeleteTempFontsHandle) X(KJDeleteEncoding) X(KJDeleteTranslator) \
  X(KJDeleteUniTranslator) X(KJDeleteFontInstance) X(KJDeleteOutlineIter) \
  X(KJDeletePSFontStream) X(KJReleaseGlyphMapLocks)

// These names lack the prefix of the exports, so X can use them as they stand for the members of a
// server object. Pasting KJ in front gives the export of the same name, GetVal becoming KJGetVal,
// and that export is in the plain list. SetParamList and GetParamList are the exceptions: they
// have no counterpart there, so code that pairs operations with exports must treat these two
// separately.
#define KERJET_SERVER_OPERATIONS(X) \
  X(GetOLMFontServer) X(UndefKey) X(ShareVal) X(IsKeyDefed) X(GetValDataLength) X(GetVal) \
  X(FindFont) X(FindFontPS) X(FindOrFauxFont) X(GetPreDefinedEncoding) X(NewEncoding) \
  X(SetType1Encoding) X(SetTrueTypeEncoding) X(SetCIDEncoding) X(NewTranslator) \
  X(TranslateEncoding) X(GetGlyphIDs) X(GetGlyphLocations) X(GetGlyphMaps) \
  X(CreateFontInstance) X(Get1GlyphID) X(Get1GlyphMetrics) X(HasKerningTable) X(Get1Kern) \
  X(CreateOutlineIter) X(NextOutlineSegment) X(StreamPSFont) X(GetFindOrFauxFontStatus) \
  X(GetShadowFont) X(GetContextType) X(GetSystemDefaultFont) X(SetFontPolicy) X(GetFontPolicy) \
  X(SetSearchParam) X(GetSearchParam) X(NewTempFont) X(CMapIsAvailable) X(StreamFont) \
  X(StreamCMap) X(NewFauxFont) X(ComposeFont) X(ConvertDesignVector) X(OTFeature) \
  X(OTAvailableFeatures) X(OTNumberOfAlternates) X(GetFontScriptAndEncodingFromPSFontName) \
  X(RomanFauxFontAddWidths) X(Version) X(SetTrueTypeEncodingCodePage) X(StreamPSProcSet) \
  X(NewPSFontStream) X(PSFontStreamDownloadIncr) X(ClearIncrGlyphList) \
  X(GetPSNameFromMenuName) X(TranslateGlyphID) X(AddFontsInCurDirectory) X(SetParamList) \
  X(GetParamList) X(GetMenuName) X(GetType1Encoding) X(GetTrueTypeEncoding) \
  X(GetTrueTypeEncodingCodePage) X(GetCIDEncoding) X(NewCreateOutlineIter) X(ShallowCopyFont)

// None of these six is in the list above, so a test that covers both kinds of server object
// expands both lists. Each has a counterpart with the KJ prefix among the plain exports. When
// adding a name to any of the lists, end every line but the last with a backslash: a missing one
// cuts the list short, and one too many pulls the next line into the macro.
#define KERJET_UI_SERVER_OPERATIONS(X) \
  X(GetNumFontGroups) X(GetIndexedFontGroup) X(GetNamedFontGroup) X(GetNumFontsInGroup) \
  X(GetIndexedFont) X(GetFontSetSeed)
// clang-format on
