#include "sandbox/content/people/hair.h"
#include "sandbox/builder/model/stuff.h"
#include <algorithm>

namespace {

constexpr u32 LOCK_KINDS = 4;  // side by side in their picture

// Darker than skin, and warmer where it is dark; light strands where hair gleams: a ring around the head.
Paint HairPaint(f32 light) {
    const f32 dark = Clamp(1 - light);
    return {light, light * (1 - 0.16f * dark), light * (1 - 0.27f * dark)};
}
f32 HairLight(f32 streak, const Coord3f & normal) {
    const f32 ring = Band(-normal.z + 0.25f * (streak - 0.5f), 0.40f, 0.68f, 0.2f);
    return 0.38f + 0.44f * Smooth(0.2f, 0.8f, streak) + 0.26f * ring * (0.4f + streak);
}

// A head, and what grows on it. Places count from the chin, in units that are a man's.
class Hair {
public:
    Hair(Sex sex, u32 style)
        : m_sex(sex), m_style(style), m_scale(sex == MALE ? 1.0f : 0.95f),
          m_chin(At(0, 0, sex == MALE ? 62.4f : 60.1f)) {
        static constexpr void (Hair::* SHAPES[2][5])() = {
            {&Hair::Crop, &Hair::Swept, &Hair::Loose, &Hair::Tail, &Hair::Crest},
            {&Hair::Bob, &Hair::Long, &Hair::Bun, &Hair::Braid, &Hair::Curls}};
        m_shape = SHAPES[sex == MALE ? 0 : 1][std::min(style, 4u)];
        (this->*m_shape)();
    }
    Skin Make();
    // What lies on it and ends beyond it, so that it does not look like a cap.
    Skin Locks(const Skin & skin) const;

private:
    Coord3f Point(f32 x, f32 y, f32 h) const { return m_chin + At(x, y, h) * m_scale; }
    Form Egg(f32 x, f32 y, f32 h, f32 rx, f32 ry, f32 rz, const Coord3f & turn = {}) const {
        return FormEgg(Point(x, y, h), Coord3f{rx, ry, rz} * m_scale, turn);
    }
    Form Cone(const Coord3f & a, const Coord3f & b, f32 ra, f32 rb) const {
        return FormCone(a, b, ra * m_scale, rb * m_scale);
    }
    void Cap(f32 by, f32 nape) {  // over the skull, down to the nape
        m_thick = by + 0.15f;
        m_hair.Add(Egg(0, -0.65f, 5.75f, 3.15f + by, 4.15f + by, 4.0f + by));
        m_hair.Add(Egg(0, -2.1f, 3.6f, 2.75f + by * 0.8f, 2.2f + by, 3.6f - nape), 0.8f);
    }
    void Face(f32 line, f32 wide) {  // keeps the face free; line: of the hair on the forehead
        m_free = Egg(0, 4.1f, line - 3.8f, wide, 3.3f, 3.9f);
        m_hair.Cut(m_free, 0.35f);
    }
    void Tie(f32 y, f32 h) { m_isTied = true, m_tie = Point(0, y, h); }
    Coord3f Flow(const Coord3f & at, const Coord3f & up) const;
    f32 Across(const Coord3f & at) const;
    // root: how far it begins above the ground; share: of the usual length
    void Comb(const Solid & ground, const Skin & coat, Coord3f at, f32 root, f32 share, u32 index,
              Skin * locks) const;
    Coord3f Crown() const { return Point(0, -1.8f, 9.5f); }
    bool Is(void (Hair::*shape)()) const { return m_shape == shape; }

    // For men, then for women
    void Crop();
    void Swept();
    void Loose();
    void Tail();
    void Crest();
    void Bob();
    void Long();
    void Bun();
    void Braid();
    void Curls();

    const Sex m_sex;
    const u32 m_style;
    const f32 m_scale;
    const Coord3f m_chin;
    void (Hair::*m_shape)();
    Solid m_hair;
    Form m_free = {};  // where the face is
    f32 m_low = 2, m_groove = 0.10f, m_thick = 0;
    u32 m_triangles = 170;
    // How it is combed: from a parting at x that begins so far to the front, or to where it is tied.
    f32 m_part = 0, m_front = -1.8f;
    bool m_isTied = false, m_isShort = false, m_isCrest = false;
    Coord3f m_tie = {};
    // Its locks: how many, how long and wide, how low they hang and begin, how far their tips stand off.
    u32 m_locks = 60;
    f32 m_length = 5, m_wide = 1.6f, m_hem = 0, m_lowest = 0.35f, m_lift = 0.3f, m_wave = 0;
};

void Hair::Crop() {
    m_isShort = true, m_groove = 0.07f, m_locks = 90, m_length = 2.6f, m_wide = 1.3f, m_lift = 0.28f;
    Cap(0.25f, 0.8f), Face(7.5f, 2.95f);
    AddBoth(&m_hair, Cone(Point(2.75f, 0.9f, 4.9f), Point(2.65f, 1.0f, 3.6f), 0.35f, 0.2f), 0.3f, BONE_HEAD);
    m_hair.Cut(Egg(0, 0, 1.3f, 4, 3.0f, 2.4f), 0.3f);
}

void Hair::Swept() {
    m_groove = 0.06f, m_length = 5, m_hem = 1.0f, m_locks = 80, m_lift = 0.3f;
    Cap(0.4f, 0.3f);
    m_hair.Add(Egg(0, 1.0f, 8.2f, 2.7f, 2.7f, 1.9f), 1.2f);
    Face(7.7f, 2.9f), Tie(-6.5f, 2.5f);
    AddBoth(&m_hair, Cone(Point(2.9f, 1.2f, 5.6f), Point(2.85f, -1.5f, 3.3f), 0.45f, 0.6f), 0.6f, BONE_HEAD);
}

void Hair::Loose() {
    m_low = -3.5f, m_triangles = 230, m_groove = 0.12f;
    m_front = 2.6f, m_length = 13, m_hem = -3.2f, m_locks = 50, m_wide = 2.0f, m_lift = 0.4f,
    m_lowest = -0.4f;
    Cap(0.5f, 0), Face(7.9f, 2.75f);
    m_hair.Add(FormLoft(Point(0, -2.0f, -2.2f), Point(0, -1.2f, 5), VEC_FRONT,
                        {{0, 2.9f * m_scale, 0.7f * m_scale, 1.6f * m_scale, -1.6f},
                         {3 * m_scale, 3.2f * m_scale, 1.2f * m_scale, 2.5f * m_scale, -0.9f},
                         {6 * m_scale, 3.4f * m_scale, 1.8f * m_scale, 3.0f * m_scale, -0.2f}},
                        0.4f),
               0.8f);
}

void Hair::Tail() {
    m_low = -5, m_triangles = 220;
    m_length = 4.5f, m_lift = 0.13f;
    Cap(0.32f, 0.4f), Face(7.7f, 2.95f), Tie(-5.0f, 6.6f);
    m_hair.Add(Egg(0, -4.9f, 6.6f, 0.85f, 0.8f, 0.7f), 0.3f);
    m_hair.Add(Cone(Point(0, -5.3f, 6.6f), Point(0, -6.1f, 3.6f), 0.75f, 1.15f), 0.4f);
    m_hair.Add(Cone(Point(0, -6.1f, 3.6f), Point(0, -5.2f, -2.2f), 1.15f, 0.3f), 0.4f);
}

void Hair::Crest() {  // over shaven sides
    m_triangles = 110, m_isCrest = true;
    m_locks = 260, m_length = 3.6f, m_wide = 2.0f, m_lift = 1.9f;
    m_hair.Add(Egg(0, -0.6f, 5.85f, 1.35f, 4.3f, 4.15f));
    Face(7.9f, 2.9f), Tie(-8, 6);
    m_hair.Keep(FormPlane(Point(0, 0, 2.6f), {0, 0.3f, 1}));
}

void Hair::Bob() {
    m_low = -0.5f, m_triangles = 220;
    m_part = -1.1f, m_front = 2.8f, m_length = 12, m_hem = 0.3f, m_locks = 50, m_wide = 2.0f, m_lift = 0.4f,
    m_lowest = -0.35f;
    Cap(0.55f, 0), Face(7.7f, 2.7f);
    m_hair.Add(FormLoft(Point(0, -0.8f, 0.9f), Point(0, -0.8f, 6), VEC_FRONT,
                        {{0, 3.3f * m_scale, 1.6f * m_scale, 3.0f * m_scale},
                         {2 * m_scale, 3.7f * m_scale, 2.2f * m_scale, 3.7f * m_scale},
                         {5.1f * m_scale, 3.5f * m_scale, 2.4f * m_scale, 3.8f * m_scale}},
                        0.3f),
               0.6f);
    m_hair.Cut(Egg(0, 3.6f, 1.6f, 2.75f, 4.2f, 5.0f), 0.3f);
}

void Hair::Long() {
    m_low = -11, m_triangles = 260, m_groove = 0.14f;
    m_front = 2.8f, m_length = 22, m_hem = -9.5f, m_locks = 44, m_wide = 2.3f, m_lift = 0.3f,
    m_lowest = -0.4f;
    Cap(0.55f, 0), Face(7.8f, 2.7f);
    m_hair.Add(FormLoft(Point(0, -2.8f, -6.4f), Point(0, -1.2f, 5), VEC_FRONT,
                        {{0, 2.6f * m_scale, 0.5f * m_scale, 0.6f * m_scale, -2.0f},
                         {4 * m_scale, 3.2f * m_scale, 0.8f * m_scale, 1.1f * m_scale, -2.0f},
                         {8 * m_scale, 3.3f * m_scale, 1.0f * m_scale, 2.0f * m_scale, -1.2f},
                         {11.0f * m_scale, 3.4f * m_scale, 1.8f * m_scale, 3.0f * m_scale, -0.2f}},
                        0.4f),
               0.9f);
}

void Hair::Bun() {
    m_length = 5, m_lift = 0.13f;
    Cap(0.35f, 0.4f), Face(7.7f, 2.85f), Tie(-4.9f, 7.8f);
    m_hair.Add(Egg(0, -4.6f, 8.0f, 2.0f, 1.7f, 1.8f), 0.3f);
    m_hair.Add(FormRing(Point(0, -3.9f, 7.5f), {0, -0.8f, -0.6f}, 1.5f * m_scale, 0.4f * m_scale), 0.2f);
}

void Hair::Braid() {
    m_low = -12, m_triangles = 280;
    m_length = 5, m_lift = 0.13f;
    Cap(0.4f, 0.2f), Face(7.6f, 2.85f), Tie(-5.0f, 3.2f);
    AddBoth(&m_hair, Egg(2.75f, -0.4f, 4.5f, 0.75f, 1.3f, 1.6f), 0.6f, BONE_HEAD);  // over the ears
    for (i32 i = 0; i < 9; ++i) {
        const f32 k = static_cast<f32>(i), side = i % 2 ? 0.28f : -0.28f;
        m_hair.Add(Egg(side, -4.7f - 0.5f * std::sin(k * 0.45f), 2.6f - k * 1.45f, 0.95f - 0.055f * k,
                       0.8f - 0.04f * k, 1.05f, {0, side * 1.4f, 0}),
                   0.15f);
    }
}

void Hair::Curls() {
    m_low = -2, m_triangles = 230, m_groove = 0.3f;
    m_front = 2.2f, m_length = 8, m_hem = -1.6f, m_locks = 54, m_wide = 2.6f, m_lift = 0.7f, m_wave = 0.15f,
    m_lowest = 0;
    Cap(0.95f, 0), Face(7.8f, 2.8f);
    m_hair.Add(FormLoft(Point(0, -1.6f, -0.6f), Point(0, -1.2f, 5), VEC_FRONT,
                        {{0, 3.2f * m_scale, 0.9f * m_scale, 2.0f * m_scale, -1.2f},
                         {2.5f * m_scale, 3.9f * m_scale, 1.5f * m_scale, 3.0f * m_scale, -0.6f},
                         {5.2f * m_scale, 3.8f * m_scale, 2.0f * m_scale, 3.4f * m_scale, -0.2f}},
                        0.4f),
               0.8f);
}

// Where hair is combed to: away from the parting and down, or to where it is tied. Of length 1, along the ground.
Coord3f Hair::Flow(const Coord3f & at, const Coord3f & up) const {
    const Coord3f pole = Point(m_part, std::min(std::max((at.y - m_chin.y) / m_scale, -1.8f), m_front), 9.6f);
    const Coord3f away =
        m_isTied ? m_tie - at
                 : Coord3f{at.x - pole.x, at.y - pole.y, 0} * 0.55f + Coord3f{0, 0, 2.4f * m_scale};
    return Unit(away - up * MathDot3(away, up), {0, 0, 1});
}

// The same for all places of one strand, in units across it.
f32 Hair::Across(const Coord3f & at) const {
    const Coord3f q = (at - m_chin) * (1 / m_scale);
    if (m_isTied) {
        const Coord3f tie = (m_tie - m_chin) * (1 / m_scale);
        return q.y < tie.y ? q.x : 5 * std::atan2(q.x, tie.z - q.z);
    }
    const f32 x = q.x - m_part, y = q.y + 1.8f;
    if (y > m_front + 1.8f) return 20 + 3.2f * std::atan2(x, y - m_front - 1.8f);
    if (y > 0) return std::copysign(40 + y, x);
    return 60 + 3.2f * std::atan2(y, x);
}

Skin Hair::Make() {
    const f32 groove = m_groove;
    const auto strand = [this](const Coord3f & at, f32 fine) {
        const f32 along = Length(at - Crown());
        return Noise({(Across(at) + 3 * m_wave * std::sin(along * 2.2f)) * fine, along * 0.16f,
                      fine + static_cast<f32>(m_style) * 7});
    };
    m_hair.Swell([=](const Coord3f & at) {
        // Above the face it runs out to the skin, each strand a little farther than the next.
        const f32 edge = Smooth(2.3f, 0, m_free.distance(at) * (1 / m_scale) - 0.35f * strand(at, 2.3f)) *
                         Smooth(4.6f, 6.4f, (m_chin.z - at.z) * (1 / m_scale));
        return groove * (strand(at, 1.1f) * 2 - 1) + 0.4f * groove * (strand(at, 3.3f) * 2 - 1) -
               (m_thick + 1.5f * groove) * edge;
    });

    const bool isEven = !m_part && !Is(&Hair::Braid);
    SurfaceBox box = {{isEven ? -1.0f : -7.0f, -10, m_chin.z - 13 * m_scale},
                      {7, 7, m_chin.z - m_low * m_scale + 1}};
    Surface surface =
        SurfaceMake(m_hair, box, 0.34f,
                    isEven ? std::vector<SurfaceBorder>{SURFACE_MIDDLE} : std::vector<SurfaceBorder>{});
    Solid head;  // what hides its inside
    head.Add(Egg(0, -0.55f, 5.5f, 2.9f, 3.85f, 3.75f));
    SurfaceDrop(&surface, [&](const Coord3f & at) { return head.Distance(at) < 0; });
    SurfaceThin(&surface, isEven ? m_triangles : m_triangles * 2, [](const Coord3f &) { return 1.0f; });

    Solid guide = BodySolid(m_sex);
    guide.Add(Egg(0, -0.6f, 5, 3.8f, 4.6f, 5.2f), 0, BONE_HEAD);
    SkinPlan plan = {};
    plan.solid = &m_hair, plan.body = &guide, plan.mirrorBones = BONE_TWINS, plan.isMirrored = isEven;
    plan.width = 256, plan.height = isEven ? 128 : 256;
    plan.softness = 0.7f;
    plan.paint = [=](const Spot & spot) {
        const f32 streak =
            0.25f * strand(spot.at, 1.7f) + 0.4f * strand(spot.at, 4.1f) + 0.35f * strand(spot.at, 8.3f);
        const f32 light = HairLight(streak, spot.normal) * (0.5f + 0.5f * spot.open) * spot.relief;
        return Coat{HairPaint(light)};
    };
    return SkinMake(surface, plan);
}

// Locks side by side, their roots at the top: each runs together towards its tip, where its strands end one by one.
static Picture LockPicture(f32 wave, f32 ragged) {
    constexpr u32 STRANDS = 25;
    return PicturePaint(
        256, 128,
        [=](f32 u, f32 v) {
            const u32 lock = std::min(static_cast<u32>(u * LOCK_KINDS), LOCK_KINDS - 1);
            const f32 x = u * LOCK_KINDS - static_cast<f32>(lock);
            const f32 phase = static_cast<f32>(lock) * 1.7f, turn = v * 23 + phase;
            const f32 bend = 0.10f * std::sin(v * 3 + phase) * v + wave * std::sin(turn);
            const f32 across = 0.5f + (x - 0.5f - bend) * (1.06f + 2.4f * wave + 1.1f * v * v * v);
            const f32 place = across * STRANDS;
            const u32 strand = static_cast<u32>(Clamp(place, 0, STRANDS - 1)), seed = 11 + lock;
            const f32 side = std::fabs(across * 2 - 1);
            const f32 begin = ragged * (0.7f * HashShare(strand, 1, seed) + 0.3f * side * side),
                      end = 1 - 0.30f * HashShare(strand, 2, seed) - 0.30f * side * side;
            const f32 tone = 0.5f * HashShare(strand, 3, seed) +
                             0.5f * HashShare(static_cast<u32>(place * 2.3f + 9), 4, seed);
            const f32 light = (0.42f + 0.46f * tone) * (0.92f + 0.34f * v * v) *
                              (1 + 0.14f * std::cos(v * 5)) *  // light tips
                              (1 + 1.3f * wave * std::cos(turn));
            Paint paint = HairPaint(light);
            paint.a = 0;
            if (across > 0 && across < 1 && v > begin && v < end) paint.a = 1;
            return paint;
        },
        false);
}

// Locks lie on it like shingles, so that neither its outline nor its edge is smooth.
Skin Hair::Locks(const Skin & coat) const {
    constexpr f32 FAR = 14;
    Solid ground = BodySolid(m_sex), skull;
    ground.Swell([](const Coord3f &) { return 0.9f; });  // clothes
    skull.Add(Egg(0, -0.55f, 5.6f, 3.1f, 4.1f, 4.0f));
    ground.Add(Egg(0, -0.55f, 5.6f, 3.1f, 4.1f, 4.0f));
    ground.Add({[this](const Coord3f & p) { return m_hair.Distance(p); }, m_chin, 40});
    const Coord3f middle = Point(0, -0.6f, 5.4f);
    const auto meet = [&](const Solid & solid, const Coord3f & out) {
        Coord3f at = middle + out * FAR;
        for (u32 step = 0; step < 24; ++step) at = at - out * Clamp(solid.Distance(at), -4, 4);
        return at;
    };
    Skin locks;
    locks.under = LockPicture(m_wave, m_length < 6 ? 0.34f : 0.12f);  // few kinds: they are stored once
    u32 count = 0;
    for (u32 i = 0; i < m_locks; ++i) {
        const f32 top = m_front > 0 ? 0.985f : 0.93f,
                  up = top - (top + m_lowest) * (static_cast<f32>(i) + 0.5f) / static_cast<f32>(m_locks);
        const f32 flat = std::sqrt(1 - up * up), turn = static_cast<f32>(i) * 2.399963f;
        const Coord3f at = meet(m_hair, {flat * std::sin(turn), flat * std::cos(turn), -up});
        if (std::fabs(m_hair.Distance(at)) < 0.1f && Length(at - middle) > 2.5f)
            Comb(ground, coat, at, -0.12f, 1, count++, &locks);
    }
    if (m_isCrest || m_wave > 0) return locks;
    // Around the face they begin on the skin.
    constexpr i32 EDGE = 11;
    for (i32 i = -EDGE; i <= EDGE; ++i) {
        if (m_front > 0 && (i == 0 || std::abs(i) > 6)) continue;  // at a parting, and where it hangs
        const f32 turn = static_cast<f32>(i) * 1.75f / EDGE;
        const auto way = [&](f32 pitch) {
            return Coord3f{std::sin(pitch) * std::sin(turn), std::cos(pitch),
                           -std::sin(pitch) * std::cos(turn)};
        };
        f32 pitch = 0.3f;
        while (pitch < 2 && m_hair.Distance(meet(skull, way(pitch))) > 0) pitch += 0.03f;
        if (pitch < 2)
            Comb(ground, coat, meet(skull, way(pitch + (m_isShort ? 0.14f : -0.07f))), 0.05f, 0.55f, count++,
                 &locks);
    }
    return locks;
}

// One lock, along the ground as far as it reaches; the face stays free.
void Hair::Comb(const Solid & ground, const Skin & coat, Coord3f at, f32 root, f32 share, u32 index,
                Skin * locks) const {
    constexpr f32 STEP = 0.3f;
    const f32 length = m_length * share * m_scale * (0.8f + 0.4f * HashShare(index, 1, 5));
    const f32 hem = m_chin.z - (m_hem + 1.2f * HashShare(index, 2, 5)) * m_scale, neck = m_chin.z - 0.8f;
    std::vector<Coord3f> path = {at};
    for (f32 gone = 0; gone < length && at.z < hem; gone += STEP) {
        const bool hangs = ground.Distance(at) > 0.6f && !m_isTied;
        Coord3f next = at + (hangs ? Coord3f{0, 0, 1} : Flow(at, ground.Normal(at, 0.3f))) * STEP;
        const f32 off =
            Mix(root, m_lift, std::min(1.0f, gone / std::min(length * 0.62f, 3.0f))) - ground.Distance(next);
        if (next.z > neck && !m_isTied) {  // before the shoulders or behind them
            next.x = Mix(at.x, Clamp(at.x, -3.4f, 3.4f), 0.2f);
            if (off > 0) next.y += at.y > 0.3f ? off : -off;
        } else {
            next = next + ground.Normal(next, 0.3f) * (off > 0 || m_isTied ? off : off * 0.25f);
        }
        // Short hair falls on the forehead; longer hair passes the face.
        const f32 free = m_free.distance(next), margin = std::min(0.42f * m_wide, 0.4f * gone);
        if (m_isShort && free < -0.3f) break;
        if (m_isCrest) {
            next.x = at.x;
        } else if (!m_isShort && free < margin) {
            const Coord3f from = next - m_free.center;
            next = next + Unit({from.x, 0, from.z}) * (margin - free);
        }
        path.push_back(at = next);
    }
    if (path.size() < 4) return;
    const f32 wide = m_wide * m_scale * (0.8f + 0.4f * HashShare(index, 3, 5)) / 2;
    const auto along = [&](f32 v) {
        const f32 place = v * static_cast<f32>(path.size() - 1);
        const usize k = std::min(static_cast<usize>(place), path.size() - 2);
        return Mix(path[k], path[k + 1], place - static_cast<f32>(k));
    };
    const u32 rows = 2 + static_cast<u32>(path.size()) / 14;
    Skin lock = SkinSheet(1, rows, [&](f32 u, f32 v) {
        const Coord3f here = along(v),
                      way = Unit(along(std::min(v + 0.1f, 1.0f)) - along(std::max(v - 0.1f, 0.0f)));
        const Coord3f flat =
            m_isCrest ? Coord3f{1, HashShare(index, 4, 5) - 0.5f, 0} : ground.Normal(here, 0.4f);
        return here + Unit(Cross(way, flat)) * (wide * (u * 2 - 1));
    });
    for (SkinVertex & vertex : lock.vertices) {
        vertex.normal = ground.Normal(vertex.at, 0.8f);
        vertex.art.x = (vertex.art.x + static_cast<f32>(index % LOCK_KINDS)) / LOCK_KINDS;
        const auto near = std::min_element(
            coat.vertices.begin(), coat.vertices.end(), [&](const SkinVertex & a, const SkinVertex & b) {
                return MathLengthSq3(a.at - vertex.at) < MathLengthSq3(b.at - vertex.at);
            });
        std::copy(near->bones, near->bones + 4, vertex.bones);
    }
    SkinAppend(locks, lock);
}

}  // namespace

Skin HairMake(Sex sex, u32 style, Skin * strands) {
    Hair hair(sex, style);
    const Skin skin = hair.Make();
    *strands = hair.Locks(skin);
    return skin;
}
