// Cuts patches into triangles, as many as their size on the device needs.
#pragma once

#include "mesh_shading.h"

namespace olm {

// The values of the vertices that come out. Where triangles overlap, the greater depth shows: the number
// of the patch plus v.
constexpr size_t kPatchU = 0, kPatchV = 1, kPatchDepth = 2, kPatchNumber = 3, kPatchValues = 4;

// `patches` lie on the device. Parts outside the area are left out. The colours aren't looked at: between
// the four of a patch they follow from u and v.
Mesh SubdividePatches(const Mesh& patches, const Rect16& area);

}  // namespace olm
