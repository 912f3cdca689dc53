/*
 * Simulates a fireworks show and draws it as textured quads that face the viewer. Update launches
 * shells at random intervals, ages the particles, lets the shells rise and burst into new
 * particles, and finally rebuilds the vertices of each particle kind. Each kind has its own
 * dynaset and material within one shared model. A single directional light serves the whole show:
 * one particle at a time carries it, and the light follows that particle's colour and strength.
 * World z points down, so heights are negative.
 */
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
// Limits the shells that exist at the same time, not the launches of the whole show.
constexpr u32 MAX_SHELLS = 19;
constexpr f32 RISE_SECONDS = 1;  // flight time of a shell
constexpr f32 BURST_SECONDS = 2;

// low may be greater than high: between 5 and 1, a fraction of 0.25 gives 5 - 4 * 0.25 = 4.
static f32 RandomBetween(f32 low, f32 high) { return low + (high - low) * EffectRandomFraction(); }

static Coord3f GetRandomDirection() {
    constexpr f32 MIN_LENGTH_SQ = 0.01f;
    const Coord3f direction = {RandomBetween(-1, 1), RandomBetween(-1, 1), RandomBetween(-1, 1)};
    // A vector close to zero has no reliable direction, so it is replaced with straight up.
    return MathLengthSq3(direction) < MIN_LENGTH_SQ ? Coord3f{0, 0, -1} : MathNormalizeCopy(direction);
}

// Returns a point on the half circle with negative y, well above the horizon.
static Coord3f PickTarget() {
    constexpr f32 DISTANCE = 14036;
    // The elevation runs from 11.25 to 72 degrees. The horizontal distance is the same for all
    // targets, and only the height varies, from about 2738 to 13349.
    const f32 azimuth = RandomBetween(-PI, 0), elevation = RandomBetween(PI / 16, 2 * PI / 5);
    return {DISTANCE * std::cos(azimuth), DISTANCE * std::sin(azimuth), -DISTANCE * std::sin(elevation)};
}

// --- Creation ---------------------------------------------------------------------------------------

EnvFireworks::EnvFireworks(const MapFireworks & params)
    : m_light(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0, 0)), m_paletteIndex(params.palette ? 1 : 0) {
    constexpr u32 SMOKE_SORT_ORDER = 9, SPARK_SORT_ORDER = 10;
    constexpr u32 MATERIAL_FLAGS =
        GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG;
    constexpr u32 TEXTURE_FLAGS = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR |
                                  GR_TEXFLAG_VERTEX_ALPHA | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    GrLightSetDirection(m_light, {0, 0, 1}, GR_WORLD_SPACE);
    HGrGeoset geosets[PARTICLE_KINDS];
    HGrMaterial materials[PARTICLE_KINDS];
    // The materials array only borrows its handles. The owners keep them valid until the model has
    // been created.
    MaterialOwner materialOwners[PARTICLE_KINDS];
    for (u32 kind = 0; kind < PARTICLE_KINDS; ++kind) {
        const char16_t * name = params.textures[kind];
        const TextureOwner texture = GrTextureCreateFromFile(name ? name : u"");
        const HGrTexture textures[] = {texture};
        // Smoke covers what is behind it, while the other kinds add their light to it.
        const GrTexOp op = kind == KIND_SMOKE ? GR_TEXOP_BLEND_ALPHA : GR_TEXOP_ADD_BY_ALPHA;
        m_dynasets[kind] = GrDynasetCreate(ENV_VERTEX_FVF);
        materialOwners[kind] =
            GrMaterialCreate(1, textures, &op, &TEXTURE_FLAGS, GR_SAME_TEX_COORDS, GR_SAME_TEX_TRANSFORM,
                             MATERIAL_FLAGS, kind == KIND_SMOKE ? SMOKE_SORT_ORDER : SPARK_SORT_ORDER);
        geosets[kind] = m_dynasets[kind].Get(), materials[kind] = materialOwners[kind];
    }
    m_model = GrModelCreate(PARTICLE_KINDS, geosets, materials);
    EnvSetModelTransform(m_model, {});
    if (params.sound) m_sound = SndPlay(params.sound, SND_TYPE_EFFECT);
}

EnvFireworks::~EnvFireworks() {
    constexpr u32 FADE_MS = 1000;
    if (!m_sound) return;
    // The sound fades out over a second. The handle is needed for this call, so it is closed
    // afterwards.
    SndSoundStop(m_sound, FADE_MS);
    HandleClose(m_sound);
}

// --- Shells -----------------------------------------------------------------------------------------

void EnvFireworks::LaunchShells(f32 seconds) {
    // The maximum delay is random, too: between these two values.
    static constexpr f32 MAX_DELAYS[BURST_KINDS][2] = {{5, 1}, {3, 0.25f}, {3, 0.5f}};
    for (u32 burst = 0; burst < BURST_KINDS; ++burst) {
        // Each kind of burst has its own countdown, so one update launches at most one shell of
        // each kind.
        m_launchDelays[burst] -= seconds;
        if (m_launchDelays[burst] > 0) continue;
        // Drawn anew even if there is no room for a shell. The launch is then skipped, not
        // postponed.
        m_launchDelays[burst] = RandomBetween(0, RandomBetween(MAX_DELAYS[burst][0], MAX_DELAYS[burst][1]));
        if (m_shells.Count() < MAX_SHELLS)
            m_shells.Add({.burst = static_cast<Burst>(burst),
                          .target = PickTarget(),
                          .age = 0,
                          .secondsSinceSmoke = 0});
    }
}

// Returns false once the shell has burst, and the caller then removes it. Bursting only adds
// particles and leaves m_shells alone, so the pointer stays valid throughout.
bool EnvFireworks::UpdateShell(Shell * shell, f32 seconds) {
    constexpr f32 SMOKE_INTERVAL = RISE_SECONDS / 40;
    // A flash has no rise: it bursts in the same update in which it was launched.
    if (shell->burst == BURST_FLASH) {
        BurstFlash(shell->target);
        return false;
    }
    shell->age += seconds;
    shell->secondsSinceSmoke += seconds;
    const f32 progress = std::min(shell->age / RISE_SECONDS, 1.0f);
    // The shell climbs straight up below its target, starting at z = 0. After 0.25 seconds it has
    // covered a quarter of the height.
    const Coord3f position = {shell->target.x, shell->target.y, shell->target.z * progress};
    // At most one puff is added per update. The interval is 0.025 seconds, so at 60 updates per
    // second every second update leaves a puff.
    if (shell->secondsSinceSmoke > SMOKE_INTERVAL) {
        shell->secondsSinceSmoke = 0;
        // fadeIn and hold are fractions of the lifetime: this puff fades in for 0.2 seconds, holds
        // for 0.8 and fades out during the last second.
        m_particles[KIND_SMOKE].Add({.position = position,
                                     .velocity = {},
                                     .lifetime = 2,
                                     .sizes = {100, 2000},
                                     .color = 0x30FFFFFF,
                                     .fadeIn = 0.1f,
                                     .hold = 0.4f});
    }
    if (shell->age <= RISE_SECONDS) return true;  // still rising
    if (shell->burst == BURST_RING)
        BurstRing(shell->target);
    else
        BurstBall(shell->target);
    return false;
}

u32 EnvFireworks::PickColor() const {
    static constexpr u32 COLORS[2][6] = {
        {0xFF10F7FF, 0xFF0096E9, 0xFF00D3FF, 0xFFEE4500, 0xFFC82900, 0xFFF79E00},
        {0xFF21875A, 0xFF07FFE6, 0xFF4CC83F, 0xFF298906, 0xFF2CB983, 0xFFA36990}};
    return COLORS[m_paletteIndex][EffectRandom() % 6];
}

void EnvFireworks::AddLightParticle(Kind kind, Particle particle) {
    // exchange returns whether the light was already taken. Only the first particle gets it, and
    // later ones are drawn without light until UpdateParticles frees it again.
    particle.emitsLight = !std::exchange(m_hasLightParticle, true);
    m_particles[kind].Add(particle);
}

void EnvFireworks::BurstFlash(const Coord3f & centre) {
    AddLightParticle(KIND_FLASH, {centre, {}, 0.6f, {250, 5000}, GR_WHITE, 0.1f, 0});
}

// Particles fly in a plane with random orientation.
void EnvFireworks::BurstRing(const Coord3f & centre) {
    constexpr u32 PARTICLES = 59;
    // Directions too close to the axis cannot be projected into the plane.
    constexpr f32 MAX_AXIS_COSINE = 0.95f;
    // One random number sets both the speed, from 1200 to 2500, and the final size of the flash,
    // from 4000 to 7500, so fast rings also have large flashes.
    const f32 size = EffectRandomFraction(), speed = 1200 + 1300 * size;
    const Coord3f axis = GetRandomDirection();
    m_particles[KIND_FLASH].Add({.position = centre,
                                 .velocity = {},
                                 .lifetime = 0.6f,
                                 .sizes = {250, 5000 * (0.8f + 0.7f * size)},
                                 .color = GR_WHITE,
                                 .fadeIn = RandomBetween(0.05f, 0.15f),
                                 .hold = RandomBetween(0, 0.6f)});
    const u32 color = PickColor();
    for (u32 i = 0; i < PARTICLES; ++i) {
        Coord3f direction = GetRandomDirection();
        if (MathDot3(direction, axis) >= MAX_AXIS_COSINE) direction = GetRandomDirection();
        // Removes the part along the axis and restores the length. With axis (0, 0, 1), the
        // direction (0.6, 0, 0.8) becomes (0.6, 0, 0) and then (1, 0, 0). Equal speeds in one
        // plane form a ring.
        direction = MathNormalizeCopy(direction - axis * MathDot3(direction, axis));
        m_particles[KIND_FLASH].Add({.position = centre,
                                     .velocity = direction * speed,
                                     .lifetime = BURST_SECONDS,
                                     .sizes = {100, 500},
                                     .color = color,
                                     .fadeIn = 0.1f,
                                     .hold = 0.3f});
    }
    // With size 0 this particle is invisible. It stays at the centre and only carries the light,
    // in the colour of the ring.
    AddLightParticle(KIND_FLASH, {.position = centre,
                                  .velocity = {},
                                  .lifetime = BURST_SECONDS,
                                  .sizes = {0, 0},
                                  .color = color,
                                  .fadeIn = 0.1f,
                                  .hold = 0.3f});
}

void EnvFireworks::BurstBall(const Coord3f & centre) {
    // All particles leave the centre at the same speed, so they form a hollow sphere. Its radius
    // reaches 2000 * 2 = 4000 at the end of their lifetime.
    constexpr u32 PARTICLES = 99;
    constexpr f32 SPEED = 2000;
    const u32 color = PickColor();
    for (u32 i = 0; i < PARTICLES; ++i)
        m_particles[KIND_BALL].Add({.position = centre,
                                    .velocity = GetRandomDirection() * SPEED,
                                    .lifetime = BURST_SECONDS,
                                    .sizes = {100, 1000},
                                    .color = color,
                                    .fadeIn = 0.1f,
                                    .hold = 0.3f});
    // An invisible carrier for the light, as in BurstRing.
    AddLightParticle(KIND_BALL, {.position = centre,
                                 .velocity = {},
                                 .lifetime = BURST_SECONDS,
                                 .sizes = {0, 0},
                                 .color = color,
                                 .fadeIn = 0.1f,
                                 .hold = 0.3f});
}

// --- Particles --------------------------------------------------------------------------------------

void EnvFireworks::UpdateParticles(f32 seconds) {
    for (TArray<Particle> & particles : m_particles)
        for (u32 i = particles.Count(); i--;) {
            Particle & particle = particles[i];
            particle.age += seconds;
            particle.position = particle.position + particle.velocity * seconds;
            if (particle.age <= particle.lifetime) continue;
            // The light has to be switched off here, because nothing updates it once its particle
            // is gone. Clearing the flag lets the next burst take it over.
            if (particle.emitsLight) {
                GrLightSetColor(m_light, 0, 0);  // off
                m_hasLightParticle = false;
            }
            particles.DeleteUnordered(i);
        }
}

void EnvFireworks::UpdateLight(const Particle & particle, f32 strength) {
    constexpr f32 MAX_INTENSITY = 2;
    // The light shines from the particle towards the origin. Particles start far away from it, so
    // the vector has a usable length.
    GrLightSetDirection(m_light, MathNormalizeCopy(-particle.position), GR_WORLD_SPACE);
    GrLightSetColor(m_light, particle.color, MAX_INTENSITY * strength);
}

void EnvFireworks::BuildVertices(Kind kind, const Coord3f & right, const Coord3f & up) {
    const TArray<Particle> & particles = m_particles[kind];
    // Indices have 16 bits and each particle needs four vertices, so at most 16384 particles are
    // drawn. Any others are still simulated.
    const u32 count = std::min(particles.Count(), 0x10000u / 4);
    auto * vertex = static_cast<EnvVertex *>(GrDynasetLockVertices(m_dynasets[kind], 4 * count));
    u16 * index = GrDynasetLockIndices(m_dynasets[kind], 6 * count);
    Coord3f min = {}, max = {};
    for (u32 i = 0; i < count; ++i) {
        const Particle & particle = particles[i];
        const f32 progress = std::clamp(particle.age / particle.lifetime, 0.0f, 1.0f),
                  fadeOutStart = particle.fadeIn + particle.hold;
        // Rises, stays at 1, then falls to 0. With fadeIn 0.1 and hold 0.3, progress 0.05 gives
        // 0.5, 0.25 gives 1 and 0.7 gives 1 - 0.3 / 0.6 = 0.5. The sum of fadeIn and hold has to
        // stay below 1 for the last division; the largest used here is 0.15 + 0.6.
        const f32 strength = progress < particle.fadeIn ? progress / particle.fadeIn
                             : progress < fadeOutStart  ? 1
                                                        : 1 - (progress - fadeOutStart) / (1 - fadeOutStart);
        // The light gets the same strength as the quad, so both fade together.
        if (particle.emitsLight) UpdateLight(particle, strength);
        // Scales the particle's own alpha in whole numbers: 0x30 at strength 0.5 gives 48 * 127 /
        // 255 = 23.
        const u32 alpha = (particle.color >> 24) * static_cast<u32>(255 * strength) / 255;
        const u32 color = (particle.color & 0xFFFFFF) | alpha << 24;
        const f32 size = particle.sizes[0] + progress * (particle.sizes[1] - particle.sizes[0]);
        const Coord3f position = particle.position, x = right * size, y = up * size;
        *vertex++ = {position + y - x, color, {0, 0}};
        *vertex++ = {position + y + x, color, {1, 0}};
        *vertex++ = {position - y + x, color, {1, 1}};
        *vertex++ = {position - y - x, color, {0, 1}};
        // Two triangles that share the diagonal between corners 1 and 3. The second particle uses
        // vertices 4 to 7.
        for (const u32 corner : {0, 1, 3, 3, 1, 2}) *index++ = static_cast<u16>(4 * i + corner);
        // The box starts at the first particle. Otherwise it would always include the origin, far
        // away from the bursts.
        if (!i) min = max = position;
        min = {std::min(min.x, position.x), std::min(min.y, position.y), std::min(min.z, position.z)};
        max = {std::max(max.x, position.x), std::max(max.y, position.y), std::max(max.z, position.z)};
    }
    GrDynasetUnlockIndices(m_dynasets[kind]);
    GrDynasetUnlockVertices(m_dynasets[kind], min, max);
}

void EnvFireworks::Update(f32 seconds, const Coord3f & viewDirection) {
    // Shells are updated after the particles, so new particles are first drawn at age 0 and start
    // to move in the next update.
    LaunchShells(seconds);
    UpdateParticles(seconds);
    for (u32 i = m_shells.Count(); i--;)
        if (!UpdateShell(&m_shells[i], seconds)) m_shells.DeleteUnordered(i);

    // When looking straight up or down, the view has no horizontal part to derive the right vector
    // from, so the x axis is used.
    const f32 length = std::hypot(viewDirection.x, viewDirection.y);
    const Coord3f right =
        length > 1e-4f ? Coord3f{viewDirection.y / length, -viewDirection.x / length, 0} : Coord3f{1, 0, 0};
    // For the view (0, 1, 0), right is (1, 0, 0) and up is (0, 0, -1), which points to the sky.
    const Coord3f up = MathVecCross(viewDirection, right);
    // The vectors are halved because BuildVertices goes from the centre to both sides. A
    // particle's size is thus the full edge length of its quad.
    for (u32 kind = 0; kind < PARTICLE_KINDS; ++kind)
        BuildVertices(static_cast<Kind>(kind), right * 0.5f, up * 0.5f);
}
