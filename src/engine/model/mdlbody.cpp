/*
 * Turns the mesh sets of an instance into a flat list of parts, and the parts into render models,
 * created per mode on demand. Each frame, AddRenderables starts afresh if a file has finished
 * loading, collects the parts if there are none, chooses a mode, and then passes colours, bones,
 * scrolling and cloth to the models it draws. A part's index is also its submodel index, so the
 * order set by SortParts must hold as long as the render models exist. Retired handles wait in a
 * queue of their own, which the last functions manage.
 */
#include "engine/model/mdlbody.h"
#include "base/archive/file.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/mdlcloth.h"
#include <cmath>

static constexpr u32 OPAQUE = 0xFF000000, RGB_MASK = 0xFFFFFF;  // ARGB

// --- Mesh sets ---------------------------------------------------------------------------------------

MdlMeshSet::~MdlMeshSet() {
    for (HGrTexture texture : textures) HandleCloseSafe(texture);
    for (HGrCloth cloth : cloths) HandleCloseSafe(cloth);
}

// Existing materials are not touched: the new texture shows only in materials created afterwards,
// so DiscardModels has to follow if render models exist. The blit must be below MODEL_BLITS.
void MdlMeshSet::SetTexture(u32 blit, HGrTexture texture) {
    HandleCloseSafe(std::exchange(textures[blit], texture));
}

void MdlBody::SetMeshSet(u32 index, std::unique_ptr<MdlMeshSet> meshSet) {
    m_meshSets[index] = std::move(meshSet);
    // The parts hold an index of the mesh set and raw handles to its geosets and cloths, so they
    // must not outlive the old set.
    DiscardModels();
}

void MdlBody::SetTint(u32 color) {
    // AddPart has multiplied the tint into the part colours, and the materials depend on isTinted,
    // so a changed tint needs new parts as well as new models.
    if (std::exchange(m_tint, color) != color) DiscardModels();
}
void MdlBody::SetUntextured(bool isUntextured) {
    if (std::exchange(m_isUntextured, isUntextured) != isUntextured) DiscardModels();
}

void MdlBody::SetRenderGroup(u32 group) {
    m_renderGroup = group;
    for (const RenderModel & renderModel : m_renderModels) {
        if (renderModel.model) GrModelSetRenderGroup(renderModel.model, group);
    }
}

// Clears everything that was derived from the mesh sets. The empty part list is what makes
// AddRenderables collect the parts again. The scroll list has to go together with the models,
// because their materials refer to its indices.
void MdlBody::DiscardModels() {
    for (RenderModel & renderModel : m_renderModels) {
        if (renderModel.model) ModelRetire(std::exchange(renderModel.model, nullptr));
    }
    m_merged = {};
    m_parts.Clear();
    m_scrolls.Clear();
}

// True between the moment a file becomes loaded and the next CollectParts, which sets isIncluded.
bool MdlBody::HasNewFiles() const {
    return std::any_of(m_meshSets.begin(), m_meshSets.end(), [](const std::unique_ptr<MdlMeshSet> & meshSet) {
        return meshSet && !meshSet->isIncluded && meshSet->data->IsLoaded();
    });
}

// --- Parts -------------------------------------------------------------------------------------------

static u32 MultiplyColors(u32 a, u32 b) {  // multiplies each channel
    // 255 acts as one, so white leaves the other colour unchanged. Results are rounded down: 0x80
    // times 0x80 is 16384 / 255 = 64, or 0x40.
    u32 product = 0;
    for (u32 shift = 0; shift < 32; shift += 8)
        product |= (a >> shift & 0xFF) * (b >> shift & 0xFF) / 255 << shift;
    return product;
}

void MdlBody::AddPart(u32 meshSetIndex, u32 materialIndex, u32 mesh, u32 cloth) {
    const MdlMeshSet & meshSet = *m_meshSets[meshSetIndex];
    const ModelData & data = *meshSet.data.Get();
    const u32 colorIndex = data.File().materials[materialIndex].color;
    const bool isColored = colorIndex < meshSet.colors.Count();
    Part part = {.meshSet = meshSetIndex, .material = materialIndex, .mesh = mesh, .cloth = cloth};
    // The alpha byte is left at 0, so that SetColors can combine the colour with the current alpha
    // by a simple OR.
    part.color = (isColored ? MultiplyColors(meshSet.colors[colorIndex], m_tint) : m_tint) & RGB_MASK;
    part.isTinted = isColored || m_tint != GR_WHITE;
    if (cloth == MDL_NONE)
        data.GetGeosets(mesh, part.geosets);
    else
        std::fill_n(part.geosets, MDL_LOD_LEVELS, meshSet.cloths[cloth]);
    m_parts.Add(part);
}

bool MdlBody::CanMerge(const Part & part) {
    // A part that disappears at some level must keep its own submodel, since SetColors can hide a
    // submodel but not a piece of the merged mesh.
    const bool isVisibleAtAllLevels = !std::count(part.geosets, std::end(part.geosets), nullptr);
    return part.meshSet != OWN_MESHES && part.cloth == MDL_NONE && isVisibleAtAllLevels &&
           MdlCanMerge(BuildSurface(part), part.geosets[1]);  // merged at reduced detail
}

// Moves parts that can be merged to the end.
void MdlBody::SortParts() {
    const auto staysSeparate = [this](const Part & part) { return !CanMerge(part); };
    // The partition is stable, so parts keep their file order within both groups. Merging a single
    // part would gain nothing, so it takes at least two. If 4 of 10 parts can be merged and the
    // limit allows it, the first merged part is 6; if only 1 can, it is 10, which stands for no
    // merging. Parts above the limit stay separate.
    const u32 mergeableCount = static_cast<u32>(
        m_parts.end() - std::stable_partition(m_parts.begin(), m_parts.end(), staysSeparate));
    m_firstMergedPart =
        m_parts.Count() - (mergeableCount > 1 ? std::min(mergeableCount, MDL_MAX_MERGED_PARTS) : 0);
}

void MdlBody::CollectParts() {
    m_parts.Clear();
    for (u32 i = 0; i < m_meshSets.size(); ++i) {
        MdlMeshSet * meshSet = m_meshSets[i].get();
        if (!meshSet || !meshSet->data->IsLoaded()) continue;
        const ModelData & data = *meshSet->data.Get();
        // Set even if the skin is skipped below; otherwise HasNewFiles would discard the models in
        // every frame. It also ensures that cloths are created only once, however often the parts
        // are collected.
        if (!std::exchange(meshSet->isIncluded, true)) MdlClothsCreate(data, &meshSet->cloths);
        // Skip skins for another skeleton: they would refer to missing bones.
        if (i != OWN_MESHES && data.BoneCount() > m_meshSets[OWN_MESHES]->data->BoneCount()) continue;
        const TArray<MdlMesh> & meshes = data.File().meshes;
        for (u32 mesh = 0; mesh < meshes.Count(); ++mesh) {
            // Higher flags mark coarser versions of a preceding mesh. They get no part of their
            // own, because GetGeosets stores them in the part of the detailed mesh.
            if (data.Geoset(mesh) && meshes[mesh].flags < MDL_MESH_LOD_UNIT)
                AddPart(i, meshes[mesh].material, mesh, MDL_NONE);
        }
        for (u32 cloth = 0; cloth < meshSet->cloths.Count(); ++cloth) {
            if (meshSet->cloths[cloth]) AddPart(i, data.File().cloths[cloth].material, MDL_NONE, cloth);
        }
    }
    SortParts();
}

// --- Materials ---------------------------------------------------------------------------------------

i32 MdlBody::GetOrAddScrollTransform(const Coord2f & rate) {
    static constexpr u32 MAX_SCROLLS = 16;
    // Returns the index of the texture transform that ApplyScrolling will set. Layers with equal
    // rates share an entry and move in step. Once all 16 entries are taken, layers with a further
    // rate stand still.
    if (!rate.x && !rate.y) return MDL_NO_TRANSFORM;
    for (u32 i = 0; i < m_scrolls.Count(); ++i) {
        if (m_scrolls[i].rate == rate) return static_cast<i32>(i);
    }
    return m_scrolls.Count() < MAX_SCROLLS ? static_cast<i32>(m_scrolls.Add({rate, {}})) : MDL_NO_TRANSFORM;
}

MdlSurface MdlBody::BuildSurface(const Part & part) {
    // Gathers what a material needs. The textures are borrowed, and a replacement of the instance
    // takes precedence over the texture of the file. A slot stays null if there is neither;
    // CreateMaterial fills it. Calling this may add a scroll entry, which later calls with the
    // same rate find again.
    const MdlMeshSet & meshSet = *m_meshSets[part.meshSet];
    const ModelData & data = *meshSet.data.Get();
    MdlSurface surface = {&data.File().materials[part.material],
                          data.File().layers.Data() + data.FirstLayer(part.material)};
    surface.isTinted = part.isTinted;
    surface.isAnimated = data.BoneCount() > 1;
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        const MdlLayer & layer = surface.layers[i];
        HGrTexture & texture = surface.textures[i];
        texture = layer.blit == MDL_NONE ? nullptr : meshSet.textures[layer.blit];
        if (!texture && layer.texture != MDL_NONE) texture = data.Texture(layer.texture);
        surface.transforms[i] = GetOrAddScrollTransform(layer.scroll);
    }
    return surface;
}

HGrMaterial MdlBody::CreateMaterial(MdlSurface surface, MdlMaterialMode mode) {
    // The surface is a copy, so its textures can be exchanged here. The neutral ones belong to
    // this method and are closed as soon as the material has been created.
    TArray<HGrTexture> neutralTextures;
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        if (!surface.textures[i] || m_isUntextured)
            neutralTextures.Add(surface.textures[i] = MdlTextureCreateNeutral(surface.layers[i]));
    }
    const HGrMaterial material = MdlMaterialCreate(surface, mode);
    for (HGrTexture texture : neutralTextures) HandleClose(texture);
    return material;
}

// Discards the distant render models if any part has other triangles at the new level.
void MdlBody::SetDetailLevel(u32 level) {
    // Where a mesh has no version for the new level, GetGeosets has repeated the coarser one
    // before it, or the detailed one. If that holds for all parts, the distant models remain valid
    // and only the number changes.
    const u32 previousLevel = std::exchange(m_detailLevel, level);
    const auto isSame = [=](const Part & part) { return part.geosets[previousLevel] == part.geosets[level]; };
    if (std::all_of(m_parts.begin(), m_parts.end(), isSame)) return;
    for (const RenderMode mode : {MODE_LOW_DETAIL, MODE_MERGED}) {
        if (m_renderModels[mode].model) ModelRetire(std::exchange(m_renderModels[mode].model, nullptr));
    }
    // Otherwise UpdateMergedMesh would go on returning the mesh of the previous level.
    m_merged.mesh.Close();
}

// Builds the merged mesh if its textures are ready. Returns whether it can be drawn.
bool MdlBody::UpdateMergedMesh() {
    // Called in each distant frame, so a false result only means that the parts are drawn
    // separately this time. The cheap tests come first, and nothing is composed while a texture is
    // pending.
    if (m_firstMergedPart == m_parts.Count() || m_isUntextured) return false;
    if (m_merged.mesh) return true;
    if (m_merged.IsTexturePending()) return false;
    MdlMergePart mergeParts[MDL_MAX_MERGED_PARTS];
    // SortParts has limited the number of merged parts, so they fit into the array.
    const std::span parts(mergeParts, m_parts.Count() - m_firstMergedPart);
    for (u32 i = 0; i < parts.size(); ++i) {
        const Part & part = m_parts[m_firstMergedPart + i];
        parts[i] = {part.geosets[m_detailLevel], BuildSurface(part), part.color};
    }
    if (!m_merged.ComposeTexture(parts)) return false;
    m_merged.BuildMesh(parts);
    // The first test above now fails until the parts are sorted again, and IsStatic no longer
    // waits for a merge.
    if (!m_merged.mesh)
        m_firstMergedPart = m_parts.Count();  // too many vertices for one mesh: do not try again
    return m_merged.mesh;
}

// --- Render models -----------------------------------------------------------------------------------

MdlBody::RenderModel & MdlBody::GetOrCreateModel(RenderMode mode, const MdlEmission * emission) {
    RenderModel & renderModel = m_renderModels[mode];
    // If creation fails, the model stays null and the next draw in this mode tries again.
    if (!renderModel.model) CreateModel(mode, emission, &renderModel);
    return renderModel;
}

// MODE_FADED has all parts twice: the first ones only write depth, the others the colours.
void MdlBody::CreateModel(RenderMode mode, const MdlEmission * emission, RenderModel * renderModel) {
    TArray<HGrGeoset> geosets;
    TArray<HGrMaterial> materials;
    const auto addPart = [&](const Part & part, MdlMaterialMode materialMode) {
        // A part without geometry at this level still gets a submodel, with its detailed geoset,
        // so that submodel and part indices stay equal. SetColors hides it.
        const HGrGeoset lowDetail =
            mode == MODE_LOW_DETAIL || mode == MODE_MERGED ? part.geosets[m_detailLevel] : nullptr;
        geosets.Add(lowDetail ? lowDetail : part.geosets[0]);
        materials.Add(CreateMaterial(BuildSurface(part), materialMode));
    };
    // Relies on the order of the enum: the modes up to MODE_FADED draw the parts themselves.
    if (mode <= MODE_FADED) {
        const u32 count = mode == MODE_MERGED ? m_firstMergedPart : m_parts.Count();
        for (u32 i = 0; i < count; ++i)
            addPart(m_parts[i], mode == MODE_FADED ? MDL_MATERIAL_DEPTH : MDL_MATERIAL_SOLID);
        // With 3 parts, submodels 0 to 2 write depth and 3 to 5 the colours. With the depth
        // complete, only the nearest surface is blended, and the inside of the model does not show
        // through.
        for (u32 i = 0; mode == MODE_FADED && i < count; ++i) addPart(m_parts[i], MDL_MATERIAL_FADED);
        // The merged mesh comes last, at index m_firstMergedPart, just after the range that
        // SetColors updates. It stays white, because UpdateMergedMesh has already handed the part
        // colours to the merge.
        if (mode == MODE_MERGED) {
            geosets.Add(m_merged.mesh);
            materials.Add(m_merged.CreateMaterial());
        }
    } else if (mode == MODE_GLOW) {
        for (const Part & part : m_parts) {
            geosets.Add(part.geosets[0]);
            materials.Add(MdlMaterialCreateGlow());
        }
    } else {
        for (const MdlEmission::Part & part : emission->Parts()) {
            geosets.Add(part.geometry);
            materials.Add(CreateMaterial(BuildSurface({.meshSet = OWN_MESHES, .material = part.material}),
                                         MDL_MATERIAL_PARTICLES));
        }
    }
    renderModel->model = GrModelCreate(geosets.Count(), geosets.Data(), materials.Data());
    // SetColor passes on only what differs from this list, so the list has to start with the state
    // of a new model: white and visible.
    renderModel->colors.Clear();
    for (HGrMaterial material : materials) {
        renderModel->colors.Add(GR_WHITE);
        HandleCloseSafe(material);
    }
    if (!renderModel->model) return;
    GrModelSetRenderGroup(renderModel->model, m_renderGroup);
    GrModelSetTag(renderModel->model, ExtractArchiveFileId(m_meshSets[OWN_MESHES]->data->name));
}

// Sends only changes to the renderer. Going from alpha 255 to 128 changes just the colour; going
// from 128 to 0 also hides the submodel.
void MdlBody::SetColor(RenderModel * renderModel, u32 submodel, u32 color) {
    const u32 previousColor = std::exchange(renderModel->colors[submodel], color);
    if (previousColor == color) return;
    GrModelSetSubmodelColor(renderModel->model, submodel, color);
    if (!(previousColor >> 24) != !(color >> 24))  // the alpha value was 0, or is now
        GrModelSetSubmodelVisible(renderModel->model, submodel, color >> 24);
}

void MdlBody::SetColors(RenderMode mode, RenderModel * renderModel, const Frame & frame) {
    // The solid modes ignore the alpha of the body, so only the pose can hide meshes there. In the
    // others both are multiplied: body alpha 128 and mesh alpha 0.5 give 64.
    const f32 bodyAlpha = static_cast<f32>(mode < MODE_FADED ? 255 : frame.alpha);
    const u32 count = mode == MODE_MERGED ? m_firstMergedPart : m_parts.Count();
    for (u32 i = 0; i < count; ++i) {
        const Part & part = m_parts[i];
        const bool isSolid = MdlIsSolid(m_meshSets[part.meshSet]->data->File().materials[part.material]);
        // The pose has alphas for the meshes of the model's own file only; skins and cloths count
        // as fully visible.
        const f32 meshAlpha =
            part.meshSet == OWN_MESHES && part.mesh != MDL_NONE ? frame.pose->alphas[part.mesh] : 1;
        u32 alpha = static_cast<u32>(std::lround(bodyAlpha * meshAlpha));
        if (mode == MODE_GLOW) {
            // The alpha only decides whether the part glows. Parts that are not solid do not glow.
            SetColor(renderModel, i, isSolid && alpha ? frame.glow | OPAQUE : 0);
        } else if (mode == MODE_FADED) {
            // Parts that are not solid write no depth, or they would hide what is visible through
            // them.
            SetColor(renderModel, i, isSolid && alpha ? GR_WHITE : 0);
            SetColor(renderModel, m_parts.Count() + i, alpha << 24 | part.color);
        } else {
            // MODE_SOLID draws the finest geosets, so the level of the distant models does not
            // matter to it.
            const bool isVisible = mode == MODE_SOLID || part.geosets[m_detailLevel];
            SetColor(renderModel, i, isVisible ? alpha << 24 | part.color : 0);
        }
    }
}

static void SetTransforms(HGrModel handle, const TArray<GrMatrix> & matrices) {
    GrModel * model = GrModelFromHandle(handle);
    model->combiner.SetTransforms(matrices.Count(), matrices.Data(), model->tag);
}

void MdlBody::ApplyScrolling(HGrModel model) {
    if (m_scrolls.IsEmpty()) return;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    for (u32 i = 0; i < m_scrolls.Count(); ++i) {
        // Without the reset, each offset would be added to those of the preceding entries.
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {m_scrolls[i].offset.x, m_scrolls[i].offset.y, 0});
        GrModelSetTexTransform(model, i);
    }
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

void MdlBody::SimulateCloths(const Frame & frame, HGrModel model, u32 firstSubmodel) {
    for (u32 i = 0; i < m_parts.Count(); ++i) {
        const Part & part = m_parts[i];
        if (part.cloth == MDL_NONE) continue;
        const MdlMeshSet & meshSet = *m_meshSets[part.meshSet];
        // Cloths are never merged, so their part index is a valid submodel index in MODE_MERGED
        // too.
        MdlClothSimulate(meshSet.data->File().cloths[part.cloth], meshSet.cloths[part.cloth], frame.seconds,
                         model, firstSubmodel + i, frame.wind);
    }
}

// The count is meaningful only if the result is not null: after DiscardModels it still describes
// the previous model.
HGrModel MdlBody::GetDrawnModel(u32 * submodelCount) {
    *submodelCount = m_renderModels[m_renderMode].colors.Count();
    return m_parts.IsEmpty() ? nullptr : m_renderModels[m_renderMode].model;
}

void MdlBody::WaitForTextures() const {
    for (const auto & meshSet : m_meshSets) {
        if (meshSet) meshSet->data->WaitForTextures();
    }
    if (m_merged.texture) GrTextureFromHandle(m_merged.texture)->Data()->Update();
}

bool MdlBody::IsStatic() const {
    const auto isIncluded = [](const std::unique_ptr<MdlMeshSet> & meshSet) {
        return !meshSet || meshSet->isIncluded;
    };
    const auto isCloth = [](const Part & part) { return part.cloth != MDL_NONE; };
    // The separate parts may yet give way to the merged mesh, so the picture is not final.
    const bool isMergePending = m_renderMode == MODE_LOW_DETAIL && m_firstMergedPart < m_parts.Count();
    return m_scrolls.IsEmpty() && !isMergePending &&
           std::all_of(m_meshSets.begin(), m_meshSets.end(), isIncluded) &&
           std::none_of(m_parts.begin(), m_parts.end(), isCloth);
}

// 1.25 becomes 0.25 and -0.25 becomes 0.75. Small offsets keep their precision however long a
// texture scrolls.
static f32 WrapToUnitRange(f32 value) { return value - std::floor(value); }

void MdlBody::AddRenderables(const Frame & frame, MdlEmission * emission, TArray<HGrModel> * renderables) {
    // This must come before any use of the parts, because a newly loaded file can add some.
    if (HasNewFiles()) DiscardModels();
    if (m_parts.IsEmpty()) CollectParts();
    for (Scroll & scroll : m_scrolls)
        scroll.offset = {WrapToUnitRange(scroll.offset.x + scroll.rate.x * frame.seconds),
                         WrapToUnitRange(scroll.offset.y + scroll.rate.y * frame.seconds)};

    const bool hasNoTranslucentMesh = std::all_of(frame.pose->alphas.begin(), frame.pose->alphas.end(),
                                                  [](f32 alpha) { return alpha <= 0 || alpha >= 1; });
    // Glow requires full detail, because its triangles must match exactly.
    const bool isDistant = frame.detailLevel && !frame.glow;
    // Must precede UpdateMergedMesh, which builds its mesh for m_detailLevel. Near the camera the
    // old level is kept, so returning to it finds the distant models still there.
    if (isDistant && frame.detailLevel != m_detailLevel) SetDetailLevel(frame.detailLevel);
    const RenderMode solidMode = !isDistant ? MODE_SOLID : UpdateMergedMesh() ? MODE_MERGED : MODE_LOW_DETAIL;
    // A single partly transparent mesh is enough to draw the whole model in MODE_FADED, unless
    // only solid drawing is requested.
    m_renderMode = frame.isSolidOnly || (frame.alpha >= 255 && hasNoTranslucentMesh) ? solidMode : MODE_FADED;
    const auto addRenderModel = [&](RenderMode drawMode) {
        RenderModel & renderModel = GetOrCreateModel(drawMode, emission);
        if (!renderModel.model) return;
        // Submodels of the particle model belong to parts of the emission, not to m_parts.
        if (drawMode != MODE_PARTICLES) SetColors(drawMode, &renderModel, frame);
        SetTransforms(renderModel.model, *frame.matrices);
        ApplyScrolling(renderModel.model);
        // Only in the main mode, so that cloth advances once per frame even if the model also
        // glows. In MODE_FADED the visible submodels are in the second half.
        if (drawMode == m_renderMode)
            SimulateCloths(frame, renderModel.model, drawMode == MODE_FADED ? m_parts.Count() : 0);
        renderables->Add(renderModel.model);
    };
    if (!m_parts.IsEmpty()) {
        addRenderModel(m_renderMode);
        if (frame.glow && !frame.isSolidOnly) addRenderModel(MODE_GLOW);
    }
    if (!emission->IsEmpty() && !frame.isSolidOnly) addRenderModel(MODE_PARTICLES);
}

// --- Retired handles ---------------------------------------------------------------------------------

static constexpr u32 THIS_TICK = 0, LAST_TICK = 1;
static TArray<HandleRec *> s_retiredHandles[2];  // handles to close, by the tick in which they were retired

// Takes over the caller's reference; the caller must not use the handle again.
void ModelRetire(HandleRec * handle) { s_retiredHandles[THIS_TICK].Add(handle); }

void ModelCloseRetiredHandles() {
    for (HandleRec * handle : s_retiredHandles[LAST_TICK]) HandleClose(handle);
    s_retiredHandles[LAST_TICK].Clear();
    // After the swap, this tick's handles wait in the other list, and the emptied one collects new
    // ones. A handle thus survives the first call after its retirement and is closed by the
    // second.
    s_retiredHandles[LAST_TICK].Swap(s_retiredHandles[THIS_TICK]);
}

// The first call closes the older handles and moves the newer ones up, the second closes those.
// Nothing may still be drawing them.
void ModelRetireAll() {
    ModelCloseRetiredHandles();
    ModelCloseRetiredHandles();
}
