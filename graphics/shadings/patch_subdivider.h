// Cuts patches into triangles, as many as their size on the device needs.
#pragma once

#include "mesh_shading.h"

namespace olm {

// `patches` lie on the device, and have values of which `fullScale` is the greatest change. Parts
// outside the area are left out. Each vertex of the result has one value more, its depth: the
// number of its patch plus its v. Where triangles overlap, the greater depth shows.
Mesh SubdividePatches(const Mesh& patches, float fullScale, const Rect16& area);

}  // namespace olm
