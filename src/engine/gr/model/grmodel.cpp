/*
 * Builds, changes, queues and queries models. Handle functions turn handles into a GrModel and
 * apply a change to it or to its submodels, while the model keeps its combiner in step with the
 * submodels' geometry. Drawing starts in AddToRender, which refreshes the bounds, culls submodels
 * and sorts the rest into groups of drawables. GrModelsReleaseRender later empties the device's
 * list and drops the references that kept the queued models alive. Until then, calls that would
 * replace geometry, materials, the light zone or the captured transform are refused. Ray and
 * extent queries also go through UpdateCombiner, so they see the latest transforms.
 */
#include "engine/gr/model/grmodel.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include <cmath>
#include <limits>

// --- Submodels ---------------------------------------------------------------------------------------

void GrSubmodel::SetGeometry(GrIdObject * geometry) {
    // Exactly one of geoset and dynaset is set afterwards. Other methods test geoset first and
    // take dynaset for granted when it is null.
    const bool isGeoset = geometry->IdType() == GrGeoset::ID_TYPE;
    geoset.Set(isGeoset ? static_cast<GrGeoset *>(geometry) : nullptr);
    dynaset.Set(isGeoset ? nullptr : static_cast<GrDynamicGeometry *>(geometry));
}

void GrSubmodel::SetMaterial(GrMaterial * newMaterial) {
    material.Set(newMaterial);
    CopyMaterial(GR_WAIT_FOR_FILE);
}

// Copies what sorting, culling and ray queries need out of the material, so that they need not ask
// it again. The copies are taken even if Resolve fails; isResolved then stays false and
// AddToRender tries again before it uses them.
void GrSubmodel::CopyMaterial(GrFileWait wait) {
    isResolved = material->Resolve(wait);
    sortOrder = material->SortOrder();
    shaderId = material->Shader().Id();
    shaderFlags = material->Shader().Flags();
    collageId = material->Collage().Id();
    materialFlags = material->Flags();
}

// Dynamic geometry without indices is drawn straight from its vertices, so an index count of 0
// falls back to the vertex count: 36 vertices without indices give 12 triangles. The division
// drops an incomplete triangle, so 8 indices count as 2.
u32 GrSubmodel::TriangleCount() const {
    if (geoset) return geoset->Data().indices.Count() / 3;
    const u32 indexCount = dynaset->GetIndexCount();
    return (indexCount ? indexCount : dynaset->GetVertexCount()) / 3;
}

// --- The model ---------------------------------------------------------------------------------------

GrModel::GrModel(u32 count, GrIdObject * const * geometry, GrMaterial * const * materials,
                 const bool * visible, const u32 * colors)
    : GrIdObject(ID_TYPE), m_submodels(new GrSubmodel[count]), m_submodelCount(count) {
    // SetMaterial comes before GrowTexTransforms because it resolves the material, whose shader
    // determines how many texture transforms are needed. BuildCombiner has to wait until all
    // submodels have their geometry.
    for (u32 i = 0; i < count; ++i) {
        GrSubmodel & submodel = m_submodels[i];
        submodel.model = this;
        submodel.index = i;
        submodel.isVisible = !visible || visible[i];
        if (colors) submodel.color = colors[i];
        submodel.SetGeometry(geometry[i]);
        submodel.SetMaterial(materials[i]);
        GrowTexTransforms(*materials[i]);
    }
    BuildCombiner();
}

// Members that are not named here, such as the tag, the render group, the cache count and the
// queue count, are not taken from the source. A clone of a queued or cached model is therefore
// neither queued nor cached itself.
GrModel::GrModel(const GrModel & source)
    : GrIdObject(ID_TYPE), combiner(source.combiner), transformState(source.transformState),
      lightZone(source.lightZone), m_submodels(new GrSubmodel[source.m_submodelCount]),
      m_submodelCount(source.m_submodelCount) {
    // The pointer was copied as it is, and the destructor releases it, so the copy needs its own
    // reference. Private lights are cloned instead, so that changing them in one model does not
    // affect the other.
    GrLightZoneAddRef(lightZone);
    if (source.privateLights) privateLights = GrLightZoneClone(*source.privateLights);
    for (u32 set = 0; set < GR_TEX_TRANSFORM_SETS; ++set)
        m_texTransforms[set].AddArray(source.m_texTransforms[set].Data(),
                                      source.m_texTransforms[set].Count());
    for (u32 i = 0; i < m_submodelCount; ++i) {
        const GrSubmodel & sourceSubmodel = source.m_submodels[i];
        GrSubmodel & submodel = m_submodels[i];
        submodel.model = this;
        submodel.index = i;
        submodel.isVisible = sourceSubmodel.isVisible;
        submodel.color = sourceSubmodel.color;
        submodel.bound = sourceSubmodel.bound;
        submodel.geoset = sourceSubmodel.geoset;
        submodel.dynaset = sourceSubmodel.dynaset;
        submodel.constants.AddArray(sourceSubmodel.constants.Data(), sourceSubmodel.constants.Count());
        submodel.SetMaterial(sourceSubmodel.material.Get());
    }
}

GrModel::~GrModel() {
    // A cache still counts on this model, so its destruction means that references and cache
    // counts were not balanced. The tag tells which model it was.
    if (cachedCount) {
        LogMsg(LOG_ERROR, "Model 0x%x closed while cached.\n", tag);
        VERIFY(!"Model closed while cached");
    }
    GrLightZoneRelease(lightZone);
    GrLightZoneRelease(privateLights);
}

// Geometry is added in submodel order, without gaps. UpdateCombiner and GrModelIntersectRay rely
// on this, since they use the combiner's index as the submodel index.
void GrModel::BuildCombiner() {
    combiner.Clear();
    for (u32 i = 0; i < m_submodelCount; ++i) {
        const GrSubmodel & submodel = m_submodels[i];
        if (submodel.geoset)
            combiner.AddGeoset(*submodel.geoset.Get());
        else
            combiner.AddDynamic(*submodel.dynaset.Get());
    }
}

// The arrays only grow here, so transforms needed by other submodels stay available when one gets
// a shader with a smaller range. For example, ranges of 1, 3 and 2 leave 3 main transforms. The
// bump set grows only on request or if the shader has the bump flag.
void GrModel::GrowTexTransforms(const GrMaterial & material, BumpTransforms bumpTransforms) {
    const auto grow = [range = material.Shader().TexTransformRange()](TArray<GrMatrix> & transforms) {
        if (range > transforms.Count()) transforms.SetCountZero(range);
    };
    grow(m_texTransforms[GR_TEX_TRANSFORMS_MAIN]);
    if (bumpTransforms == BUMP_ALWAYS || material.Shader().Flags() & GR_SHADER_BUMP_ENV)
        grow(m_texTransforms[GR_TEX_TRANSFORMS_BUMP]);
}

void GrModel::SetMaterial(GrSubmodel * submodel, GrMaterial * material) {
    // Queued drawables hold copies of the shader and collage ids and were sorted by the old
    // material, so a change now would leave them out of date.
    if (!VERIFY(!IsQueued())) return;
    submodel->SetMaterial(material);
    GrowTexTransforms(*material, BUMP_ALWAYS);
    DdiIdRelease(ID_TYPE, Id());
}

// For submodels whose material file was not loaded when they got it. Returns whether it is loaded now.
bool GrModel::TryCompleteMaterial(GrSubmodel * submodel) {
    // Called while drawing, so it must not wait for the file. The texture transforms are grown
    // only now because the shader's range may not have been known when the submodel got its
    // material.
    submodel->CopyMaterial(GR_NO_WAIT);
    if (submodel->isResolved) GrowTexTransforms(*submodel->material.Get());
    return submodel->isResolved;
}

void GrModel::SetGeometry(u32 first, u32 count, GrIdObject * const * geometry) {
    // The count is compared with what remains after first, because first + count could wrap
    // around. With 4 submodels, first 2 and count 0xFFFFFFFF, the sum would be 1 and pass, but the
    // count exceeds the remaining 2.
    if (!VERIFY(!IsQueued()) || !VERIFY(first <= m_submodelCount && count <= m_submodelCount - first)) return;
    for (u32 i = 0; i < count; ++i) m_submodels[first + i].SetGeometry(geometry[i]);
    BuildCombiner();
    DdiIdRelease(ID_TYPE, Id());
}

void GrModel::SetTexTransform(u32 set, u32 index, const GrMatrix & matrix) {
    // The array may grow beyond what the shaders asked for, up to this limit. Setting index 4 in
    // an array of 2 makes it 5 long.
    if (!VERIFY(index < GR_MAX_TEX_TRANSFORMS)) return;
    TArray<GrMatrix> & transforms = m_texTransforms[set];
    if (index >= transforms.Count()) transforms.SetCountZero(index + 1);
    transforms[index] = matrix;
}

void GrModel::CaptureTransform() {
    if (VERIFY(!IsQueued())) transformState.Set(GrTransformCurrentState());
}

void GrModel::SetLightZone(GrLightZone * zone) {
    if (!VERIFY(!IsQueued())) return;
    // The new zone gets its reference before the old one loses its own. If both are the same zone
    // and the model held the last reference, the opposite order would destroy it. Null is allowed
    // on either side and leaves the model without a zone of its own.
    GrLightZoneAddRef(zone);
    GrLightZoneRelease(std::exchange(lightZone, zone));
}

// The update also writes the new bounds back into the submodels. Call this before reading a
// submodel's bound, or it may belong to earlier transforms.
const GrCombiner & GrModel::UpdateCombiner() {
    if (combiner.NeedsUpdate())
        combiner.Update([this](u32 i, const GrBound & bound) { m_submodels[i].bound = bound; });
    return combiner;
}

// --- Render queue ------------------------------------------------------------------------------------

void GrModel::AddToRender(GrDevice * device, u32 shaderLevel, u32 groupMask, u32 drawFlags,
                          TArray<GrDrawable> * groups) {
    // A model can be added several times before the queue is released, but takes just one
    // reference, on the first call. This line and the next come before the early returns, so that
    // each call has one entry in m_models and EndRender is called equally often, even if nothing
    // is drawn.
    if (!m_renderRefCount++) AddRef();
    device->m_models.Add(this);
    // The group selects one bit of the mask: group 33 uses bit 1, as group 1 does.
    if (!(groupMask >> (renderGroup % 32) & 1)) return;
    if (!VERIFY(transformState)) return;  // never bound to a camera
    UpdateCombiner();
    const GrFrustum frustum = transformState->Frustum();
    const bool drawsLastSortGroup = drawFlags & GR_DRAW_LAST_SORT_GROUP;
    for (GrSubmodel * submodel = m_submodels.get(); submodel != m_submodels.get() + m_submodelCount;
         ++submodel) {
        if (!submodel->isVisible) continue;
        if (!submodel->isResolved && !TryCompleteMaterial(submodel)) continue;
        if (!submodel->material->IsReady()) continue;
        // A pass draws either the last sort group alone or all the others, depending on the flag.
        // A submodel is skipped if it belongs to the other kind of pass.
        if (drawsLastSortGroup != (submodel->sortOrder == GR_SORTS - 1)) continue;
        // Besides rejecting what is outside the frustum, this stores the submodel's depth, which
        // the drawable copies below. A later call can therefore overwrite it without affecting
        // drawables that are already in a group.
        if (!GrBoundCull(submodel->bound, frustum, &submodel->depth)) continue;
        const u32 triangles = submodel->TriangleCount();
        // Empty geometry is normal and skipped silently. Triangles without vertices are an error.
        if (!triangles || !VERIFY(submodel->VertexCount())) continue;
        // Written as a negation so that NaN also becomes 0, which depth < 0 would let through. NaN
        // has no place in an ordering and would upset a sort by depth.
        if (!(submodel->depth >= 0)) submodel->depth = 0;
        groups[submodel->sortOrder].Add(
            {submodel->depth, submodel->shaderId, submodel->collageId, transformState->Id(), submodel});
        submodel->material->MarkTexturesUsed(device, shaderLevel);
        GrPerfAddToCounter(GR_COUNTER_SUBMODELS_VISIBLE, 1);
        GrPerfAddToCounter(GR_COUNTER_TRIANGLES, triangles);
        GrPerfAddToCounter(GR_COUNTER_VERTICES, submodel->VertexCount());
    }
    GrPerfAddToCounter(GR_COUNTER_SUBMODELS, m_submodelCount);
    GrPerfAddToCounter(GR_COUNTER_TRANSFORMS,
                       combiner.TransformCount() + m_texTransforms[GR_TEX_TRANSFORMS_MAIN].Count());
}

void GrModel::EndRender() {
    // Only the last entry gives up the queue's reference. A model added twice goes from 2 to 1 on
    // the first call and is released on the second, so no remaining entry points to a destroyed
    // model.
    if (--m_renderRefCount) return;
    // A count of 1 means that only the queue's own reference is left: everyone else let go while
    // the model was queued. It is reported before Release destroys it.
    if (RefCount() == 1) {
        LogMsg(LOG_ERROR, "Model 0x%x closed while queued for render.\n", tag);
        VERIFY(!"Model closed while in render queue");
    }
    Release();
}

void GrModelsReleaseRender(GrDevice * device) {
    for (GrModel * model : device->m_models) model->EndRender();
    device->m_models.Clear();
}

// --- Creation ----------------------------------------------------------------------------------------

HGrModel GrModelMakeHandle(GrModel * model) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrModel>(model, GrModel::ACCESS_KEY);
}

// Accepts static and dynamic geometry alike, since both are found under the same key;
// GrSubmodel::SetGeometry tells them apart later. Returns null for a bad handle, so callers must
// check.
static GrIdObject * GeometryFromHandle(HGrGeoset handle) {
    auto * geometry = HandleGetObject<GrIdObject>(handle, GR_GEOMETRY_KEY);
    VERIFY(geometry);
    return geometry;
}

HGrModel GrModelCreate(u32 count, const HGrGeoset * geosets, const HGrMaterial * materials,
                       const bool * visible, const u32 * colors) {
    if (!VERIFY(geosets) || !VERIFY(materials)) return nullptr;
    TArray<GrIdObject *> geometry;
    TArray<GrMaterial *> materialObjects;
    // All handles are looked up before the model is allocated, so a bad one returns null with
    // nothing to undo.
    for (u32 i = 0; i < count; ++i) {
        geometry.Add(GeometryFromHandle(geosets[i]));
        materialObjects.Add(GrMaterialFromHandle(materials[i]));
        if (!geometry.Top() || !materialObjects.Top()) return nullptr;
    }
    return GrModelMakeHandle(new GrModel(count, geometry.Data(), materialObjects.Data(), visible, colors));
}

// Reads each position from the start of the vertex, so the vertices must already have been
// appended with their world transform applied. The vertex pointer is that of the part's first
// vertex, not of the whole buffer.
static void WriteHeightTexCoords(const GrGeoset & geoset, f32 ground, void * vertices, GrFvf fvf, u32 set) {
    u8 * vertex = static_cast<u8 *>(vertices);
    const u32 stride = GrFvfGetStride(fvf), texCoordOffset = GrFvfTexCoordOffset(fvf, set);
    for (u32 i = 0; i < geoset.Data().storedVertexCount; ++i, vertex += stride)
        MemStore(vertex + texCoordOffset, Coord2f{ground - MemLoad<Coord3f>(vertex).z, 0});
}

static void FillMissingTexCoords(const GrGeoset & geoset, const GrMatrix & world, u32 packedModes,
                                 void * vertices, GrFvf fvf) {
    static constexpr u32 BITS_PER_MODE = 4;
    // Takes four bits per round, lowest set first, and stops when no modes are left. For 0x30, set
    // 0 has mode 0 and keeps its coordinates, and set 1 has mode 3 and gets heights.
    for (u32 set = 0; packedModes; ++set, packedModes >>= BITS_PER_MODE) {
        const u32 mode = packedModes & ((1u << BITS_PER_MODE) - 1);
        if (mode == GR_COMBINE_TEXCOORDS_POSITION)
            geoset.FillTexCoords(vertices, fvf, {world.m[0][3], world.m[1][3]}, set);
        if (mode == GR_COMBINE_TEXCOORDS_ZERO) geoset.FillTexCoords(vertices, fvf, {}, set);
        if (mode == GR_COMBINE_TEXCOORDS_HEIGHT)
            WriteHeightTexCoords(geoset, world.m[2][3], vertices, fvf, set);
    }
}

HGrModel GrModelCreateCombined(u32 count, const GrModelPart * parts, HGrMaterial materialHandle,
                               u32 texSetModes) {
    GrMaterial * material = GrMaterialFromHandle(materialHandle);
    if (!material || !VERIFY(parts)) return nullptr;
    TArray<const GrGeoset *> geosets;
    // Summed in 64 bits so that many large parts cannot wrap around and slip past the limits
    // checked below.
    u64 vertexCount = 0;
    u64 indexCount = 0;
    u32 maxPartSets = 0;
    for (u32 i = 0; i < count; ++i) {
        const auto * geoset = GrIdDeref<GrGeoset>(parts[i].geoset);
        if (!geoset || !VERIFY(geoset->Data().GroupCount() <= 1)) return nullptr;
        geosets.Add(geoset);
        vertexCount += geoset->Data().storedVertexCount;
        indexCount += geoset->Data().indices.Count();
        maxPartSets = std::max(maxPartSets, MathBitCount(geoset->Data().fvf & GR_FVF_TEXCOORD_MASK));
    }
    if (vertexCount > GR_MAX_VERTICES || indexCount > MAX_ALLOC / sizeof(u16)) return nullptr;

    // The highest bit in use tells how many sets the modes cover. For 0x20 it lies in the second
    // group of four bits, which gives 2 sets. Zero has no highest bit and is handled separately.
    const u32 modeSets = texSetModes ? MathHighBitPos(texSetModes) / 4 + 1 : 0;
    // If the material's file has not loaded yet, its texture sets are unknown: keep all that the parts have.
    const u32 materialSets =
        material->Resolve(GR_WAIT_FOR_FILE) ? material->Shader().TexArrayRange() : maxPartSets;
    const GrFvf fvf = GrFvfFromCounts(true, std::max(materialSets, modeSets), 1);
    const u32 stride = GrFvfGetStride(fvf);
    TArray<u8> vertices;
    TArray<u16> indices;
    vertices.SetCountZero(static_cast<u32>(vertexCount) * stride);
    indices.SetCount(static_cast<u32>(indexCount));
    u32 vertexBase = 0;
    u32 indexBase = 0;
    for (u32 i = 0; i < count; ++i) {
        const GrMatrix world = GrMatrixFromRows(parts[i].world);
        // Must be computed before AppendTo, which advances vertexBase past this part.
        // FillMissingTexCoords needs the part's start, and runs last so that its coordinates
        // replace those that AppendTo wrote.
        u8 * const firstVertex = vertices.Data() + usize{vertexBase} * stride;
        geosets[i]->AppendTo(vertices.Data(), fvf, indices.Data(), &vertexBase, &indexBase, &world,
                             GrMatrixFromTexAxes(parts[i].textureU, parts[i].textureV));
        FillMissingTexCoords(*geosets[i], world, texSetModes, firstVertex, fvf);
    }
    // After the loop, the two bases are the total counts. Detach hands over the buffers, and the
    // flags make the geometry set their owner.
    GrGeosetDesc desc = {vertexBase, fvf, vertices.Detach(), indexBase, indices.Detach()};
    GrGeoset * combinedGeoset = GrGeoset::Create(desc, GR_GEOSET_OWN_INDICES | GR_GEOSET_OWN_VERTICES);
    if (!combinedGeoset) return nullptr;
    GrRef<GrIdObject> ownedGeoset(combinedGeoset);
    GrIdObject * geometry = combinedGeoset;
    return GrModelMakeHandle(new GrModel(1, &geometry, &material));
}

HGrModel GrModelClone(HGrModel handle) {
    const GrModel * model = GrModelFromHandle(handle);
    return model ? GrModelMakeHandle(new GrModel(*model)) : nullptr;
}

// --- Changes -----------------------------------------------------------------------------------------

void GrModelSetTransform(HGrModel handle, u32 index) {
    GrModel * model = GrModelFromHandle(handle);
    if (model) model->combiner.SetTransform(index, GrTransformGetMatrix(GR_TRANSFORM_MODEL), model->tag);
}

void GrModelLoadTransform(HGrModel handle, u32 index) {
    const GrModel * model = GrModelFromHandle(handle);
    // Unlike setting, loading reads an existing matrix, so the index must be within the combiner's
    // transforms.
    if (model && VERIFY(index < model->combiner.TransformCount()))
        GrTransformLoad(GR_TRANSFORM_MODEL, model->combiner.Transform(index));
}

void GrModelResetTransform(HGrModel handle, u32 index) {
    GrModel * model = GrModelFromHandle(handle);
    if (model) model->combiner.SetTransform(index, GR_MATRIX_IDENTITY, model->tag);
}

void GrModelSetTexTransform(HGrModel handle, u32 index) {
    if (GrModel * model = GrModelFromHandle(handle))
        model->SetTexTransform(GR_TEX_TRANSFORMS_MAIN, index, GrTransformGetMatrix(GR_TRANSFORM_TEXTURE));
}

void GrModelSetTexTransform2(HGrModel handle, u32 index) {
    if (GrModel * model = GrModelFromHandle(handle))
        model->SetTexTransform(GR_TEX_TRANSFORMS_BUMP, index, GrTransformGetMatrix(GR_TRANSFORM_TEXTURE2));
}

// A handle that yields no model is skipped, and the remaining models are still changed.
template <class F>
static void ForEachModel(u32 count, const HGrModel * models, const F & change) {
    for (u32 i = 0; i < count; ++i) {
        if (GrModel * model = GrModelFromHandle(models[i])) change(*model);
    }
}

void GrModelCaptureTransform(HGrModel model) { GrModelsCaptureTransform(1, &model); }
void GrModelsCaptureTransform(u32 count, const HGrModel * models) {
    ForEachModel(count, models, [](GrModel & model) { model.CaptureTransform(); });
}

template <class F>
static void ForEachSubmodel(HGrModel handle, const F & change) {
    GrModel * model = GrModelFromHandle(handle);
    for (u32 i = 0; model && i < model->SubmodelCount(); ++i) change(*model->Submodel(i));
}

// Does nothing if the handle yields no model or the model returns no submodel for the index.
template <class F>
static void ChangeSubmodel(HGrModel handle, u32 index, const F & change) {
    GrModel * model = GrModelFromHandle(handle);
    GrSubmodel * submodel = model ? model->Submodel(index) : nullptr;
    if (submodel) change(*submodel);
}

void GrModelSetColor(HGrModel model, u32 color) {
    ForEachSubmodel(model, [=](GrSubmodel & submodel) { submodel.color = color; });
}
void GrModelSetAlpha(HGrModel model, u8 alpha) {
    ForEachSubmodel(model, [=](GrSubmodel & submodel) {
        // Keeps the low 24 bits and replaces the top byte: 0x80112233 with alpha 0xFF becomes
        // 0xFF112233. Alpha is widened to u32 first, because a u8 would be promoted to a signed
        // int, where the shift could reach the sign bit.
        submodel.color = (submodel.color & 0xFFFFFF) | u32{alpha} << 24;
    });
}
void GrModelSetVisible(HGrModel model, bool visible) {
    ForEachSubmodel(model, [=](GrSubmodel & submodel) { submodel.isVisible = visible; });
}
void GrModelSetSubmodelColor(HGrModel model, u32 index, u32 color) {
    ChangeSubmodel(model, index, [=](GrSubmodel & submodel) { submodel.color = color; });
}
void GrModelSetSubmodelVisible(HGrModel model, u32 index, bool visible) {
    ChangeSubmodel(model, index, [=](GrSubmodel & submodel) { submodel.isVisible = visible; });
}

void GrModelSetMaterial(HGrModel model, HGrMaterial handle) {
    // Goes through GrModel::SetMaterial instead of the submodel's own method, so that the queue
    // check and the growth of texture transforms apply.
    if (GrMaterial * material = GrMaterialFromHandle(handle))
        ForEachSubmodel(model,
                        [=](GrSubmodel & submodel) { submodel.model->SetMaterial(&submodel, material); });
}
void GrModelSetSubmodelMaterial(HGrModel model, u32 index, HGrMaterial handle) {
    if (GrMaterial * material = GrMaterialFromHandle(handle))
        ChangeSubmodel(model, index,
                       [=](GrSubmodel & submodel) { submodel.model->SetMaterial(&submodel, material); });
}

void GrModelSetSubmodelGeoset(HGrModel handle, u32 index, HGrGeoset geoset) {
    GrModel * model = GrModelFromHandle(handle);
    GrIdObject * geometry = GeometryFromHandle(geoset);
    if (model && geometry) model->SetGeometry(index, 1, &geometry);
}
void GrModelSetGeosets(HGrModel handle, u32 count, const HGrGeoset * geosets) {
    if (!VERIFY(count) || !VERIFY(geosets)) return;
    GrModel * model = GrModelFromHandle(handle);
    TArray<GrIdObject *> geometry;
    // Collects everything first, so one bad handle leaves the model unchanged. A count below the
    // number of submodels replaces only the first ones; a larger count is rejected by SetGeometry.
    for (u32 i = 0; i < count; ++i) {
        geometry.Add(GeometryFromHandle(geosets[i]));
        if (!geometry.Top()) return;
    }
    if (model) model->SetGeometry(0, count, geometry.Data());
}

void GrModelSetSubmodelConstant(HGrModel model, u32 index, u32 constant, const GrFloat4 & value) {
    ChangeSubmodel(model, index, [&](GrSubmodel & submodel) {
        TArray<DdiConstant> & constants = submodel.constants;
        u32 position;
        // The constants stay sorted by index, without duplicates. If the index is missing, the
        // search gives the place to insert it: with 3 and 7 present, 5 goes to position 1. If it
        // exists, only its value is overwritten.
        if (!ArrayFindSorted(constants, &DdiConstant::index, constant, &position))
            constants.Insert(position, {constant, {}});
        MemCopy(constants[position].value, value.v, sizeof(value.v));
    });
}

void GrModelSetLightZone(u32 count, const HGrModel * models, HGrLightZone handle) {
    // A null handle must not reach GrLightZoneFromHandle, which would fail its VERIFY. The models
    // then simply lose their own zone.
    GrLightZone * zone = handle ? GrLightZoneFromHandle(handle) : nullptr;
    ForEachModel(count, models, [=](GrModel & model) { model.SetLightZone(zone); });
}
void GrModelsSetCurrentLightZone(u32 count, const HGrModel * models) {
    // Stores the zone that is current now, so the models keep it when another becomes current
    // later. If there is none, they are left without their own zone.
    ForEachModel(count, models, [](GrModel & model) { model.SetLightZone(GrLightZoneGetCurrent()); });
}

void GrModelSetTag(HGrModel handle, u32 tag) {
    if (GrModel * model = GrModelFromHandle(handle)) model->tag = tag;
}
void GrModelSetRenderGroup(HGrModel handle, u32 group) {
    if (GrModel * model = GrModelFromHandle(handle)) model->renderGroup = group;
}

void GrModelsAddCached(u32 count, const HGrModel * models) {
    // This is a count rather than a flag, so every add needs its own release before the model may
    // be destroyed.
    ForEachModel(count, models, [](GrModel & model) { ++model.cachedCount; });
}
void GrModelsReleaseCached(u32 count, const HGrModel * models) {
    ForEachModel(count, models, [](GrModel & model) {
        if (VERIFY(model.cachedCount)) --model.cachedCount;
    });
}

// --- Queries -----------------------------------------------------------------------------------------

bool GrModelIntersectRay(HGrModel handle, const Coord3f & origin, const Coord3f & direction, f32 slope,
                         f32 * distance, u32 flags) {
    static constexpr f32 TOLERANCE = 0.02f;
    GrModel * model = GrModelFromHandle(handle);
    if (!model) return false;
    // Compares the squared length, which needs no root. A tolerance of 0.02 accepts lengths from
    // about 0.99 to 1.01.
    if (std::fabs(MathLengthSq3(direction) - 1) > TOLERANCE) {
        LogMsg(LOG_ERROR, "(%g, %g, %g) magnitude %g", f64{direction.x}, f64{direction.y}, f64{direction.z},
               std::sqrt(f64{MathLengthSq3(direction)}));
        VERIFY(!"Invalid unit vector");
    }
    // Static so that its memory is reused between calls, which works because models are only used
    // on the rendering thread.
    static TArray<GrMatrix> s_matrices;
    const GrCombiner & combiner = model->UpdateCombiner();
    bool isHit = false;
    for (u32 i = model->SubmodelCount(); i--;) {
        const GrSubmodel & submodel = *model->Submodel(i);
        if (!submodel.isVisible || !submodel.geoset) continue;
        if (flags & GR_INTERSECT_OPAQUE_ONLY && submodel.shaderFlags & GR_SHADER_TRANSLUCENT) continue;
        // Cheap test against the bound before the triangles. A ray also skips bounds that are not
        // nearer than the best hit so far, and the negated comparison skips NaN as well. For a
        // cone, distance plays no part in this test.
        if (slope ? !GrBoundIntersectCone(submodel.bound, origin, direction, slope)
                  : !(GrBoundRayDistance(submodel.bound, origin, direction) < *distance))
            continue;
        combiner.GetMatrices(i, &s_matrices);
        // Intersect receives the same distance pointer for every submodel, so later ones compete
        // with the nearest hit so far. The |= operator always evaluates its right side, so the
        // search goes on after a first hit.
        isHit |= submodel.geoset->Intersect(s_matrices.Data(), origin, direction, slope, distance,
                                            submodel.shaderFlags & GR_SHADER_CULL_NONE);
    }
    return isHit;
}

GrModelsExtent GrModelsGetExtent(u32 count, const HGrModel * models, const Coord2f & center) {
    constexpr f32 infinity = std::numeric_limits<f32>::infinity();
    // Starting values that any sphere replaces. If no sphere counts, the radius stays 0 and zMin
    // stays above zMax, which callers can use to recognise an empty result.
    GrModelsExtent extent = {0, infinity, -infinity};
    ForEachModel(count, models, [&](GrModel & model) {
        static TArray<GrSphere> s_spheres;
        model.UpdateCombiner().GetSpheres(&s_spheres);
        for (const GrSphere & sphere : s_spheres) {
            if (!sphere.radius) continue;
            const f32 x = sphere.center.x - center.x;
            const f32 y = sphere.center.y - center.y;
            // The farthest point of a sphere lies its radius beyond its centre: a centre 3 and 4
            // away in x and y with radius 2 gives 5 + 2 = 7. Spheres with radius 0 were skipped
            // above, so they do not widen the extent.
            extent.radius = std::max(extent.radius, MathFastSqrt(x * x + y * y) + sphere.radius);
            extent.zMin = std::min(extent.zMin, sphere.center.z - sphere.radius);
            extent.zMax = std::max(extent.zMax, sphere.center.z + sphere.radius);
        }
    });
    return extent;
}
