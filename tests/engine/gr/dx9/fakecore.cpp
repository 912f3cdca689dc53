#include "fakecore.h"
#include <cstring>

static FakeCore * s_core;

static bool CollageGetTextures(u32 collage, u32 * count, const u32 ** textures) {
    if (collage >= s_core->collages.size()) return false;
    *count = static_cast<u32>(s_core->collages[collage].size());
    *textures = s_core->collages[collage].data();
    return true;
}

static const GrMatrix3x4 * GetGroupMatrices3x4(u32 model, u32, u32 * count) {
    if (model >= s_core->models.size()) return nullptr;
    *count = static_cast<u32>(s_core->models[model].groups.size());
    return s_core->models[model].groups.data();
}

static const GrFloat4 * DeviceGetConstants(u32, u32 * count) {
    *count = static_cast<u32>(s_core->constants.size());
    return s_core->constants.data();
}

static bool DeviceGetMetric(u32, GrMetric metric, u32 * value) {
    const auto found = s_core->metrics.find({s_core->mode, metric});
    if (found == s_core->metrics.end()) return false;
    *value = found->second;
    return true;
}

static bool DeviceGetMode(u32, GrMode * mode) {
    *mode = s_core->mode;
    return true;
}
static HWindow DeviceGetParentWindow(u32) { return nullptr; }
static const char * DeviceGetTitle(u32) { return "Device test"; }
static void DeviceSetMetric(u32, GrMode mode, GrMetric metric, u32 value, DdiDirtyMark mark) {
    s_core->metrics[{mode, metric}] = value;
    const bool isPosition = metric == GR_METRIC_WINDOW_X || metric == GR_METRIC_WINDOW_Y;
    if (mark == DDI_MARK_DIRTY) s_core->dirty |= isPosition ? DDI_DIRTY_WINDOW_POSITION : DDI_DIRTY_DIMS;
}
static void DeviceSetMode(u32, GrMode mode, DdiDirtyMark) { s_core->mode = mode; }
static void DeviceNoteReset(u32) {
    s_core->resets++;
    if (const auto proc = std::exchange(s_core->onReset, {})) proc();
}

// Dynasets are stored like geosets.
static GrFvf DynasetGetFvf(u32 dynaset) {
    return dynaset < s_core->geosets.size() ? s_core->geosets[dynaset].fvf : 0;
}
static u32 DynasetGetIndexCount(u32 dynaset) {
    return static_cast<u32>(s_core->geosets[dynaset].indices.size());
}
static u32 DynasetGetVertexCount(u32 dynaset) {
    return dynaset < s_core->geosets.size() ? s_core->geosets[dynaset].Count() : 0;
}
static bool DynasetOutputVertices(u32, void * vertices, GrFvf, u32, u16 * indices, u32 dynaset, u32,
                                  const GrMatrix *, bool * transformed, u32) {
    const FakeGeoset & set = s_core->geosets[dynaset];
    memcpy(vertices, set.vertices.data(), set.vertices.size());
    if (indices) memcpy(indices, set.indices.data(), set.indices.size() * 2);
    *transformed = false;
    return true;
}

static void VertexPlaneDistances(f32 * out, const void * vertices, GrFvf fvf, u32 count,
                                 const GrFloat4 * planes) {
    for (u32 i = 0; i < count; i++) {
        f32 position[3];
        memcpy(position, static_cast<const u8 *>(vertices) + i * GrFvfGetStride(fvf), 12);
        out[i] = position[0] * planes[0].v[0] + position[1] * planes[0].v[1] + position[2] * planes[0].v[2] +
                 planes[0].v[3];
    }
}

// Copies the components that both formats have. Packed tangent frames get test values.
static void ConvertVertices(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                            const GrMatrix *) {
    u8 * to = static_cast<u8 *>(dest);
    const u8 * from = static_cast<const u8 *>(source);
    for (u32 i = 0; i < count; i++) {
        for (GrFvf bit = 1; bit < 0x10000; bit <<= 1) {
            const u32 bytes = GrFvfGetStride(bit);
            if (destFvf & bit && sourceFvf & bit)
                memcpy(to, from, bytes);
            else if (destFvf & bit)
                memset(to, 0x7F, bytes);
            if (destFvf & bit) to += bytes;
            if (sourceFvf & bit) from += bytes;
        }
    }
}

static bool GeosetGetIndices(u32 geoset, u32 * indexCount, const u16 ** indices, u32 * vertexCount) {
    if (geoset >= s_core->geosets.size()) return false;
    const FakeGeoset & set = s_core->geosets[geoset];
    *indexCount = static_cast<u32>(set.indices.size());
    *indices = set.indices.data();
    *vertexCount = set.Count();
    return true;
}
static bool GeosetGetVertices(u32 geoset, u32 * vertexCount, const void ** vertices, GrFvf * fvf) {
    if (geoset >= s_core->geosets.size()) return false;
    const FakeGeoset & set = s_core->geosets[geoset];
    *vertexCount = set.Count();
    *vertices = set.vertices.data();
    *fvf = set.fvf;
    return true;
}

static void IdMarkResident(u32, DdiIdType idType, u32 id) { s_core->resident.emplace_back(idType, id); }
static u32 ModelGetTag(u32) { return 0; }
static void PerfAddCounter(GrCounter counter, u32 amount) { s_core->counters[counter] += amount; }
static void PerfGraphGetDescription(u32 graph, DdiPerfGraph * description) {
    *description = {};
    if (graph >= s_core->graphs.size()) return;
    const FakeGraph & found = s_core->graphs[graph];
    *description = {found.title.c_str(),
                    static_cast<u32>(found.series.size()),
                    static_cast<u32>(found.switches.size()),
                    found.series.data(),
                    found.colors.data(),
                    found.minimum,
                    found.maximum,
                    found.switches.data(),
                    found.toggles};
}
static void PerfGraphSetToggles(u32 graph, u32 toggles) { s_core->graphs[graph].toggles = toggles; }

static bool ShaderGetPass(u32 shader, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * shaderFlags,
                          bool * lastPass) {
    if (shader >= s_core->shaders.size() || pass >= s_core->shaders[shader].passes.size()) return false;
    const std::vector<GrStageDef> & all = s_core->shaders[shader].passes[pass].stages;
    if (all.size() > stageCount[pass]) return false;
    stageCount[pass] = static_cast<u32>(all.size());
    std::copy(all.begin(), all.end(), stages);
    *shaderFlags = s_core->shaders[shader].flags;
    *lastPass = pass + 1 == s_core->shaders[shader].passes.size();
    return true;
}
static u32 MaterialConstantRegister(const char * name, u32) {
    return s_core->constantNames.emplace(name, static_cast<u32>(s_core->constantNames.size())).first->second;
}
static const char * MaterialConstantGetName(u32) { return ""; }
static bool ShaderGetChunk(u32 shader, u32, DdiChunk * chunk) {
    const FakeShader & found = s_core->shaders[shader];
    *chunk = {found.dx9s.data(), static_cast<u32>(found.dx9s.size()), found.flags,
              static_cast<u32>(found.texTransforms.size()), found.texTransforms.data()};
    return !found.dx9s.empty();
}
static bool ProgramGet(u32, DdiProgram *) { return false; }
static bool ShaderIsBinary(u32 shader) {
    return shader < s_core->shaders.size() && !s_core->shaders[shader].dx9s.empty();
}

//===== Textures =====

static void TextureDiscardBits(u32 texture) { s_core->textures[texture].discards++; }

// Only two formats have real pixels. Block formats get test values.
static void WritePixels(const FakeTexture & texture, GrFormat format, u8 * dest, u32 pitch, u32 level,
                        const GrRectu & rect) {
    const bool wide = format == GR_FORMAT_ARGB8888 || format == GR_FORMAT_XRGB8888;
    for (u32 y = rect.y0; y < rect.y1; y++) {
        for (u32 x = rect.x0; x < rect.x1; x++) {
            const u32 argb = texture.pixel(x, y, level);
            if (wide) memcpy(dest + y * usize{pitch} + x * 4, &argb, 4);
        }
    }
}
static void TextureBlt(u32 id, void * dest, GrFormat format, u32 pitch, u32 level) {
    FakeTexture & texture = s_core->textures[id];
    texture.uploads++;
    WritePixels(texture, format, static_cast<u8 *>(dest), pitch, level,
                {0, 0, std::max(texture.dims.x >> level, 1u), std::max(texture.dims.y >> level, 1u)});
}
static void TextureBltRect(u32 id, void * const * destLevels, GrFormat format, const Coord2u &,
                           const Coord2u &, const u32 * pitches, const GrRectu & rect, u32) {
    WritePixels(s_core->textures[id], format, static_cast<u8 *>(destLevels[0]), pitches[0], 0, rect);
}
static void TextureCubeBlt(u32 id, u32, void * dest, GrFormat format, u32 pitch, u32 level) {
    TextureBlt(id, dest, format, pitch, level);
}
static void TextureGetDescription(u32 id, Coord2u * dims, u32 * levels, u32 * flags) {
    const FakeTexture & texture = s_core->textures[id];
    *dims = texture.dims;
    *levels = texture.levels;
    *flags = texture.flags;
}
static bool TextureGetFormat(u32 id, u32 candidate, GrFormat * format, u32 * bitsPerPixel) {
    const FakeTexture & texture = s_core->textures[id];
    if (candidate > texture.standIns.size()) return false;
    *format = candidate ? texture.standIns[candidate - 1] : texture.format;
    *bitsPerPixel = 32;
    return true;
}
static DdiTextureType TextureGetType(u32 id) { return s_core->textures[id].type; }
static bool TextureIsValid(u32 id) { return id < s_core->textures.size(); }
static void TextureNoteSeen(u32 id, bool isSeen) { s_core->textures[id].isSeen = isSeen; }

static void GetViewProjection(u32 state, GrMatrix4x4 * view, GrMatrix4x4 * projection, Coord3f * eye) {
    if (state >= s_core->states.size()) return;
    *view = s_core->states[state].view;
    *projection = s_core->states[state].projection;
    *eye = s_core->states[state].eye;
}
static const GrFloat4 * GetGroupDepthRows(u32, u32, u32) {
    static const GrFloat4 row = {{0, 0, 1, 0}};
    return &row;
}
static const GrMatrix * GetGroupMatrixArray(u32, u32) {
    static const GrMatrix unit[256] = {{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0}};
    return unit;
}
static const GrMatrix4x4 * GetGroupMatrices4x4(u32, u32, u32 *) { return nullptr; }
static const GrFloat4 * GetTexTransforms2x2(u32, u32, const u32 *) {
    static const GrFloat4 matrix = {{0.5f, 0, 0, 0.5f}};
    return &matrix;
}
static const GrMatrix4x4 * GetTexTransformMatrices(u32 model, u32, const u32 *, const u32 *) {
    return model < s_core->models.size() ? &s_core->models[model].texTransform : nullptr;
}

static const DdiCallbackTable s_callbacks = {
    CollageGetTextures,
    GetGroupMatrices3x4,
    DeviceGetConstants,
    DeviceGetMetric,
    DeviceGetMode,
    DeviceGetParentWindow,
    DeviceGetTitle,
    DeviceSetMetric,
    DeviceSetMode,
    DeviceNoteReset,
    DynasetGetFvf,
    DynasetGetIndexCount,
    DynasetGetVertexCount,
    DynasetOutputVertices,
    VertexPlaneDistances,
    ConvertVertices,
    GeosetGetIndices,
    GeosetGetVertices,
    IdMarkResident,
    ModelGetTag,
    PerfAddCounter,
    PerfGraphGetDescription,
    PerfGraphSetToggles,
    ShaderGetPass,
    MaterialConstantRegister,
    MaterialConstantGetName,
    ShaderGetChunk,
    ProgramGet,
    ProgramGet,
    ShaderIsBinary,
    TextureDiscardBits,
    TextureBlt,
    TextureBltRect,
    TextureCubeBlt,
    TextureGetDescription,
    TextureGetFormat,
    TextureGetType,
    TextureIsValid,
    GetViewProjection,
    GetGroupDepthRows,
    GetGroupMatrixArray,
    GetGroupMatrices4x4,
    GetTexTransforms2x2,
    GetTexTransformMatrices,
    TextureNoteSeen,
};

//===== Core =====

FakeCore::FakeCore() { s_core = this; }
FakeCore::~FakeCore() { Stop(); }

const DdiCallbackTable & FakeCore::Callbacks() const { return s_callbacks; }

u32 FakeCore::AddTexture(Coord2u dims, GrFormat format, u32 levels, u32 flags) {
    const u32 id = static_cast<u32>(textures.size());
    textures.push_back({dims, format, levels, flags});
    textures.back().pixel = [id](u32 x, u32 y, u32 level) {
        return 0xFF000000 | id << 20 | level << 16 | (y & 0xFF) << 8 | (x & 0xFF);
    };
    return id;
}

u32 FakeCore::AddCollage(std::vector<u32> ids) {
    collages.push_back(std::move(ids));
    return static_cast<u32>(collages.size() - 1);
}

u32 FakeCore::AddQuad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z, GrFvf fvf, u32 color) {
    FakeGeoset set = {fvf, {}, {0, 1, 2, 2, 1, 3}};
    for (u32 i = 0; i < 4; i++) {
        const f32 position[3] = {i & 1 ? x1 : x0, i & 2 ? y0 : y1, z},
                  uv[2] = {i & 1 ? 1.0f : 0.0f, i & 2 ? 1.0f : 0.0f};
        const f32 normal[3] = {0, 0, -1};
        auto add = [&](const void * data, usize bytes) {
            set.vertices.insert(set.vertices.end(), static_cast<const u8 *>(data),
                                static_cast<const u8 *>(data) + bytes);
        };
        add(position, 12);
        if (fvf & GR_FVF_GROUP) set.vertices.insert(set.vertices.end(), 4, 0);
        if (fvf & GR_FVF_NORMAL) add(normal, 12);
        if (fvf & GR_FVF_DIFFUSE) add(&color, 4);
        for (GrFvf bit = 0x100; bit <= 0x8000; bit <<= 1)
            if (fvf & bit) add(uv, 8);
    }
    geosets.push_back(std::move(set));
    return static_cast<u32>(geosets.size() - 1);
}

u32 FakeCore::AddSkinnedQuad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z, const u8 (&groups)[4]) {
    const GrFvf fvf = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_TEXCOORDS(1);
    const u32 quad = AddQuad(x0, y0, x1, y1, z, fvf);
    for (u32 i = 0; i < 4; i++) geosets[quad].vertices[i * GrFvfGetStride(fvf) + sizeof(Coord3f)] = groups[i];
    return quad;
}

u32 FakeCore::AddShader(std::vector<FakePass> passes, u32 flags) {
    shaders.push_back({flags, std::move(passes), {}, {}});
    return static_cast<u32>(shaders.size() - 1);
}

DdiResult FakeCore::Execute(Commands * commands) {
    const DdiResult result = Dx9DdiExecute(0, commands->Bytes(), commands->Data());
    commands->Clear();
    return result;
}

bool FakeCore::Start(u32 width, u32 height) {
    for (u32 i = 0; i < GR_MODES; i++)
        metrics[{i, GR_METRIC_CX}] = width, metrics[{i, GR_METRIC_CY}] = height;
    m_commands.Add<DdiCmdCreateDevice>()->callbacks = &s_callbacks;
    m_started = true;
    if (Execute(&m_commands) != DDI_OK) return false;
    m_commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_ALL;
    return Execute(&m_commands) == DDI_OK;
}

void FakeCore::Stop() {
    if (!std::exchange(m_started, false)) return;
    m_commands.Add<DdiCmdDestroyDevice>();
    Execute(&m_commands);
}

FakePass FakePlainPass(GrTexOp colorOp, GrTexOp blend) {
    const GrStageDef stage = {GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA,
                              colorOp,
                              GR_TEXOP_LOAD,
                              0,
                              0,
                              0,
                              -1,
                              DDI_INVALID_ID,
                              DDI_INVALID_ID};
    const GrStageDef terminator = {0, blend, GR_TEXOPS, 0, -1, -1, -1, DDI_INVALID_ID, DDI_INVALID_ID};
    return {{stage, terminator}};
}

//===== Batches =====

FakeBatch::FakeBatch(Commands * commands)
    : m_commands(commands), m_start(commands->Bytes()), m_batch(commands->Add<DdiCmdBatch>()) {}

void FakeBatch::Shader(u32 shader, u32 flags) {
    DdiCmdShader * record = m_commands->Add<DdiCmdShader>();
    record->shader = shader;
    record->flags = flags;
}
void FakeBatch::Collage(u32 collage, f32 depth) {
    DdiCmdCollage * record = m_commands->Add<DdiCmdCollage>();
    record->collage = collage;
    record->nearestDepth = depth;
}
DdiCmdDraw * FakeBatch::Draw(u32 geoset, u32 model, u32 state, u32 sequence) {
    DdiCmdDraw * record = m_commands->Add<DdiCmdDraw>(DDI_CMD_DRAW_GEOSET);
    record->model = model;
    record->geometry = geoset;
    record->transformId = state;
    record->sequence = sequence;
    record->color = 0xFFFFFFFF;
    return record;
}
void FakeBatch::Finish() { m_batch->batchBytes = m_commands->Bytes() - m_start; }
