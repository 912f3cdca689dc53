#include "sandbox/content/effects/effect.h"
#include "sandbox/builder/model/materials.h"
#include <algorithm>

Effect::Effect(u32 fileId, f32 seconds, u32 attachKey) : model(fileId), sequence{AV_SEQ_FIRST, seconds} {
    model.file.header.attachKey = attachKey;
    model.file.header.flags = MDL_FLAG_NO_SHADOW | MDL_FLAG_NEVER_FADES;
    model.file.header.fileFlags = MDL_FILE_FOLLOWS_AGENT;
    for (ModelCylinder & cylinder : model.file.header.cylinders)
        cylinder = {.radius = 40, .top = 90, .bottom = -40};
}

static Image PaintMask(const std::function<f32(f32, f32)> & alphaAt, u32 side = 64) {
    return ImagePaint(
        side, side, [&](f32 u, f32 v) { return Color{1, 1, 1, Clamp(alphaAt(u * 2 - 1, v * 2 - 1))}; },
        IMAGE_NOT_DITHERED);
}

u32 Effect::AddBone(const Coord3f & position) {
    model.file.bones.Add({0, position});
    return model.file.bones.Count() - 1;
}

void Effect::AddFade(u32 meshIndex, f32 beginSeconds, f32 fullSeconds, f32 endSeconds) {
    std::vector<std::pair<f32, f32>> keys;
    if (beginSeconds > 0.001f) keys.push_back({0, 0});
    keys.push_back({beginSeconds, 0});
    if (fullSeconds > beginSeconds + 0.001f) keys.push_back({fullSeconds, 1});
    if (endSeconds > fullSeconds + 0.001f) keys.push_back({endSeconds, 0});
    sequence.tracks.push_back({MDL_TRACK_ALPHA, meshIndex, keys});
}

void Effect::AddSparks(const Glow & glow, const Sparks & sparks) {
    if (m_sparkMaterial == MDL_NONE) {
        m_sparkMaterial = model.AddGlowMaterial(PaintMask(
            [](f32 x, f32 y) { return std::pow(std::max(0.0f, 1 - std::hypot(x, y)), 1.5f) * 1.3f; }, 32));
        if (sparks.isDust) model.file.materials[m_sparkMaterial].blend = GR_TEXOP_BLEND_ALPHA;
    }
    const u32 emitter = m_emitterCount++;
    const f32 period =
        std::max(sparks.lastSeconds - sparks.firstSeconds, 0.001f) / static_cast<f32>(sparks.count);
    const auto color = [&](f32 alpha, u32 rgb) {
        return static_cast<u32>(alpha * (sparks.isDust ? sparks.dustOpacity : 1)) << 24 | rgb;
    };
    model.AddCloud({.material = m_sparkMaterial,
                    .bone = MDL_NONE,
                    .size = sparks.size,
                    .acceleration = sparks.acceleration,
                    .drag = 0.4f,
                    .lifetime = {sparks.lifeSeconds * 0.6f, sparks.lifeSeconds},
                    .flags = GR_CLOUD_QUAD_GEOMETRY},
                   {{.bone = sparks.bone,
                     .position = sparks.position,
                     .switchIndex = emitter,
                     .def = {.shape = sparks.isFlat ? GR_CLOUD_SHAPE_DISC : GR_CLOUD_SHAPE_BALL,
                             .period = period,
                             .extent = {0, sparks.radius},
                             .velocity = sparks.velocity,
                             .randomVelocity = {sparks.speed * 0.4f, sparks.speed},
                             .mass = {1, 1}}}},
                   {{0, color(0xFF, glow.startColor)},
                    {sparks.lifeSeconds * 0.3f, color(0xE0, glow.middleColor)},
                    {sparks.lifeSeconds, color(0, glow.endColor)}},
                   {{0, sparks.size}, {sparks.lifeSeconds, sparks.size * (sparks.isDust ? 2.6f : 0.45f)}});
    std::vector<std::pair<f32, f32>> keys;
    if (sparks.firstSeconds > 0.001f) keys.push_back({0, 0});
    keys.push_back({sparks.firstSeconds, 1});
    if (sparks.lastSeconds < sequence.seconds) keys.push_back({sparks.lastSeconds, 0});
    sequence.tracks.push_back({MDL_TRACK_SWITCH, emitter, keys});
}

static Mesh MakeQuad(const Coord3f & position, const Coord3f & right, const Coord3f & down) {
    Mesh quad =
        MeshGrid(1, 1, [&](f32 u, f32 v) { return position + right * (u * 2 - 1) + down * (v * 2 - 1); });
    return quad;
}

static void AssignBone(Mesh * mesh, u32 bone) {
    for (MeshVertex & v : mesh->vertices) std::fill(v.bones, v.bones + 4, static_cast<u8>(bone));
}

static Image Colorize(Image image, u32 color) {
    for (u32 & texel : image.argb) texel = (texel & 0xFF000000) | color;
    return image;
}

void Effect::AddRing(u32 color, f32 fromRadius, f32 toRadius, f32 beginSeconds, f32 endSeconds,
                     const Coord3f & position, const Coord3f & normal) {
    const Image ring = PaintMask([](f32 x, f32 y) {
        const f32 radius = std::hypot(x, y);
        return 0.85f * SmoothStep(0.55f, 0.86f, radius) * SmoothStep(1.0f, 0.88f, radius) +
               0.18f * SmoothStep(0.9f, 0.2f, radius) * SmoothStep(0.1f, 0.7f, radius);
    });
    AddDisc(Colorize(ring, color), fromRadius, toRadius, beginSeconds, endSeconds, position, normal);
}

void Effect::AddSign(u32 color, const Sign & sign, f32 fromRadius, f32 toRadius, f32 beginSeconds,
                     f32 endSeconds) {
    constexpr f32 LINE_WIDTH = 0.045f, RIM = 0.88f;
    const Image lines = PaintMask(
        [&](f32 x, f32 y) {
            const f32 radius = std::hypot(x, y), turns = std::atan2(y, x) / TWO_PI,
                      count = static_cast<f32>(sign.lines),
                      swing = sign.zigzag * (4 * std::fabs(std::remainder(3 * radius, 1.0f)) - 1),
                      line = std::fabs(std::remainder((turns + sign.swirl * radius + swing) * count, 1.0f)),
                      lineDistance = line / count * TWO_PI * radius,
                      rim = RIM - sign.rimHeight * (1 + std::cos(TWO_PI * turns * count)) / 2,
                      rimDistance = std::fabs(radius - rim);
            return SmoothStep(LINE_WIDTH, 0, lineDistance) * SmoothStep(0.2f, 0.4f, radius) *
                       SmoothStep(rim, rim - 0.1f, radius) +
                   SmoothStep(1.5f * LINE_WIDTH, 0, rimDistance) + 0.15f * SmoothStep(rim, 0.3f, radius);
        },
        128);
    constexpr f32 HEIGHT = 12;  // lower down, slopes would hide one side
    AddDisc(Colorize(lines, color), fromRadius, toRadius, beginSeconds, endSeconds, ZUp(0, 0, HEIGHT),
            VEC_UP);
}

void Effect::AddDisc(const Image & texture, f32 fromRadius, f32 toRadius, f32 beginSeconds, f32 endSeconds,
                     const Coord3f & position, const Coord3f & normal) {
    const u32 material = model.AddGlowMaterial(texture);
    const u32 bone = AddBone(position);
    const Coord3f right = Normalize(Cross(normal, std::fabs(normal.y) < 0.9f ? VEC_FRONT : VEC_RIGHT)),
                  down = Cross(right, normal);
    Mesh quad = MakeQuad(position, right, down);
    AssignBone(&quad, bone);
    AddFade(model.file.meshes.Count(), beginSeconds, beginSeconds + (endSeconds - beginSeconds) * 0.2f,
            endSeconds);
    model.AddMesh(quad, material);
    sequence.tracks.push_back({MDL_TRACK_SCALE,
                               bone,
                               {{beginSeconds, std::max(fromRadius, 0.1f)},
                                {Mix(beginSeconds, endSeconds, 0.45f), Mix(fromRadius, toRadius, 0.72f)},
                                {endSeconds, toRadius}}});
}

void Effect::AddLight(u32 color, f32 size, f32 beginSeconds, f32 fullSeconds, f32 endSeconds,
                      const Coord3f & position) {
    const u32 material =
        model.AddGlowMaterial(Colorize(PaintMask([](f32 x, f32 y) {
                                           const f32 radius = std::hypot(x, y),
                                                     rays = std::max(0.0f, 1 - std::fabs(x * y) * 60) *
                                                            std::max(0.0f, 1 - radius) * 0.5f;
                                           return std::pow(std::max(0.0f, 1 - radius), 2.2f) + rays;
                                       }),
                                       color));
    const u32 bone = AddBone(position);
    // In front of what it lights: inside a body, half of it would be hidden.
    Mesh quad = MakeQuad(position + Coord3f{0, size * 0.7f, 0}, Coord3f{-size, 0, 0}, Coord3f{0, 0, size});
    AssignBone(&quad, bone);
    AddFade(model.file.meshes.Count(), beginSeconds, fullSeconds, endSeconds);
    model.AddMesh(quad, material, MDL_MESH_BILLBOARD);
}

void Effect::AddPillar(u32 color, f32 width, f32 height, f32 beginSeconds, f32 fullSeconds, f32 endSeconds) {
    const u32 material = model.AddGlowMaterial(Colorize(PaintMask([](f32 x, f32 y) {
                                                            const f32 streaks =
                                                                0.6f + 0.6f * Noise({x * 6, y * 0.7f, 2});
                                                            return std::pow(std::max(0.0f, 1 - x * x), 1.5f) *
                                                                   SmoothStep(-1, 0.6f, y) *
                                                                   SmoothStep(1.0f, 0.9f, y) * streaks * 0.7f;
                                                        }),
                                                        color));
    const u32 bone = AddBone({});
    Mesh quad = MakeQuad(ZUp(0, 0, height / 2), Coord3f{-width / 2, 0, 0}, Coord3f{0, 0, height / 2});
    AssignBone(&quad, bone);
    AddFade(model.file.meshes.Count(), beginSeconds, fullSeconds, endSeconds);
    model.AddMesh(quad, material, MDL_MESH_UPRIGHT);
}

void Effect::AddMesh(Mesh mesh, f32 beginSeconds, f32 endSeconds) {
    const u32 bone = AddBone({});
    AssignBone(&mesh, bone);
    model.AddTexturedMesh(mesh, FINISH_GLOWING);
    sequence.tracks.push_back({MDL_TRACK_SCALE,
                               bone,
                               {{beginSeconds, 0.05f},
                                {beginSeconds + 0.12f, 1},
                                {endSeconds - 0.3f, 0.94f},
                                {endSeconds, 0.01f}}});
}

void Effect::Write(const SourceLocation & location) {
    if (sequence.keys.empty()) sequence.keys.push_back(std::vector<BonePose>(model.file.bones.Count()));
    sequence.boneMask = sequence.keys.size() > 1 ? ~0ull : 0;
    SequencesWrite({sequence}, &model.file);
    model.Write(location);
}
