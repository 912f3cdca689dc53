#include "engine/map/environment/envfireworks.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/environment/envshape.h"
#include "engine/services/range.h"
#include <algorithm>
#include <cmath>

constexpr f32 PI = 3.14159265f;
constexpr u32 WHITE = 0xFFFFFFFF;
constexpr u32 MOST_SHELLS = 19;
constexpr f32 RISE = 1;  // seconds that a rocket flies
constexpr f32 BURST_LIFE = 2;

static f32 Between(f32 low, f32 high) { return low + (high - low) * EffectRandomUnit(); }

static Coord3f AnyDirection() {
    constexpr f32 TOO_SHORT = 0.01f;  // squared
    const Coord3f way = {Between(-1, 1), Between(-1, 1), Between(-1, 1)};
    return MathLengthSq3(way) < TOO_SHORT ? Coord3f{0, 0, -1} : MathNormalizeCopy(way);
}

// On a half circle before the camera's ground, well above the horizon.
static Coord3f AnyPlace() {
    constexpr f32 FAR = 14036;
    const f32 around = Between(-PI, 0), up = Between(PI / 16, 2 * PI / 5);
    return {FAR * std::cos(around), FAR * std::sin(around), -FAR * std::sin(up)};
}

// --- Life -------------------------------------------------------------------------------------------

EnvFireworks::EnvFireworks(const MapFireworks & show)
    : m_light(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0, 0)), m_palette(show.palette ? 1 : 0) {
    constexpr u32 SMOKE_SORT = 9, SPARK_SORT = 10;
    constexpr u32 FLAGS = GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG;
    constexpr u32 COLORED = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA |
                            GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    GrLightSetDirection(m_light, {0, 0, 1}, false);
    HGrGeoset geosets[KINDS];
    HGrMaterial materials[KINDS];
    MaterialOwner owners[KINDS];
    for (u32 kind = 0; kind < KINDS; ++kind) {
        const char16_t * name = show.textures[kind];
        const TextureOwner texture = GrTextureCreateFromFile(name ? name : u"", 0);
        const HGrTexture textures[] = {texture};
        const GrTexOp op = kind == KIND_SMOKE ? GR_TEXOP_BLEND_ALPHA : GR_TEXOP_ADD_BY_ALPHA;
        m_sets[kind] = GrDynasetCreate(ENV_VERTEX_FVF, 0);
        owners[kind] = GrMaterialCreate(1, textures, &op, &COLORED, nullptr, nullptr, FLAGS,
                                        kind == KIND_SMOKE ? SMOKE_SORT : SPARK_SORT);
        geosets[kind] = m_sets[kind].Get(), materials[kind] = owners[kind];
    }
    m_model = GrModelCreate(KINDS, geosets, materials);
    EnvSetModelTransform(m_model, {});
    if (show.sound) m_sound = SndPlay(show.sound, SND_TYPE_EFFECT);
}

EnvFireworks::~EnvFireworks() {
    constexpr u32 FADE = 1000;
    if (!m_sound) return;
    SndSoundStop(m_sound, FADE);
    HandleClose(m_sound);
}

// --- Shells -----------------------------------------------------------------------------------------

void EnvFireworks::Launch(f32 seconds) {
    static constexpr f32 LONGEST[BURSTS][2] = {{5, 1}, {3, 0.25f}, {3, 0.5f}};
    for (u32 burst = 0; burst < BURSTS; ++burst) {
        m_waits[burst] -= seconds;
        if (m_waits[burst] > 0) continue;
        m_waits[burst] = Between(0, Between(LONGEST[burst][0], LONGEST[burst][1]));
        if (m_shells.Count() < MOST_SHELLS) m_shells.Add({static_cast<Burst>(burst), AnyPlace(), 0, 0});
    }
}

bool EnvFireworks::MoveShell(Shell * shell, f32 seconds) {
    constexpr f32 SMOKE_EVERY = RISE / 40;
    if (shell->burst == BURST_FLASH) return BurstFlash(shell->target), false;
    shell->age += seconds;
    shell->sinceSmoke += seconds;
    const f32 way = std::min(shell->age / RISE, 1.0f);
    const Coord3f at = {shell->target.x, shell->target.y, shell->target.z * way};
    if (shell->sinceSmoke > SMOKE_EVERY) {
        shell->sinceSmoke = 0;
        m_sparks[KIND_SMOKE].Add({at, {}, 2, {100, 2000}, 0x30FFFFFF, 0.1f, 0.4f});
    }
    if (shell->age <= RISE) return true;
    return shell->burst == BURST_RING ? BurstRing(shell->target) : BurstBall(shell->target), false;
}

u32 EnvFireworks::PickColor() const {
    static constexpr u32 COLORS[2][6] = {
        {0xFF10F7FF, 0xFF0096E9, 0xFF00D3FF, 0xFFEE4500, 0xFFC82900, 0xFFF79E00},
        {0xFF21875A, 0xFF07FFE6, 0xFF4CC83F, 0xFF298906, 0xFF2CB983, 0xFFA36990}};
    return COLORS[m_palette][EffectRandom() % 6];
}

void EnvFireworks::AddLight(Kind kind, Spark spark) {
    spark.isLight = !std::exchange(m_isLit, true);
    m_sparks[kind].Add(spark);
}

void EnvFireworks::BurstFlash(const Coord3f & at) {
    AddLight(KIND_FLASH, {at, {}, 0.6f, {250, 5000}, WHITE, 0.1f, 0});
}

// Flat, in any direction.
void EnvFireworks::BurstRing(const Coord3f & at) {
    constexpr u32 SPARKS = 59;
    constexpr f32 ALONG = 0.95f;  // of the axis: no way out of the ring
    const f32 size = EffectRandomUnit(), speed = 1200 + 1300 * size;
    const Coord3f axis = AnyDirection();
    m_sparks[KIND_FLASH].Add(
        {at, {}, 0.6f, {250, 5000 * (0.8f + 0.7f * size)}, WHITE, Between(0.05f, 0.15f), Between(0, 0.6f)});
    const u32 color = PickColor();
    for (u32 i = 0; i < SPARKS; ++i) {
        Coord3f way = AnyDirection();
        if (MathDot3(way, axis) >= ALONG) way = AnyDirection();
        way = MathNormalizeCopy(way - axis * MathDot3(way, axis));
        m_sparks[KIND_FLASH].Add({at, way * speed, BURST_LIFE, {100, 500}, color, 0.1f, 0.3f});
    }
    AddLight(KIND_FLASH, {at, {}, BURST_LIFE, {0, 0}, color, 0.1f, 0.3f});
}

void EnvFireworks::BurstBall(const Coord3f & at) {
    constexpr u32 SPARKS = 99;
    constexpr f32 SPEED = 2000;
    const u32 color = PickColor();
    for (u32 i = 0; i < SPARKS; ++i)
        m_sparks[KIND_BALL].Add({at, AnyDirection() * SPEED, BURST_LIFE, {100, 1000}, color, 0.1f, 0.3f});
    AddLight(KIND_BALL, {at, {}, BURST_LIFE, {0, 0}, color, 0.1f, 0.3f});
}

// --- Sparks -----------------------------------------------------------------------------------------

void EnvFireworks::MoveSparks(f32 seconds) {
    for (TArray<Spark> & sparks : m_sparks)
        for (u32 i = sparks.Count(); i--;) {
            Spark & spark = sparks[i];
            spark.age += seconds;
            spark.position = spark.position + spark.velocity * seconds;
            if (spark.age <= spark.life) continue;
            if (spark.isLight) {
                GrLightSetColor(m_light, 0, 0);
                m_isLit = false;
            }
            sparks.DeleteUnordered(i);
        }
}

void EnvFireworks::ShineFrom(const Spark & spark, f32 strength) {
    constexpr f32 STRONGEST = 2;
    GrLightSetDirection(m_light, MathNormalizeCopy(-spark.position), false);
    GrLightSetColor(m_light, spark.color, STRONGEST * strength);
}

void EnvFireworks::Draw(Kind kind, const Coord3f & right, const Coord3f & up) {
    const TArray<Spark> & sparks = m_sparks[kind];
    const u32 count = std::min(sparks.Count(), 0x10000u / 4);
    auto * vertex = static_cast<EnvVertex *>(GrDynasetLockVertices(m_sets[kind], 4 * count));
    u16 * index = GrDynasetLockIndices(m_sets[kind], 6 * count);
    Coord3f low = {}, high = {};
    for (u32 i = 0; i < count; ++i) {
        const Spark & spark = sparks[i];
        const f32 share = std::clamp(spark.age / spark.life, 0.0f, 1.0f), full = spark.fadeIn + spark.hold;
        const f32 strength = share < spark.fadeIn ? share / spark.fadeIn
                             : share < full       ? 1
                                                  : 1 - (share - full) / (1 - full);
        if (spark.isLight) ShineFrom(spark, strength);
        const u32 alpha = (spark.color >> 24) * static_cast<u32>(255 * strength) / 255;
        const u32 color = (spark.color & 0xFFFFFF) | alpha << 24;
        const f32 size = spark.sizes[0] + share * (spark.sizes[1] - spark.sizes[0]);
        const Coord3f at = spark.position, x = right * size, y = up * size;
        *vertex++ = {at + y - x, color, {0, 0}};
        *vertex++ = {at + y + x, color, {1, 0}};
        *vertex++ = {at - y + x, color, {1, 1}};
        *vertex++ = {at - y - x, color, {0, 1}};
        for (const u32 corner : {0, 1, 3, 3, 1, 2}) *index++ = static_cast<u16>(4 * i + corner);
        if (!i) low = high = at;
        low = {std::min(low.x, at.x), std::min(low.y, at.y), std::min(low.z, at.z)};
        high = {std::max(high.x, at.x), std::max(high.y, at.y), std::max(high.z, at.z)};
    }
    GrDynasetUnlockIndices(m_sets[kind]);
    GrDynasetUnlockVertices(m_sets[kind], low, high);
}

void EnvFireworks::Update(f32 seconds, const Coord3f & view) {
    Launch(seconds);
    MoveSparks(seconds);
    for (u32 i = m_shells.Count(); i--;)
        if (!MoveShell(&m_shells[i], seconds)) m_shells.DeleteUnordered(i);

    const f32 length = std::hypot(view.x, view.y);
    const Coord3f right = length > 1e-4f ? Coord3f{view.y / length, -view.x / length, 0} : Coord3f{1, 0, 0};
    const Coord3f up = MathVecCross(view, right);
    for (u32 kind = 0; kind < KINDS; ++kind) Draw(static_cast<Kind>(kind), right * 0.5f, up * 0.5f);
}
