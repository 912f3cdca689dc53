// fakecore.h - a minimal graphics core for tests of the device back end.
//
//     FakeCore core;                       // only one at a time, as the callbacks use a global pointer
//     const u32 texture = core.AddTexture({64, 64}, GR_FORMAT_ARGB8888);
//     Commands commands;
//     commands.Add<DdiCmdClear>()->flags = DDI_CLEAR_COLOR;
//     EXPECT_EQ(core.Execute(&commands), DDI_OK);
//
// Objects are plain structs in vectors, with their index as the id. Pixels are computed on demand from the texture's
// id and the pixel's position, so that tests know the expected values.
#pragma once
#include "engine/gr/ddi.h"
#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

struct FakeTexture {
    Coord2u dims;
    GrFormat format;
    u32 levels = 1;
    u32 flags = 0;
    DdiTextureType type = DDI_TEXTURE_2D;
    u32 uploads = 0;
    u32 discards = 0;
    bool isSeen = true;
    std::vector<GrFormat> standIns;
    std::function<u32(u32 x, u32 y, u32 level)> pixel;  // ARGB
};

struct FakeGeoset {
    GrFvf fvf;
    std::vector<u8> vertices;
    std::vector<u16> indices;
    u32 Count() const { return static_cast<u32>(vertices.size()) / GrFvfGetStride(fvf); }
};

struct FakePass {
    std::vector<GrStageDef> stages;  // including the terminator
};

struct FakeShader {
    u32 flags = GR_SHADER_CULL_NONE;
    std::vector<FakePass> passes;
    std::vector<u8> dx9s;  // "DX9S" chunk of a material file; empty: only stages
    std::vector<i32> texTransforms;
};

struct FakeModel {
    std::vector<GrMatrix3x4> groups = {{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}}};
    GrMatrix4x4 texTransform = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
};

struct FakeGraph {
    std::u16string title;
    std::vector<const char16_t *> series;
    std::vector<u32> colors;
    std::vector<const char16_t *> switches;
    f32 minimum = 0, maximum = 100;
    u32 toggles = 0;
};

struct FakeState {  // a camera
    GrMatrix4x4 view = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    GrMatrix4x4 projection = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    Coord3f eye = {0, 0, 0};
};

class Commands {  // a buffer of records
public:
    template <class C>
    C * Add(u32 type = TypeOf<C>(), usize trailing = 0) {
        const u32 size = DdiRecordSize(sizeof(C), trailing);
        m_words.reserve(1 << 18);  // so that pointers to records stay valid
        const usize offset = m_words.size();
        m_words.resize(offset + size / 8);
        C * record = reinterpret_cast<C *>(m_words.data() + offset);
        record->size = size;
        record->type = type;
        return record;
    }
    u32 Bytes() const { return static_cast<u32>(m_words.size() * 8); }
    void * Data() { return m_words.data(); }
    void Clear() { m_words.clear(); }

private:
    template <class C>
    static constexpr u32 TypeOf() {
        if constexpr (requires { C::TYPE; })
            return C::TYPE;
        else
            return DDI_CMDS;
    }
    std::vector<u64> m_words;
};

class FakeCore {
public:
    FakeCore();
    ~FakeCore();  // destroys the device

    std::vector<FakeTexture> textures;
    std::vector<FakeGeoset> geosets;
    std::vector<FakeShader> shaders;
    std::vector<FakeModel> models{1};
    std::vector<FakeState> states{1};
    std::vector<std::vector<u32>> collages;
    std::vector<FakeGraph> graphs;
    std::vector<GrFloat4> constants;
    std::map<std::string, u32> constantNames;
    std::map<std::pair<u32, u32>, u32> metrics;  // by mode and metric
    std::map<u32, u32> counters;
    std::vector<std::pair<u32, u32>> resident;
    GrMode mode = GR_MODE_WINDOWED;
    u32 resets = 0;
    std::function<void()> onReset;  // called once, in the middle of an update
    u32 dirty = 0;                  // DDI_DIRTY_..., set by window messages

    u32 AddTexture(Coord2u dims, GrFormat format, u32 levels = 1, u32 flags = 0);
    u32 AddCollage(std::vector<u32> textures);
    u32 AddQuad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z, GrFvf fvf = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1),
                u32 color = ~0u);
    u32 AddSkinnedQuad(f32 x0, f32 y0, f32 x1, f32 y1, f32 z, const u8 (&groups)[4]);  // per corner
    u32 AddShader(std::vector<FakePass> passes, u32 flags = GR_SHADER_CULL_NONE);

    DdiResult Execute(Commands * commands);  // and clears them
    bool Start(u32 width, u32 height);       // creates the device and applies all parameters
    void Stop();

    const DdiCallbackTable & Callbacks() const;

private:
    Commands m_commands;
    bool m_started = false;
};

// Pass with one texture. blend: how it is combined with the frame buffer.
FakePass FakePlainPass(GrTexOp colorOp = GR_TEXOP_LOAD, GrTexOp blend = GR_TEXOP_LOAD);

// Builds a batch. Call Finish to set its length.
class FakeBatch {
public:
    explicit FakeBatch(Commands * commands);
    void Shader(u32 shader, u32 flags);
    void Collage(u32 collage, f32 depth = 1);
    DdiCmdDraw * Draw(u32 geoset, u32 model = 0, u32 state = 0, u32 sequence = 0);
    void Finish();

private:
    Commands * m_commands;
    u32 m_start;
    DdiCmdBatch * m_batch;
};
