#include "engine/gr/dx9/dx9draw.h"
#include "base/os/system/exetime.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/dx9/dx9fvf.h"
#include <bit>
#include <cstdlib>

const u32 CHAIN_END = 0xFFFFFFFF;
const u32 BINS = 4;

struct DrawEntry {
    const DdiCmdDraw * item;
    const DdiCmdCollage * material;
    const DdiCmdShader * shader;
    DxGeometry geometry;
    u32 next;  // in drawing order
};

static TArray<DrawEntry> s_entries;  // of the batch that is drawn; its memory stays
static u32 s_head;

//===== the chain =====

// Draws of one sequence number may change places: those of one vertex format come together. Three formats
// have a bin each, all others share the last.
struct Bins {
    struct {
        u32 format = 0;
        u32 first = CHAIN_END;
        u32 last = CHAIN_END;
    } bins[BINS];
    u32 tail = CHAIN_END;  // of the chain so far

    void Add(u32 index, u32 format) {
        u32 bin = 0;
        while (bin < BINS - 1 && bins[bin].format && bins[bin].format != format) bin++;
        bins[bin].format = format;
        Link(&bins[bin].first, &bins[bin].last, index, index);
    }
    void Flush() {
        for (auto & bin : bins) {
            if (bin.first != CHAIN_END) Link(&s_head, &tail, bin.first, bin.last);
            bin = {};
        }
    }
    static void Link(u32 * first, u32 * last, u32 begin, u32 end) {
        if (*first == CHAIN_END)
            *first = begin;
        else
            s_entries[*last].next = begin;
        *last = end;
    }
};

static void AddDraw(DxDeviceContext * context, const DdiCmdDraw * draw, const DdiCmdCollage * material,
                    const DdiCmdShader * shader, Bins * bins) {
    DrawEntry entry = {draw, material, shader, {}, CHAIN_END};
    if (draw->type == DDI_CMD_DRAW_DYNASET)
        BufferGetDynaset(context, *draw, &entry.geometry);
    else
        BufferGetGeoset(context, *draw, shader->flags, &entry.geometry);
    if (entry.geometry.vertices) bins->Add(s_entries.Add(entry), entry.geometry.vertices->fvf);
}

static void CountVertices() {
    u32 counts[2] = {};
    for (const DrawEntry & entry : s_entries)
        counts[entry.geometry.worldSpace] += entry.geometry.vertices->count;
    if (counts[0]) g_ddi.perfAddCounter(GR_COUNTER_VERTICES_HARDWARE_TRANSFORM, counts[0]);
    if (counts[1]) g_ddi.perfAddCounter(GR_COUNTER_VERTICES_SOFTWARE_TRANSFORM, counts[1]);
}

static void BuildChain(DxDeviceContext * context, const DdiCmdBatch & batch) {
    const DdiCmdCollage * material = nullptr;
    const DdiCmdShader * shader = nullptr;
    Bins bins;
    u32 sequence = 0;
    s_entries.Clear();
    s_head = CHAIN_END;
    const u8 * cursor = reinterpret_cast<const u8 *>(&batch) + batch.size;
    for (u32 left = batch.batchBytes - batch.size; left;) {
        const GrCommand * record = reinterpret_cast<const GrCommand *>(cursor);
        if (!VERIFY(DdiRecordFits(record, left))) break;
        cursor += record->size;
        left -= record->size;
        if (record->type == DDI_CMD_COLLAGE) material = DdiRecordAs<DdiCmdCollage>(record);
        if (record->type == DDI_CMD_SHADER) shader = DdiRecordAs<DdiCmdShader>(record);
        if (record->type != DDI_CMD_DRAW_DYNASET && record->type != DDI_CMD_DRAW_GEOSET) continue;
        const DdiCmdDraw * draw = DdiRecordAs<DdiCmdDraw>(record);
        if (!draw || !VERIFY(material && shader)) continue;
        if (!VERIFY(draw->constantCount <= (record->size - sizeof(DdiCmdDraw)) / sizeof(DdiConstant)))
            continue;
        if (draw->sequence != sequence) bins.Flush();
        sequence = draw->sequence;
        AddDraw(context, draw, material, shader, &bins);
    }
    bins.Flush();
    CountVertices();
}

//===== one batch =====

// What holds for the batch, and for the draw that is being prepared.
class Batch {
public:
    explicit Batch(DxDeviceContext * context)
        : m_context(context), m_selected(context->selected), m_device(context->device) {
        const u64 cycle = 288'000'000'000;  // eight hours: a float counts them well
        const f32 seconds = static_cast<f32>(ExeTimeGetUtc() % cycle) / 10'000'000;
        for (f32 & value : m_time) value = seconds;
    }
    void Draw();
    void Finish();

private:
    bool Stopped() const { return m_context->resetPending || m_context->devLost; }
    u32 DrawRun(u32 index, const DxPass & pass);
    void DrawItem(const DrawEntry & entry);

    bool SelectKind(const DrawEntry & entry);
    void LoadValues(const DrawEntry & entry);
    void SelectTextures(const DrawEntry & entry);
    void SelectLights(const DrawEntry & entry);
    void SelectColors(const DrawEntry & entry);
    void SelectFog(u32 drawFlags);
    void SelectDepth(const DrawEntry & entry);
    void SelectTransform(u32 state);
    void FoldClipPlane();

    void LoadConstants(const DrawEntry & entry, const DrawEntry * loaded);
    const f32 * LightConstant(u32 index) const;
    const f32 * VectorConstant(u32 index) const;
    const f32 * MaterialConstant(const DrawEntry & entry, u32 index) const;
    void LoadMatrix(const DrawEntry & entry, const DxConstantRegister & constant);
    void LoadBones(const DrawEntry & entry, const DxConstantRegister & constant);
    void FetchGroups(const DrawEntry & entry);
    void LoadTexTransform(const DrawEntry & entry, const DxConstantRegister & constant);
    void LoadPixelConstants(const DrawEntry & entry);
    void LoadPerturbation(const DrawEntry & entry);
    void SetRender(u32 * held, u32 state, u32 value);

    DxDeviceContext * m_context;
    DxSelected & m_selected;
    IDirect3DDevice9 * m_device;
    f32 m_time[4];

    const DxPass * m_pass = nullptr;
    u32 m_passIndex = 0;
    const DdiCmdCollage * m_material = nullptr;  // whose textures are bound for this pass
    DxTexture * m_watched = nullptr;             // among them

    // Within a pass, this alone decides on lights, vertex program, fog and depth; neighbours mostly share it.
    struct Kind {
        u32 flags, format, lightMask;
        bool operator==(const Kind &) const = default;
    };
    Kind m_kind = {};
    const DxVertexShader * m_program = nullptr;  // null: no kind is selected
    const DrawEntry * m_loaded = nullptr;        // of this kind, whose values the device holds

    u32 m_dirLights[DX_MAX_LIGHTS];  // slots
    u32 m_omniLights[DX_MAX_LIGHTS];
    u32 m_dirCount = 0;
    u32 m_omniCount = 0;
    f32 m_ambientSum[4] = {};

    u32 m_argb = 0;  // the draw's own colour
    f32 m_color[4] = {};
    const GrMatrix3x4 * m_groups = nullptr;
    u32 m_groupCount = 0;

    u32 m_drawCalls = 0;
    u32 m_materials = 0;
    u32 m_materialPasses = 0;
};

static const f32 ZERO[4] = {};
static const GrMatrix3x4 IDENTITY = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};

static bool SameShader(const DdiCmdShader * a, const DdiCmdShader * b) {
    return a == b || (a->shader == b->shader && a->flags == b->flags);
}

// Gives the first entry behind the run.
u32 Batch::DrawRun(u32 index, const DxPass & pass) {
    const DdiCmdShader * shader = s_entries[index].shader;
    m_pass = &pass;
    m_material = nullptr;
    m_program = nullptr;
    while (index != CHAIN_END && SameShader(s_entries[index].shader, shader) && !Stopped()) {
        DrawItem(s_entries[index]);
        index = s_entries[index].next;
    }
    return index;
}

void Batch::Draw() {
    for (u32 run = s_head; run != CHAIN_END && !Stopped();) {
        const DdiCmdShader * shader = s_entries[run].shader;
        u32 behind = s_entries[run].next;  // when there is no pass
        bool lastPass = false;
        for (m_passIndex = 0; !lastPass && !Stopped(); m_passIndex++) {
            const DxPass * pass = ShaderBeginPass(m_context, shader->shader, m_passIndex, &lastPass);
            if (!pass) break;
            behind = DrawRun(run, *pass);
        }
        run = behind;
    }
}

void Batch::Finish() {
    g_ddi.perfAddCounter(GR_COUNTER_DRAW_CALLS, m_drawCalls);
    g_ddi.perfAddCounter(GR_COUNTER_MATERIALS, m_materials);
    g_ddi.perfAddCounter(GR_COUNTER_MATERIAL_PASSES, m_materialPasses);
}

void DrawUnbind(DxDeviceContext * context) {
    if (!std::exchange(context->drawIsBound, false) || !context->device) return;
    DxReport(context->device->SetStreamSource(nullptr, 0, 0));
    DxReport(context->device->SetIndices(nullptr));
    context->selected.vertexBuffer = nullptr;
    context->selected.indexBuffer = nullptr;
    TextureUnbindAll(context);
    DxSetPixelShader(context, nullptr);
    DxSetVertexShader(context, nullptr);
    context->selected.transformId = DDI_INVALID_ID;
    DrawForgetVertexFormat(context);
}

DdiResult DrawBatchExecute(DxDeviceContext * context, const DdiCmdBatch & batch) {
    const DdiResult result = DeviceBeginScene(context);
    if (result != DDI_OK) return result;
    if (context->devLost) return DDI_DEVICE_LOST;
    context->drawInBatch = true;
    BuildChain(context, batch);
    if (s_head != CHAIN_END && !context->resetPending) {
        Batch run(context);
        context->drawIsBound = true;
        run.Draw();
        run.Finish();
    }
    context->drawInBatch = false;
    return context->resetPending ? DDI_DRIVER_ERROR : DDI_OK;
}

//===== one draw =====

// Whether two draws of one kind give their programs the same constants.
static bool SameValues(const DrawEntry & a, const DrawEntry & b) {
    const DdiCmdDraw &x = *a.item, &y = *b.item;
    return x.model == y.model && x.submodel == y.submodel && x.state == y.state && x.color == y.color &&
           !x.constantCount && !y.constantCount && a.geometry.worldSpace == b.geometry.worldSpace;
}

void Batch::DrawItem(const DrawEntry & entry) {
    const DxGeometry & geometry = entry.geometry;
    if (entry.material != m_material) SelectTextures(entry);
    if (!SelectKind(entry)) return;
    if (!m_loaded || !SameValues(*m_loaded, entry)) LoadValues(entry);

    BufferSelectVertices(m_context, geometry.vertices);
    const bool asks = m_watched && TextureBeginQuestion(m_watched);
    const u32 first = geometry.vertices->first;
    HRESULT result = D3D_OK;
    if (geometry.indices) {
        BufferSelectIndices(m_context, geometry.indices);
        result = m_device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, static_cast<i32>(first), 0,
                                                geometry.vertexCount, geometry.indices->first,
                                                geometry.indices->count / 3);
    } else {
        result = m_device->DrawPrimitive(D3DPT_TRIANGLELIST, first, geometry.vertices->count / 3);
    }
    if (asks) DxReport(m_watched->query->Issue(D3DISSUE_END));
    if (result == D3DERR_DRIVERINTERNALERROR) m_context->resetPending = true;
    m_drawCalls++;
}

// False: the device has no program for it.
bool Batch::SelectKind(const DrawEntry & entry) {
    const Kind kind = {entry.item->flags, entry.geometry.vertices->fvf, entry.item->lightMask};
    if (m_program && kind == m_kind) return true;
    m_kind = kind;
    m_loaded = nullptr;
    SelectLights(entry);
    m_program = ShaderApplyForDraw(m_context, *m_pass, {kind.flags, kind.format, m_dirCount, m_omniCount});
    if (!m_program) return false;
    SelectFog(kind.flags);
    SelectDepth(entry);
    return true;
}

void Batch::LoadValues(const DrawEntry & entry) {
    const DrawEntry * const loaded = std::exchange(m_loaded, &entry);
    SelectColors(entry);
    if (entry.item->state != m_selected.transformId) SelectTransform(entry.item->state);
    LoadConstants(entry, loaded);
    if (m_pass->pixelConstants) LoadPixelConstants(entry);
    if (m_pass->flags & DX_PASS_PERTURBATION) LoadPerturbation(entry);
}

void Batch::SelectTextures(const DrawEntry & entry) {
    u32 count = 0;
    const u32 * textures = nullptr;
    u32 ids[SHADER_MAX_STAGES];
    if (!g_ddi.collageGetTextures(entry.material->collage, &count, &textures)) count = 0;
    for (u32 i = 0; i < m_pass->samplerCount; i++) {
        const u32 layer = m_pass->layers[i];
        ids[i] = layer < count ? textures[layer] : DDI_INVALID_ID;  // a file may name any
    }
    TextureBind(m_context, m_pass->samplerCount, ids, entry.material->nearestDepth);
    m_material = entry.material;
    m_watched = TextureFindWatched(m_context);
    m_materialPasses++;
    m_materials += !m_passIndex;
}

// The slots of the draw's mask, from the highest. All of them light the surroundings.
void Batch::SelectLights(const DrawEntry & entry) {
    const bool lit = entry.shader->flags & GR_SHADER_LIT && !(entry.geometry.vertices->fvf & D3DFVF_DIFFUSE);
    const u32 mask = lit ? entry.item->lightMask : 0;
    const bool directional = !(entry.item->flags & GR_MATERIAL_NO_DIRECTIONAL_LIGHT);
    m_dirCount = m_omniCount = 0;
    MemZero(m_ambientSum, sizeof(m_ambientSum));
    for (u32 left = mask; left;) {
        const u32 slot = 31 - std::countl_zero(left);
        const DxLight & light = m_context->lights[slot];
        left &= ~(1u << slot);
        for (u32 i = 0; i < 3; i++) m_ambientSum[i] += light.ambient[i];
        if (light.type == GR_LIGHT_OMNI) {
            if (m_omniCount < DX_MAX_LIGHTS) m_omniLights[m_omniCount++] = slot;
        } else if (VERIFY(light.type == GR_LIGHT_DIRECTIONAL)) {
            if (m_dirCount < DX_MAX_LIGHTS && directional) m_dirLights[m_dirCount++] = slot;
        }
    }
}

//===== states =====

static void SetHeld(DxDeviceContext * context, u32 * held, u32 state, u32 value) {
    if (*held == value) return;
    *held = value;
    DxReport(context->device->SetRenderState(state, value));
}

void Batch::SetRender(u32 * held, u32 state, u32 value) { SetHeld(m_context, held, state, value); }

void Batch::SelectColors(const DrawEntry & entry) {
    const u32 color = entry.item->color;
    const u32 flags = entry.shader->flags;
    const u32 all = 15, alpha = 8;
    SetRender(&m_selected.colorWriteMask, D3DRS_COLORWRITEENABLE,
              m_pass->flags & DX_PASS_NO_COLOR     ? 0
              : m_pass->flags & DX_PASS_ALPHA_ONLY ? alpha
                                                   : all);
    if (flags & GR_SHADER_DXTL)
        SetRender(&m_selected.textureFactor, D3DRS_TEXTUREFACTOR, 0);
    else if (flags & GR_SHADER_USES_CONSTANT)
        SetRender(&m_selected.textureFactor, D3DRS_TEXTUREFACTOR, color);
    if (color == m_argb) return;
    m_argb = color;
    for (u32 i = 0; i < 4; i++)
        m_color[i] = static_cast<f32>(color >> (i < 3 ? 16 - 8 * i : 24) & 0xFF) / 255;
}

void Batch::SelectFog(u32 drawFlags) {
    const u32 flags = (drawFlags & (GR_MATERIAL_NO_FOG | GR_MATERIAL_NO_MULTISAMPLE)) |
                      (m_context->fog.enabled ? 0 : GR_MATERIAL_NO_FOG);
    const u32 changed = flags ^ m_selected.fogFlags;
    if (!changed) return;
    m_selected.fogFlags = flags;
    if (changed & GR_MATERIAL_NO_FOG)
        DxReport(m_device->SetRenderState(D3DRS_FOGENABLE, !(flags & GR_MATERIAL_NO_FOG)));
    if (changed & GR_MATERIAL_NO_MULTISAMPLE && m_context->multiSampleType)
        DxReport(m_device->SetRenderState(D3DRS_MULTISAMPLEANTIALIAS, !(flags & GR_MATERIAL_NO_MULTISAMPLE)));
}

// A later pass meets exactly the pixels of the first. What shines through others leaves no depth behind,
// unless it is drawn in order without having its triangles sorted.
void Batch::SelectDepth(const DrawEntry & entry) {
    const u32 drawFlags = entry.item->flags, shaderFlags = entry.shader->flags, passFlags = m_pass->flags;
    u32 func =
        m_passIndex && !(passFlags & DX_PASS_DEPTH_LESS_EQUAL || drawFlags & GR_MATERIAL_NO_DEPTH_WRITE)
            ? D3DCMP_EQUAL
            : D3DCMP_LESSEQUAL;
    if (drawFlags & GR_MATERIAL_DEPTH_EQUAL) func = D3DCMP_EQUAL;
    if (m_context->depthDisabled) func = D3DCMP_ALWAYS;
    const bool ordered = shaderFlags & GR_SHADER_ORDERED && !(drawFlags & GR_MATERIAL_SORT_MASK);
    const bool write =
        !m_context->depthDisabled && !(shaderFlags & (GR_SHADER_STENCIL_MASK | GR_SHADER_NO_DEPTH_WRITE)) &&
        (!(shaderFlags & GR_SHADER_TRANSLUCENT) || ordered) && !(passFlags & DX_PASS_NO_DEPTH_WRITE);
    const bool test = !(shaderFlags & GR_SHADER_NO_DEPTH_TEST || passFlags & DX_PASS_NO_DEPTH_TEST);
    SetRender(&m_selected.zFunc, D3DRS_ZFUNC, func);
    SetRender(&m_selected.zWrite, D3DRS_ZWRITEENABLE, write);
    SetRender(&m_selected.zEnable, D3DRS_ZENABLE, test);

    const f32 bias =
        shaderFlags & GR_SHADER_WIREFRAME && m_passIndex ? -static_cast<f32>(m_passIndex) / 65535 : 0;
    if (bias == m_selected.depthBias) return;
    m_selected.depthBias = bias;
    DxReport(m_device->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<u32>(bias)));
}

//===== transforms =====

// Only what lies on the plane's positive side is drawn: the plane takes the place of the near one.
void Batch::FoldClipPlane() {
    const f32 scale = 0.25f;  // keeps high points near the eye before the far plane
    const DxMatrix inverse = DxMatrixInverse(DxMatrixMul(m_selected.projection, m_selected.view));
    const GrFloat4 & plane = m_context->clipPlanes[0];
    DxMatrix fold = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 1}}};
    for (u32 j = 0; j < 4; j++)
        for (u32 i = 0; i < 4; i++) fold.m[2][j] += scale * plane.v[i] * inverse.m[i][j];
    m_selected.projection = DxMatrixMul(fold, m_selected.projection);
}

void Batch::SelectTransform(u32 state) {
    GrMatrix4x4 view = {}, projection = {};
    Coord3f eye = {};
    g_ddi.getViewProjection(state, &view, &projection, &eye);
    m_selected.transformId = state;
    m_selected.view = DxMatrixFromRows(view);
    m_selected.projection = DxMatrixFromRows(projection);
    const f32 camera[4] = {eye.x, eye.y, eye.z, 1};
    MemCopy(m_selected.cameraPosition, camera, sizeof(camera));

    const bool clips = !m_context->clipPlanes.IsEmpty();
    const bool folds = clips && m_context->desc.compatFlags & DX_COMPAT_NO_CLIP_PLANES;
    if (folds && VERIFY(m_context->clipPlanes.Count() == 1)) FoldClipPlane();
    m_selected.viewProj = DxMatrixMul(m_selected.projection, m_selected.view);
    if (!clips || folds || m_context->clipState == state) return;
    const DxMatrix inverse = DxMatrixInverse(m_selected.viewProj);
    GrMatrix4x4 rows;
    MemCopy(rows.m, inverse.m, sizeof(rows.m));
    DeviceApplyClipPlanes(m_context, state, &rows);
}

//===== constants =====

const f32 * Batch::LightConstant(u32 index) const {
    const u32 light = (index - DX_CONST_LIGHT_DIR_DIFFUSE) % 8;
    const u32 row = (index - DX_CONST_LIGHT_DIR_DIFFUSE) / 8;
    const bool omni = index >= DX_CONST_LIGHT_PT_DIFFUSE;
    if (light >= (omni ? m_omniCount : m_dirCount)) return ZERO;
    const DxLight & slot = m_context->lights[omni ? m_omniLights[light] : m_dirLights[light]];
    return row % 2 ? slot.place : slot.color;
}

const f32 * Batch::VectorConstant(u32 index) const {
    switch (index) {
    case DX_CONST_LIGHT_AMBIENT: return m_ambientSum;
    case DX_CONST_CAMERA_POSITION: return m_selected.cameraPosition;
    case DX_CONST_MODEL_COLOR: return m_color;
    case DX_CONST_TIME: return m_time;
    case DX_CONST_HAZE_COLOR: return m_context->fog.colorFloat;
    case DX_CONST_HAZE_HEIGHT: return m_context->fog.height;
    case DX_CONST_HAZE_PARAMS: return m_context->fog.range;
    default: return LightConstant(index);
    }
}

// The draw's own value, else the device's, else null.
const f32 * Batch::MaterialConstant(const DrawEntry & entry, u32 index) const {
    const DdiConstant * begin = entry.item->Constants();
    const DdiConstant * end = begin + entry.item->constantCount;
    const DdiConstant * own = std::partition_point(
        begin, end, [=](const DdiConstant & constant) { return constant.index < index; });
    if (own != end && own->index == index) return own->value;
    u32 count = 0;
    const GrFloat4 * values = g_ddi.deviceGetConstants(m_context->index, &count);
    return index < count ? values[index].v : nullptr;
}

static bool IsOfScene(u32 index) {
    return (index >= DX_CONST_LIGHT_AMBIENT && index < DX_CONST_TEX_TRANS) ||
           (index >= DX_CONST_TIME && index <= DX_CONST_HAZE_PARAMS);
}
static bool IsOfCamera(u32 index) { return index <= DX_CONST_VIEW_PROJ || index == DX_CONST_CAMERA_POSITION; }

// loaded: the draw of the same kind before this one, which has left there what both share; or null.
void Batch::LoadConstants(const DrawEntry & entry, const DrawEntry * loaded) {
    const bool hasScene = loaded, hasCamera = loaded && loaded->item->state == entry.item->state;
    m_groups = nullptr;
    for (const DxConstantRegister & constant : m_program->constants) {
        if ((hasScene && IsOfScene(constant.index)) || (hasCamera && IsOfCamera(constant.index))) continue;
        if (constant.index < DX_CONST_LIGHT_AMBIENT)
            LoadMatrix(entry, constant);
        else if (constant.index == DX_CONST_BONES)
            LoadBones(entry, constant);
        else if (constant.index >= DX_CONST_TEX_TRANS && constant.index < DX_CONST_TEX_TRANS + 8)
            LoadTexTransform(entry, constant);
        else if (constant.index < DX_CONSTS)
            SetVsConstant(m_context, constant.First(), VectorConstant(constant.index));
        else if (const f32 * value = MaterialConstant(entry, constant.index - DX_CONSTS))
            SetVsConstant(m_context, constant.First(), value);
    }
}

void Batch::LoadMatrix(const DrawEntry & entry, const DxConstantRegister & constant) {
    const u32 count = std::min(constant.Count(), 4u);
    const DxMatrix * fixed = constant.index == DX_CONST_VIEW         ? &m_selected.view
                             : constant.index == DX_CONST_PROJECTION ? &m_selected.projection
                             : constant.index == DX_CONST_VIEW_PROJ  ? &m_selected.viewProj
                                                                     : nullptr;
    if (fixed) return SetVsConstants(m_context, constant.First(), fixed->m[0], count);
    if (!m_groups) FetchGroups(entry);
    static const DxMatrix UNIT = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    const DxMatrix & behind = constant.index == DX_CONST_WORLD        ? UNIT
                              : constant.index == DX_CONST_WORLD_VIEW ? m_selected.view
                                                                      : m_selected.viewProj;
    const DxMatrix matrix = DxMatrixMulAffine(behind, m_groups[0].m);
    SetVsConstants(m_context, constant.First(), matrix.m[0], count);
}

void Batch::LoadBones(const DrawEntry & entry, const DxConstantRegister & constant) {
    if (!m_groups) FetchGroups(entry);
    const u32 room =
        (m_context->desc.vertexConstants - std::min(constant.First(), m_context->desc.vertexConstants)) / 3;
    const u32 count = std::min(m_groupCount, room);
    if (count) SetVsConstants(m_context, constant.First(), m_groups[0].m[0], count * 3);
}

void Batch::FetchGroups(const DrawEntry & entry) {
    m_groups = nullptr;
    if (!entry.geometry.worldSpace)
        m_groups = g_ddi.getGroupMatrices3x4(entry.item->model, entry.item->submodel, &m_groupCount);
    if (m_groups && VERIFY(m_groupCount)) return;
    m_groups = &IDENTITY;
    m_groupCount = 1;
}

void Batch::LoadTexTransform(const DrawEntry & entry, const DxConstantRegister & constant) {
    const u32 stage = constant.index - DX_CONST_TEX_TRANS;
    if (stage >= m_pass->coordCount || m_pass->transforms[stage] == DDI_INVALID_ID) return;
    const u32 full = m_pass->coords[stage] & VS_TEX_MATRIX_3D;
    const GrMatrix4x4 * matrix =
        g_ddi.getTexTransformMatrices(entry.item->model, 1, &m_pass->transforms[stage], &full);
    if (!matrix) return;
    const DxMatrix columns = DxMatrixFromRows(*matrix);
    SetVsConstants(m_context, constant.First(), columns.m[0], std::min(constant.Count(), 4u));
}

// For whoever writes materials. Once a constant: the log has room for other things too.
static void ReportMissing(u32 constant, u32 model) {
    static TArray<u8> s_reported;
    u8 * reported = DxSlot(&s_reported, constant);
    if (!reported || std::exchange(*reported, u8{1})) return;
    LogMsg(LOG_INFO, "Shader constant %u (\"%s\") has not been set (model=0x%x).", constant,
           g_ddi.materialConstantGetName(constant), g_ddi.modelGetTag(model));
}

// Pixel programs know a few scene values, and the material's own.
void Batch::LoadPixelConstants(const DrawEntry & entry) {
    for (const DxConstantRegister & constant : *m_pass->pixelConstants) {
        const f32 * value = nullptr;
        switch (constant.index) {
        case DX_CONST_LIGHT_AMBIENT:
        case DX_CONST_LIGHT_DIR_DIFFUSE:
        case DX_CONST_LIGHT_DIR_DIR:
        case DX_CONST_MODEL_COLOR:
        case DX_CONST_HAZE_COLOR: value = VectorConstant(constant.index); break;
        default:
            if (constant.index < DX_CONSTS) continue;
            value = MaterialConstant(entry, constant.index - DX_CONSTS);
            if (!value) ReportMissing(constant.index - DX_CONSTS, entry.item->model);
        }
        SetPsConstant(m_context, constant.First(), value ? value : ZERO);
    }
}

void Batch::LoadPerturbation(const DrawEntry & entry) {
    for (u32 stage = 0; stage < m_pass->coordCount; stage++) {
        const u32 transform = m_pass->transforms[stage];
        if (transform == DDI_INVALID_ID || !(transform & DX_TEX_TRANSFORM_PERTURBS)) continue;
        const GrFloat4 * matrix = g_ddi.getTexTransforms2x2(entry.item->model, 1, &transform);
        if (!matrix) continue;
        for (u32 i = 0; i < 4; i++) {
            VERIFY(std::abs(matrix->v[i]) <= 1.0f);
            SetStageStateCached(m_context, stage, D3DTSS_BUMPENVMAT00 + i, std::bit_cast<u32>(matrix->v[i]));
        }
    }
}

//===== what the device holds =====

void DrawSelectedReset(DxDeviceContext * context) {
    context->selected = {};
    context->selected.colorWriteMask = ~0u;
    context->selected.textureFactor = ~0u;
    context->selected.zFunc = D3DCMP_LESSEQUAL;
    context->selected.zWrite = 1;
    context->selected.zEnable = 1;
    context->selected.fogFlags = GR_MATERIAL_NO_FOG;
    context->selected.transformId = DDI_INVALID_ID;
}

void DrawPlainState(DxDeviceContext * context) {
    DxSelected & selected = context->selected;
    SetHeld(context, &selected.colorWriteMask, D3DRS_COLORWRITEENABLE, 15);
    SetHeld(context, &selected.zEnable, D3DRS_ZENABLE, 0);
    if (selected.fogFlags & GR_MATERIAL_NO_FOG) return;
    selected.fogFlags |= GR_MATERIAL_NO_FOG;
    DxReport(context->device->SetRenderState(D3DRS_FOGENABLE, 0));
}

void DrawForgetVertexFormat(DxDeviceContext * context) { context->selected.vertexFormat = 0; }

static IDirect3DVertexDeclaration9 * GetDeclaration(DxDeviceContext * context, u32 fvf) {
    for (const DxDeclaration & known : context->declarations)
        if (known.fvf == fvf) return known.declaration;
    D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS];
    DxDeclaration made = {fvf, nullptr};
    DxFvfGetElements(fvf, elements);
    if (!DxReport(context->device->CreateVertexDeclaration(elements, &made.declaration))) return nullptr;
    context->declarations.Add(made);
    return made.declaration;
}

bool DxSetVertexFormat(DxDeviceContext * context, u32 fvf) {
    if (fvf & D3DFVF_PROGRAM_BITS) {
        IDirect3DVertexDeclaration9 * declaration = GetDeclaration(context, fvf);
        if (!declaration || !DxReport(context->device->SetVertexDeclaration(declaration))) return false;
    } else if (!DxReport(context->device->SetFVF(fvf))) {
        return false;
    }
    context->selected.vertexFormat = fvf;
    return true;
}
