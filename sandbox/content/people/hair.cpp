#include "sandbox/content/people/hair.h"
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/stuff.h"
#include <algorithm>

namespace {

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
    bool HasLocks() const { return !Is(&Hair::Crest) && !Is(&Hair::Curls); }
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
        m_hair.Add(Egg(0, -0.65f, 5.75f, 3.15f + by, 4.15f + by, 4.0f + by));
        m_hair.Add(Egg(0, -2.1f, 3.6f, 2.75f + by * 0.8f, 2.2f + by, 3.6f - nape), 0.8f);
    }
    void Face(f32 line, f32 wide) {  // keeps the face free; line: of the hair on the forehead
        m_hair.Cut(Egg(0, 4.1f, line - 3.8f, wide, 3.3f, 3.9f), 0.35f);
    }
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
    f32 m_low = 2, m_groove = 0.10f;
    u32 m_triangles = 170;
};

void Hair::Crop() {
    m_groove = 0.07f;
    Cap(0.22f, 0.8f), Face(7.5f, 2.95f);
    AddBoth(&m_hair, Cone(Point(2.75f, 0.9f, 4.9f), Point(2.65f, 1.0f, 3.6f), 0.35f, 0.2f), 0.3f, BONE_HEAD);
    m_hair.Cut(Egg(0, 0, 1.3f, 4, 3.0f, 2.4f), 0.3f);
}

void Hair::Swept() {
    Cap(0.5f, 0.4f), Face(7.7f, 2.9f);
    for (i32 i = -3; i <= 3; ++i) {
        const f32 x = static_cast<f32>(i) * 0.75f;
        m_hair.Add(Cone(Point(x * 0.85f, 2.6f, 8.9f - 0.08f * x * x),
                        Point(x * 1.25f, -3.2f, 9.0f - 0.2f * x * x), 0.75f, 0.7f),
                   0.5f);
    }
    AddBoth(&m_hair, Cone(Point(2.9f, 1.2f, 5.6f), Point(2.85f, -1.5f, 3.3f), 0.55f, 0.7f), 0.6f, BONE_HEAD);
}

void Hair::Loose() {
    m_low = -3.5f, m_triangles = 230, m_groove = 0.16f;
    Cap(0.6f, 0), Face(7.6f, 2.75f);
    m_hair.Add(FormLoft(Point(0, -2.0f, -2.6f), Point(0, -1.2f, 5), VEC_FRONT,
                        {{0, 2.9f * m_scale, 0.7f * m_scale, 1.6f * m_scale, -1.6f},
                         {3 * m_scale, 3.3f * m_scale, 1.2f * m_scale, 2.6f * m_scale, -0.9f},
                         {6 * m_scale, 3.5f * m_scale, 1.8f * m_scale, 3.1f * m_scale, -0.2f}},
                        0.4f),
               0.8f);
    AddBoth(&m_hair, Cone(Point(2.6f, 1.9f, 7.3f), Point(3.4f, 0.6f, 1.0f), 0.6f, 0.5f), 0.5f, BONE_HEAD);
}

void Hair::Tail() {
    m_low = -5, m_triangles = 220;
    Cap(0.32f, 0.4f), Face(7.7f, 2.95f);
    m_hair.Add(Egg(0, -4.9f, 6.6f, 0.85f, 0.8f, 0.7f), 0.3f);
    m_hair.Add(Cone(Point(0, -5.3f, 6.6f), Point(0, -6.1f, 3.6f), 0.75f, 1.15f), 0.4f);
    m_hair.Add(Cone(Point(0, -6.1f, 3.6f), Point(0, -5.2f, -2.2f), 1.15f, 0.3f), 0.4f);
}

void Hair::Crest() {  // over shaven sides
    m_triangles = 150;
    m_hair.Add(Egg(0, -0.6f, 5.85f, 1.5f, 4.35f, 4.2f));
    for (i32 i = 0; i < 7; ++i) {
        const f32 a = 0.62f - static_cast<f32>(i) * 0.36f, c = std::sin(a), h = std::cos(a);
        m_hair.Add(Cone(Point(0, -0.6f + 3.9f * c, 5.8f + 3.7f * h),
                        Point(0, -0.9f + 5.3f * c, 6.0f + 5.3f * h), 0.75f, 0.3f),
                   0.3f);
    }
    Face(7.8f, 2.9f);
    m_hair.Keep(FormPlane(Point(0, 0, 2.6f), {0, 0.3f, 1}));
}

void Hair::Bob() {
    m_low = -0.5f, m_triangles = 220, m_groove = 0.12f;
    Cap(0.55f, 0), Face(7.2f, 2.7f);
    m_hair.Add(FormLoft(Point(0, -0.8f, 0.6f), Point(0, -0.8f, 6), VEC_FRONT,
                        {{0, 3.5f * m_scale, 1.6f * m_scale, 3.2f * m_scale},
                         {2 * m_scale, 3.9f * m_scale, 2.2f * m_scale, 3.9f * m_scale},
                         {5.4f * m_scale, 3.6f * m_scale, 2.4f * m_scale, 3.9f * m_scale}},
                        0.3f),
               0.6f);
    m_hair.Cut(Egg(0, 3.6f, 1.6f, 2.75f, 4.2f, 5.0f), 0.3f);
    m_hair.Add(Cone(Point(-1.2f, 3.15f, 8.2f), Point(2.7f, 2.2f, 6.3f), 0.55f, 0.45f),
               0.4f);  // a lock across the forehead
}

void Hair::Long() {
    m_low = -11, m_triangles = 290, m_groove = 0.18f;
    Cap(0.6f, 0), Face(7.5f, 2.7f);
    m_hair.Add(FormLoft(Point(0, -2.6f, -9.5f), Point(0, -1.2f, 5), VEC_FRONT,
                        {{0, 1.6f * m_scale, 0.5f * m_scale, 0.6f * m_scale, -2.0f},
                         {4 * m_scale, 3.0f * m_scale, 0.8f * m_scale, 1.1f * m_scale, -2.0f},
                         {9 * m_scale, 3.4f * m_scale, 1.0f * m_scale, 2.0f * m_scale, -1.2f},
                         {13.5f * m_scale, 3.5f * m_scale, 1.8f * m_scale, 3.0f * m_scale, -0.2f}},
                        0.4f),
               0.9f);
    AddBoth(&m_hair, Cone(Point(2.5f, 2.0f, 7.3f), Point(3.3f, 0.9f, 0.5f), 0.6f, 0.55f), 0.5f, BONE_HEAD);
    AddBoth(&m_hair, Cone(Point(3.3f, 0.9f, 0.5f), Point(3.1f, 2.0f, -5.5f), 0.6f, 0.25f), 0.5f, BONE_HEAD);
}

void Hair::Bun() {
    Cap(0.35f, 0.4f), Face(7.6f, 2.85f);
    m_hair.Add(Egg(0, -4.6f, 8.0f, 2.0f, 1.7f, 1.8f), 0.3f);
    m_hair.Add(FormRing(Point(0, -3.9f, 7.5f), {0, -0.8f, -0.6f}, 1.5f * m_scale, 0.4f * m_scale), 0.2f);
    AddBoth(&m_hair, Cone(Point(2.7f, 1.6f, 6.0f), Point(2.95f, 1.5f, 1.8f), 0.3f, 0.14f), 0.3f, BONE_HEAD);
}

void Hair::Braid() {
    m_low = -12, m_triangles = 280;
    Cap(0.4f, 0.2f), Face(7.5f, 2.85f);
    for (i32 i = 0; i < 9; ++i) {
        const f32 k = static_cast<f32>(i), side = i % 2 ? 0.28f : -0.28f;
        m_hair.Add(Egg(side, -4.7f - 0.5f * std::sin(k * 0.45f), 2.6f - k * 1.45f, 0.95f - 0.055f * k,
                       0.8f - 0.04f * k, 1.05f, {0, side * 1.4f, 0}),
                   0.15f);
    }
}

void Hair::Curls() {
    m_low = -2, m_triangles = 260, m_groove = 0.05f;
    Cap(0.7f, 0), Face(7.3f, 2.75f);
    for (u32 i = 0; i < 40; ++i) {  // curls all over
        const f32 turn = static_cast<f32>(i) * 2.399963f, h = 9.6f - static_cast<f32>(i) * 0.235f;
        const f32 wide = std::sqrt(std::max(0.0f, 1 - (h - 5.4f) * (h - 5.4f) / 21)) * (h < 5 ? 1.05f : 1);
        const f32 x = std::sin(turn) * 3.7f * wide, y = -0.8f + std::cos(turn) * 4.5f * wide;
        if (y > 1.6f && h < 7.6f) continue;
        m_hair.Add(
            FormBall(Point(x, y, h), (1.0f + 0.25f * Noise({static_cast<f32>(i) * 3.7f, 0, 0})) * m_scale),
            0.25f);
    }
}

Skin Hair::Make() {
    const Coord3f crown = Crown();
    const u32 style = m_style;
    const f32 groove = m_groove;
    const auto strand = [=](const Coord3f & at, f32 fine) {  // runs out from the crown and down
        const Coord3f q = at - crown;
        return Noise({std::atan2(q.x, q.y) * fine, Length(q) * 0.22f, style * 7.0f});
    };
    m_hair.Swell([=](const Coord3f & at) {
        return groove * (strand(at, 7) * 2 - 1) + 0.5f * groove * (strand(at, 17) * 2 - 1);
    });

    const bool isEven = !Is(&Hair::Bob) && !Is(&Hair::Curls) && !Is(&Hair::Braid);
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
    plan.width = 128, plan.height = isEven ? 128 : 256;
    plan.softness = 0.7f;
    plan.paint = [=](const Spot & spot) {
        const f32 streak =
            0.5f * strand(spot.at, 9) + 0.3f * strand(spot.at, 23) + 0.2f * strand(spot.at, 49);
        const f32 shine = Smooth(0.35f, 0.8f, -spot.normal.z * 0.8f + spot.normal.y * 0.3f) * 0.22f;
        const f32 light = (0.30f + 0.70f * spot.open) * spot.relief * (0.50f + 0.62f * streak + shine);
        return Coat{{light, light, light}};
    };
    return SkinMake(surface, plan);
}

Skin Hair::Locks(const Skin & skin) const {
    const bool isTied = Is(&Hair::Tail) || Is(&Hair::Bun) || Is(&Hair::Braid), isShort = Is(&Hair::Crop);
    const Coord3f crown = Crown();
    Solid skull, ground = m_hair;
    skull.Add(Egg(0, -0.6f, 5.5f, 3.2f, 4.2f, 4.2f)), ground.Add(Egg(0, -0.6f, 5.5f, 3.2f, 4.2f, 4.2f));
    constexpr f32 WIDTH = 0.56f;
    Fur fur(m_hair, skin, {{0.74f, 0.74f, 0.74f}, {0.82f, 0.82f, 0.82f}}, &ground,
            {.spread = 0.15f, .rise = 0.15f, .taper = 0.3f});
    const f32 length = (isShort ? 1.9f : isTied ? 2.6f : 3.4f) * m_scale;
    constexpr u32 LOCKS = 120;
    for (u32 i = 0; i < LOCKS; ++i) {  // none on the crown, where they point nowhere
        const f32 up = 0.70f - 1.08f * (static_cast<f32>(i) + 0.5f) / LOCKS, flat = std::sqrt(1 - up * up),
                  turn = static_cast<f32>(i) * 2.399963f, ahead = flat * std::cos(turn);
        const Coord3f out = {flat * std::sin(turn), ahead, -up}, middle = Point(0, -0.6f, 5.2f),
                      from = middle + out * 4;
        const Coord3f along =
            isTied ? Point(0, -5.5f, 6) - from : Coord3f{from.x - crown.x, from.y - crown.y, 2.5f};
        const f32 share = isTied ? 1 : 1 - 0.5f * Smooth(0.3f, 0.7f, ahead);  // free of the eyes
        fur.Grow({middle, out, along, length * share, isTied ? 0.02f : 0.06f, i % 2, WIDTH});
    }
    for (i32 i = -7; i <= 7; ++i) {  // the edge above the forehead
        const f32 turn = static_cast<f32>(i) * 0.17f;
        const Coord3f middle = Point(0, -0.6f, 5.2f);
        Coord3f out = {}, at;
        for (f32 pitch = 1.4f; pitch > 0.1f; pitch -= 0.04f) {
            const Coord3f way = {std::cos(pitch) * std::sin(turn), std::cos(pitch) * std::cos(turn),
                                 -std::sin(pitch)};
            if (!fur.Meet(middle, way, &at) || skull.Distance(at) < 0.06f) break;
            out = way;
        }
        if (out.z == 0) continue;
        fur.Grow({middle, out, isTied ? At(0, -1, 0.4f) : At(0.2f * static_cast<f32>(i % 3), 0.3f, -1),
                  (isTied    ? 2.2f
                   : isShort ? 1.1f
                             : 1.7f) *
                      m_scale,
                  0.03f, static_cast<u32>(i & 1), WIDTH});
    }
    return std::move(fur.skin);
}

}  // namespace

Skin HairMake(Sex sex, u32 style, Skin * strands) {
    Hair hair(sex, style);
    const Skin skin = hair.Make();
    if (hair.HasLocks()) *strands = hair.Locks(skin);
    return skin;
}
