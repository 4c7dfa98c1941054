// For tests: the CMaps of the data folder, and cmap subtables made of a few numbers.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "cmap_obj.h"
#include "data_folder.h"

namespace kerjet {

// Registers the CMap file at `path`.
inline CMapObj* AddCMapFile(const std::string& path) {
  FontRecord record;
  record.handler = HandlerId::Directory;
  record.technology = Technology::CMap;
  record.outlinePath = InternString(path);
  const Ref<FontData> file = OpenFontData(record);
  const CMapHeader header = ReadCMapHeader(platform::ByteView(file->Bytes())).value();
  CMapObj* cmap = NewCMapObj(nullptr, &record,
                             {InternString(header.name), InternString(header.registry),
                              InternString(header.ordering), InternString(header.useCMap)});
  ResetUseCMaps(nullptr);
  ResolveUseCMaps(nullptr);
  return cmap;
}

inline CMapObj* AddStandardCMap(const std::string& name) {
  return AddCMapFile(std::string(DataFolder()) + "/Fonts/Reqrd/CMaps/" + name);
}

inline std::vector<uint8_t> BigEndianWords(const std::vector<int>& words) {
  std::vector<uint8_t> bytes;
  for (int word : words) {
    bytes.push_back(static_cast<uint8_t>(word >> 8));
    bytes.push_back(static_cast<uint8_t>(word));
  }
  return bytes;
}

}  // namespace kerjet
