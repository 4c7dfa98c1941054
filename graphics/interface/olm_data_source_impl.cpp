// Data sources of sampled functions and mesh shadings.

#include "data_source.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Making ----

zev::TZEVSharedBuffer BufferOf(ZEVSharedBuff* buffer) {
  // Tested before Share, so that a holder is only made of a real buffer.
  if (!buffer) throw HVNException("an argument is missing");
  return zev::TZEVSharedBuffer::Share(buffer);
}

MeshPacking PackingOf(uint8_t bitsPerCoordinate, const float* decode, uint8_t bitsPerComponent,
                      const float* componentDecode, uint32_t components, uint32_t bitsPerFlag) {
  if (!decode || !componentDecode)
    throw OLMInternalException("the decode pairs of the mesh are missing");
  // The decode pairs are copied into one vector: first four floats for the two coordinates, then
  // two for each component. With 3 components that is 4 + 6 = 10 floats, which the two arrays
  // together must provide. The fields are not in the order of the arguments.
  MeshPacking packing{bitsPerCoordinate, bitsPerComponent, bitsPerFlag, {decode, decode + 4}};
  // The count is widened first, so that in a 64-bit build doubling it can't wrap at 32 bits.
  packing.decode.insert(packing.decode.end(), componentDecode,
                        componentDecode + 2 * size_t{components});
  return packing;
}

ZEVContainer* OLMNewSampleFunctionDataSourceProcV2(ZEVSharedBuff* samples, uint32_t bitsPerSample) {
  return Made([&] { return New<SampleFunctionDataSource>(BufferOf(samples), bitsPerSample); });
}
ZEVContainer* OLMNewStreamMeshDataSourceProcV2(ZEVContainer* stream, uint8_t bitsPerCoordinate,
                                               const float* decode, uint8_t bitsPerComponent,
                                               const float* componentDecode, uint32_t components,
                                               uint32_t bitsPerFlag) {
  return Made([&] {
    // A stream with a packing is a mesh of packed bits; nullopt in place of the packing, as below,
    // means plain floats. With a buffer instead of a stream, that makes the four kinds which the
    // getters tell apart.
    return New<MeshDataSource>(zev::CZEVPositionableStream(stream),
                               PackingOf(bitsPerCoordinate, decode, bitsPerComponent,
                                         componentDecode, components, bitsPerFlag));
  });
}
ZEVContainer* OLMNewFloatStreamMeshDataSourceProcV2(ZEVContainer* stream) {
  return Made(
      [&] { return New<MeshDataSource>(zev::CZEVPositionableStream(stream), std::nullopt); });
}
ZEVContainer* OLMNewFloatArrayMeshDataSourceProc(ZEVSharedBuff* floats) {
  return Made([&] { return New<MeshDataSource>(BufferOf(floats), std::nullopt); });
}
ZEVContainer* OLMNewBitArrayMeshDataSourceProcV2(ZEVSharedBuff* data, uint8_t bitsPerCoordinate,
                                                 const float* decode, uint8_t bitsPerComponent,
                                                 const float* componentDecode, uint32_t components,
                                                 uint32_t bitsPerFlag) {
  return Made([&] {
    return New<MeshDataSource>(
        BufferOf(data), PackingOf(bitsPerCoordinate, decode, bitsPerComponent, componentDecode,
                                  components, bitsPerFlag));
  });
}

// ---- Asking ----

uint8_t OLMDataSourceDataSourceEqualProc(ZEVContainer* source, ZEVContainer* other) {
  // As with colour spaces, two nulls are equal and a single null is not.
  if (!source || !other) return source == other;
  return Ask<ObjDataSource>(source, [&](ObjDataSource& s) {
    // A handle of another class gives false by way of the null from the lookup. The class is known
    // before the cast, which checks nothing by itself.
    const OLMObject* second = FindContainerImpl(other, ObjectClass::DataSource);
    return second && s.Equal(static_cast<const ObjDataSource&>(*second));
  });
}
int32_t OLMDataSourceGetDataSourceTypeProc(ZEVContainer* source) {
  return Reported(int32_t{OLMNoType},
                  [&] { return static_cast<int32_t>(ObjectOf<ObjDataSource>(source).Kind()); });
}

void OLMDataSourceGetSampleFunctionDataSourceParametersProc(ZEVContainer* source,
                                                            ZEVSharedBuff** samples,
                                                            uint32_t* bitsPerSample) {
  // Cleared before the handle is looked up, so the client sees null if the lookup or the cast to
  // the class fails. bitsPerSample keeps its old value then.
  Put(samples, nullptr);
  Reported([&] {
    const auto& s = As<SampleFunctionDataSource>(ObjectOf<ObjDataSource>(source));
    // A plain pointer, with no reference added for the client; streams are different, see
    // PutStream.
    Put(samples, s.Buffer().get());
    Put(bitsPerSample, s.BitsPerSample());
  });
}

const MeshDataSource& MeshOf(ZEVContainer* source, DataSourceKind kind) {
  const auto& mesh = As<MeshDataSource>(ObjectOf<ObjDataSource>(source));
  // All meshes share one class, so the cast can't tell them apart. Without this test a float mesh,
  // which was made with no packing, could get as far as PutPacking.
  if (mesh.Kind() != kind) throw OLMInternalException("the mesh is of another type");
  return mesh;
}

void PutStream(const MeshDataSource& mesh, ZEVContainer** stream) {
  // Leaves before AddRef, since a reference with no place to go would never be released. Otherwise
  // the client gets a reference of its own and has to release it.
  if (!stream) return;
  zev::GetInterfaceProcs<_t_ZEVContainerInterface>()->AddRef(mesh.Stream().get());
  *stream = mesh.Stream().get();
}

void PutPacking(const MeshDataSource& mesh, uint8_t* bitsPerCoordinate, const float** decode,
                uint8_t* bitsPerComponent, const float** componentDecode, uint32_t* components,
                uint32_t* bitsPerFlag) {
  const MeshPacking& packing = mesh.Packing();
  Put(bitsPerCoordinate, packing.bitsPerCoordinate);
  // Points at the start of the joined vector, the four floats of the coordinates. Both decode
  // pointers lead into the data source and end with it.
  Put(decode, packing.decode.data());
  Put(bitsPerComponent, packing.bitsPerComponent);
  Put(componentDecode, mesh.ComponentDecode().data());
  // Two floats make one component, so 6 of them give 3.
  Put(components, static_cast<uint32_t>(mesh.ComponentDecode().size() / 2));
  Put(bitsPerFlag, packing.bitsPerFlag);
}

void OLMDataSourceGetStreamMeshDataSourceParametersProc(
    ZEVContainer* source, ZEVContainer** stream, uint8_t* bitsPerCoordinate, const float** decode,
    uint8_t* bitsPerComponent, const float** componentDecode, uint32_t* components,
    uint32_t* bitsPerFlag) {
  // Only the stream is cleared in advance; the other results are written just when the mesh is of
  // the wanted kind.
  Put(stream, nullptr);
  Reported([&] {
    const MeshDataSource& mesh = MeshOf(source, DataSourceKind::SeqStream);
    PutStream(mesh, stream);
    PutPacking(mesh, bitsPerCoordinate, decode, bitsPerComponent, componentDecode, components,
               bitsPerFlag);
  });
}
void OLMDataSourceGetFloatStreamMeshDataSourceParametersProc(ZEVContainer* source,
                                                             ZEVContainer** stream) {
  Put(stream, nullptr);
  Reported([&] { PutStream(MeshOf(source, DataSourceKind::FloatStream), stream); });
}
void OLMDataSourceGetFloatArrayMeshDataSourceParametersProc(ZEVContainer* source,
                                                            ZEVSharedBuff** floats) {
  Put(floats, nullptr);
  Reported([&] { Put(floats, MeshOf(source, DataSourceKind::FloatArray).Buffer().get()); });
}
void OLMDataSourceGetBitArrayMeshDataSourceParametersProc(
    ZEVContainer* source, ZEVSharedBuff** data, uint8_t* bitsPerCoordinate, const float** decode,
    uint8_t* bitsPerComponent, const float** componentDecode, uint32_t* components,
    uint32_t* bitsPerFlag) {
  Put(data, nullptr);
  Reported([&] {
    const MeshDataSource& mesh = MeshOf(source, DataSourceKind::BitArray);
    Put(data, mesh.Buffer().get());
    PutPacking(mesh, bitsPerCoordinate, decode, bitsPerComponent, componentDecode, components,
               bitsPerFlag);
  });
}

}  // namespace

std::span<const PublishedInterface> DataSourceInterfaces() {
  // The tables are static because the result only points at them and has to outlast the call.
  static const zev::ProcRow newSource[] = {OLMNewDataSourceInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow source[] = {OLMDataSourceInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMNewDataSourceInterface", newSource},
                                                  {"OLMDataSourceInterface", source}};
  return interfaces;
}

}  // namespace olm
