#include "sandbox/builder/model/sights.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/still.h"
#include "sandbox/builder/model/stuff.h"
#include <algorithm>

namespace {

constexpr Paint Hex(u32 rgb) {
    return {static_cast<f32>(rgb >> 16 & 255) / 255, static_cast<f32>(rgb >> 8 & 255) / 255,
            static_cast<f32>(rgb & 255) / 255};
}

constexpr Paint LAMP = {1.0f, 0.72f, 0.34f}, CLAY = {0.46f, 0.21f, 0.15f}, SLATE = {0.25f, 0.28f, 0.34f},
                SAND = {0.70f, 0.56f, 0.36f};

constexpr f32 TURN = 14;  // degrees that one looks from the side
// The plain ends there, so that the horizon lies level.
const Form HORIZON = FormPlane(At(0.2419f * 84, -0.9703f * 84, 0), {-0.2419f, 0.9703f, 0});

// A place is some 90 units wide, and a house 14 high. What is nearer has a greater y.
struct Scene {
    Solid walls, roofs, stones, blocks, ground, trees, wood, water, lamps, cloth;
    std::vector<Coord3f> lights;
    Paint wall = LINEN, roof = CLAY, stone = STONE, grass = {0.30f, 0.38f, 0.18f},
          rock = {0.42f, 0.38f, 0.34f}, tree = {0.14f, 0.24f, 0.12f}, sea = {0.10f, 0.26f, 0.32f},
          flag = {0.60f, 0.14f, 0.12f}, lamp = LAMP;

    void House(f32 x, f32 y, f32 wide, f32 high, f32 base = 0, f32 deep = 5) {
        walls.Add(FormBox(At(x, y, base + high / 2 - 1), {wide, deep, high / 2 + 1}, 0.2f));
        roofs.Add(FormBoth(FormBoth(FormPlane(At(x, y, base + high + deep * 1.1f), {0, 0.74f, -0.67f}),
                                    FormPlane(At(x, y, base + high + deep * 1.1f), {0, -0.74f, -0.67f})),
                           FormBox(At(x, y, base + high + deep / 2 - 0.3f),
                                   {wide + 0.9f, deep + 1.2f, deep * 0.6f + 0.6f}, 0.1f)));
        stones.Add(FormBox(At(x + wide * 0.6f, y - 1, base + high + deep * 0.9f), {0.8f, 0.8f, 3}, 0.1f));
    }
    void Tower(f32 x, f32 y, f32 wide, f32 high, bool hasRoof = true, f32 base = 0) {
        stones.Add(FormLoft(At(x, y, base - 6), At(x, y, base + high), VEC_FRONT,
                            {{0, wide * 1.15f, wide * 1.15f, wide * 1.15f}, {high + 6, wide, wide, wide}},
                            0.01f));
        stones.Add(FormLoft(At(x, y, base + high - 2.4f), At(x, y, base + high), VEC_FRONT,
                            {{0, wide, wide, wide},
                             {1.2f, wide * 1.22f, wide * 1.22f, wide * 1.22f},
                             {2.4f, wide * 1.22f, wide * 1.22f, wide * 1.22f}},
                            0.01f));
        if (hasRoof)
            roofs.Add(FormLoft(At(x, y, base + high), At(x, y, base + high + wide * 2.6f), VEC_FRONT,
                               {{0, wide * 1.4f, wide * 1.4f, wide * 1.4f}, {wide * 2.6f, 0.2f, 0.2f, 0.2f}},
                               0.01f));
        else
            for (u32 i = 0; i < 8; ++i) {
                const f32 a = static_cast<f32>(i) * 0.7854f;
                stones.Add(FormBox(
                    At(x + wide * 1.05f * std::sin(a), y + wide * 1.05f * std::cos(a), base + high + 1),
                    {wide * 0.24f, wide * 0.24f, 1.3f}, 0.1f));
            }
    }
    void Wall(f32 from, f32 to, f32 y, f32 high) {  // with merlons
        stones.Add(FormBox(At((from + to) / 2, y, high / 2 - 3),
                           {std::fabs(to - from) / 2, 2.2f, high / 2 + 3}, 0.1f));
        for (f32 x = std::min(from, to) + 1; x < std::max(from, to); x += 4)
            stones.Add(FormBox(At(x, y + 1.4f, high + 0.8f), {1.1f, 0.8f, 1.2f}, 0.1f));
    }
    void Sea(f32 shore = 0) {  // before the shore
        water.Add(FormBox(At(0, 200 + shore, -2.4f), {400, 200, 1}, 0.1f)), water.Cut(HORIZON);
    }
    void Land(f32 back = 0, f32 high = 0) {
        ground.Add(FormBox(At(0, back - 200, high - 10), {400, 200, 10}, 0.1f)), ground.Cut(HORIZON);
    }
    void Rock(f32 x, f32 y, f32 wide, f32 high, f32 deep = 12) {
        if (high < 16) return ground.Add(FormEgg(At(x, y, -high * 0.25f), {wide, deep, high * 1.25f}), 6);
        for (u32 i = 0; i < 5; ++i) {  // crags
            const f32 share = (static_cast<f32>(i) - 2) / 2,
                      tall = high *
                             (1 - 0.42f * std::fabs(share) - 0.2f * HashShare(i, static_cast<u32>(high), 3));
            const f32 foot = x + wide * 0.62f * share, broad = wide * (0.42f + 0.12f * HashShare(i, 2, 5));
            const Coord3f top = At(foot - wide * 0.12f * share, y, tall);
            Form crag = FormBall(At(foot, y, tall * 0.4f), tall + broad);
            for (u32 side = 0; side < 5; ++side) {
                const f32 turn = 1.2566f * (static_cast<f32>(side) + HashShare(i, side, 7));
                crag =
                    FormBoth(crag, FormPlane(top, At(std::sin(turn) * tall, std::cos(turn) * tall, broad)));
            }
            ground.Add(crag, 1.5f);
        }
    }
    void Fir(f32 x, f32 y, f32 high, f32 base = 0) {
        for (const f32 k : {0.0f, 0.3f, 0.6f})
            trees.Add(FormLoft(
                At(x, y, base + high * (0.12f + k * 0.9f)), At(x, y, base + high * (0.55f + k * 0.75f)),
                VEC_FRONT,
                {{0, high * (0.24f - 0.2f * k), high * (0.24f - 0.2f * k), high * (0.24f - 0.2f * k)},
                 {high * 0.43f, 0.1f, 0.1f, 0.1f}},
                0.05f));
        wood.Add(FormCone(At(x, y, base - 2), At(x, y, base + high * 0.3f), 0.5f, 0.4f));
    }
    void Oak(f32 x, f32 y, f32 high, f32 base = 0) {
        for (u32 i = 0; i < 8; ++i)
            trees.Add(FormBall(At(x + high * 0.62f * (HashShare(i, 1, 3) - 0.5f),
                                  y + high * 0.3f * (HashShare(i, 4, 3) - 0.5f),
                                  base + high * (0.56f + 0.36f * HashShare(i, 2, 3))),
                               high * (0.15f + 0.07f * HashShare(i, 3, 3))),
                      1);
        wood.Add(FormCone(At(x, y, base - 2), At(x, y, base + high * 0.6f), 0.9f, 0.6f));
    }
    void Flag(f32 x, f32 y, f32 high, f32 base = 0) {
        wood.Add(FormCone(At(x, y, base), At(x, y, base + high), 0.4f, 0.3f));
        cloth.Add(FormBox(At(x - 3.6f, y, base + high - 2.4f), {3.4f, 0.3f, 2.2f}, 0.1f));
    }
    void Ship(f32 x, f32 y, f32 size) {
        const auto at = [=](f32 dx, f32 h) { return At(x + dx * size, y, h * size); };
        wood.Add(
            FormBoth(FormEgg(at(0, 4), {13 * size, 4 * size, 6.4f * size}), FormPlane(at(0, 3), VEC_UP)));
        wood.Add(FormCone(at(12, 3), at(15, 7), 0.9f * size, 0.5f * size), 1),
            wood.Add(FormCone(at(-11, 3), at(-13, 8), 1.2f * size, 0.9f * size), 1);
        for (const f32 mast : {-5.0f, 4.0f}) {
            wood.Add(FormCone(at(mast, 2), at(mast, 27), 0.45f * size, 0.3f * size));
            cloth.Add(FormBoth(
                FormShell(FormEgg(at(mast, 16) + At(0, -5 * size, 0), {11 * size, 7 * size, 14 * size}),
                          0.7f),
                FormBox(at(mast, 16) + At(0, 2 * size, 0), {4.4f * size, 3 * size, 8 * size}, 0.2f)));
        }
    }
    void Light(f32 x, f32 y, f32 high, f32 size = 1) {
        lamps.Add(FormBall(At(x, y, high), size)), lights.push_back(At(x, y, high));
    }
    void Stone(f32 x, f32 y, f32 wide, f32 high, f32 lean = 0) {
        blocks.Add(
            FormBox(At(x, y, high / 2 - 2), {wide, wide * 0.7f, high / 2 + 2}, wide * 0.4f, {0, lean, 0}));
    }
};

Paint Plaster(const Spot & s, const Paint & color, const Paint & lamp, Paint * shine) {
    const f32 h = -s.at.z, along = (std::fabs(s.normal.x) > 0.7f ? s.at.y : s.at.x) / 4.4f + 60,
              window = std::floor(along), storey = std::floor(h / 6.5f),
              x = std::fabs(along - window - 0.5f) * 4.4f, y = std::fabs(h - storey * 6.5f - 3.9f);
    const bool isWindow = x < 0.85f && y < 1.35f && std::fabs(s.normal.z) < 0.4f;
    if (isWindow &&
        HashShare(static_cast<u32>(window), static_cast<u32>(static_cast<i32>(storey) + 9), 4) > 0.35f)
        *shine = lamp;
    const f32 beam =
        std::max(Smooth(0.5f, 0.3f, std::fabs(h - storey * 6.5f)), Smooth(0.4f, 0.2f, std::fabs(x - 2.1f)));
    return isWindow ? Paint{0.06f, 0.05f, 0.05f} : Mix(Cloth(s, color), Leather(s, HIDE * 0.8f), beam);
}

void Look(const Scene & scene, std::vector<StillPart> * parts) {
    const Scene c = scene;  // what painters know of it
    const auto add = [&](const Solid & solid, const Painter & paint) {
        if (!solid.IsEmpty()) parts->push_back({solid, paint});
    };
    add(scene.walls, [c](const Spot & s) {
        Paint shine = {0, 0, 0, 0};
        const Paint under = Plaster(s, c.wall, c.lamp, &shine);
        return Coat{under, shine};
    });
    add(scene.roofs, [c](const Spot & s) {
        const f32 row = -s.at.z / 1.1f + 100, in = row - std::floor(row);
        return Coat{Cloth(s, c.roof) * (0.62f + 0.5f * in)};
    });
    add(scene.stones, [c](const Spot & s) { return Coat{Masonry(s, c.stone * 1.15f, 4)}; });
    add(scene.blocks, [c](const Spot & s) { return Coat{Rock(s, c.stone)}; });
    add(scene.ground, [c](const Spot & s) {
        const f32 flat = Smooth(0.55f, 0.85f, -s.normal.z + 0.3f * (Grain(s.at * 0.3f) - 0.5f));
        return Coat{Mix(Rock(s, c.rock), Cloth(s, c.grass * (0.75f + 0.5f * Grain(s.at * 0.2f))), flat)};
    });
    add(scene.trees, [c](const Spot & s) { return Coat{Cloth(s, c.tree) * (0.5f + Grain(s.at * 1.4f))}; });
    add(scene.wood, [](const Spot & s) { return Coat{Wood(s, WOOD * 0.9f, VEC_RIGHT)}; });
    add(scene.water, [c](const Spot & s) {
        const f32 wave = Smooth(0.52f, 0.8f, Noise({s.at.x * 0.22f, s.at.y * 0.9f, 2})),
                  far = Smooth(70, 0, s.at.y);
        return Coat{c.sea * 0.7f,
                    c.sea * (0.25f + 0.5f * far) + Paint{0.34f, 0.28f, 0.20f} * (wave * (0.3f + 0.7f * far))};
    });
    add(scene.lamps, [c](const Spot &) { return Coat{c.lamp * 0.2f, c.lamp * 1.1f}; });
    add(scene.cloth, [c](const Spot & s) { return Coat{Cloth(s, c.flag)}; });
}

// --- the places

void HollowQuay(Scene * s) {
    s->Sea(6), s->Land(0), s->Rock(34, -40, 34, 50), s->Rock(-2, -50, 34, 40);
    s->stones.Add(FormBox(At(24, 4, -2), {46, 5, 3}, 0.2f));
    s->House(36, -6, 6, 10), s->House(23, -8, 5, 14), s->House(11, -5, 5, 9), s->House(0, -9, 5, 13),
        s->House(-11, -6, 4.5f, 8);
    s->stones.Add(FormBox(At(-34, 12, -2), {10, 5, 4}, 0.2f));
    s->Tower(-34, 12, 4.4f, 32, true, 2), s->Light(-34, 15.6f, 32, 2.6f);
    s->Ship(-4, 34, 0.75f), s->House(50, -12, 5, 9), s->House(61, -8, 5, 11), s->House(30, -22, 6, 15),
        s->House(5, -21, 5, 16);
    for (u32 i = 0; i < 10; ++i)
        s->Fir(-18 - 7 * static_cast<f32>(i) + 4 * HashShare(i, 1, 6), -18 - 26 * HashShare(i, 2, 6),
               12 + 7 * HashShare(i, 3, 6));
}
void GannetMoor(Scene * s) {
    s->grass = {0.36f, 0.34f, 0.17f}, s->Land(150), s->Rock(-30, -40, 40, 12, 20),
    s->Rock(36, -50, 34, 18, 20);
    s->ground.Cut(FormBox(At(4, 40, 0), {11, 130, 5}, 3, {0, 0, -0.5f}), 4),
        s->water.Add(FormBox(At(4, 40, -3), {20, 130, 0.6f}, 0.1f, {0, 0, -0.5f}));
    s->stones.Add(
        FormBoth(FormPole(At(6, 14, -44), VEC_FRONT, 54), FormBox(At(6, 14, 2), {27, 4.5f, 9}, 0.3f)));
    for (const f32 x : {-2.5f, 14.5f}) s->stones.Cut(FormEgg(At(x, 14, -3), {6.4f, 20, 8.5f}));
    for (u32 i = 0; i < 9; ++i)
        s->stones.Add(
            FormBox(At(30 - 6 * static_cast<f32>(i), 18,
                       10.4f - 0.0095f * (24 - 6 * static_cast<f32>(i)) * (24 - 6 * static_cast<f32>(i))),
                    {1, 0.7f, 1.8f}, 0.1f));
    for (u32 i = 0; i < 9; ++i)
        s->Fir(44 - 10 * static_cast<f32>(i) + 5 * HashShare(i, 1, 1), -24 - 12 * HashShare(i, 2, 1),
               9 + 7 * HashShare(i, 3, 1));
    s->Oak(-36, 4, 25), s->Stone(42, 22, 2.4f, 11, 0.1f), s->Stone(-30, 40, 2, 7, -0.2f);
}
void SaltPans(Scene * s) {
    s->grass = {0.60f, 0.57f, 0.54f}, s->rock = {0.5f, 0.47f, 0.42f}, s->Land(150);
    for (u32 i = 0; i < 9; ++i)
        s->water.Add(FormBox(At(30 - 30 * static_cast<f32>(i % 3), -24 + 28 * static_cast<f32>(i / 3), 0.4f),
                             {12, 11, 0.8f}, 0.1f));
    for (const f32 x : {36.0f, 2.0f, -33.0f})
        s->Stone(x, 4, 2.6f, 17), s->Light(x, 4, 19, 2.2f),
            s->ground.Add(FormCone(At(x + 10, 14, -2), At(x + 10, 14, 5), 6, 0.5f), 1);
    s->lamp = {0.5f, 0.85f, 1.0f};
}
void Tent(Scene * s, f32 x, f32 y, f32 wide, f32 high) {
    s->cloth.Add(FormLoft(At(x, y, 0), At(x, y, high), VEC_FRONT,
                          {{0, wide, wide, wide},
                           {high * 0.45f, wide * 0.94f, wide * 0.94f, wide * 0.94f},
                           {high, 0.3f, 0.3f, 0.3f}},
                          0.02f));
    s->wood.Add(FormCone(At(x, y, high), At(x, y, high + 5), 0.4f, 0.3f));
}
void DealersYard(Scene * s) {
    s->grass = SAND, s->Land(150), s->flag = {0.42f, 0.16f, 0.44f}, s->Wall(-50, 50, -22, 10),
    s->Tower(32, -22, 4, 18), s->Tower(-32, -22, 4, 18);
    Tent(s, 0, 4, 13, 24), Tent(s, 27, 14, 8, 15), Tent(s, -28, 12, 8, 16), s->Light(12, 26, 5),
        s->Light(-12, 26, 5);
}
void GreyFerry(Scene * s) { s->flag = {0.62f, 0.64f, 0.66f}, s->Sea(-110), s->Ship(0, 0, 1.75f); }
void HeronWeir(Scene * s) {
    s->Sea(-20), s->roof = SAND * 0.7f, s->Land(-24);
    for (const Coord3f & at : {At(28, -4, 0), At(4, 4, 0), At(-22, -6, 0)}) {
        s->House(at.x, at.y, 7, 9, 8);
        for (const f32 x : {-5.5f, 0.0f, 5.5f})
            s->wood.Add(FormCone(At(at.x + x, at.y + 4, -4), At(at.x + x, at.y + 4, 8), 0.6f, 0.6f));
    }
    s->wood.Add(FormBox(At(2, 11, 6), {38, 1.5f, 0.6f}, 0.1f));
    for (u32 i = 0; i < 26; ++i)
        s->trees.Add(FormCone(
            At(44 - 90 * HashShare(i, 1, 2), 26 + 8 * HashShare(i, 3, 2), -2),
            At(44 - 90 * HashShare(i, 1, 2) + 1, 26 + 8 * HashShare(i, 3, 2), 6 + 5 * HashShare(i, 2, 2)),
            0.5f, 0.2f));
    s->tree = {0.44f, 0.46f, 0.20f};
}
void Breakwater(Scene * s) {
    s->Sea(-110), s->stones.Add(FormBox(At(18, 0, 3), {36, 6, 8}, 0.3f)),
        s->stones.Cut(FormEgg(At(-18, 2, 10), {10, 20, 9})),
        s->stones.Add(FormBox(At(-38, 0, 1), {12, 6, 7}, 0.3f, {0, 0.12f, 0}));
    for (u32 i = 0; i < 12; ++i)
        s->Rock(44 - 8 * static_cast<f32>(i), 10 + 4 * HashShare(i, 1, 1), 4 + 2 * HashShare(i, 2, 1), 4, 4);
    s->Tower(30, 0, 4.4f, 24, true, 8), s->Light(30, 4, 26, 1.6f), s->Flag(6, 0, 14, 10);
}
void DrownedChapel(Scene * s) {
    s->Sea(-110), s->roof = SLATE, s->stone = {0.40f, 0.45f, 0.42f}, s->House(14, 0, 14, 9, -4, 8),
                  s->stones.Add(FormBox(At(14, 0, 3), {14.4f, 8.4f, 6}, 0.1f));
    s->stones.Add(FormBox(At(-8, 0, 12), {6, 6, 20}, 0.2f)),
        s->stones.Cut(FormPole(At(-8, 0, 26), VEC_FRONT, 2.6f));
    s->roofs.Add(FormLoft(At(-8, 0, 32), At(-8, 0, 50), VEC_FRONT,
                          {{0, 6.6f, 6.6f, 6.6f, 0, 6}, {18, 0.2f, 0.2f, 0.2f, 0, 6}}, 0.01f));
    s->Rock(-36, 12, 8, 6, 6), s->Rock(38, 18, 6, 4, 5), s->lamp = {0.4f, 0.9f, 0.7f},
                                                         s->Light(-8, 1, 26, 1.5f);
}
void RopeYard(Scene * s) {
    s->grass = SAND * 0.9f, s->Land(150), s->House(30, -24, 12, 10), s->House(0, -28, 12, 13),
    s->House(-30, -24, 12, 10);
    for (const f32 x : {34.0f, -34.0f})
        s->wood.Add(FormCone(At(x, 12, 0), At(x, 12, 27), 1.4f, 1.1f)), s->Flag(x, 12, 34);
    for (const f32 h : {19.0f, 24.0f})
        for (u32 i = 0; i < 10; ++i) {
            const auto at = [=](f32 k) { return At(34 - 6.8f * k, 12, h - 9 + 0.36f * (k - 5) * (k - 5)); };
            s->wood.Add(FormCone(at(static_cast<f32>(i)), at(static_cast<f32>(i) + 1), 0.7f, 0.7f));
        }
}
void Arena(Scene * s, f32 wide, f32 high) {
    s->stones.Add(FormBoth(FormShell(FormPole({}, VEC_UP, wide), 5),
                           FormBox(At(0, 0, high / 2 - 3), {wide + 6, wide + 6, high / 2 + 3}, 0.1f)));
    for (u32 i = 0; i < 14; ++i) {
        const f32 a = static_cast<f32>(i) * 0.4488f;
        s->stones.Cut(
            FormEgg(At(wide * std::sin(a), wide * std::cos(a), high * 0.36f), {3, 3, high * 0.36f}));
        s->stones.Add(FormBox(At(wide * std::sin(a + 0.22f), wide * std::cos(a + 0.22f), high + 1),
                              {1.4f, 1.4f, 1.6f}, 0.1f));
    }
}
void TideturnYard(Scene * s) {
    s->Sea(46), s->Land(42), s->stone = SAND, Arena(s, 36, 15), s->Flag(36, 0, 17, 14),
                             s->Flag(-36, 0, 17, 14), s->Flag(0, -36, 15, 14);
}
void CrowStair(Scene * s) {
    s->rock = {0.34f, 0.32f, 0.33f}, s->Land(150), s->Rock(4, -12, 24, 34, 18), s->Rock(-20, -22, 20, 22, 18),
    s->Tower(4, -12, 4, 22, true, 24);
    for (u32 i = 0; i < 18; ++i) {
        const f32 k = static_cast<f32>(i);
        s->stones.Add(
            FormBox(At(-24 + 24 * std::sin(k * 0.19f), 24 - 1.9f * k, 1.75f * k - 1), {4, 2, 2}, 0.1f));
    }
}
void BrokenLamp(Scene * s) {
    s->Sea(-110), s->Rock(0, 0, 26, 11, 16), s->Rock(24, 8, 14, 6, 9), s->stone = {0.44f, 0.44f, 0.46f},
                                                                       s->Tower(0, 0, 6, 38, false, 8);
    s->stones.Cut(FormEgg(At(-6, 2, 47), {9, 12, 12}, {0, 0.4f, 0})), s->Stone(16, 10, 3, 10, 0.5f),
        s->Stone(-18, 9, 2.4f, 9, -0.8f);
}
void ThreeSisters(Scene * s) {
    s->Land(150), s->Rock(0, -8, 50, 8, 30), s->Stone(22, 0, 5, 34, 0.06f), s->Stone(0, -4, 6, 42, -0.04f),
        s->Stone(-22, 2, 4.4f, 29, 0.1f);
    s->stone = {0.46f, 0.47f, 0.44f};
}
void GullRoost(Scene * s) {
    s->Sea(-110), s->Rock(0, -4, 40, 14, 26), s->Rock(26, -14, 16, 24, 12),
        s->roof = SLATE, s->House(-2, 2, 15, 11, 13, 7), s->House(-24, 4, 6, 8, 9),
        s->Tower(14, -2, 4, 24, true, 13);
    s->wood.Add(FormBox(At(-10, 30, 0), {2, 12, 0.6f}, 0.1f)), s->Fir(-14, -10, 13, 12), s->Fir(30, 8, 11, 8),
        s->Flag(-2, 2, 12, 26);
}
void Sump(Scene * s) {
    s->rock = {0.26f, 0.26f, 0.29f}, s->grass = {0.20f, 0.24f, 0.18f}, s->Land(10),
    s->Rock(0, -16, 52, 52, 22);
    s->ground.Cut(FormEgg(At(0, 4, 2), {17, 26, 23}), 2), s->Sea(-18);
    for (const f32 x : {15.0f, -15.0f}) s->wood.Add(FormCone(At(x, 8, -3), At(x, 8, 21), 1.3f, 1.2f));
    s->wood.Add(FormCone(At(17, 8, 21), At(-17, 8, 21), 1.3f, 1.3f)), s->Light(0, 8, 15, 1.6f),
        s->wood.Add(FormCone(At(0, 8, 16), At(0, 8, 21), 0.2f, 0.2f));
}
void LanternCourt(Scene * s) {
    s->grass = {0.52f, 0.48f, 0.42f}, s->Land(150), s->stone = {0.66f, 0.62f, 0.55f},
    s->roof = {0.22f, 0.42f, 0.38f};
    s->stones.Add(FormBox(At(0, -12, 6), {26, 12, 9}, 0.2f)),
        s->roofs.Add(FormEgg(At(0, -12, 15), {14, 12, 15})), s->Tower(24, -8, 4, 27),
        s->Tower(-24, -8, 4, 27);
    for (u32 i = 0; i < 7; ++i) s->stones.Cut(FormEgg(At(-18 + 6 * static_cast<f32>(i), 1, 4), {1.9f, 4, 7}));
    for (const f32 x : {38.0f, 15.0f, -15.0f, -38.0f})
        s->wood.Add(FormCone(At(x, 18, 0), At(x, 18, 13), 0.7f, 0.5f)), s->Light(x, 18, 15, 2);
}
void AmberStair(Scene * s) {
    s->Sea(34), s->wall = {0.86f, 0.72f, 0.48f}, s->roof = {0.62f, 0.27f, 0.13f},
                s->stone = {0.80f, 0.60f, 0.34f}, s->grass = {0.52f, 0.46f, 0.22f},
                s->sea = {0.10f, 0.42f, 0.48f};
    for (u32 i = 0; i < 4; ++i) {
        const f32 k = static_cast<f32>(i), y = 26 - 15 * k, h = 5 * k;
        s->stones.Add(FormBox(At(0, y - 20, h - 8), {120, 26, 8.6f}, 0.2f));
        for (u32 n = 0; n < 12; ++n) {
            const f32 side = n % 2 ? 1.0f : -1.0f,
                      x = side * (13 + 12.5f * static_cast<f32>(n / 2) + 5 * HashShare(i, n, 2));
            if (HashShare(i, n, 4) > 0.26f)
                s->House(x, y - 3 - 3 * HashShare(i, n, 5), 3.6f + 1.9f * HashShare(i, n, 6),
                         6 + 6 * HashShare(i, n, 7), h, 4);
            else
                s->Oak(x, y - 2, 11, h);
        }
        for (u32 step = 0; step < 6; ++step)
            s->stones.Add(
                FormBox(At(0, y + 6 - static_cast<f32>(step) * 1.4f, h - 5 + 0.8f * static_cast<f32>(step)),
                        {6, 2, 1.2f}, 0.05f));
    }
    s->Tower(0, -36, 5, 15, true, 15);
}
void LongShip(Scene * s) {
    s->flag = {0.62f, 0.16f, 0.12f}, s->sea = {0.08f, 0.30f, 0.40f}, s->Sea(-110), s->Ship(6, 0, 1.5f),
    s->Ship(-36, -40, 0.6f);
}
void Ashgate(Scene * s) {
    s->grass = {0.34f, 0.32f, 0.30f}, s->stone = {0.38f, 0.36f, 0.38f}, s->roof = {0.16f, 0.15f, 0.18f},
    s->Land(150), s->Wall(-90, 90, -4, 18), s->Tower(15, 0, 7, 32), s->Tower(-15, 0, 7, 32);
    s->stones.Add(FormBox(At(0, -2, 12), {10, 5, 14}, 0.2f)),
        s->stones.Cut(FormLoft(At(0, 10, -6), At(0, 10, 15), VEC_FRONT,
                               {{0, 6, 20, 20}, {15, 6, 20, 20}, {21, 1, 20, 20}}, 0.1f));
    s->House(34, -20, 8, 20), s->House(-36, -22, 9, 22), s->House(54, -18, 7, 17), s->House(-56, -18, 7, 18),
        s->Tower(-46, -4, 5, 24), s->Tower(48, -4, 5, 24), s->Light(8.5f, 8, 10, 1.3f),
        s->Light(-8.5f, 8, 10, 1.3f), s->Flag(0, -2, 14, 26);
}
void Millrace(Scene * s) {
    s->Land(12), s->Sea(14), s->House(14, 0, 13, 15, 0, 8), s->House(-28, -14, 8, 9), s->Oak(40, -12, 20),
        s->Oak(-42, -6, 16);
    const Coord3f hub = At(-4, 13, 7);
    s->wood.Add(FormBoth(FormShell(FormPole(hub, VEC_FRONT, 11), 1.6f), FormBox(hub, {13, 2, 13}, 0.1f)));
    for (u32 i = 0; i < 6; ++i) {
        const f32 a = static_cast<f32>(i) * 0.5236f;
        s->wood.Add(FormCone(hub + At(11.6f * std::sin(a), 0, 11.6f * std::cos(a)),
                             hub - At(11.6f * std::sin(a), 0, 11.6f * std::cos(a)), 0.7f, 0.7f));
    }
}
void HighTarn(Scene * s) {
    s->grass = {0.86f, 0.90f, 0.96f}, s->rock = {0.40f, 0.43f, 0.48f}, s->sea = {0.10f, 0.18f, 0.26f},
    s->roof = {0.80f, 0.84f, 0.92f}, s->tree = {0.12f, 0.18f, 0.18f}, s->flag = {0.18f, 0.30f, 0.62f};
    s->Land(14), s->Sea(16), s->Rock(36, -40, 30, 40), s->Rock(-34, -44, 34, 48), s->Wall(-24, 24, 4, 11),
        s->Tower(24, 2, 5, 17), s->Tower(-24, 2, 5, 17),
        s->stones.Add(FormBox(At(0, -8, 10), {12, 8, 13}, 0.2f));
    s->Flag(0, -8, 17, 22);
    for (u32 i = 0; i < 14; ++i)
        s->Fir((i % 2 ? 1.0f : -1.0f) * (34 + 34 * HashShare(i, 1, 6)), 4 - 26 * HashShare(i, 2, 6),
               12 + 7 * HashShare(i, 3, 6));
}
void ReedmarchField(Scene * s) {
    s->grass = {0.40f, 0.42f, 0.18f}, s->tree = {0.50f, 0.50f, 0.22f}, s->Land(150),
    s->water.Add(FormEgg(At(10, 20, 0), {24, 12, 1.6f}));
    for (u32 i = 0; i < 60; ++i) {
        const f32 x = 48 - 96 * HashShare(i, 1, 5), y = 44 - 66 * HashShare(i, 2, 5);
        s->trees.Add(FormCone(At(x, y, -1), At(x + 1, y, 5 + 5 * HashShare(i, 3, 5)), 0.5f, 0.25f));
    }
    s->Flag(30, -6, 30), s->Flag(-20, -6, 30), Tent(s, 36, -18, 8, 15), Tent(s, -30, -18, 8, 15);
}
void SalternFort(Scene * s) {
    s->grass = {0.66f, 0.62f, 0.56f}, s->Land(150), s->House(8, -14, 12, 13), s->House(-18, -10, 8, 10),
    s->Tower(30, -12, 4, 28, false);
    for (f32 x = -44; x < 46; x += 3.2f)
        if (std::fabs(x) > 7)
            s->wood.Add(FormCone(At(x, 10, -2), At(x, 10, 12), 1.7f, 1.3f)),
                s->wood.Add(FormCone(At(x, 10, 12), At(x, 10, 15.5f), 1.3f, 0.1f));
    for (const f32 x : {8.0f, -8.0f})
        s->wood.Add(FormBox(At(x, 10, 10), {2, 2, 13}, 0.2f)), s->Light(x, 13, 18, 1.4f);
    s->wood.Add(FormBox(At(0, 10, 22), {11, 2, 1.6f}, 0.2f));
}
void LongDyke(Scene * s) {
    s->Sea(20),
        s->ground.Add(FormLoft(At(54, 0, 0), At(-54, 0, 0), VEC_UP, {{0, 18, 9, 9}, {108, 18, 9, 9}}, 0.1f)),
        s->Land(-24, -4);
    s->stones.Add(
        FormLoft(At(-20, -4, 6), At(-20, -4, 28), VEC_FRONT, {{0, 7, 7, 7}, {22, 4.6f, 4.6f, 4.6f}}, 0.01f)),
        s->roofs.Add(FormCone(At(-20, -4, 28), At(-20, -4, 34), 5, 0.6f));
    for (u32 i = 0; i < 4; ++i) {  // the sails of its mill
        const f32 a = 0.4f + static_cast<f32>(i) * 1.5708f;
        s->cloth.Add(
            FormBox(At(-20 + 11 * std::sin(a), 4, 28 + 11 * std::cos(a)), {1.9f, 0.3f, 8}, 0.1f, {0, -a, 0}));
        s->wood.Add(
            FormCone(At(-20, 3.4f, 28), At(-20 + 19 * std::sin(a), 3.4f, 28 + 19 * std::cos(a)), 0.5f, 0.4f));
    }
    s->flag = LINEN * 1.2f, s->House(22, -6, 7, 8, 7), s->Oak(40, -8, 14, 6);
}
void HollowCrown(Scene * s) {
    s->Land(150), s->Rock(0, -6, 46, 12, 28), s->stone = {0.52f, 0.48f, 0.42f};
    for (u32 i = 0; i < 11; ++i) {
        const f32 a = static_cast<f32>(i) * 0.5712f, high = i % 3 == 1 ? 15.0f : 27.0f;
        s->stones.Add(FormLoft(At(26 * std::sin(a), -4 + 15 * std::cos(a), 5),
                               At(26 * std::sin(a), -4 + 15 * std::cos(a), 10 + high), VEC_FRONT,
                               {{0, 3, 3, 3}, {high + 5, 2.2f, 2.2f, 2.2f}}, 0.01f));
    }
    s->lamp = {0.75f, 0.5f, 1.0f}, s->Light(0, -4, 19, 4);
}
void SedgeFells(Scene * s) {
    s->grass = {0.52f, 0.42f, 0.22f}, s->Land(150), s->Rock(30, -30, 40, 26, 20),
    s->Rock(-34, -24, 36, 18, 18), s->Rock(0, 10, 34, 6, 20);
    for (u32 i = 0; i < 6; ++i)
        s->Stone(40 - 15 * static_cast<f32>(i), 24 - 5 * static_cast<f32>(i), 2.2f, 13 - static_cast<f32>(i),
                 0.12f * static_cast<f32>(i % 3) - 0.1f);
    s->Oak(-34, 6, 18, 4), s->tree = {0.34f, 0.26f, 0.12f};
}
void CinderRing(Scene * s) {
    s->grass = {0.20f, 0.18f, 0.18f}, s->rock = {0.24f, 0.20f, 0.20f}, s->stone = {0.28f, 0.25f, 0.25f},
    s->Land(150), s->lamp = {1.0f, 0.38f, 0.10f};
    s->lamps.Add(FormRing(At(0, 4, 0.6f), VEC_UP, 31, 1.2f));
    for (u32 i = 0; i < 12; ++i) {
        const f32 a = static_cast<f32>(i) * 0.5236f;
        s->Stone(38 * std::sin(a), 4 + 38 * std::cos(a), 2.4f, 10 + 8 * HashShare(i, 1, 8),
                 0.2f * std::sin(a));
    }
    s->lamps.Add(FormCone(At(0, 4, 0), At(1, 4, 14), 4, 0.3f)),
        s->lamps.Add(FormCone(At(4, 5, 0), At(5, 5, 9), 2.6f, 0.2f), 1);
}

constexpr Paint DUSK = Hex(0x27405E), AMBER_SKY = Hex(0xE0A870);
const struct Place {
    u32 map;
    void (*build)(Scene *);
    Paint sky, horizon, land;
    f32 hills;
} PLACES[] = {
    {5, HollowQuay, DUSK, AMBER_SKY, Hex(0x2B4430), 0.8f},
    {6, GannetMoor, Hex(0x4A7196), Hex(0xE6D9B0), Hex(0x4A4A2A), 0.5f},
    {7, SaltPans, Hex(0x54708C), Hex(0xF0E0D0), Hex(0x7A7470), 0.4f},
    {20, GreyFerry, Hex(0x5A6E80), Hex(0xD0D4D0), Hex(0x5A686C), 0.3f},
    {21, HeronWeir, Hex(0x3A5A60), Hex(0xE8D8A0), Hex(0x2C4430), 0.5f},
    {22, Breakwater, Hex(0x1E3648), Hex(0x9AB0B4), Hex(0x2A3A40), 0.4f},
    {23, DrownedChapel, Hex(0x1A2E38), Hex(0x7CA89C), Hex(0x1C3430), 0.5f},
    {24, RopeYard, Hex(0x4A6A90), Hex(0xF0D8A8), Hex(0x5A5038), 0.4f},
    {25, TideturnYard, Hex(0x3A2A4A), Hex(0xE89868), Hex(0x4A3838), 0.5f},
    {26, CrowStair, Hex(0x2A3040), Hex(0xA8A0A0), Hex(0x2A2A30), 1.3f},
    {27, BrokenLamp, Hex(0x141C2A), Hex(0x5C7080), Hex(0x182028), 0.4f},
    {28, ThreeSisters, Hex(0x4A2E50), Hex(0xF0A878), Hex(0x3A3428), 0.5f},
    {29, GullRoost, Hex(0x5C86A8), Hex(0xF0E2C0), Hex(0x50604A), 0.4f},
    {30, Sump, Hex(0x20282C), Hex(0x788880), Hex(0x202824), 0.6f},
    {31, LanternCourt, Hex(0x16204A), Hex(0xC88A80), Hex(0x2A2A3C), 0.5f},
    {40, AmberStair, Hex(0x3A78B4), Hex(0xFFE0A8), Hex(0x8A6A3C), 0.6f},
    {41, LongShip, Hex(0x3A6A9C), Hex(0xF4D8B0), Hex(0x4A6470), 0.3f},
    {42, Ashgate, Hex(0x3A3438), Hex(0xC88868), Hex(0x342C2E), 0.9f},
    {43, Millrace, Hex(0x4A80A8), Hex(0xE8E4C0), Hex(0x3E5A34), 0.6f},
    {44, HighTarn, Hex(0x6A88A8), Hex(0xE0E8EE), Hex(0x66747E), 1.5f},
    {45, ReedmarchField, Hex(0x6A7E70), Hex(0xE8E0A0), Hex(0x4A5230), 0.3f},
    {46, SalternFort, Hex(0x6E7E8E), Hex(0xF0DCC8), Hex(0x6A6258), 0.5f},
    {47, LongDyke, Hex(0x4A6A8C), Hex(0xE4DCC8), Hex(0x4A5A48), 0.2f},
    {48, HollowCrown, Hex(0x2A1E48), Hex(0xB080A0), Hex(0x2E2838), 0.8f},
    {49, SedgeFells, Hex(0x5A7690), Hex(0xECC890), Hex(0x5A4A2C), 1.0f},
    {50, CinderRing, Hex(0x2A1418), Hex(0xC8603A), Hex(0x2A1A1A), 0.9f},
    {823, DealersYard, Hex(0x2A3A6A), Hex(0xF0B890), Hex(0x4A4038), 0.4f},
};

}  // namespace

std::vector<u32> SightsList() {
    std::vector<u32> maps;
    for (const auto & place : PLACES) maps.push_back(place.map);
    return maps;
}

Sight SightPaint(u32 map, u32 width, u32 height, f32 wide) {
    const auto & place = *std::ranges::find(PLACES, map, &Place::map);
    Scene scene;
    place.build(&scene);
    // Hills are rough, plains are not.
    scene.ground.Swell([](const Coord3f & p) {
        const f32 cleft = std::fabs(Noise(p * 0.13f) - 0.5f) + 0.5f * std::fabs(Noise(p * 0.31f) - 0.5f);
        return (3 * (Grain(p * 0.08f) - 0.5f) + 3.5f * (cleft - 0.22f)) * Smooth(1, 12, -p.z);
    });
    scene.trees.Swell([](const Coord3f & p) { return 1.5f * (Grain(p * 0.45f) - 0.5f); });
    scene.blocks.Swell([](const Coord3f & p) { return 0.9f * (Grain(p * 0.25f) - 0.5f); });
    std::vector<StillPart> parts;
    Look(scene, &parts);
    const f32 high = static_cast<f32>(height);
    const StillView view = {.at = {static_cast<f32>(width) / 2, 0.727f * high},
                            .unit = 0.01055f * high,
                            .turn = TURN,
                            .behind = place.horizon * 0.6f,
                            .above = 16,
                            .reach = 150,
                            .fine = 2,
                            .wide = wide,
                            .haze = {place.horizon.r, place.horizon.g, place.horizon.b, 0.62f}};
    Sight sight = {place.sky, place.horizon, place.land, place.hills, StillPaint(width, height, parts, view),
                   {},        scene.lamp};
    for (const Coord3f & light : scene.lights) sight.lights.push_back(StillPoint(view, light));
    return sight;
}

void SightsRun(const std::vector<std::function<void()>> & jobs) { ModelMakeAll(jobs); }
