#include "sandbox/content/people/hair.h"
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/stuff.h"
#include <algorithm>

Skin HairMake(Sex sex, u32 style, Skin * strands) {
    const f32     s = sex == MALE ? 1.0f : 0.95f;
    const Coord3f chin = At(0, 0, sex == MALE ? 62.4f : 60.1f);
    const auto    p = [=](f32 x, f32 y, f32 h) { return chin + At(x, y, h) * s; };
    const auto    egg = [=](f32 x, f32 y, f32 h, f32 rx, f32 ry, f32 rz, const Coord3f & turn = {}) {
        return FormEgg(p(x, y, h), Coord3f{rx, ry, rz} * s, turn);
    };
    const auto cone = [=](const Coord3f & a, const Coord3f & b, f32 ra, f32 rb) {
        return FormCone(a, b, ra * s, rb * s);
    };
    Solid      hair;
    f32        low = 2, groove = 0.10f;
    u32        triangles = 170;
    const auto cap = [&](f32 by, f32 nape) {  // over the skull, down to the nape
        hair.Add(egg(0, -0.65f, 5.75f, 3.15f + by, 4.15f + by, 4.0f + by));
        hair.Add(egg(0, -2.1f, 3.6f, 2.75f + by * 0.8f, 2.2f + by, 3.6f - nape), 0.8f);
    };
    const auto face = [&](f32 line, f32 wide) {  // keeps the face free; line: of the hair on the forehead
        hair.Cut(egg(0, 4.1f, line - 3.8f, wide, 3.3f, 3.9f), 0.35f);
    };
    enum {
        CROP,
        SWEPT,
        LOOSE,
        TAIL,
        CREST,
        BOB = 0,
        LONG,
        BUN,
        BRAID,
        CURLS
    };
    if (sex == MALE) {
        if (style == CROP) {
            groove = 0.07f;
            cap(0.22f, 0.8f), face(7.5f, 2.95f);
            AddBoth(&hair, cone(p(2.75f, 0.9f, 4.9f), p(2.65f, 1.0f, 3.6f), 0.35f, 0.2f), 0.3f, BONE_HEAD);
            hair.Cut(egg(0, 0, 1.3f, 4, 3.0f, 2.4f), 0.3f);
        } else if (style == SWEPT) {
            cap(0.5f, 0.4f), face(7.7f, 2.9f);
            for (i32 i = -3; i <= 3; ++i) {
                const f32 x = static_cast<f32>(i) * 0.75f;
                hair.Add(cone(p(x * 0.85f, 2.6f, 8.9f - 0.08f * x * x),
                              p(x * 1.25f, -3.2f, 9.0f - 0.2f * x * x), 0.75f, 0.7f),
                         0.5f);
            }
            AddBoth(&hair, cone(p(2.9f, 1.2f, 5.6f), p(2.85f, -1.5f, 3.3f), 0.55f, 0.7f), 0.6f, BONE_HEAD);
        } else if (style == LOOSE) {
            low = -3.5f, triangles = 230, groove = 0.16f;
            cap(0.6f, 0), face(7.6f, 2.75f);
            hair.Add(FormLoft(p(0, -2.0f, -2.6f), p(0, -1.2f, 5), VEC_FRONT,
                              {{0, 2.9f * s, 0.7f * s, 1.6f * s, -1.6f},
                               {3 * s, 3.3f * s, 1.2f * s, 2.6f * s, -0.9f},
                               {6 * s, 3.5f * s, 1.8f * s, 3.1f * s, -0.2f}},
                              0.4f),
                     0.8f);
            AddBoth(&hair, cone(p(2.6f, 1.9f, 7.3f), p(3.4f, 0.6f, 1.0f), 0.6f, 0.5f), 0.5f, BONE_HEAD);
        } else if (style == TAIL) {
            low = -5, triangles = 220;
            cap(0.32f, 0.4f), face(7.7f, 2.95f);
            hair.Add(egg(0, -4.9f, 6.6f, 0.85f, 0.8f, 0.7f), 0.3f);
            hair.Add(cone(p(0, -5.3f, 6.6f), p(0, -6.1f, 3.6f), 0.75f, 1.15f), 0.4f);
            hair.Add(cone(p(0, -6.1f, 3.6f), p(0, -5.2f, -2.2f), 1.15f, 0.3f), 0.4f);
        } else {  // a crest over shaven sides
            triangles = 150;
            hair.Add(egg(0, -0.6f, 5.85f, 1.5f, 4.35f, 4.2f));
            for (i32 i = 0; i < 7; ++i) {
                const f32 a = 0.62f - static_cast<f32>(i) * 0.36f, c = std::sin(a), h = std::cos(a);
                hair.Add(cone(p(0, -0.6f + 3.9f * c, 5.8f + 3.7f * h),
                              p(0, -0.9f + 5.3f * c, 6.0f + 5.3f * h), 0.75f, 0.3f),
                         0.3f);
            }
            face(7.8f, 2.9f);
            hair.Keep(FormPlane(p(0, 0, 2.6f), {0, 0.3f, 1}));
        }
    } else {
        if (style == BOB) {
            low = -0.5f, triangles = 220, groove = 0.12f;
            cap(0.55f, 0), face(7.2f, 2.7f);
            hair.Add(FormLoft(p(0, -0.8f, 0.6f), p(0, -0.8f, 6), VEC_FRONT,
                              {{0, 3.5f * s, 1.6f * s, 3.2f * s},
                               {2 * s, 3.9f * s, 2.2f * s, 3.9f * s},
                               {5.4f * s, 3.6f * s, 2.4f * s, 3.9f * s}},
                              0.3f),
                     0.6f);
            hair.Cut(egg(0, 3.6f, 1.6f, 2.75f, 4.2f, 5.0f), 0.3f);
            hair.Add(cone(p(-1.2f, 3.15f, 8.2f), p(2.7f, 2.2f, 6.3f), 0.55f, 0.45f),
                     0.4f);  // a lock across the forehead
        } else if (style == LONG) {
            low = -11, triangles = 290, groove = 0.18f;
            cap(0.6f, 0), face(7.5f, 2.7f);
            hair.Add(FormLoft(p(0, -2.6f, -9.5f), p(0, -1.2f, 5), VEC_FRONT,
                              {{0, 1.6f * s, 0.5f * s, 0.6f * s, -2.0f},
                               {4 * s, 3.0f * s, 0.8f * s, 1.1f * s, -2.0f},
                               {9 * s, 3.4f * s, 1.0f * s, 2.0f * s, -1.2f},
                               {13.5f * s, 3.5f * s, 1.8f * s, 3.0f * s, -0.2f}},
                              0.4f),
                     0.9f);
            AddBoth(&hair, cone(p(2.5f, 2.0f, 7.3f), p(3.3f, 0.9f, 0.5f), 0.6f, 0.55f), 0.5f, BONE_HEAD);
            AddBoth(&hair, cone(p(3.3f, 0.9f, 0.5f), p(3.1f, 2.0f, -5.5f), 0.6f, 0.25f), 0.5f, BONE_HEAD);
        } else if (style == BUN) {
            cap(0.35f, 0.4f), face(7.6f, 2.85f);
            hair.Add(egg(0, -4.6f, 8.0f, 2.0f, 1.7f, 1.8f), 0.3f);
            hair.Add(FormRing(p(0, -3.9f, 7.5f), {0, -0.8f, -0.6f}, 1.5f * s, 0.4f * s), 0.2f);
            AddBoth(&hair, cone(p(2.7f, 1.6f, 6.0f), p(2.95f, 1.5f, 1.8f), 0.3f, 0.14f), 0.3f, BONE_HEAD);
        } else if (style == BRAID) {
            low = -12, triangles = 280;
            cap(0.4f, 0.2f), face(7.5f, 2.85f);
            for (i32 i = 0; i < 9; ++i) {
                const f32 k = static_cast<f32>(i), side = i % 2 ? 0.28f : -0.28f;
                hair.Add(egg(side, -4.7f - 0.5f * std::sin(k * 0.45f), 2.6f - k * 1.45f, 0.95f - 0.055f * k,
                             0.8f - 0.04f * k, 1.05f, {0, side * 1.4f, 0}),
                         0.15f);
            }
        } else {
            low = -2, triangles = 260, groove = 0.05f;
            cap(0.7f, 0), face(7.3f, 2.75f);
            for (u32 i = 0; i < 40; ++i) {  // curls all over
                const f32 turn = static_cast<f32>(i) * 2.399963f, h = 9.6f - static_cast<f32>(i) * 0.235f;
                const f32 wide =
                    std::sqrt(std::max(0.0f, 1 - (h - 5.4f) * (h - 5.4f) / 21)) * (h < 5 ? 1.05f : 1);
                const f32 x = std::sin(turn) * 3.7f * wide, y = -0.8f + std::cos(turn) * 4.5f * wide;
                if (y > 1.6f && h < 7.6f) continue;
                hair.Add(FormBall(p(x, y, h), (1.0f + 0.25f * Noise({static_cast<f32>(i) * 3.7f, 0, 0})) * s),
                         0.25f);
            }
        }
    }
    const Coord3f crown = p(0, -1.8f, 9.5f);
    const auto    strand = [=](const Coord3f & at, f32 fine) {  // runs out from the crown and down
        const Coord3f q = at - crown;
        return Noise({std::atan2(q.x, q.y) * fine, Length(q) * 0.22f, style * 7.0f});
    };
    hair.Swell([=](const Coord3f & at) {
        return groove * (strand(at, 7) * 2 - 1) + 0.5f * groove * (strand(at, 17) * 2 - 1);
    });

    const bool isEven = !(sex == FEMALE && (style == BOB || style == CURLS || style == BRAID));
    SurfaceBox box = {{isEven ? -1.0f : -7.0f, -10, chin.z - 13 * s}, {7, 7, chin.z - low * s + 1}};
    Surface    surface = SurfaceMake(
           hair, box, 0.34f, isEven ? std::vector<SurfaceBorder>{SURFACE_MIDDLE} : std::vector<SurfaceBorder>{});
    Solid head;  // what hides its inside
    head.Add(egg(0, -0.55f, 5.5f, 2.9f, 3.85f, 3.75f));
    SurfaceDrop(&surface, [&](const Coord3f & at) { return head.Distance(at) < 0; });
    SurfaceThin(&surface, isEven ? triangles : triangles * 2, [](const Coord3f &) { return 1.0f; });

    Solid guide = BodySolid(sex);
    guide.Add(egg(0, -0.6f, 5, 3.8f, 4.6f, 5.2f), 0, BONE_HEAD);
    SkinPlan plan = {};
    plan.solid = &hair, plan.body = &guide, plan.mirrorBones = BONE_TWINS, plan.isMirrored = isEven;
    plan.width = 128, plan.height = isEven ? 128 : 256;
    plan.softness = 0.7f;
    plan.paint = [=](const Spot & spot) {
        const f32 streak =
            0.5f * strand(spot.at, 9) + 0.3f * strand(spot.at, 23) + 0.2f * strand(spot.at, 49);
        const f32 shine = Smooth(0.35f, 0.8f, -spot.normal.z * 0.8f + spot.normal.y * 0.3f) * 0.22f;
        const f32 light = (0.30f + 0.70f * spot.open) * spot.relief * (0.50f + 0.62f * streak + shine);
        return Coat{{light, light, light}};
    };
    const Skin skin = SkinMake(surface, plan);

    // Locks that lie on it and end beyond it, so that it does not look like a cap
    const bool isTied = sex == MALE ? style == TAIL : style == BUN || style == BRAID,
               isShort = sex == MALE ? style == CROP : false;
    if (style == CREST) return skin;  // and curls
    Solid skull, ground = hair;
    skull.Add(egg(0, -0.6f, 5.5f, 3.2f, 4.2f, 4.2f)), ground.Add(egg(0, -0.6f, 5.5f, 3.2f, 4.2f, 4.2f));
    Fur       fur(hair, skin, {{0.50f, 0.50f, 0.50f}, {0.66f, 0.66f, 0.66f}}, &ground);
    const f32 length = (isShort ? 1.9f : isTied ? 2.6f : 3.4f) * s;
    for (u32 i = 0; i < 90; ++i) {
        const f32 up = 0.97f - 1.35f * (static_cast<f32>(i) + 0.5f) / 90, flat = std::sqrt(1 - up * up),
                  turn = static_cast<f32>(i) * 2.399963f, ahead = flat * std::cos(turn);
        const Coord3f out = {flat * std::sin(turn), ahead, -up}, middle = p(0, -0.6f, 5.2f),
                      from = middle + out * 4;
        const Coord3f along =
            isTied ? p(0, -5.5f, 6) - from : Coord3f{from.x - crown.x, from.y - crown.y, 2.5f};
        const f32 share = isTied ? 1 : 1 - 0.5f * Smooth(0.3f, 0.7f, ahead);  // free of the eyes
        fur.Grow({middle, out, along, length * share, isTied ? 0.02f : 0.06f, i % 2});
    }
    for (i32 i = -7; i <= 7; ++i) {  // the edge above the forehead
        const f32     turn = static_cast<f32>(i) * 0.17f;
        const Coord3f middle = p(0, -0.6f, 5.2f);
        Coord3f       out = {}, at;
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
                      s,
                  0.03f, static_cast<u32>(i & 1)});
    }
    *strands = std::move(fur.skin);
    return skin;
}
