#include "sandbox/content/pregame/figures.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/still.h"
#include "sandbox/builder/model/stuff.h"

namespace {

constexpr Paint SHADE = {0.05f, 0.045f, 0.05f}, FACE = {0.62f, 0.43f, 0.32f}, EMBER = {1.0f, 0.45f, 0.12f};

// People are 72 units high, as in the world; what they hold stands to the right on the picture, at x below 0: the name
// lies on the left.
struct Figure {
    std::vector<StillPart> parts;

    void Add(const Solid & solid, const Painter & paint) { parts.push_back({solid, paint}); }
    void Add(const Form & form, const Painter & paint) {
        Solid solid;
        solid.Add(form);
        Add(solid, paint);
    }
};

Painter Of(Paint (*stuff)(const Spot &, const Paint &), const Paint & color) {
    return [=](const Spot & s) { return Coat{stuff(s, color)}; };
}
Painter OfWood(const Paint & color) {
    return [=](const Spot & s) { return Coat{Wood(s, color, VEC_UP)}; };
}
Painter Shining(const Paint & color, f32 strength = 1) {
    return [=](const Spot & s) {
        const f32 light = strength * (0.45f + 0.55f * std::fabs(s.normal.y));
        return Coat{color * 0.3f, color * light};
    };
}

// From the shoulders down to the hem, with folds below the belt and a border.
void AddGown(Figure * f, const Paint & color, const Paint & border, f32 hem, f32 wide) {
    Solid gown;
    gown.Add(FormLoft(At(0, 0, hem), At(0, 0, 60), VEC_FRONT,
                      {{0, wide, wide * 0.72f, wide * 0.72f},
                       {(42 - hem) * 0.6f, Mix(wide, 6.2f, 0.55f), 5.4f, 5.6f},
                       {43 - hem, 5.7f, 4.2f, 4.2f},
                       {52 - hem, 7.6f, 4.9f, 4.6f},
                       {57 - hem, 7.2f, 3.9f, 4.0f},
                       {60 - hem, 3.2f, 2.8f, 2.8f}},
                      0.12f));
    gown.Swell([=](const Coord3f & p) {
        const f32 turn = std::atan2(p.x, p.y), h = -p.z;
        return 1.5f * (std::fabs(std::sin(turn * 4.5f + 0.5f * std::sin(h * 0.09f + turn * 3))) - 0.6f) *
                   Smooth(42, hem + 8, h) +
               0.35f * (std::fabs(std::sin(p.x * 0.8f + h * 0.5f)) - 0.6f) * Band(h, 44, 56, 2);
    });
    f->Add(gown, [=](const Spot & s) {
        const f32 h = -s.at.z, belt = Band(h, 41.6f, 43.8f), front = Smooth(1.9f, 1.5f, std::fabs(s.at.x)),
                  trim = std::max({Band(h, hem + 1, hem + 3.2f), Band(h, hem + 4.2f, hem + 4.8f),
                                   Band(std::fabs(s.at.x), 1.5f, 2.1f, 0.15f) * (s.normal.y > 0 ? 1 : 0)});
        Paint paint = Mix(Cloth(s, color), Cloth(s, color * 0.62f), front);
        paint = Mix(paint, Cloth(s, border), trim);
        return Coat{Mix(paint, Leather(s, DARK_HIDE), belt)};
    });
}

void AddLegs(Figure * f, const Paint & boots) {
    for (const f32 side : {1.0f, -1.0f}) {
        Solid leg;
        leg.Add(FormCone(At(3.6f * side, 0, 32), At(4.6f * side, 0.4f, 17), 3.6f, 2.5f));
        leg.Add(FormCone(At(4.6f * side, 0.4f, 17), At(5 * side, 0, 4), 2.5f, 1.9f), 0.5f);
        leg.Add(FormEgg(At(5.3f * side, 2.2f, 1.1f), {2.0f, 4.4f, 1.9f}), 0.8f);
        leg.Add(FormEgg(At(4.5f * side, 1.2f, 18.2f), {2.7f, 2.6f, 2.6f}), 0.2f);
        leg.Add(FormCone(At(4.7f * side, 0.2f, 13.5f), At(4.8f * side, 0.1f, 11.5f), 2.9f, 2.4f), 0.1f);
        leg.Keep(FormPlane({}, {0, 0, 1}));
        f->Add(leg, [=](const Spot & s) {
            const f32 h = -s.at.z;
            return Coat{Mix(Leather(s, boots), Metal(s, GOLD),
                            std::max(Band(h, 15.2f, 16.0f), Band(h, 20.2f, 21.0f)))};
        });
    }
}

// side: 1 his right arm, at the left of the picture.
void AddArm(Figure * f, f32 side, const Coord3f & elbow, const Coord3f & hand, f32 sleeve,
            const Painter & paint, const Painter & glove) {
    const Coord3f wrist = Mix(elbow, hand, 0.84f), way = Unit(wrist - elbow);
    const f32 length = Length(wrist - elbow);
    Solid arm;
    arm.Add(FormCone(At(6.6f * side, 0, 55.2f), elbow, 2.6f, 2.0f));
    arm.Add(FormLoft(elbow, wrist, VEC_UP,
                     {{0, 2.0f, 2.0f, 2.0f}, {length, sleeve * 0.9f, sleeve * 0.8f, sleeve * 1.25f}}, 0.05f),
            0.8f);
    if (sleeve > 2.2f)
        arm.Swell([=](const Coord3f & p) {
            return 0.3f * (std::fabs(std::sin(MathDot3(p - elbow, way) * 0.9f)) - 0.6f);
        });
    f->Add(arm, [=](const Spot & s) {
        const f32 far = MathDot3(s.at - elbow, way) / length;
        return MathDot3(s.normal, way) > 0.8f && far > 0.9f ? Coat{SHADE} : paint(s);
    });
    Solid fist;
    fist.Add(FormEgg(hand, {1.6f, 1.7f, 1.9f}));
    fist.Add(FormCone(wrist, hand, 1.15f, 1.3f), 0.4f);
    fist.Swell([=](const Coord3f & p) {
        return 0.14f * std::sin((p.z - hand.z) * 4.2f) * (p.y > hand.y ? 1.0f : 0.0f);
    });
    f->Add(fist, glove);
}

// A cloak over the back, open in front.
void AddCloak(Figure * f, const Paint & color, f32 hem) {
    Solid cloak;
    cloak.Add(FormBoth(
        FormLoft(At(0, 0, hem), At(0, 0, 59), VEC_FRONT,
                 {{0, 12.6f, 7, 7.5f}, {30, 10.2f, 6, 6.4f}, {52 - hem, 9.2f, 5, 5}, {59 - hem, 4, 3, 3.4f}},
                 0.05f),
        FormPlane(At(0, -1.2f, 0), VEC_FRONT)));
    cloak.Swell(
        [=](const Coord3f & p) { return 0.6f * std::sin(std::atan2(p.x, -p.y) * 9) * Smooth(54, 20, -p.z); });
    f->Add(cloak, Of(Cloth, color));
}

void AddFace(Figure * f, const Paint & skin) {  // deep in the shade of what is above it
    Solid face;
    face.Add(FormEgg(At(0, 0.4f, 65), {3.3f, 3.9f, 4.6f}));
    face.Add(FormCone(At(0, 4.1f, 65.8f), At(0, 4.9f, 64.2f), 0.35f, 0.6f), 0.5f);
    f->Add(face, [=](const Spot & s) {
        const f32 h = -s.at.z, x = std::fabs(s.at.x);
        const f32 eye = Smooth(1, 0.6f, std::hypot((x - 1.45f) / 1.0f, (h - 65.9f) / 0.55f)),
                  brow = Smooth(0.35f, 0.1f, std::fabs(h - 67 + 0.12f * x)) * Band(x, 0.6f, 2.4f),
                  mouth = Smooth(0.3f, 0.1f, std::fabs(h - 62.5f)) * Smooth(1.6f, 1.1f, x);
        return Coat{Mix(skin * Light(s), SHADE, std::max({eye, brow * 0.8f, mouth * 0.6f}))};
    });
}

void AddHood(Figure * f, const Paint & color, const Paint & border, f32 peak = 0) {
    Solid hood;
    hood.Add(FormEgg(At(0, -0.6f, 65.6f), {4.9f, 5.4f, 6.6f}));
    hood.Add(FormEgg(At(0, -0.4f, 58.6f), {7.6f, 5.4f, 3.4f}), 2.5f);
    if (peak > 0) hood.Add(FormCone(At(0, -1, 69), At(0, -2.6f, 71 + peak), 2.6f, 0.5f), 3);
    hood.Cut(FormEgg(At(0, 5.4f, 64.8f), {3.5f, 5.6f, 4.9f}), 0.5f);
    f->Add(hood, [=](const Spot & s) {
        const f32 rim = std::hypot(s.at.x / 3.5f, (-s.at.z - 64.8f) / 4.9f);
        const bool isInside = s.normal.y < 0.2f && rim < 1 && s.at.y > 0;
        return Coat{isInside ? SHADE
                             : Mix(Cloth(s, color), Cloth(s, border),
                                   s.at.y > 0 ? Band(rim, 0.8f, 1.22f, 0.06f) : 0)};
    });
}

// --- one by one

void Shieldsworn(Figure * f) {
    AddCloak(f, {0.46f, 0.10f, 0.08f}, 8);
    AddLegs(f, STEEL * 0.8f);
    AddGown(f, {0.62f, 0.45f, 0.16f}, GOLD, 24, 8);
    Solid helm;
    helm.Add(FormLoft(
        At(0, 0.3f, 58.5f), At(0, 0.3f, 72.5f), VEC_FRONT,
        {{0, 4.0f, 4.4f, 4.2f}, {7, 4.5f, 5.0f, 4.6f}, {11, 4.0f, 4.4f, 4.2f}, {14, 1.2f, 1.4f, 1.4f}},
        0.3f));
    helm.Add(FormBox(At(0, 4.6f, 65), {0.45f, 1.0f, 6}, 0.3f), 0.4f);
    f->Add(helm, [](const Spot & s) {
        const f32 h = -s.at.z, x = std::fabs(s.at.x);
        const bool isSlit =
            s.normal.y > 0.2f &&
            ((Band(h, 66, 67.1f, 0.05f) > 0.5f && x > 0.6f && x < 3.9f) ||
             (h > 60.5f && h < 64 && x > 1.2f && x < 3 && std::fmod(h + x * 0.7f, 1.3f) < 0.45f));
        return Coat{isSlit                                     ? SHADE
                    : x < 0.6f || Band(h, 67.6f, 68.7f) > 0.5f ? Metal(s, GOLD * 1.15f)
                                                               : Metal(s, STEEL * 1.1f)};
    });
    Solid plume;
    for (u32 i = 0; i < 6; ++i) {
        const f32 a = 0.5f * static_cast<f32>(i);
        plume.Add(FormEgg(At(0, 1.5f - 2.2f * static_cast<f32>(i), 73.4f + 3.4f * std::sin(a + 0.5f)),
                          {1.3f, 2.2f, 2.6f}),
                  1.2f);
    }
    f->Add(plume, Of(Cloth, {0.68f, 0.13f, 0.10f}));
    for (const f32 side : {1.0f, -1.0f}) {
        Solid shoulder;
        shoulder.Add(FormEgg(At(8.1f * side, 0, 56), {3.6f, 4, 3.2f}, {0, -0.4f * side, 0}));
        shoulder.Add(FormEgg(At(9 * side, 0, 53), {3, 3.6f, 2.6f}, {0, -0.5f * side, 0}), 0.1f);
        f->Add(shoulder, Of(Metal, STEEL));
    }
    AddArm(f, 1, At(10.2f, 1, 46), At(6.5f, 6, 40), 2, Of(Metal, STEEL * 0.9f), Of(Metal, STEEL));
    AddArm(f, -1, At(-10.4f, 1, 46), At(-10.2f, 6, 45), 2, Of(Metal, STEEL * 0.9f), Of(Metal, STEEL));
    // The shield before him, the sword upright
    const Coord3f boss = At(3.4f, 9.5f, 33);
    Solid shield;
    shield.Add(
        FormBoth(FormEgg(boss + At(0, -9, 0), {15, 11, 19}),
                 FormLoft(boss + At(0, 0, -16), boss + At(0, 0, 11), VEC_FRONT,
                          {{0, 0.6f, 9, 9}, {8, 6.6f, 9, 9}, {18, 9.2f, 9, 9}, {27, 9.4f, 9, 9}}, 0.01f)));
    shield.Cut(FormEgg(boss + At(0, -10.4f, 0), {15, 11, 19}));
    f->Add(shield, [=](const Spot & s) {
        const f32 x = std::fabs(s.at.x - boss.x), h = -s.at.z + boss.z,
                  wide = h > 2 ? 9.3f : 9.3f * std::pow(Clamp((h + 16) / 18), 0.62f);
        const f32 rim = std::max(Smooth(wide - 1.5f, wide - 1.2f, x), Smooth(9.6f, 9.9f, h));
        const f32 tower = (x < 2.6f && h > -7 && h < 4.6f) || (x < 3.8f && h >= 4.6f && h < 7.4f &&
                                                               (h < 6 || std::fmod(x + 0.65f, 2.6f) < 1.3f))
                              ? 1.0f
                              : 0.0f;
        return Coat{
            Mix(Mix(Cloth(s, {0.50f, 0.09f, 0.08f}), Metal(s, GOLD * 1.2f), tower), Metal(s, STEEL), rim)};
    });
    Solid blade;
    blade.Add(FormLoft(
        At(-10.2f, 7, 49), At(-10.2f, 7, 86), VEC_FRONT,
        {{0, 1.5f, 0.5f, 0.5f, 0, 1.4f}, {30, 1.2f, 0.4f, 0.4f, 0, 1.4f}, {37, 0.1f, 0.1f, 0.1f, 0, 1.4f}},
        0.1f));
    f->Add(blade, [](const Spot & s) { return Coat{Metal(s, STEEL * (s.at.x < -10.2f ? 1.5f : 1.0f))}; });
    Solid hilt;
    hilt.Add(FormCone(At(-14.2f, 7, 48.8f), At(-6.2f, 7, 48.8f), 0.7f, 0.7f));
    hilt.Add(FormCone(At(-10.2f, 7, 48), At(-10.2f, 7, 41), 0.6f, 0.6f)),
        hilt.Add(FormBall(At(-10.2f, 7, 40.4f), 1.2f));
    f->Add(hilt, Of(Metal, GOLD * 1.1f));
}

void Thornwalker(Figure * f) {
    const Paint green = {0.20f, 0.33f, 0.15f};
    AddCloak(f, green * 0.8f, 10);
    AddLegs(f, HIDE);
    AddGown(f, {0.34f, 0.30f, 0.17f}, {0.52f, 0.46f, 0.24f}, 25, 8);
    AddFace(f, FACE);
    AddHood(f, green, {0.44f, 0.50f, 0.22f}, 1.5f);
    for (u32 i = 0; i < 4; ++i) {  // arrows over his shoulder
        const f32 k = static_cast<f32>(i);
        f->Add(FormCone(At(5 + k * 0.9f, -5, 58), At(8.2f + k * 1.5f, -5, 74 - k), 0.3f, 0.3f), OfWood(WOOD));
        f->Add(FormBox(At(7.9f + k * 1.5f, -5, 72.6f - k), {0.9f, 0.3f, 2.2f}, 0.1f, {0, -0.2f, 0}),
               Of(Cloth, LINEN * 1.2f));
    }
    AddArm(f, 1, At(10, -1, 45), At(7.6f, 5, 37), 2, Of(Cloth, green * 1.1f), Of(Leather, HIDE * 1.3f));
    AddArm(f, -1, At(-9.6f, 2, 46), At(-9.4f, 8, 44), 2, Of(Cloth, green * 1.1f), Of(Leather, HIDE * 1.3f));
    Solid bow;
    const Coord3f limb[] = {At(-9.6f, 8, 44), At(-10.6f, 8, 52), At(-10.4f, 8, 63),
                            At(-8, 8, 74),    At(-5.2f, 8, 81),  At(-5.4f, 8, 84)};
    for (u32 i = 0; i < 5; ++i)
        for (const f32 side : {1.0f, -1.0f}) {
            const auto place = [&](const Coord3f & p) { return At(p.x, p.y, 44 + side * (-p.z - 44)); };
            const f32 k = static_cast<f32>(i);
            bow.Add(FormCone(place(limb[i]), place(limb[i + 1]), 1.15f - 0.14f * k, 1.0f - 0.14f * k), 0.3f);
        }
    f->Add(bow, [](const Spot & s) {
        const f32 away = std::fabs(-s.at.z - 44);
        return Coat{Mix(Wood(s, Mix(WOOD, HIDE, 0.3f) * 1.4f, VEC_UP),
                        away < 4 ? Leather(s, DARK_HIDE) : Metal(s, GOLD * 1.2f),
                        std::max(Smooth(4, 3.6f, away), Band(away, 19, 20.4f)))};
    });
    f->Add(FormCone(At(-5.3f, 8, 5), At(-5.3f, 8, 83), 0.16f, 0.16f), Of(Cloth, LINEN * 1.5f));
}

void Lampbearer(Figure * f) {
    AddGown(f, {0.52f, 0.57f, 0.66f}, GOLD * 1.1f, 1, 11);
    AddFace(f, FACE * 1.15f);
    AddHood(f, {0.54f, 0.59f, 0.68f}, GOLD * 1.1f);
    AddArm(f, 1, At(9.8f, 1, 45), At(4, 7.4f, 42), 3.1f, Of(Cloth, {0.54f, 0.58f, 0.66f}), Of(Leather, FACE));
    AddArm(f, -1, At(-10.4f, 2, 48), At(-9.6f, 7.6f, 52), 3.0f, Of(Cloth, {0.54f, 0.58f, 0.66f}),
           Of(Leather, FACE));
    Solid staff;
    staff.Add(FormCone(At(-9.8f, 8, 0), At(-9.8f, 8, 84), 0.7f, 0.6f));
    for (u32 i = 0; i < 5; ++i) {  // its crook
        const f32 a = 0.75f * static_cast<f32>(i), b = a + 0.75f;
        staff.Add(FormCone(At(-6.2f - 3.6f * std::cos(a), 8, 84 + 3.6f * std::sin(a)),
                           At(-6.2f - 3.6f * std::cos(b), 8, 84 + 3.6f * std::sin(b)), 0.6f, 0.6f),
                  0.2f);
    }
    f->Add(staff, OfWood(WOOD * 1.1f));
    Solid lamp;
    lamp.Add(FormCone(At(-2.6f, 8, 81), At(-2.6f, 8, 83.4f), 0.25f, 0.25f));
    lamp.Add(FormLoft(At(-2.6f, 8, 78.4f), At(-2.6f, 8, 81.6f), VEC_FRONT,
                      {{0, 3.2f, 3.2f, 3.2f}, {3.2f, 0.5f, 0.5f, 0.5f}}, 0.05f));
    lamp.Add(FormBox(At(-2.6f, 8, 71.4f), {2.6f, 2.6f, 0.6f}, 0.3f));
    for (const f32 x : {-2.2f, 2.2f})
        lamp.Add(FormCone(At(-2.6f + x, 9.6f, 71.6f), At(-2.6f + x, 9.6f, 78.6f), 0.32f, 0.32f));
    f->Add(lamp, Of(Metal, GOLD * 1.2f));
    f->Add(FormEgg(At(-2.6f, 8, 74.8f), {2.0f, 2.0f, 3.2f}), Shining({1.0f, 0.84f, 0.50f}, 1.1f));
}

void Ashreader(Figure * f) {
    const Paint ash = {0.24f, 0.27f, 0.25f};
    AddGown(f, ash, {0.50f, 0.56f, 0.42f}, 1, 10.5f);
    AddFace(f, {0.44f, 0.40f, 0.36f});
    AddHood(f, ash * 0.85f, {0.50f, 0.56f, 0.42f});
    for (const f32 side : {1.0f, -1.0f}) {  // horns of a ram
        Solid horn;
        for (u32 i = 0; i < 7; ++i) {
            const auto at = [&](f32 k) {
                return At(side * (4 + 4.4f * std::sin(k * 0.62f)), 1 + 0.45f * k,
                          68.4f + 3.4f * std::cos(k * 0.62f) - 0.3f * k);
            };
            const f32 k = static_cast<f32>(i);
            horn.Add(FormCone(at(k), at(k + 1), 1.7f - 0.2f * k, 1.5f - 0.2f * k), 0.2f);
        }
        f->Add(horn, [](const Spot & s) {
            return Coat{Leather(s, {0.66f, 0.58f, 0.46f}) *
                        (0.75f + 0.25f * std::sin(s.at.z * 6 + s.at.x * 5))};
        });
        AddArm(f, side, At(10 * side, 2, 45), At(3.8f * side, 10, 42), 3.2f, Of(Cloth, ash * 1.1f),
               Of(Leather, {0.44f, 0.40f, 0.36f}));
    }
    Solid bowl;
    bowl.Add(FormEgg(At(0, 11, 45), {6.2f, 5.6f, 4.8f}));
    bowl.Cut(FormPlane(At(0, 0, 45), {0, 0, 1})), bowl.Cut(FormEgg(At(0, 11, 46), {5.4f, 4.8f, 4.4f}));
    bowl.Cut(FormPlane(At(0, 0, 45.5f), {0, 0, 1}));
    Solid dish;
    dish.Add(FormBoth(FormEgg(At(0, 11, 45), {6.6f, 5.8f, 5}), FormPlane(At(0, 0, 45), VEC_UP)));
    f->Add(dish, [](const Spot & s) {
        return Coat{Metal(s, {0.42f, 0.36f, 0.30f}), EMBER * (0.35f * Smooth(41, 45, -s.at.z))};
    });
    Solid fire;
    for (u32 i = 0; i < 7; ++i) {
        const f32 k = static_cast<f32>(i), x = 1.35f * (k - 3),
                  high = 7 + 9 * std::cos((k - 3) * 0.42f) * (0.7f + 0.3f * HashShare(i, 1, 3));
        fire.Add(FormCone(At(x, 11, 45), At(x * 0.55f + 1.1f * std::sin(k * 2), 11, 45 + high), 1.5f, 0.15f),
                 0.9f);
    }
    f->Add(fire, [](const Spot & s) {
        const f32 h = Clamp((-s.at.z - 45) / 16);
        return Coat{{0.1f, 0.03f, 0}, Mix(Paint{1.0f, 0.82f, 0.36f}, Paint{0.95f, 0.30f, 0.06f}, h)};
    });
}

void Mirrorwright(Figure * f) {
    const Paint violet = {0.36f, 0.17f, 0.42f};
    AddGown(f, violet, {0.76f, 0.74f, 0.84f}, 1, 11);
    AddHood(f, violet * 0.75f, {0.76f, 0.74f, 0.84f}, 3.5f);
    Solid mask;
    mask.Add(FormEgg(At(0, 0.9f, 64.8f), {3.5f, 4.2f, 5}));
    f->Add(mask, [](const Spot & s) {
        const f32 h = -s.at.z, x = std::fabs(s.at.x),
                  eye = Smooth(1, 0.8f, std::hypot((x - 1.5f) / 1.05f, (h - 65.8f - 0.25f * x) / 0.5f));
        return Coat{Mix(Metal(s, {0.86f, 0.88f, 0.96f}), SHADE, eye)};
    });
    AddArm(f, 1, At(10, 1, 45), At(5.5f, 7.5f, 41), 3.2f, Of(Cloth, violet * 1.1f), Of(Leather, FACE));
    AddArm(f, -1, At(-10.2f, 2, 46), At(-8.6f, 8.6f, 48), 3.1f, Of(Cloth, violet * 1.1f), Of(Leather, FACE));
    const Coord3f middle = At(-8.4f, 9.4f, 63);
    Solid frame;
    frame.Add(
        FormBoth(FormShell(FormEgg(middle, {5.8f, 30, 8.4f}), 1.5f), FormBox(middle, {9, 0.8f, 12}, 0.4f)));
    frame.Add(FormCone(At(-8.4f, 9.4f, 54.4f), At(-8.6f, 9.2f, 43), 0.8f, 0.7f), 0.5f);
    for (u32 i = 0; i < 7; ++i) {
        const f32 a = (static_cast<f32>(i) - 3) * 0.5f;
        frame.Add(FormCone(middle + At(6 * std::sin(a), 0, 8.6f * std::cos(a)),
                           middle + At(7.4f * std::sin(a), 0, 11 * std::cos(a)), 0.6f, 0.15f),
                  0.3f);
    }
    f->Add(frame, Of(Metal, GOLD * 1.15f));
    f->Add(FormBoth(FormEgg(middle, {5.6f, 30, 8.2f}), FormBox(middle, {9, 0.3f, 12}, 0.1f)),
           [=](const Spot & s) {
               const f32 x = s.at.x - middle.x, h = -s.at.z + middle.z,
                         streak = Smooth(1.6f, 0, std::fabs(h * 0.8f + x - 2)) +
                                  0.6f * Smooth(0.7f, 0, std::fabs(h * 0.8f + x + 2.4f));
               return Coat{{0.10f, 0.10f, 0.20f},
                           Mix(Paint{0.24f, 0.16f, 0.42f}, Paint{0.62f, 0.70f, 0.95f}, Smooth(-8, 8, h)) *
                                   0.8f +
                               Paint{0.4f, 0.4f, 0.4f} * streak};
           });
}

void Stormcaller(Figure * f) {
    const Paint red = {0.50f, 0.15f, 0.11f};
    AddGown(f, red, GOLD * 1.1f, 1, 11);
    AddFace(f, FACE * 0.9f);
    Solid hair;
    hair.Add(FormEgg(At(0, -1.4f, 66), {4.1f, 4.2f, 5.2f})),
        hair.Cut(FormEgg(At(0, 5, 63.6f), {3.6f, 5, 4.8f}), 0.5f);
    f->Add(hair, Of(Cloth, {0.16f, 0.11f, 0.09f}));
    Solid crown;  // a circlet with high points
    crown.Add(FormBoth(FormShell(FormEgg(At(0, 0, 68.6f), {4.3f, 4.8f, 30}), 0.7f),
                       FormBox(At(0, 0, 69), {8, 8, 0.9f}, 0.2f)));
    for (u32 i = 0; i < 9; ++i) {
        const f32 a = (static_cast<f32>(i) - 4) * 0.42f;
        crown.Add(FormCone(At(4.3f * std::sin(a), 4.8f * std::cos(a), 69),
                           At(5.4f * std::sin(a), 5.6f * std::cos(a),
                              75 - 0.9f * std::fabs(static_cast<f32>(i) - 4)),
                           0.7f, 0.12f),
                  0.2f);
    }
    f->Add(crown, Of(Metal, GOLD * 1.25f));
    const Coord3f hands[] = {At(9.6f, 6, 62), At(-9.6f, 6, 62)};
    for (const f32 side : {1.0f, -1.0f})
        AddArm(f, side, At(11.4f * side, 3, 49), hands[side < 0], 3, Of(Cloth, red * 1.15f),
               Of(Leather, FACE));
    Solid bolt;  // from one hand to the other, and up into the clouds
    const auto strike = [&](Coord3f from, const Coord3f & to, u32 seed, f32 wide) {
        constexpr u32 STEPS = 7;
        for (u32 i = 1; i <= STEPS; ++i) {
            const f32 share = static_cast<f32>(i) / STEPS, off = i < STEPS ? 5 : 0;
            const Coord3f next = Mix(hands[seed % 2], to, share) + At(off * (HashShare(i, seed, 1) - 0.5f), 0,
                                                                      off * (HashShare(i, seed, 2) - 0.5f));
            bolt.Add(FormCone(from, next, wide, wide * 0.9f)), from = next;
        }
    };
    strike(hands[0], At(2, 6, 92), 4, 0.45f), strike(hands[1], At(-3, 6, 94), 7, 0.5f),
        strike(hands[1], At(-12, 6, 88), 9, 0.3f);
    f->Add(bolt, Shining({0.80f, 0.90f, 1.0f}, 1.3f));
}

void Duskblade(Figure * f) {
    const Paint night = {0.20f, 0.19f, 0.24f};
    AddLegs(f, night * 0.8f);
    AddGown(f, night, {0.46f, 0.12f, 0.14f}, 26, 7.6f);
    AddFace(f, FACE);
    AddHood(f, night * 0.9f, {0.46f, 0.12f, 0.14f});
    f->Add(FormEgg(At(0, 0.7f, 62), {3.6f, 4.5f, 3.2f}), Of(Cloth, {0.46f, 0.12f, 0.14f}));
    for (const f32 side : {1.0f, -1.0f}) {
        const Coord3f hand = At(5.4f * side, 9, 42 + side), way = Unit(At(-0.62f * side, 0, 1));
        AddArm(f, side, At(10.4f * side, 2, 45), hand, 2, Of(Leather, DARK_HIDE * 1.4f), Of(Leather, HIDE));
        Solid blade;
        blade.Add(FormLoft(hand + way * 2.4f, hand + way * 25, VEC_FRONT,
                           {{0, 1.5f, 0.4f, 0.4f, 0, 1.4f},
                            {15, 1.2f, 0.35f, 0.35f, 0, 1.4f},
                            {22.6f, 0.1f, 0.1f, 0.1f, 0, 1.4f}},
                           0.1f));
        f->Add(blade, Of(Metal, STEEL * 1.3f));
        const Coord3f across = Unit(Cross(way, VEC_FRONT));
        f->Add(FormCone(hand + way * 2.2f - across * 2.6f, hand + way * 2.2f + across * 2.6f, 0.6f, 0.6f),
               Of(Metal, GOLD));
    }
}

void Spiritcaller(Figure * f) {
    const Paint teal = {0.13f, 0.36f, 0.38f};
    AddGown(f, teal, {0.74f, 0.66f, 0.46f}, 1, 10.5f);
    AddFace(f, FACE * 0.9f);
    f->Add(FormBoth(FormEgg(At(0, 0.2f, 65.6f), {3.8f, 4.3f, 5.2f}), FormPlane(At(0, 0, 66), {0, 0, 1})),
           Of(Cloth, {0.62f, 0.16f, 0.12f}));
    for (u32 i = 0; i < 9; ++i) {  // feathers
        const f32 a = (static_cast<f32>(i) - 4) * 0.33f,
                  high = 12 - 0.5f * std::fabs(static_cast<f32>(i) - 4);
        const Coord3f from = At(3.4f * std::sin(a), 1, 67 + 3 * std::cos(a)),
                      to = from + At(high * std::sin(a), -1, high * std::cos(a));
        f->Add(FormLoft(from, to, VEC_FRONT,
                        {{0, 0.4f, 0.2f, 0.2f}, {high * 0.6f, 1.5f, 0.25f, 0.25f}, {high, 0.2f, 0.1f, 0.1f}},
                        0.1f),
               [=](const Spot & s) {
                   return Coat{Mix(Cloth(s, LINEN * 1.3f), Cloth(s, {0.10f, 0.32f, 0.34f}),
                                   Smooth(high * 0.55f, high * 0.7f, Length(s.at - from)))};
               });
    }
    for (const f32 side : {1.0f, -1.0f})
        AddArm(f, side, At(10 * side, 2, 45), At(4.6f * side, 9, 40), 3.2f, Of(Cloth, teal * 1.15f),
               Of(Leather, FACE * 0.9f));
    Solid urn;
    urn.Add(FormLoft(At(0, 10, 34), At(0, 10, 48), VEC_FRONT,
                     {{0, 2.4f, 2.4f, 2.4f}, {7, 5, 5, 5}, {11.5f, 2.4f, 2.4f, 2.4f}, {14, 3.2f, 3.2f, 3.2f}},
                     0.1f));
    f->Add(urn, [](const Spot & s) {
        return Coat{Mix(Leather(s, {0.50f, 0.34f, 0.22f}), Leather(s, SHADE * 2),
                        Band(std::fabs(std::fmod(-s.at.z, 3.5f) - 1.7f), 0, 0.5f))};
    });
    Solid spirit;
    for (u32 i = 0; i < 12; ++i) {
        const f32 k = static_cast<f32>(i), a = k * 0.55f;
        spirit.Add(FormCone(At(-7 * std::sin(a) * k / 12, 10, 48 + 3 * k),
                            At(-7 * std::sin(a + 0.55f) * (k + 1) / 12, 10, 51 + 3 * k), 0.6f + 0.10f * k,
                            0.7f + 0.10f * k),
                   0.8f);
    }
    f->Add(spirit, Shining({0.35f, 0.85f, 0.80f}, 0.8f));
}

void Bannerling(Figure * f) {
    AddCloak(f, {0.16f, 0.20f, 0.40f}, 8);
    AddLegs(f, GOLD * 0.8f);
    AddGown(f, {0.60f, 0.44f, 0.16f}, {0.16f, 0.20f, 0.40f}, 26, 8);
    AddFace(f, FACE);
    Solid helm;
    helm.Add(FormEgg(At(0, 0, 66), {4.4f, 5.1f, 6.2f})),
        helm.Add(FormCone(At(0, -3.6f, 62), At(0, -4.4f, 58.6f), 2, 2.6f), 1);
    helm.Cut(FormEgg(At(0, 6, 63), {2.6f, 5, 4.4f}), 0.2f),
        helm.Cut(FormBox(At(0, 5, 66), {3.2f, 3, 0.9f}, 0.4f), 0.2f);
    f->Add(helm, Of(Metal, GOLD * 1.2f));
    Solid crest;  // a brush from ear to ear
    crest.Add(FormBoth(
        FormShell(FormPole(At(0, 0, 66), VEC_FRONT, 8.3f), 4),
        FormBoth(FormBox(At(0, -0.4f, 72), {12, 1.1f, 8}, 0.4f), FormPlane(At(0, 0, 67), {0, 0, 1}))));
    f->Add(crest, [](const Spot & s) {
        return Coat{Cloth(s, {0.20f, 0.26f, 0.56f}) *
                    (0.8f + 0.3f * std::sin(std::atan2(s.at.x, -s.at.z - 66) * 40))};
    });
    AddArm(f, 1, At(10.4f, 0, 45), At(9, 5, 35), 2, Of(Metal, GOLD * 0.9f), Of(Leather, HIDE * 1.2f));
    AddArm(f, -1, At(-10.4f, 2, 47), At(-10.2f, 7, 50), 2, Of(Metal, GOLD * 0.9f), Of(Leather, HIDE * 1.2f));
    f->Add(FormCone(At(-10.4f, 7.4f, 0), At(-10.4f, 7.4f, 86), 0.65f, 0.6f), OfWood(WOOD));
    Solid tip;
    tip.Add(FormLoft(At(-10.4f, 7.4f, 84), At(-10.4f, 7.4f, 95), VEC_FRONT,
                     {{0, 0.7f, 0.5f, 0.5f}, {3, 1.9f, 0.4f, 0.4f, 0, 1.4f}, {11, 0.1f, 0.1f, 0.1f}}, 0.1f));
    f->Add(tip, Of(Metal, STEEL * 1.3f));
    Solid flag;
    flag.Add(FormBox(At(1.4f, -9, 80), {11, 0.35f, 9}, 0.2f));
    flag.Swell([](const Coord3f & p) { return 0.2f * std::sin(p.x * 0.9f); });
    f->Add(flag, [](const Spot & s) {
        const f32 x = s.at.x - 1.4f, h = -s.at.z - 80, far = std::hypot(x, h), turn = std::atan2(x, h),
                  wave = 0.72f + 0.28f * std::sin(x * 0.8f + 0.6f);
        const f32 sun = std::max(Smooth(2.6f, 2.4f, far),
                                 Band(far, 3.1f, 4.0f + 1.6f * std::fabs(std::sin(turn * 4)), 0.1f));
        return Coat{Mix(Cloth(s, {0.20f, 0.26f, 0.56f}), Cloth(s, GOLD * 1.4f),
                        std::max({sun, Smooth(8, 8.2f, std::fabs(h)), Smooth(10, 10.2f, std::fabs(x))})) *
                    wave};
    });
}

void Reedkeeper(Figure * f) {
    const Paint marsh = {0.26f, 0.36f, 0.44f};
    AddGown(f, marsh, {0.62f, 0.56f, 0.36f}, 4, 10);
    AddFace(f, FACE * 0.85f);
    Solid hat;
    hat.Add(FormLoft(At(0, 0, 67.4f), At(0, -0.6f, 77), VEC_FRONT,
                     {{0, 11, 10.5f, 10.5f}, {3.4f, 6.4f, 6, 6}, {9.6f, 0.5f, 0.5f, 0.5f}}, 0.04f));
    f->Add(hat, [](const Spot & s) {
        const f32 ring = Length({s.at.x, s.at.y, 0}), turn = std::atan2(s.at.x, s.at.y);
        return Coat{s.normal.z > 0 ? SHADE * 2
                                   : Cloth(s, {0.66f, 0.55f, 0.32f}) *
                                         (0.80f + 0.16f * std::sin(turn * 40) + 0.12f * std::sin(ring * 5))};
    });
    AddArm(f, 1, At(10.2f, 1, 46), At(3.5f, 8.6f, 40), 2.8f, Of(Cloth, marsh * 1.1f),
           Of(Leather, FACE * 0.85f));
    AddArm(f, -1, At(-10.4f, 2, 47), At(-8.6f, 8.6f, 49), 2.8f, Of(Cloth, marsh * 1.1f),
           Of(Leather, FACE * 0.85f));
    f->Add(FormCone(At(12, 8.6f, 2), At(-10.8f, 9, 84), 0.7f, 0.7f), OfWood(WOOD * 1.1f));
    Solid blade;
    for (u32 i = 0; i < 8; ++i) {
        const auto at = [](f32 t) { return At(-10.8f + 23 * t, 9, 84 + 7 * std::sin(t * 2.2f) - 6 * t * t); };
        const f32 t0 = static_cast<f32>(i) / 8, t1 = t0 + 0.125f;
        blade.Add(FormBoth(FormCone(at(t0), at(t1), 2.4f - 2.2f * t0, 2.4f - 2.2f * t1),
                           FormBox(At(0, 9, 84), {16, 0.35f, 14}, 0.1f)),
                  0.05f);
    }
    f->Add(blade, Of(Metal, STEEL * 1.3f));
}

constexpr void (*FIGURES[])(Figure *) = {Shieldsworn, Thornwalker, Lampbearer,   Ashreader,  Mirrorwright,
                                         Stormcaller, Duskblade,   Spiritcaller, Bannerling, Reedkeeper};

}  // namespace

static std::vector<Picture> PaintAll(const std::vector<u32> & who, u32 width, u32 height,
                                     const std::vector<StillView> & views) {
    std::vector<Picture> pictures(who.size());
    std::vector<std::function<void()>> jobs;
    for (usize i = 0; i < who.size(); ++i)
        jobs.push_back([&, i] {
            Figure figure;
            FIGURES[who[i]](&figure);
            pictures[i] = StillPaint(width, height, figure.parts, views[i]);
        });
    ModelMakeAll(jobs);
    return pictures;
}

constexpr Paint EVENING = {0.75f, 0.62f, 0.46f};

std::vector<Picture> FiguresPaint() {
    std::vector<u32> all;
    for (u32 i = 0; i < std::size(FIGURES); ++i) all.push_back(i);
    return PaintAll(all, 128, 512, std::vector<StillView>(all.size(), {{68, 492}, 4.4f, 10, EVENING}));
}

std::vector<Picture> DuelPaint() {
    constexpr f32 UNIT = 2.35f;
    return PaintAll({0, 6}, 256, 256, {{{70, 214}, UNIT, -42, EVENING}, {{186, 214}, UNIT, 42, EVENING}});
}
