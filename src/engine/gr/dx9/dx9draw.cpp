/*
 * Turns one batch of draw commands into Direct3D 9 draw calls. DrawBatchExecute opens the scene,
 * resolves the geometry of the draws into s_entries, links them through s_firstDraw, and then lets
 * a BatchRenderer walk that list. The renderer splits the list into runs of draws with the same
 * shader, and draws a whole run once per pass. For a draw it selects textures, then states and the
 * vertex program, then the constants which that program reads. Selections are skipped if
 * context->selectedState or the renderer's own members show that the device already has them, so
 * both must be updated or forgotten whenever the device state changes elsewhere.
 */
#include "engine/gr/dx9/dx9draw.h"
#include "base/os/system/exetime.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/dx9/dx9fvf.h"
#include <bit>
#include <cstdlib>

const u32 LIST_END = 0xFFFFFFFF;
const u32 BIN_COUNT = 4;

// The command pointers refer to the memory of the batch, so an entry is only usable while that
// batch is executed.
struct DrawEntry {
    const DdiCmdDraw * draw;
    const DdiCmdCollage * collage;
    const DdiCmdShader * shader;
    DxGeometry geometry;
    u32 next;  // index of the next draw; LIST_END: none
};

// Links between entries are indices, so they do not depend on where the array lies in memory.
static TArray<DrawEntry> s_entries;  // draws of the current batch
static u32 s_firstDraw;

//===== List of draws =====

// Groups draws with the same sequence number by vertex format, since they may be reordered. The first three formats
// have their own bins, all others share the last one.
struct FormatBins {
    // Format 0 marks an unused bin.
    struct {
        u32 format = 0;
        u32 first = LIST_END;
        u32 last = LIST_END;
    } bins[BIN_COUNT];
    // Only meaningful once s_firstDraw is set. It survives MoveToDrawList, so that the next group
    // is appended to the previous one.
    u32 tail = LIST_END;  // last draw in the list

    // Takes the first bin that is unused or has the same format, else the last one. Formats A, B,
    // A, C, D, E of entries 0 to 5 give the bins {0, 2}, {1}, {3} and {4, 5}, and so the order 0,
    // 2, 1, 3, 4, 5.
    void AddEntry(u32 entryIndex, u32 format) {
        u32 bin = 0;
        while (bin < BIN_COUNT - 1 && bins[bin].format && bins[bin].format != format) bin++;
        // In the shared bin this overwrites the format of earlier entries, which does no harm
        // because the search never compares that bin.
        bins[bin].format = format;
        AppendList(&bins[bin].first, &bins[bin].last, entryIndex, entryIndex);
    }
    // Appends the bins to the draw list in bin order and empties them. Entries from different
    // calls keep their relative order.
    void MoveToDrawList() {
        for (auto & bin : bins) {
            if (bin.first != LIST_END) AppendList(&s_firstDraw, &tail, bin.first, bin.last);
            bin = {};
        }
    }
    // Joins a chain of entries to the end of a list. The `next` of the last entry must still be
    // LIST_END, as it is for a new entry and for the end of a bin.
    static void AppendList(u32 * listHead, u32 * listTail, u32 first, u32 last) {
        if (*listHead == LIST_END)
            *listHead = first;
        else
            s_entries[*listTail].next = first;
        *listTail = last;
    }
};

// Both collage and shader must be set: the shader's flags are read for geosets, and the renderer
// later dereferences both without a check.
static void AddDraw(DxDeviceContext * context, const DdiCmdDraw * draw, const DdiCmdCollage * collage,
                    const DdiCmdShader * shader, FormatBins * bins) {
    DrawEntry entry = {.draw = draw, .collage = collage, .shader = shader, .geometry = {}, .next = LIST_END};
    if (draw->type == DDI_CMD_DRAW_DYNASET)
        BufferGetDynaset(context, *draw, &entry.geometry);
    else
        BufferGetGeoset(context, *draw, shader->flags, &entry.geometry);
    // A draw without vertices is dropped here, so the code after this can use geometry.vertices
    // unchecked.
    if (entry.geometry.vertices) bins->AddEntry(s_entries.Add(entry), entry.geometry.vertices->fvf);
}

// Each draw counts once, however many passes its shader has. Two draws of 100 vertices in object
// space and one of 40 in world space give the counts 200 and 40.
static void ReportVertexCounts() {
    u32 counts[2] = {};  // vertices in object space, and in world space
    // isWorldSpace serves as the index: 0 for vertices that the vertex program still has to
    // transform, 1 for those already transformed.
    for (const DrawEntry & entry : s_entries)
        counts[entry.geometry.isWorldSpace] += entry.geometry.vertices->elementCount;
    if (counts[0]) g_ddi.perfAddCounter(GR_COUNTER_VERTICES_HARDWARE_TRANSFORM, counts[0]);
    if (counts[1]) g_ddi.perfAddCounter(GR_COUNTER_VERTICES_SOFTWARE_TRANSFORM, counts[1]);
}

// Collage and shader records apply to the draws after them, until the next record of the same
// type.
static void BuildDrawList(DxDeviceContext * context, const DdiCmdBatch & batch) {
    const DdiCmdCollage * collage = nullptr;
    const DdiCmdShader * shader = nullptr;
    FormatBins bins;
    u32 sequence = 0;
    s_entries.Clear();
    s_firstDraw = LIST_END;
    const u8 * cursor = reinterpret_cast<const u8 *>(&batch) + batch.size;
    // batchBytes includes the batch command itself. With a command of 32 bytes and batchBytes 100,
    // the records take up the remaining 68.
    for (u32 remainingBytes = batch.batchBytes - batch.size; remainingBytes;) {
        const GrCommand * record = reinterpret_cast<const GrCommand *>(cursor);
        // The size of a bad record cannot be used to find the next one, so reading ends here. The
        // draws collected so far are still drawn.
        if (!VERIFY(DdiIsRecordValid(record, remainingBytes))) break;
        cursor += record->size;
        remainingBytes -= record->size;
        // If the conversion gives null, the draws that follow are skipped rather than drawn with
        // the previous collage.
        if (record->type == DDI_CMD_COLLAGE) collage = DdiRecordAs<DdiCmdCollage>(record);
        if (record->type == DDI_CMD_SHADER) shader = DdiRecordAs<DdiCmdShader>(record);
        if (record->type != DDI_CMD_DRAW_DYNASET && record->type != DDI_CMD_DRAW_GEOSET) continue;
        const DdiCmdDraw * draw = DdiRecordAs<DdiCmdDraw>(record);
        if (!draw || !VERIFY(collage && shader)) continue;
        // The draw's constants follow it within the record. This check keeps FindMaterialConstant
        // from reading beyond the record's end.
        if (!VERIFY(draw->constantCount <= (record->size - sizeof(DdiCmdDraw)) / sizeof(DdiConstant)))
            continue;
        // A new sequence number closes the group, since draws may only be reordered among
        // neighbours with the same number. For the first draw the bins are still empty, so an
        // extra call has no effect.
        if (draw->sequence != sequence) bins.MoveToDrawList();
        sequence = draw->sequence;
        AddDraw(context, draw, collage, shader, &bins);
    }
    // The last group has no following draw that would move it.
    bins.MoveToDrawList();
    ReportVertexCounts();
}

//===== Batches =====

// Draws the list of a batch. The members describe the current pass and draw.
class BatchRenderer {
public:
    // The time is read once, so all draws and passes of the batch see the same value.
    explicit BatchRenderer(DxDeviceContext * context)
        : m_context(context), m_selected(context->selectedState), m_device(context->device) {
        const u64 cycle = 288'000'000'000;  // eight hours in 100 ns; more would be too imprecise as a float
        // The remainder is taken in integers, before precision is lost. Close to eight hours, a
        // float can only represent steps of 32768 units, which is about 3 ms.
        const f32 seconds = static_cast<f32>(ExeTimeGetUtc() % cycle) / 10'000'000;
        for (f32 & value : m_time) value = seconds;
    }
    void Draw();
    void ReportCounters();

private:
    // Checked before each run, pass and draw, so that the rest of the batch is dropped as soon as
    // a draw call reports a driver error.
    bool IsStopped() const { return m_context->resetPending || m_context->devLost; }
    u32 DrawEntriesWithPass(u32 index, const DxPass & pass);
    void DrawGeometry(const DrawEntry & entry);

    bool SelectDrawStates(const DrawEntry & entry);
    void LoadDrawConstants(const DrawEntry & entry);
    void SelectTextures(const DrawEntry & entry);
    void SelectLights(const DrawEntry & entry);
    void SelectColors(const DrawEntry & entry);
    void SelectFog(u32 drawFlags);
    void SelectDepth(const DrawEntry & entry);
    void SelectTransform(u32 transformId);
    void SetObliqueNearPlane();

    void LoadConstants(const DrawEntry & entry, const DrawEntry * previousDraw);
    const f32 * GetLightConstant(u32 index) const;
    const f32 * GetVectorConstant(u32 index) const;
    const f32 * FindMaterialConstant(const DrawEntry & entry, u32 index) const;
    void LoadMatrix(const DrawEntry & entry, const DxConstantRegister & constant);
    void LoadBones(const DrawEntry & entry, const DxConstantRegister & constant);
    void FetchGroupMatrices(const DrawEntry & entry);
    void LoadTexTransform(const DrawEntry & entry, const DxConstantRegister & constant);
    void LoadPixelConstants(const DrawEntry & entry);
    void LoadBumpMatrices(const DrawEntry & entry);
    void UpdateRenderState(u32 * cached, u32 state, u32 value);

    DxDeviceContext * m_context;
    DxSelectedState & m_selected;
    IDirect3DDevice9 * m_device;
    f32 m_time[4];

    const DxPass * m_pass = nullptr;
    u32 m_passIndex = 0;
    const DdiCmdCollage * m_boundCollage = nullptr;  // its textures are bound for this pass
    DxTexture * m_queriedTexture = nullptr;          // bound texture with an occlusion query

    // Within a pass, lights, vertex program, fog and depth states only depend on this key. Consecutive draws often
    // have the same one.
    struct DrawStateKey {
        // Draw flags, vertex format and light mask. The shader's flags and the pass are not
        // needed, as they are constant while the key is valid.
        u32 flags, format, lightMask;
        bool operator==(const DrawStateKey &) const = default;
    };
    DrawStateKey m_stateKey = {};
    const DxVertexShader * m_vertexShader = nullptr;  // null: m_stateKey is not valid
    // Points into s_entries, which does not change while the list is being drawn.
    const DrawEntry * m_loadedDraw = nullptr;         // draw with this key whose constants the device has

    // Indices into m_context->lights. Only the first m_dirLightCount or m_omniLightCount elements
    // are set.
    u32 m_dirLights[DX_MAX_LIGHTS];  // light slots
    u32 m_omniLights[DX_MAX_LIGHTS];
    u32 m_dirLightCount = 0;
    u32 m_omniLightCount = 0;
    f32 m_ambientSum[4] = {};

    u32 m_colorArgb = 0;  // DdiCmdDraw::color; m_color is the same as floats
    f32 m_color[4] = {};
    // Matrices of the current draw, fetched when a constant first needs them. Null: not fetched
    // yet.
    const GrMatrix3x4 * m_groupMatrices = nullptr;
    u32 m_groupCount = 0;

    u32 m_drawCallCount = 0;
    u32 m_materialCount = 0;
    u32 m_materialPassCount = 0;
};

// Stands in for lights that are not present, and for pixel constants without a value.
static const f32 ZERO[4] = {};
static const GrMatrix3x4 IDENTITY = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};

// Separate shader records with equal contents count as the same shader, so they do not split a
// run.
static bool IsSameShader(const DdiCmdShader * a, const DdiCmdShader * b) {
    return a == b || (a->shader == b->shader && a->flags == b->flags);
}

// Draws all consecutive entries with the same shader. Returns the first entry after them.
u32 BatchRenderer::DrawEntriesWithPass(u32 index, const DxPass & pass) {
    const DdiCmdShader * shader = s_entries[index].shader;
    // A new pass may use other samplers, programs and depth rules. Clearing the bound collage and
    // the vertex shader forces the first draw to select all of them again.
    m_pass = &pass;
    m_boundCollage = nullptr;
    m_vertexShader = nullptr;
    while (index != LIST_END && IsSameShader(s_entries[index].shader, shader) && !IsStopped()) {
        DrawGeometry(s_entries[index]);
        index = s_entries[index].next;
    }
    return index;
}

// Passes are the outer loop and draws the inner one: draws a and b with two passes are drawn as
// a0, b0, a1, b1. The state of a pass is thus set once per run, and each pass starts again at
// runStart.
void BatchRenderer::Draw() {
    for (u32 runStart = s_firstDraw; runStart != LIST_END && !IsStopped();) {
        const DdiCmdShader * shader = s_entries[runStart].shader;
        u32 nextRunStart = s_entries[runStart].next;  // if the shader has no passes
        bool isLastPass = false;
        for (m_passIndex = 0; !isLastPass && !IsStopped(); m_passIndex++) {
            const DxPass * pass = ShaderBeginPass(m_context, shader->shader, m_passIndex, &isLastPass);
            // Without a first pass, the list advances by a single draw. If a later pass is
            // missing, nextRunStart already points behind the whole run.
            if (!pass) break;
            nextRunStart = DrawEntriesWithPass(runStart, *pass);
        }
        runStart = nextRunStart;
    }
}

void BatchRenderer::ReportCounters() {
    g_ddi.perfAddCounter(GR_COUNTER_DRAW_CALLS, m_drawCallCount);
    g_ddi.perfAddCounter(GR_COUNTER_MATERIALS, m_materialCount);
    g_ddi.perfAddCounter(GR_COUNTER_MATERIAL_PASSES, m_materialPassCount);
}

// Direct3D keeps references to bound resources, so they have to be unbound before they can really
// be freed. The cached selections are cleared along with them, or a later draw could take them for
// still bound.
void DrawUnbind(DxDeviceContext * context) {
    // The flag is cleared even if there is no device. Repeated calls without a batch in between do
    // nothing.
    if (!std::exchange(context->isDrawStateBound, false) || !context->device) return;
    DxCheck(context->device->SetStreamSource(nullptr, 0, 0));
    DxCheck(context->device->SetIndices(nullptr));
    context->selectedState.vertexBuffer = nullptr;
    context->selectedState.indexBuffer = nullptr;
    TextureUnbindAll(context);
    DxSetPixelShader(context, nullptr);
    DxSetVertexShader(context, nullptr);
    // Makes the next draw fetch its view and projection again, even if it has the same transform
    // id as the last one.
    context->selectedState.transformId = DDI_INVALID_ID;
    DrawForgetVertexFormat(context);
}

DdiResult DrawBatchExecute(DxDeviceContext * context, const DdiCmdBatch & batch) {
    const DdiResult result = DeviceBeginScene(context);
    if (result != DDI_OK) return result;
    // A successful result is not enough to go on, the device must also not be marked as lost.
    if (context->devLost) return DDI_DEVICE_LOST;
    context->drawInBatch = true;
    BuildDrawList(context, batch);
    // The list is built and its vertices are counted even when a pending reset prevents drawing.
    if (s_firstDraw != LIST_END && !context->resetPending) {
        BatchRenderer renderer(context);
        // Set before the first draw, so that DrawUnbind also cleans up after a batch that stopped
        // halfway.
        context->isDrawStateBound = true;
        renderer.Draw();
        renderer.ReportCounters();
    }
    context->drawInBatch = false;
    return context->resetPending ? DDI_DRIVER_ERROR : DDI_OK;
}

//===== Draws =====

// Whether two draws with the same state key have the same shader constants.
static bool HaveSameConstants(const DrawEntry & a, const DrawEntry & b) {
    // Draws with material constants of their own never count as equal, which avoids comparing the
    // lists. The model matters for its matrices and texture transforms, and the submodel for the
    // group matrices.
    const DdiCmdDraw &drawA = *a.draw, &drawB = *b.draw;
    return drawA.model == drawB.model && drawA.submodel == drawB.submodel &&
           drawA.transformId == drawB.transformId && drawA.color == drawB.color && !drawA.constantCount &&
           !drawB.constantCount && a.geometry.isWorldSpace == b.geometry.isWorldSpace;
}

// The order matters: SelectDrawStates chooses the vertex program, and LoadDrawConstants then fills
// the registers of that program.
void BatchRenderer::DrawGeometry(const DrawEntry & entry) {
    const DxGeometry & geometry = entry.geometry;
    // Compares the records, not their contents, so a repeated record with the same collage binds
    // the textures again.
    if (entry.collage != m_boundCollage) SelectTextures(entry);
    if (!SelectDrawStates(entry)) return;
    if (!m_loadedDraw || !HaveSameConstants(*m_loadedDraw, entry)) LoadDrawConstants(entry);

    BufferSelectVertices(m_context, geometry.vertices);
    // The query is only ended below if it was really begun here.
    const bool isQueryActive = m_queriedTexture && TextureBeginQuery(m_queriedTexture);
    const u32 first = geometry.vertices->firstElement;
    HRESULT result = D3D_OK;
    if (geometry.indices) {
        BufferSelectIndices(m_context, geometry.indices);
        // The first vertex is passed as the base that Direct3D adds to each index, so indices
        // count from the start of this geometry. 36 indices from firstElement 120 make 12
        // triangles that start at index 120.
        result = m_device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, static_cast<i32>(first), 0,
                                                geometry.vertexCount, geometry.indices->firstElement,
                                                geometry.indices->elementCount / 3);
    } else {
        result = m_device->DrawPrimitive(D3DPT_TRIANGLELIST, first, geometry.vertices->elementCount / 3);
    }
    if (isQueryActive) DxCheck(m_queriedTexture->occlusionQuery->Issue(D3DISSUE_END));
    // Makes IsStopped true, which ends the batch. Other errors are ignored, and the next draw is
    // tried.
    if (result == D3DERR_DRIVERINTERNALERROR) m_context->resetPending = true;
    m_drawCallCount++;
}

// False: the device has no vertex program for this draw.
bool BatchRenderer::SelectDrawStates(const DrawEntry & entry) {
    // The key must contain whatever the selections below read from the draw. If one of them starts
    // to depend on another field, that field has to be added here.
    const DrawStateKey key = {entry.draw->flags, entry.geometry.vertices->fvf, entry.draw->lightMask};
    if (m_vertexShader && key == m_stateKey) return true;
    m_stateKey = key;
    // Another vertex program may keep its constants in other registers, so nothing loaded before
    // can be reused.
    m_loadedDraw = nullptr;
    // Must come first, since the vertex program is chosen by the number of lights of each type.
    SelectLights(entry);
    m_vertexShader =
        ShaderApplyForDraw(m_context, *m_pass, {key.flags, key.format, m_dirLightCount, m_omniLightCount});
    // m_vertexShader stays null, so the next draw makes a new attempt even if it has the same key.
    if (!m_vertexShader) return false;
    SelectFog(key.flags);
    SelectDepth(entry);
    return true;
}

void BatchRenderer::LoadDrawConstants(const DrawEntry & entry) {
    // The previous draw is null after a change of the key or pass. In that case LoadConstants
    // loads everything.
    const DrawEntry * const previousDraw = std::exchange(m_loadedDraw, &entry);
    SelectColors(entry);
    // Must precede LoadConstants, which reads the matrices and the camera position from
    // m_selected.
    if (entry.draw->transformId != m_selected.transformId) SelectTransform(entry.draw->transformId);
    LoadConstants(entry, previousDraw);
    if (m_pass->pixelConstants) LoadPixelConstants(entry);
    if (m_pass->flags & DX_PASS_PERTURBATION) LoadBumpMatrices(entry);
}

void BatchRenderer::SelectTextures(const DrawEntry & entry) {
    u32 count = 0;
    const u32 * textures = nullptr;
    u32 ids[SHADER_MAX_STAGES];
    // On failure, the count of 0 gives all samplers an invalid id instead of leaving the previous
    // textures bound.
    if (!g_ddi.collageGetTextures(entry.collage->collage, &count, &textures)) count = 0;
    // Maps samplers to layers of the collage. With layers 0 and 3 and a collage of two textures,
    // sampler 0 gets the first texture and sampler 1 an invalid id. The pass must not have more
    // than SHADER_MAX_STAGES samplers.
    for (u32 i = 0; i < m_pass->samplerCount; i++) {
        const u32 layer = m_pass->layers[i];
        ids[i] = layer < count ? textures[layer] : DDI_INVALID_ID;  // indices from files may be invalid
    }
    TextureBind(m_context, m_pass->samplerCount, ids, entry.collage->nearestDepth);
    m_boundCollage = entry.collage;
    // Looks among the bound textures, so it has to follow TextureBind.
    m_queriedTexture = TextureFindWithQuery(m_context);
    m_materialPassCount++;
    // Adds 1 in the first pass only, while the line above counts in every pass.
    m_materialCount += !m_passIndex;
}

// Selects the lights in the draw's mask, from the highest slot down. All of them contribute ambient light, even those
// above DX_MAX_LIGHTS.
void BatchRenderer::SelectLights(const DrawEntry & entry) {
    // Vertices with a diffuse colour are not lit. The mask is then empty, and both light counts
    // and the ambient sum stay zero.
    const bool isLit =
        entry.shader->flags & GR_SHADER_LIT && !(entry.geometry.vertices->fvf & D3DFVF_DIFFUSE);
    const u32 mask = isLit ? entry.draw->lightMask : 0;
    // Only removes the directional light itself. Its ambient part is still added below.
    const bool usesDirectional = !(entry.draw->flags & GR_MATERIAL_NO_DIRECTIONAL_LIGHT);
    m_dirLightCount = m_omniLightCount = 0;
    MemZero(m_ambientSum, sizeof(m_ambientSum));
    for (u32 remaining = mask; remaining;) {
        // For the mask 0b1010, this gives slot 3 and then slot 1. When there are too many lights
        // of a type, those in the lowest slots are dropped.
        const u32 slot = 31 - std::countl_zero(remaining);
        const DxLight & light = m_context->lights[slot];
        remaining &= ~(1u << slot);
        for (u32 i = 0; i < 3; i++) m_ambientSum[i] += light.ambient[i];
        if (light.type == GR_LIGHT_OMNI) {
            if (m_omniLightCount < DX_MAX_LIGHTS) m_omniLights[m_omniLightCount++] = slot;
        } else if (VERIFY(light.type == GR_LIGHT_DIRECTIONAL)) {
            if (m_dirLightCount < DX_MAX_LIGHTS && usesDirectional) m_dirLights[m_dirLightCount++] = slot;
        }
    }
}

//===== Render states =====

// Bits of D3DRS_COLORWRITEENABLE.
constexpr u32 ALL_CHANNELS = 15, ALPHA_CHANNEL = 8;

// The cached value must match the device, so code that sets one of these states directly would
// cause later changes to be skipped.
static void SetCachedRenderState(DxDeviceContext * context, u32 * cached, u32 state, u32 value) {
    if (*cached == value) return;
    *cached = value;
    DxCheck(context->device->SetRenderState(state, value));
}

void BatchRenderer::UpdateRenderState(u32 * cached, u32 state, u32 value) {
    SetCachedRenderState(m_context, cached, state, value);
}

void BatchRenderer::SelectColors(const DrawEntry & entry) {
    const u32 color = entry.draw->color;
    const u32 flags = entry.shader->flags;
    // DX_PASS_NO_COLOR wins if both flags are set.
    UpdateRenderState(&m_selected.colorWriteMask, D3DRS_COLORWRITEENABLE,
                      m_pass->flags & DX_PASS_NO_COLOR     ? 0
                      : m_pass->flags & DX_PASS_ALPHA_ONLY ? ALPHA_CHANNEL
                                                           : ALL_CHANNELS);
    // DXTL shaders get a factor of 0 even if they also use the constant. For shaders with neither
    // flag the old factor remains.
    if (flags & GR_SHADER_DXTL)
        UpdateRenderState(&m_selected.textureFactor, D3DRS_TEXTUREFACTOR, 0);
    else if (flags & GR_SHADER_USES_CONSTANT)
        UpdateRenderState(&m_selected.textureFactor, D3DRS_TEXTUREFACTOR, color);
    // Both members start as zero, so they also agree before the first draw.
    if (color == m_colorArgb) return;
    m_colorArgb = color;
    // The shifts 16, 8, 0 and 24 turn ARGB into the order red, green, blue, alpha: 0x80FF0000
    // becomes {1, 0, 0, 0.502}.
    for (u32 i = 0; i < 4; i++)
        m_color[i] = static_cast<f32>(color >> (i < 3 ? 16 - 8 * i : 24) & 0xFF) / 255;
}

void BatchRenderer::SelectFog(u32 drawFlags) {
    // Fog that is disabled for the whole device is treated as if each draw had asked for none.
    const u32 flags = (drawFlags & (GR_MATERIAL_NO_FOG | GR_MATERIAL_NO_MULTISAMPLE)) |
                      (m_context->fog.isEnabled ? 0 : GR_MATERIAL_NO_FOG);
    // Holds the bits that differ from the device. If the last draw had no fog and this one has,
    // only GR_MATERIAL_NO_FOG is set, and only D3DRS_FOGENABLE is sent.
    const u32 changedFlags = flags ^ m_selected.fogFlags;
    if (!changedFlags) return;
    m_selected.fogFlags = flags;
    if (changedFlags & GR_MATERIAL_NO_FOG)
        DxCheck(m_device->SetRenderState(D3DRS_FOGENABLE, !(flags & GR_MATERIAL_NO_FOG)));
    if (changedFlags & GR_MATERIAL_NO_MULTISAMPLE && m_context->multiSampleType)
        DxCheck(m_device->SetRenderState(D3DRS_MULTISAMPLEANTIALIAS, !(flags & GR_MATERIAL_NO_MULTISAMPLE)));
}

// Later passes must draw exactly the pixels of the first, so they test for equal depth. Translucent materials write
// no depth, unless they depend on the draw order and their triangles are not sorted.
void BatchRenderer::SelectDepth(const DrawEntry & entry) {
    const u32 drawFlags = entry.draw->flags, shaderFlags = entry.shader->flags, passFlags = m_pass->flags;
    // The first pass has no earlier depth to match, so it uses the normal test. Either of the two
    // flags keeps that test for later passes as well.
    u32 depthFunc =
        m_passIndex && !(passFlags & DX_PASS_DEPTH_LESS_EQUAL || drawFlags & GR_MATERIAL_NO_DEPTH_WRITE)
            ? D3DCMP_EQUAL
            : D3DCMP_LESSEQUAL;
    if (drawFlags & GR_MATERIAL_DEPTH_EQUAL) depthFunc = D3DCMP_EQUAL;
    // Comes last because it overrides both choices above.
    if (m_context->depthDisabled) depthFunc = D3DCMP_ALWAYS;
    const bool isOrderDependent = shaderFlags & GR_SHADER_ORDERED && !(drawFlags & GR_MATERIAL_SORT_MASK);
    const bool writesDepth =
        !m_context->depthDisabled && !(shaderFlags & (GR_SHADER_STENCIL_MASK | GR_SHADER_NO_DEPTH_WRITE)) &&
        (!(shaderFlags & GR_SHADER_TRANSLUCENT) || isOrderDependent) && !(passFlags & DX_PASS_NO_DEPTH_WRITE);
    // Without D3DRS_ZENABLE, Direct3D writes no depth either, whatever writesDepth says.
    const bool testsDepth = !(shaderFlags & GR_SHADER_NO_DEPTH_TEST || passFlags & DX_PASS_NO_DEPTH_TEST);
    UpdateRenderState(&m_selected.zFunc, D3DRS_ZFUNC, depthFunc);
    UpdateRenderState(&m_selected.zWrite, D3DRS_ZWRITEENABLE, writesDepth);
    UpdateRenderState(&m_selected.zEnable, D3DRS_ZENABLE, testsDepth);

    // Moves each further wireframe pass closer by one step of a 16-bit depth buffer: pass 2 gets
    // -2 / 65535, about -0.00003. The first pass and other shaders get 0, which also removes the
    // bias of an earlier draw.
    const f32 bias =
        shaderFlags & GR_SHADER_WIREFRAME && m_passIndex ? -static_cast<f32>(m_passIndex) / 65535 : 0;
    if (bias == m_selected.depthBias) return;
    m_selected.depthBias = bias;
    // Render states are integers, so Direct3D expects the bits of the float, not its converted
    // value.
    DxCheck(m_device->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<u32>(bias)));
}

//===== Transforms =====

// Oblique near-plane clipping: replaces the near plane by the clip plane, so that only its positive side is drawn.
void BatchRenderer::SetObliqueNearPlane() {
    const f32 scale = 0.25f;  // prevents high points near the eye from exceeding the far plane
    // Brings the plane from world space to clip space. The projection must still be the original
    // one here, since a second call would apply the plane twice.
    const DxMatrix inverse = DxMatrixInverse(DxMatrixMul(m_selected.projection, m_selected.view));
    const GrFloat4 & plane = m_context->clipPlanes[0];
    // The third row produces the new z and starts empty; x, y and w pass through unchanged.
    DxMatrix obliqueClip = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 1}}};
    // z becomes the scaled distance from the plane. Direct3D clips at z < 0, which is now the
    // negative side. With a plane of unit length, a point 2 units in front gets z = 0.5 before the
    // division by w.
    for (u32 j = 0; j < 4; j++)
        for (u32 i = 0; i < 4; i++) obliqueClip.m[2][j] += scale * plane.v[i] * inverse.m[i][j];
    m_selected.projection = DxMatrixMul(obliqueClip, m_selected.projection);
}

// Called only when the id changes. If matrices or clip planes change under the same id,
// selectedState.transformId must be set to DDI_INVALID_ID for this to run again.
void BatchRenderer::SelectTransform(u32 transformId) {
    GrMatrix4x4 view = {}, projection = {};
    Coord3f eye = {};
    g_ddi.getViewProjection(transformId, &view, &projection, &eye);
    m_selected.transformId = transformId;
    // The core's matrices are for row vectors, those here for column vectors. That is why products
    // below are written as projection times view.
    m_selected.view = DxMatrixFromRows(view);
    m_selected.projection = DxMatrixFromRows(projection);
    const f32 camera[4] = {eye.x, eye.y, eye.z, 1};
    MemCopy(m_selected.cameraPosition, camera, sizeof(camera));

    const bool hasClipPlanes = !m_context->clipPlanes.IsEmpty();
    const bool usesObliqueNearPlane = hasClipPlanes && m_context->desc.compatFlags & DX_COMPAT_NO_CLIP_PLANES;
    // There is only one near plane to replace, so with several clip planes none is applied this
    // way.
    if (usesObliqueNearPlane && VERIFY(m_context->clipPlanes.Count() == 1)) SetObliqueNearPlane();
    // Must follow SetObliqueNearPlane, which changes the projection.
    m_selected.viewProj = DxMatrixMul(m_selected.projection, m_selected.view);
    // Clip planes that the device already has for this transform are not sent again.
    if (!hasClipPlanes || usesObliqueNearPlane || m_context->clipTransformId == transformId) return;
    // With vertex programs, Direct3D expects clip planes in clip space. Planes transform by the
    // inverse matrix, and copying it unchanged makes it suitable for a plane taken as a row
    // vector.
    const DxMatrix inverse = DxMatrixInverse(m_selected.viewProj);
    GrMatrix4x4 rows;
    MemCopy(rows.m, inverse.m, sizeof(rows.m));
    DeviceApplyClipPlanes(m_context, transformId, &rows);
}

//===== Shader constants =====

// There are four arrays of eight constants: colours and directions of directional lights, then colours and positions of
// omni lights.
const f32 * BatchRenderer::GetLightConstant(u32 index) const {
    // Index DX_CONST_LIGHT_DIR_DIFFUSE + 10 gives light 2 of array 1, which is the direction of
    // the third directional light.
    const u32 lightIndex = (index - DX_CONST_LIGHT_DIR_DIFFUSE) % 8;
    const u32 arrayIndex = (index - DX_CONST_LIGHT_DIR_DIFFUSE) / 8;
    const bool isOmni = index >= DX_CONST_LIGHT_PT_DIFFUSE;
    // A program may read more lights than the draw has. The others become black instead of keeping
    // values from an earlier draw.
    if (lightIndex >= (isOmni ? m_omniLightCount : m_dirLightCount)) return ZERO;
    const DxLight & light = m_context->lights[isOmni ? m_omniLights[lightIndex] : m_dirLights[lightIndex]];
    return arrayIndex % 2 ? light.positionOrDirection : light.color;
}

// Indices without a case of their own are taken as light constants, so a new scene constant needs
// a case here.
const f32 * BatchRenderer::GetVectorConstant(u32 index) const {
    switch (index) {
    case DX_CONST_LIGHT_AMBIENT: return m_ambientSum;
    case DX_CONST_CAMERA_POSITION: return m_selected.cameraPosition;
    case DX_CONST_MODEL_COLOR: return m_color;
    case DX_CONST_TIME: return m_time;
    case DX_CONST_HAZE_COLOR: return m_context->fog.colorFloat;
    case DX_CONST_HAZE_HEIGHT: return m_context->fog.heightParams;
    case DX_CONST_HAZE_PARAMS: return m_context->fog.distanceParams;
    default: return GetLightConstant(index);
    }
}

// Returns the value of the draw, else that of the device, else null.
const f32 * BatchRenderer::FindMaterialConstant(const DrawEntry & entry, u32 index) const {
    const DdiConstant * begin = entry.draw->Constants();
    const DdiConstant * end = begin + entry.draw->constantCount;
    // A binary search, which needs the draw's constants in ascending order of index. Among the
    // indices 2, 5 and 9, a search for 5 finds the second; a search for 6 stops at 9, does not
    // match, and falls back to the device.
    const DdiConstant * drawValue = std::partition_point(
        begin, end, [=](const DdiConstant & constant) { return constant.index < index; });
    if (drawValue != end && drawValue->index == index) return drawValue->value;
    u32 count = 0;
    const GrFloat4 * values = g_ddi.deviceGetConstants(m_context->deviceId, &count);
    return index < count ? values[index].v : nullptr;
}

// These values do not differ between draws with the same state key. The test relies on the order
// of the DX_CONST values: a constant that varies by draw must not be placed inside these ranges,
// or it would keep the value of the previous draw.
static bool IsSceneConstant(u32 index) {
    return (index >= DX_CONST_LIGHT_AMBIENT && index < DX_CONST_TEX_TRANS) ||
           (index >= DX_CONST_TIME && index <= DX_CONST_HAZE_PARAMS);
}
// Matrices that involve the model have to come after DX_CONST_VIEW_PROJ, or they would not be
// updated when only the model changes.
static bool IsCameraConstant(u32 index) {
    return index <= DX_CONST_VIEW_PROJ || index == DX_CONST_CAMERA_POSITION;
}

// previousDraw has the same state key, so its scene constants are still valid. Null: none.
void BatchRenderer::LoadConstants(const DrawEntry & entry, const DrawEntry * previousDraw) {
    const bool isSceneLoaded = previousDraw,
               isCameraLoaded = previousDraw && previousDraw->draw->transformId == entry.draw->transformId;
    // The matrices belong to one draw. LoadMatrix and LoadBones share them, so they are fetched at
    // most once per draw.
    m_groupMatrices = nullptr;
    for (const DxConstantRegister & constant : m_vertexShader->constants) {
        if ((isSceneLoaded && IsSceneConstant(constant.index)) ||
            (isCameraLoaded && IsCameraConstant(constant.index)))
            continue;
        // The order of the tests matters: bones and texture transforms also lie below DX_CONSTS
        // and must be caught before the general case. A material constant without a value leaves
        // its register unchanged.
        if (constant.index < DX_CONST_LIGHT_AMBIENT)
            LoadMatrix(entry, constant);
        else if (constant.index == DX_CONST_BONES)
            LoadBones(entry, constant);
        else if (constant.index >= DX_CONST_TEX_TRANS && constant.index < DX_CONST_TEX_TRANS + 8)
            LoadTexTransform(entry, constant);
        else if (constant.index < DX_CONSTS)
            SetVsConstant(m_context, constant.FirstRegister(), GetVectorConstant(constant.index));
        else if (const f32 * value = FindMaterialConstant(entry, constant.index - DX_CONSTS))
            SetVsConstant(m_context, constant.FirstRegister(), value);
    }
}

void BatchRenderer::LoadMatrix(const DrawEntry & entry, const DxConstantRegister & constant) {
    // Each register holds one row. A program that needs no fourth row may declare fewer registers,
    // and those after them belong to other constants.
    const u32 count = std::min(constant.RegisterCount(), 4u);
    const DxMatrix * sceneMatrix = constant.index == DX_CONST_VIEW         ? &m_selected.view
                                   : constant.index == DX_CONST_PROJECTION ? &m_selected.projection
                                   : constant.index == DX_CONST_VIEW_PROJ  ? &m_selected.viewProj
                                                                           : nullptr;
    if (sceneMatrix) return SetVsConstants(m_context, constant.FirstRegister(), sceneMatrix->m[0], count);
    if (!m_groupMatrices) FetchGroupMatrices(entry);
    static const DxMatrix IDENTITY_4X4 = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    // The last case is the combined matrix from world to clip space.
    const DxMatrix & fromWorld = constant.index == DX_CONST_WORLD        ? IDENTITY_4X4
                                 : constant.index == DX_CONST_WORLD_VIEW ? m_selected.view
                                                                         : m_selected.viewProj;
    // Only the first group matrix is used here; LoadBones sends all of them. For vertices in world
    // space it is the identity, so the result is just fromWorld.
    const DxMatrix matrix = DxMatrixMulAffine(fromWorld, m_groupMatrices[0].m);
    SetVsConstants(m_context, constant.FirstRegister(), matrix.m[0], count);
}

void BatchRenderer::LoadBones(const DrawEntry & entry, const DxConstantRegister & constant) {
    if (!m_groupMatrices) FetchGroupMatrices(entry);
    // Limits the bones to the registers that are left, at three each: with 256 registers and the
    // first at 40, 216 / 3 = 72 matrices fit. The inner minimum keeps the unsigned difference from
    // wrapping around.
    const u32 maxMatrixCount = (m_context->desc.vertexConstants -
                                std::min(constant.FirstRegister(), m_context->desc.vertexConstants)) /
                               3;
    const u32 count = std::min(m_groupCount, maxMatrixCount);
    if (count) SetVsConstants(m_context, constant.FirstRegister(), m_groupMatrices[0].m[0], count * 3);
}

// Always leaves at least one matrix, so callers can read the first without a check.
void BatchRenderer::FetchGroupMatrices(const DrawEntry & entry) {
    m_groupMatrices = nullptr;
    // Vertices in world space are already transformed, and applying the model's matrices would
    // move them twice.
    if (!entry.geometry.isWorldSpace)
        m_groupMatrices = g_ddi.getGroupMatrices3x4(entry.draw->model, entry.draw->submodel, &m_groupCount);
    if (m_groupMatrices && VERIFY(m_groupCount)) return;
    m_groupMatrices = &IDENTITY;
    m_groupCount = 1;
}

void BatchRenderer::LoadTexTransform(const DrawEntry & entry, const DxConstantRegister & constant) {
    const u32 stage = constant.index - DX_CONST_TEX_TRANS;
    // The register keeps its value if the pass has no such stage or the stage has no transform.
    if (stage >= m_pass->coordCount || m_pass->transforms[stage] == DDI_INVALID_ID) return;
    const u32 is3d = m_pass->coords[stage] & VS_TEX_MATRIX_3D;
    // The count of 1 makes the transform id and the 3D flag arrays with one element.
    const GrMatrix4x4 * matrix =
        g_ddi.getTexTransformMatrices(entry.draw->model, 1, &m_pass->transforms[stage], &is3d);
    if (!matrix) return;
    const DxMatrix columns = DxMatrixFromRows(*matrix);
    SetVsConstants(m_context, constant.FirstRegister(), columns.m[0], std::min(constant.RegisterCount(), 4u));
}

// Helps authors of materials. Each constant is only logged once.
static void ReportMissingConstant(u32 constant, u32 model) {
    static TArray<u8> s_reported;
    u8 * reported = DxGetSlot(&s_reported, constant);
    // Marks the constant and tests the old mark in one step. The mark is per constant, so only the
    // first model without it is named in the log.
    if (!reported || std::exchange(*reported, u8{1})) return;
    LogMsg(LOG_INFO, "Shader constant %u (\"%s\") has not been set (model=0x%x).", constant,
           g_ddi.materialConstantGetName(constant), g_ddi.modelGetTag(model));
}

// Pixel programs can read a few scene constants, and all material constants.
void BatchRenderer::LoadPixelConstants(const DrawEntry & entry) {
    for (const DxConstantRegister & constant : *m_pass->pixelConstants) {
        const f32 * value = nullptr;
        switch (constant.index) {
        case DX_CONST_LIGHT_AMBIENT:
        case DX_CONST_LIGHT_DIR_DIFFUSE:
        case DX_CONST_LIGHT_DIR_DIR:
        case DX_CONST_MODEL_COLOR:
        case DX_CONST_HAZE_COLOR: value = GetVectorConstant(constant.index); break;
        default:
            // Other scene constants are not supported in pixel programs, and their registers are
            // left alone.
            if (constant.index < DX_CONSTS) continue;
            value = FindMaterialConstant(entry, constant.index - DX_CONSTS);
            if (!value) ReportMissingConstant(constant.index - DX_CONSTS, entry.draw->model);
        }
        // A missing value is sent as zero, so the result does not depend on what an earlier draw
        // left in the register.
        SetPsConstant(m_context, constant.FirstRegister(), value ? value : ZERO);
    }
}

void BatchRenderer::LoadBumpMatrices(const DrawEntry & entry) {
    for (u32 stage = 0; stage < m_pass->coordCount; stage++) {
        const u32 transform = m_pass->transforms[stage];
        // Only transforms marked as perturbing have a 2x2 matrix for bump mapping.
        if (transform == DDI_INVALID_ID || !(transform & DX_TEX_TRANSFORM_PERTURBS)) continue;
        const GrFloat4 * matrix = g_ddi.getTexTransforms2x2(entry.draw->model, 1, &transform);
        if (!matrix) continue;
        // The four matrix elements belong to four consecutive stage states, starting at
        // D3DTSS_BUMPENVMAT00.
        for (u32 i = 0; i < 4; i++) {
            // The value is sent even if this check fails.
            VERIFY(std::abs(matrix->v[i]) <= 1.0f);
            SetStageStateCached(m_context, stage, D3DTSS_BUMPENVMAT00 + i, std::bit_cast<u32>(matrix->v[i]));
        }
    }
}

//===== Cached device state =====

void DrawSelectedReset(DxDeviceContext * context) {
    // Has to be called when the device has its default states, because it only changes the record
    // of them and sends nothing.
    context->selectedState = {};
    // Equals none of the masks in use, so the first draw always sends its own.
    context->selectedState.colorWriteMask = ~0u;
    context->selectedState.textureFactor = ~0u;
    context->selectedState.zFunc = D3DCMP_LESSEQUAL;
    context->selectedState.zWrite = 1;
    context->selectedState.zEnable = 1;
    // Fog is off by default in Direct3D, and multisampling is not suppressed.
    context->selectedState.fogFlags = GR_MATERIAL_NO_FOG;
    context->selectedState.transformId = DDI_INVALID_ID;
}

// Selects drawing to all channels without depth and fog. As the changes go through the cached
// values, the next batch notices the difference and restores what it needs.
void DrawSetPlainStates(DxDeviceContext * context) {
    DxSelectedState & selectedState = context->selectedState;
    SetCachedRenderState(context, &selectedState.colorWriteMask, D3DRS_COLORWRITEENABLE, ALL_CHANNELS);
    SetCachedRenderState(context, &selectedState.zEnable, D3DRS_ZENABLE, 0);
    if (selectedState.fogFlags & GR_MATERIAL_NO_FOG) return;
    // Only adds the fog bit, since the multisampling state of the device is not touched.
    selectedState.fogFlags |= GR_MATERIAL_NO_FOG;
    DxCheck(context->device->SetRenderState(D3DRS_FOGENABLE, 0));
}

// The value 0 means that no format is known to be set.
void DrawForgetVertexFormat(DxDeviceContext * context) { context->selectedState.vertexFormat = 0; }

// The context keeps the declarations, and callers must not release them.
static IDirect3DVertexDeclaration9 * GetOrCreateVertexDeclaration(DxDeviceContext * context, u32 fvf) {
    for (const DxDeclaration & cached : context->declarations)
        if (cached.fvf == fvf) return cached.declaration;
    D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS];
    DxDeclaration newDeclaration = {fvf, nullptr};
    DxFvfGetElements(fvf, elements);
    // A failure is not stored, so the next draw with this format tries again.
    if (!DxCheck(context->device->CreateVertexDeclaration(elements, &newDeclaration.declaration)))
        return nullptr;
    context->declarations.Add(newDeclaration);
    return newDeclaration.declaration;
}

bool DxSetVertexFormat(DxDeviceContext * context, u32 fvf) {
    // These bits are not part of a standard FVF code, so SetFVF cannot describe such a format and
    // a declaration is needed.
    if (fvf & D3DFVF_PROGRAM_BITS) {
        IDirect3DVertexDeclaration9 * declaration = GetOrCreateVertexDeclaration(context, fvf);
        if (!declaration || !DxCheck(context->device->SetVertexDeclaration(declaration))) return false;
    } else if (!DxCheck(context->device->SetFVF(fvf))) {
        return false;
    }
    // Recorded only after success, so that a failed format is never taken for the current one.
    context->selectedState.vertexFormat = fvf;
    return true;
}
