#include "agentviewtest.h"
#include "base/rtl/owner.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/sound/sound.h"
#include "qv/composite/cps.h"
#include "sandbox/content/creatures/files.h"
#include <algorithm>
#include <cmath>

FakeWorld g_world;

// --- Fake agents and server data ----------------------------------------------------------------------

bool AgentValidate(u32 agent) { return g_world.agents.contains(agent); }
MapPos AgentGetPoint(u32 agent) { return g_world.agents[agent].pos; }
Coord2f AgentGetVelocity(u32 agent) { return g_world.agents[agent].velocity; }
Coord2f AgentGetFacing(u32 agent) { return g_world.agents[agent].facing; }
void AgentRemoveAll() {}
void AgentUpdate(u32 ms) {
    const f32 seconds = static_cast<f32>(ms) / 1000;
    for (auto & [id, agent] : g_world.agents) {
        agent.pos.x += agent.velocity.x * seconds;
        agent.pos.y += agent.velocity.y * seconds;
    }
}

const CharClass * CharCliClassGetData(u32 id) {
    return g_world.classes.contains(id) ? &g_world.classes[id] : nullptr;
}
CharAllegiance CharCliAgentGetAllegiance(u32 agent) { return agent >= 100 ? CHAR_ENEMY : CHAR_SELF; }
ItemData ItemCliGetData(u32 item) { return g_world.items[item]; }
bool ItemCliValidate(u32 item) { return g_world.items.contains(item); }
PlayerId MissionCliGetPlayerId() { return g_world.player; }
u32 MissionCliGetMapType() { return g_world.mapType; }
MissionMap MissionCliGetMap() { return g_world.isOutpost ? MISSION_MAP_OUTPOST : MISSION_MAP_GAME; }

// --- Fake terrain -------------------------------------------------------------------------------------

static f32 GetGroundZ(f32 x, f32 y) { return -g_world.hillHeight * std::sin(x / 170) * std::cos(y / 140); }

Rect2f MapGetRect() { return {-6144, -6144, 6144, 6144}; }
f32 MapGetAltitude(const MapPos & pos, f32) { return GetGroundZ(pos.x, pos.y); }
bool MapQueryNormal(const MapPos & pos, f32, Coord3f * normal) {
    const f32 dx = GetGroundZ(pos.x + 1, pos.y) - GetGroundZ(pos.x - 1, pos.y),
              dy = GetGroundZ(pos.x, pos.y + 1) - GetGroundZ(pos.x, pos.y - 1);
    *normal = MathNormalizeCopy({dx / 2, dy / 2, -1});
    return true;
}
bool MapQueryAltitude(const MapPos & pos, f32, f32 * altitude, Coord3f * normal) {
    *altitude = GetGroundZ(pos.x, pos.y);
    return !normal || MapQueryNormal(pos, 0, normal);
}
bool MapQueryTerrainLine(const Coord2f & from, const Coord2f & to, TArray<Coord3f> * points) {
    constexpr u32 STEPS = 40;
    for (u32 i = 0; i <= STEPS; ++i) {
        const f32 t = static_cast<f32>(i) / STEPS, x = from.x + (to.x - from.x) * t,
                  y = from.y + (to.y - from.y) * t;
        points->Add({x, y, GetGroundZ(x, y)});
    }
    return true;
}
bool MapQueryTerrainRay(const Coord3f & origin, const Coord3f & direction, f32 * length) {
    for (f32 distance = 0; distance < *length; ++distance) {
        const Coord3f point = origin + direction * distance;
        if (point.z >= GetGroundZ(point.x, point.y)) return *length = distance, true;
    }
    return false;
}
bool MapQueryPropRay(const Coord3f &, const Coord3f &, f32 * length, u32 *) {
    return g_world.wallDistance < *length;
}
u32 MapQuerySurface(const MapPos &) { return g_world.surface; }
f32 MapGetWaterHeight() { return g_world.waterZ; }
MapEnvLight MapGetEnvLight(MapLightKind) { return {0xFF607088, 0.2f, 0xFFFFF0E0, 1, 0.9f}; }
const u32 * MapVisGetBits(MapView, u32, const u32 **) { return nullptr; }
Coord2i MapVisGetFirstChunk() { return {}; }

// --- Fake map overlays, drawn as quads ----------------------------------------------------------------

struct Overlay final : CHandleObject {
    static constexpr u32 ACCESS_KEY = HandleKey("ovly");
    static inline std::vector<Overlay *> s_all;
    Overlay(const Rect2f & quad, HGrTexture layerTexture, bool isShadowLayer)
        : rect(quad), texture(HandleDuplicate(layerTexture)), isShadow(isShadowLayer) {
        s_all.push_back(this);
    }
    ~Overlay() override {
        HandleClose(texture);
        std::erase(s_all, this);
    }
    Rect2f rect;
    HGrTexture texture;
    bool isShadow;
    u32 color = 0xFFFFFFFF;
    MapPos pos;
};
static Overlay & GetOverlay(HMapOverlay overlay) {
    return *HandleGetObject<Overlay>(overlay, Overlay::ACCESS_KEY);
}

HMapOverlay MapOverlayCreateRect(const Rect2f & rect, u32, const HGrTexture * textures, const u32 * flags) {
    return HandleCreate<HMapOverlay>(new Overlay(rect, textures[0], flags[0] & MAP_OVERLAY_DARKENS),
                                     Overlay::ACCESS_KEY);
}
HMapOverlay MapOverlayCreate(f32 radius, u32 count, const HGrTexture * textures, const u32 * flags) {
    return MapOverlayCreateRect({-radius, -radius, radius, radius}, count, textures, flags);
}
void MapOverlaySetPosition(HMapOverlay overlay, const MapPos & pos, const Coord2f &) {
    GetOverlay(overlay).pos = pos;
}
void MapOverlaySetRadius(HMapOverlay overlay, f32 r) { GetOverlay(overlay).rect = {-r, -r, r, r}; }
void MapOverlaySetRect(HMapOverlay overlay, const Rect2f & rect) { GetOverlay(overlay).rect = rect; }
void MapOverlaySetColor(HMapOverlay overlay, u32 color) { GetOverlay(overlay).color = color; }
void MapOverlaySetAlpha(HMapOverlay, u32) {}
void MapOverlaySetParams(HMapOverlay, u32, const MapOverlayParam *) {}
void MapOverlaySetScale(HMapOverlay, f32) {}
void MapOverlayShow(HMapOverlay) {}
void MapOverlayHide(HMapOverlay) {}
void MapOverlaySetLayerTexture(HMapOverlay overlay, u32, HGrTexture texture) {
    Overlay & object = GetOverlay(overlay);
    HandleClose(std::exchange(object.texture, HandleDuplicate(texture)));
}

// A grid of cells on the terrain. isChequered: only every second cell.
static HGrModel CreateGroundQuad(const Rect2f & rect, u32 cells, bool isChequered, HGrTexture texture,
                                 GrTexOp op, u32 color, u32 sort) {
    struct Vertex {
        Coord3f position;
        Coord2f texture;
    };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    const u32 verticesPerSide = cells + 1;
    for (u32 i = 0; i < verticesPerSide * verticesPerSide; ++i) {
        const f32 u = static_cast<f32>(i % verticesPerSide) / static_cast<f32>(cells),
                  v = static_cast<f32>(i / verticesPerSide) / static_cast<f32>(cells),
                  x = rect.x0 + (rect.x1 - rect.x0) * u, y = rect.y0 + (rect.y1 - rect.y0) * v;
        vertices.push_back({{x, y, GetGroundZ(x, y)}, {u, v}});
        if (i % verticesPerSide == cells || i / verticesPerSide == cells ||
            (isChequered && (i % verticesPerSide + i / verticesPerSide) % 2))
            continue;
        for (const u32 corner : {0u, 1u, verticesPerSide, verticesPerSide, 1u, verticesPerSide + 1})
            indices.push_back(static_cast<u16>(i + corner));
    }
    const u32 flags = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR;
    const HandleOwner<HGrMaterial> material = GrMaterialCreate(
        1, &texture, &op, &flags, nullptr, nullptr,
        GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_NO_DEPTH_TEST, sort);
    const HandleOwner<HGrGeoset> geoset =
        GrGeosetCreate({verticesPerSide * verticesPerSide, GR_FVF_POSITION | GR_FVF_TEXCOORDS(1),
                        vertices.data(), static_cast<u32>(indices.size()), indices.data()});
    const HGrGeoset geosets[] = {geoset};
    const HGrMaterial materials[] = {material};
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    const HGrModel model = GrModelCreate(1, geosets, materials, nullptr, nullptr);
    GrModelSetTransform(model);
    GrModelSetSubmodelColor(model, 0, color);
    return model;
}

// --- Fixture ------------------------------------------------------------------------------------------

void AgentViewTest::SetUp() {
    g_world = {};
    g_world.classes[1] = {.id = 1, .profession = 1};
    g_world.classes[2] = {.id = 2, .appearance = 1, .profession = 3};
    g_world.classes[3] = {.id = 3, .modelFile = CREATURE_WOLF};
    g_world.items[1] = {.file = 127, .type = 27, .flags = ITEM_COMPOSITE};  // a sword
    g_world.items[2] = {.file = 105, .type = 5, .flags = ITEM_COMPOSITE | ITEM_TWO_HANDED};
    ContentTest::SetUp();
    m_handles = HandleCount();
    CpsInitialize();
    AvInit();
    AvSetShadowPref(1);              // blobs only: silhouettes cost a rendering pass each
    SetCamera({0, 1200, -900}, {});  // agents off screen are not animated
}
void AgentViewTest::TearDown() {
    AvShutdown();
    CpsShutdown();
    ModelShutdown();
    EXPECT_EQ(HandleCount(), m_handles);
    EXPECT_TRUE(Overlay::s_all.empty());
    ContentTest::TearDown();
}

void AgentViewTest::AddCharacter(u32 agent, u32 charClass, const Coord2f & at, const Coord2f & facing,
                                 u32 player) {
    g_world.agents[agent] = {{at.x, at.y}, {}, facing};
    AvCreateCharPlayer(agent, charClass, PlayerId{player});
}

void AgentViewTest::RunFrame(f32 seconds) {
    u32 first, count;
    AvSimulate(seconds);
    renderables.Clear();
    AvAnimate(seconds, &renderables, &first, &count);
    GrDeviceEndFrame(device);
}
void AgentViewTest::RunSeconds(f32 seconds) {
    for (f32 t = 0; t < seconds; t += 1.0f / 30) RunFrame();
}

u32 AgentViewTest::CountSilhouetteShadows() const {
    return static_cast<u32>(
        std::count_if(Overlay::s_all.begin(), Overlay::s_all.end(), [](const Overlay * overlay) {
            return overlay->isShadow && overlay->rect.x1 > -overlay->rect.x0;
        }));
}

u32 AgentViewTest::GetDarkestShadow() const {
    u32 darkest = 0;
    for (const Overlay * overlay : Overlay::s_all)
        if (overlay->isShadow) darkest = std::max(darkest, overlay->color & 0xFF);
    return darkest;
}

void AgentViewTest::SaveScreenshot(const char * name, const Coord3f & eye, const Coord3f & target,
                                   u32 frames) {
    const HandleOwner<HGrTexture> white = GrTextureCreateSolid(0xFFFFFFFF);
    AvSetCamera(eye, target);
    AvSetShadowPref(3);
    for (u32 i = 0; i < frames; ++i) {
        const f32 seconds = i + 1 < frames ? 0.03f : 0;  // lets the shadows finish their transitions
        u32 first, count;
        SetCamera(eye, target);
        AvSimulate(seconds);
        renderables.Clear();
        AvAnimate(seconds, &renderables, &first, &count);
        std::vector<HGrModel> ground;
        for (const bool isChequered : {false, true})
            ground.push_back(CreateGroundQuad({-1600, -1600, 1600, 1600}, 80, isChequered, white,
                                              GR_TEXOP_LOAD, isChequered ? 0xFF857F64 : 0xFF8A8468,
                                              1 + isChequered));
        for (const Overlay * overlay : Overlay::s_all) {
            const Rect2f & rect = overlay->rect;
            const MapPos & position = overlay->pos;
            ground.push_back(CreateGroundQuad(
                {position.x + rect.x0, position.y + rect.y0, position.x + rect.x1, position.y + rect.y1}, 8,
                false, overlay->texture, overlay->isShadow ? GR_TEXOP_MODULATE_INV : GR_TEXOP_BLEND_ALPHA,
                overlay->color, 3));
        }
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF39424E);
        GrModelsCaptureTransform(static_cast<u32>(ground.size()), ground.data());
        GrDeviceDrawModels(device, static_cast<u32>(ground.size()), ground.data(), 0);
        GrDeviceDrawModels(device, renderables.Count(), renderables.Data(), 0);
        if (i + 1 == frames) Capture(name);
        GrDeviceEndFrame(device);
        for (const HGrModel model : ground) HandleClose(model);
    }
    AvSetShadowPref(1);
}

DelayedFile::DelayedFile(u32 file) : m_file(file) {
    const HandleOwner<HFile> handle(FileOpenId(file, FILE_OPEN_READ));
    u32 bytes = 0;
    const auto * data = static_cast<const u8 *>(FileLock(handle, &bytes));
    m_content.assign(data, data + bytes);
    FileUnlock(handle, data);
    EXPECT_TRUE(FileDelete(nullptr, file));
}
void DelayedFile::Arrive() const {
    {
        const HandleOwner<HFile> file(FileOpenId(m_file, FILE_OPEN_WRITE));
        EXPECT_TRUE(FileWrite(file, m_content.data(), static_cast<u32>(m_content.size())));
    }
    ModelTick(1);
}

// --- Fake sounds --------------------------------------------------------------------------------------

std::vector<u32> g_playedSounds;
i32 g_musicMode;

struct Sound final : CHandleObject {};
HSound SndPlay3d(const char16_t * file, u32 flags, const Coord3f & position, f32) {
    EXPECT_TRUE(std::isfinite(position.x + position.y + position.z));
    g_playedSounds.push_back(ExtractArchiveFileId(file));
    return flags & SND_FLAG_NO_HANDLE ? nullptr : HandleCreate<HSound>(new Sound, HandleKey("sond"));
}
bool SndSoundIsPlaying(HSound) { return false; }
void SndSoundDetach(HSound) {}
void SndSoundSetScriptVar(HSound, u32, i32) {}
void SndSetMusic(i32 mode, i32) { g_musicMode = mode; }
i32 SndGetMusicMode() { return g_musicMode; }
u32 SndGetQuality() { return 4; }
