#include "sandbox/content/people/clothes.h"
#include <algorithm>

namespace {

constexpr Color GLOW = {1.0f, 0.84f, 0.46f}, EMBER = {0.95f, 0.42f, 0.12f};
constexpr Color CREAM = {0.80f, 0.74f, 0.62f}, SLATE = {0.30f, 0.36f, 0.45f}, MAIL = {0.40f, 0.42f, 0.46f};

// A robe with a lantern on a hook on each shoulder
void Lanterns(const Wearer & w, Garment * g) {
    g->lining = CREAM;
    ClothesCoat(w, ROBE, 3, g);
    const f32 neck = w.Neck(), small = w.IsWoman() ? 0.88f : 1;
    const auto at = [=](f32 x, f32 y, f32 h) { return At(x * small, y * small, neck + h * small); };
    const auto gold = [](const SurfacePoint & s) { return LayerColors{Metal(s, GOLD)}; };
    const Coord3f hook[] = {at(4.6f, -3.4f, -2.2f), at(6.4f, -5.6f, 4.2f), at(8.8f, -5.4f, 7.8f),
                            at(11.2f, -4.8f, 7.4f)};
    for (u32 i = 0; i < 3; ++i)
        g->Attach(SdfRoundCone(hook[i], hook[i + 1], 0.42f, 0.36f), 0.1f, BONE_CHEST, gold);
    const Coord3f middle = at(11.2f, -4.8f, 3.4f);
    g->Attach(SdfBox(middle, Coord3f{1.35f, 1.35f, 2.0f} * small, 0.4f), 0, BONE_CHEST,
              [=](const SurfacePoint & s) {
                  const Coord3f q =
                      (Coord3f{std::fabs(s.position.x), s.position.y, s.position.z} - middle) * (1 / small);
                  const f32 pane = SmoothStep(0.95f, 0.8f, std::min(std::fabs(q.x), std::fabs(q.y))) *
                                   SmoothStep(1.7f, 1.5f, std::fabs(q.z));
                  return LayerColors{Mix(Metal(s, GOLD * 0.8f), GLOW * (1 - 0.12f * std::fabs(q.z)), pane)};
              });
    g->Attach(
        SdfRoundCone(middle + At(0, 0, 2.2f * small), middle + At(0, 0, 4.0f * small), 1.5f * small, 0.25f),
        0, BONE_CHEST, gold);
}

// Grey except for a dyed strip down the front and the sleeves below the elbows
LayerColors Ashen(const SurfacePoint & s, const LayerColors & dyed, f32 arm) {
    const f32 left = arm > -0.2f        ? SmoothStep(0.95f, 1.05f, arm)
                     : s.position.y > 0 ? SmoothStep(2.7f, 2.6f, std::fabs(s.position.x))
                                        : 0;
    LayerColors colors = dyed;
    colors.base = Mix(Cloth(s, ASH * 0.72f), dyed.base, std::max(left, 1 - dyed.overlay.a));
    colors.overlay.a *= left;
    return colors;
}

// A heavy cowl with its hood on the back, and a ragged shawl down to the breast
void Ashes(const Wearer & w, Garment * g) {
    ClothesCoat(w, ROBE, 3, g);
    const f32 neck = w.Neck(), small = w.IsWoman() ? 0.86f : 1;
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x);
        const f32 edge = neck - 10.5f + 0.55f * x + 1.3f * std::fabs(std::sin(x * 2.1f + s.position.y));
        return h > edge && w.Arm(s.position) < 0.35f
                   ? LayerColors{Mix(Cloth(s, ASH), EMBER * 0.9f, SmoothStep(edge + 0.9f, edge + 0.2f, h))}
                   : Ashen(s, before(s), w.Arm(s.position));
    };
    const auto ash = [](const SurfacePoint & s) { return LayerColors{Cloth(s, ASH)}; };
    g->Attach(SdfTorus(At(0, -0.9f, neck - 0.3f), Normalize(At(0, 0.35f, 1)), 4.6f * small, 1.55f * small),
              0.8f, BONE_CHEST, ash);
    g->Attach(
        SdfEllipsoid(At(0, -5.0f * small, neck - 4.2f), Coord3f{4.9f, 1.8f, 5.2f} * small, {0.25f, 0, 0}),
        1.2f, BONE_CHEST, ash);
}

// A long coat, open in front of the legs, with silver lines on dark cloth and a fan-shaped collar
void Mirrors(const Wearer & w, Garment * g) {
    ClothesCoat(w, LEATHER, 19, g);
    const f32 neck = w.Neck(), hip = w.Hip(), waist = w.Waist(), small = w.IsWoman() ? 0.86f : 1;
    g->softness = 1.6f;
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position);
        const f32 slit = 0.5f + 0.13f * std::max(0.0f, hip + 2 - h);
        LayerColors colors = before(s);
        if (arm > 0.39f) {
            colors = {Cloth(s, NIGHT), Cloth(s, DYE * 0.9f)};
            colors.overlay.a =
                1 - std::max(SmoothBand(arm, 0.39f, 0.46f, 0.01f), SmoothStep(1.7f, 1.72f, arm));
            colors.base =
                Mix(colors.base, Metal(s, SILVER),
                    std::max(SmoothBand(arm, 0.43f, 0.46f, 0.01f), SmoothBand(arm, 1.7f, 1.74f, 0.01f)));
        } else if (arm > -0.25f) {
            colors = {Mix(Cloth(s, NIGHT), Metal(s, SILVER), SmoothBand(arm, 0.3f, 0.36f, 0.01f))};
        } else if (h < waist - 1.3f) {
            const f32 rim = std::max(s.position.y > 0 ? SmoothBand(x, slit, slit + 0.5f, 0.06f) : 0,
                                     SmoothBand(h, hip - 14.4f, hip - 13.8f, 0.06f));
            const f32 open = s.position.y > 0 ? SmoothStep(slit + 0.05f, slit - 0.05f, x) : 0;
            colors = {Mix(Cloth(s, NIGHT), Metal(s, SILVER), rim * (1 - open)), Cloth(s, DYE)};
            colors.overlay.a = 1 - std::max({open, rim, SmoothStep(hip - 13.9f, hip - 14.1f, h)});
        }
        return colors;
    };
    const Sdf fan =
        SdfIntersect(SdfShell(SdfLoft(At(0, -0.8f, neck - 2.0f), At(0, -3.4f, neck + 7.2f), VEC_FRONT,
                                      {{0, 3.6f * small, 3.4f, 3.4f},
                                       {4, 5.4f * small, 3.6f, 3.8f},
                                       {10, 8.4f * small, 4.6f, 4.6f}},
                                      0.1f),
                              0.7f),
                     SdfIntersect(SdfPlane(At(0, -0.6f, 0), Normalize(At(0, 1, -0.25f))),
                                  SdfSlab(neck - 1.5f, neck + 6.4f)));
    g->Attach(fan, 0.2f, BONE_CHEST, [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position),
                  rib = std::fabs(std::fmod(std::atan2(s.position.x, -s.position.y - 1) * 9 + 60, 2.0f) - 1);
        Color over = Cloth(s, DYE);
        over.a = SmoothStep(neck + 5.6f, neck + 5.4f, h) * SmoothStep(0.18f, 0.3f, rib);
        return LayerColors{Metal(s, SILVER), over};
    });
}

void Storms(const Wearer & w, Garment * g) {  // with wing-shaped shoulders
    g->lining = SLATE;
    ClothesCoat(w, ROBE, 3, g);
    const Coord3f shoulder = w.at[BONE_ARM_R];
    const f32 neck = w.Neck(), small = w.IsWoman() ? 0.86f : 1;
    if (w.IsWoman())  // men have a mantle there
        g->paint = [=, before = g->paint](const SurfacePoint & s) {
            const f32 yoke =
                std::min(Wearer::Height(s.position) - neck + 3.5f + 0.35f * std::fabs(s.position.x),
                         (0.40f - w.Arm(s.position)) * 8);
            return yoke < 0 || w.Neckline().distance(s.position) < 0.42f
                       ? before(s)
                       : LayerColors{
                             Mix(Cloth(s, SLATE), Cloth(s, GOLD * 1.1f), SmoothStep(0.4f, 0.3f, yoke))};
        };
    for (u32 i = 0; i < 5; ++i) {
        const f32 turn = 0.1f + 0.28f * static_cast<f32>(i),
                  reach = (10.5f - 0.9f * static_cast<f32>(i)) * small;
        const Coord3f root = shoulder + At(-1.8f + 0.45f * static_cast<f32>(i), -1.0f, 0.6f),
                      tip = root + At(std::sin(turn) * reach, -0.35f * reach, std::cos(turn) * reach);
        g->Attach(
            SdfRoundCone(root, tip, 0.95f * small, 0.3f), 0.2f, BONE_COLLAR_R, [=](const SurfacePoint & s) {
                const f32 out =
                    Length(Coord3f{std::fabs(s.position.x), s.position.y, s.position.z} - root) / reach;
                return LayerColors{Mix(Cloth(s, SKY) * (1.1f - 0.3f * SmoothBand(out, 0.55f, 0.75f, 0.05f)),
                                       Metal(s, GOLD), SmoothStep(0.84f, 0.88f, out))};
            });
    }
}

// The area of a cape over shoulders and upper arms that ends in tufts
f32 Cape(const Wearer & w, const Coord3f & p, f32 low, f32 tuft) {  // positive on the cape
    const f32 x = std::fabs(p.x), end = tuft * std::fabs(std::sin(x * 2.6f + p.y * 2.2f));
    return std::min(Wearer::Height(p) - (w.Neck() - low + 0.3f * x + end), (0.72f - w.Arm(p)) * 8 - end);
}

void Reeds(const Wearer & w, Garment * g) {  // a cape of straw
    g->isClosed = true;
    ClothesCoat(w, LEATHER, 8.5f, g);
    const auto cape = [=](const Coord3f & p) { return Cape(w, p, 11.5f, 0.9f); };
    g->model.Displace([=](const Coord3f & p) {
        const f32 on = cape(p);
        return SmoothStep(-0.1f, 0.1f, on) * (1.5f - 0.09f * std::min(on, 10.0f));
    });
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 on = cape(s.position);
        if (on < 0) return before(s);
        const f32 blade = 0.5f + 0.5f * std::sin(std::atan2(s.position.y, std::fabs(s.position.x)) * 52 +
                                                 s.position.z * 0.4f);
        const f32 cord = SmoothBand(on, 3.9f, 4.4f, 0.06f) + SmoothBand(on, 7.9f, 8.4f, 0.06f);
        return LayerColors{
            Mix(Cloth(s, STRAW) * (0.62f + 0.5f * blade), Cloth(s, HIDE), std::min(cord, 1.0f))};
    };
}

// Plates over a knee-length surcoat in two colours, and a banner over each shoulder
void Banners(const Wearer & w, Garment * g) {
    constexpr f32 SKIRT = 19;
    ClothesCoat(w, PLATE, SKIRT, g);
    const f32 neck = w.Neck(), waist = w.Waist(), hip = w.Hip(), small = w.IsWoman() ? 0.86f : 1;
    g->softness = 1.6f;
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position);
        if (arm > 0.5f)
            return LayerColors{
                Cloth(s, LINEN * (1.15f - 0.25f * SmoothBand(std::fmod(arm * 8, 1.0f), 0, 0.2f)))};
        if (arm > -1 || h > neck - 1.5f || std::fabs(h - waist + 0.45f) < 0.85f) return before(s);
        const f32 row = std::fmod(h - 0.75f * x + 90, 9.0f),
                  hem = SmoothStep(hip - SKIRT + 3.3f, hip - SKIRT + 3.1f, h);
        const f32 light = SmoothBand(row, 0, 3.6f, 0.06f), edge = SmoothBand(row, 3.6f, 4.1f, 0.05f);
        LayerColors colors = {Mix(Cloth(s, LINEN * 1.25f), Cloth(s, GOLD * 1.1f), std::max(edge, hem)),
                              Cloth(s, DYE)};
        colors.overlay.a = 1 - std::max({light, edge, hem});
        return colors;
    };
    const Coord3f foot = At(4.3f * small, -4.2f, neck - 3),
                  top = At(7.8f * small, -8.4f, neck + 17);  // above a cape
    g->Attach(SdfRoundCone(foot, top, 0.5f, 0.42f), 0.1f, BONE_CHEST, [](const SurfacePoint & s) {
        return LayerColors{Mix(Cloth(s, WOOD * 0.7f), Metal(s, GOLD), 0.3f)};
    });
    const Coord3f end = Mix(foot, top, 0.80f), out = At(2.9f, -0.2f, 0);
    g->Attach(SdfIntersect(SdfBox(end + out, {2.9f, 0.3f, 5.0f}, 0.1f, {-0.1f, 0.11f, 0}),
                           SdfPlane(end + out + At(0, 0, -3.6f), Normalize(At(0.75f, 0, -1)))),
              0.05f, BONE_CHEST, [=](const SurfacePoint & s) {
                  Color over = Cloth(s, DYE);
                  over.a = 1 - SmoothBand(std::fabs(s.position.x), end.x + 2.2f, end.x + 3.6f, 0.08f);
                  return LayerColors{Cloth(s, LINEN * 1.2f), over};
              });
}

// A dark jacket with crossed straps, and a scarf wound twice with its end on the back
void Scarves(const Wearer & w, Garment * g) {
    g->isClosed = true;
    ClothesCoat(w, LEATHER, 5, g);
    const f32 neck = w.Neck(), waist = w.Waist(), small = w.IsWoman() ? 0.84f : 1;
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position);
        if (arm > 0.39f) {  // wrapped sleeves
            const f32 turn = std::fabs(std::fmod(arm * 11 + 0.3f * s.position.y, 1.0f) - 0.5f);
            return LayerColors{Cloth(s, NIGHT * (0.9f + 0.5f * turn))};
        }
        if (h < waist + 0.6f) return before(s);
        const f32 strap = SmoothBand(h - waist - 1 - 1.05f * x, -0.8f, 0.8f, 0.08f) * (arm < -0.25f ? 1 : 0);
        const f32 ring = SmoothStep(1.1f, 1.0f, std::hypot(x, h - waist - 1)) * (s.position.y > 0 ? 1 : 0);
        const f32 stitch = SmoothBand(std::fmod(h + 0.5f * x + 40, 2.6f), 0, 0.16f, 0.05f);
        return LayerColors{Mix(Mix(Leather(s, NIGHT * 1.15f) * (1 - 0.4f * stitch), Leather(s, HIDE), strap),
                               Metal(s, SILVER), ring)};
    };
    const auto wool = [=](const SurfacePoint & s) {
        const f32 rib = 0.86f + 0.14f * std::sin(Wearer::Height(s.position) * 5 + s.position.x * 1.5f);
        return LayerColors{{}, Cloth(s, DYE) * rib};
    };
    const Coord3f axis = Normalize(At(0, 0.28f, 1));
    g->Attach(SdfTorus(At(0, -0.5f, neck - 0.6f), axis, 3.9f * small, 1.45f * small), 0.3f, BONE_CHEST, wool);
    g->Attach(SdfTorus(At(0, -0.7f, neck + 1.3f), axis, 3.2f * small, 1.25f * small), 0.1f, BONE_CHEST, wool);
    g->Attach(SdfBox(At(2.1f * small, -6.1f * small, neck - 10.5f), Coord3f{1.5f * small, 0.42f, 10}, 0.3f,
                     {0.04f, -0.08f, 0}),
              0.2f, BONE_CHEST, wool);
}

// A shawl with a fringe and chains of coins
void Fringes(const Wearer & w, Garment * g) {
    g->isClosed = true;
    ClothesCoat(w, ROBE, 3, g);
    const f32 neck = w.Neck();
    const auto shawl = [=](const Coord3f & p) { return Cape(w, p, 14.5f - 0.35f * std::fabs(p.x), 0.5f); };
    g->model.Displace([=](const Coord3f & p) {
        const f32 on = shawl(p);
        return SmoothStep(-0.1f, 0.1f, on) * (1.1f - 0.05f * std::min(on, 10.0f));
    });
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 on = shawl(s.position), x = std::fabs(s.position.x), h = Wearer::Height(s.position);
        if (on < 0) return before(s);
        const f32 thread = 0.5f + 0.5f * std::sin(std::atan2(s.position.y, x) * 60 + s.position.z * 0.3f);
        const f32 fringe = SmoothStep(2.3f, 2.1f, on),
                  row = std::max(SmoothBand(on, 2.3f, 2.8f, 0.06f), SmoothBand(on, 5.6f, 6.0f, 0.06f));
        const f32 coin = SmoothStep(0.55f, 0.45f,
                                    std::hypot(std::fmod(x + 0.9f, 1.8f) - 0.9f,
                                               (h - neck + 4.6f - 0.09f * x * x) * 1.0f)) *
                         (s.position.y > 0 ? 1 : 0);
        Color over = Cloth(s, DYE * (0.9f + 0.1f * thread));
        over.a = 1 - std::max({fringe, row, coin, HemPattern(x + s.position.y, (on - 4.2f) * 0.8f)});
        return LayerColors{Mix(Mix(Cloth(s, LINEN * 1.1f) * (0.55f + 0.5f * thread), Cloth(s, GOLD), row),
                               Metal(s, GOLD * 1.15f), coin),
                           over};
    };
}

// Mail under a tabard with the ring of the town's banners
void Watch(const Wearer & w, Garment * g) {
    constexpr f32 SKIRT = 18;
    g->isClosed = true;
    ClothesCoat(w, LEATHER, SKIRT, g, true);
    const f32 neck = w.Neck(), waist = w.Waist(), hip = w.Hip(), small = w.IsWoman() ? 0.86f : 1;
    g->softness = 1.6f;
    g->width = 256;
    // positive on the tabard: wider over the shoulders and below
    const auto tabard = [=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), x = std::fabs(p.x);
        const f32 wide =
            (5.2f + 0.05f * std::max(0.0f, waist - h) + 3.4f * SmoothStep(neck - 6, neck - 3, h)) * small;
        return std::min(wide - x, (0.28f - w.Arm(p)) * 8);
    };
    g->model.Displace([=](const Coord3f & p) { return 0.5f * SmoothStep(-0.1f, 0.1f, tabard(p)); });
    g->model.Add(SdfTorus(At(0, -0.9f, neck + 0.2f), Normalize(At(0, 0.3f, 1)), 3.7f * small, 1.1f * small),
                 0.6f);
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), on = tabard(s.position);
        if (std::fabs(h - waist) < 0.8f && w.Arm(s.position) < -0.2f)
            return LayerColors{
                Mix(Leather(s, DARK_HIDE), Metal(s, GOLD), s.position.y > 0 ? SmoothStep(1.2f, 1.1f, x) : 0)};
        if (on < 0 || h > neck - 0.6f) {
            const f32 link = std::sin(h * 6) * std::sin((x + s.position.y) * 6);
            return LayerColors{Metal(s, MAIL) * (0.8f + 0.3f * link)};
        }
        const f32 hem = std::max(SmoothStep(0.8f, 0.7f, on),
                                 SmoothStep(hip - SKIRT + 3.2f, hip - SKIRT + 3, h)),
                  ring = SmoothBand(std::hypot(x, h - neck + 7.5f), 2, 3.1f, 0.06f);
        Color over = Cloth(s, DYE);
        over.a = 1 - std::max(hem, ring);
        return LayerColors{Cloth(s, CREAM), over};
    };
}

// A long coat with ermine over the shoulders and a golden chain
void Office(const Wearer & w, Garment * g) {
    constexpr f32 SKIRT = 21;
    g->isClosed = true;
    ClothesCoat(w, LEATHER, SKIRT, g, true);
    const f32 neck = w.Neck(), hip = w.Hip();
    g->softness = 1.6f;
    g->width = 256;
    const auto fur = [=](const Coord3f & p) {
        return std::max(Cape(w, p, 7.5f, 0.2f), hip - SKIRT + 5 - Wearer::Height(p));
    };
    g->model.Displace([=](const Coord3f & p) { return 1.1f * SmoothStep(-0.2f, 0.2f, fur(p)); });
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), on = fur(s.position);
        const f32 chain =
            s.position.y > 0 ? SmoothBand(h - neck + 12.5f - 0.2f * x * x, -0.6f, 0.6f, 0.08f) : 0;
        if (chain > 0.5f && x < 6) return LayerColors{Metal(s, GOLD * 1.2f)};
        if (on > 0 || w.Arm(s.position) > 1.72f) {
            const f32 tail = SmoothStep(
                0.35f, 0.25f, std::hypot(std::fmod(x + 60, 2.4f) - 1.2f, (std::fmod(h, 2.6f) - 1.3f) * 0.6f));
            return LayerColors{Cloth(s, Mix(CREAM * 1.15f, DARK_HIDE, tail))};
        }
        const f32 open = s.position.y > 0 ? SmoothBand(x, 0, 0.25f, 0.05f) : 0;
        return LayerColors{{}, Cloth(s, DYE * 0.85f) * (1 - 0.6f * open)};
    };
}

void Work(const Wearer & w, Garment * g) {  // a shirt, a waistcoat and an apron
    ClothesCoat(w, LEATHER, w.IsWoman() ? 3 : 15, g, true);
}

// For work with fire, lye or knives: a leather apron up to the breast over a shirt
void Craft(const Wearer & w, Garment * g) {
    g->isClosed = true;
    ClothesCoat(w, LEATHER, 19, g, true);
    const f32 neck = w.Neck(), waist = w.Waist(), small = w.IsWoman() ? 0.86f : 1;
    const auto bib = [=](const Coord3f & p) {  // positive on the apron
        const f32 h = Wearer::Height(p), x = std::fabs(p.x);
        const f32 wide = h > waist ? 4.4f - 0.10f * (h - waist) : 4.4f + 0.30f * (waist - h);
        return p.y > -0.5f ? std::min(wide * small - x, neck - 5.5f - h) : -9;
    };
    g->model.Displace([=](const Coord3f & p) { return 0.45f * SmoothStep(-0.1f, 0.1f, bib(p)); });
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position),
                  on = bib(s.position);
        if (arm > 1.45f) return LayerColors{Cloth(s, LINEN * 0.8f)};
        if (arm > -0.2f) return LayerColors{{}, Cloth(s, DYE * 0.8f)};
        const f32 pocket = SmoothBand(h, waist - 7.5f, waist - 7.1f, 0.06f) * SmoothStep(3.1f, 3.0f, x) +
                           SmoothBand(x, 2.9f, 3.1f, 0.06f) * SmoothBand(h, waist - 12, waist - 7.1f, 0.06f);
        const f32 strings = SmoothBand(h, waist - 0.5f, waist + 0.4f, 0.08f);
        if (on > 0) {
            const f32 seam = SmoothBand(on, 0.45f, 0.6f, 0.05f) + pocket, worn = Noise(s.position * 0.35f);
            return LayerColors{
                Mix(Leather(s, HIDE * (0.85f + 0.4f * worn)) * (1 - 0.5f * std::min(seam, 1.0f)),
                    Leather(s, DARK_HIDE), strings)};
        }
        // The straps are crossed at the back.
        const f32 middle = s.position.y > 0 ? 2.6f * small : 0.42f * (h - waist);
        const f32 strap = h > waist ? SmoothBand(x, middle - 0.55f, middle + 0.55f, 0.07f) : 0;
        Color over = Cloth(s, DYE * 0.8f);
        over.a = 1 - std::max(strap, strings);
        return LayerColors{Leather(s, DARK_HIDE * 1.2f), over};
    };
}

// A knee-length coat with a broad border at the neck and the hem. Women have a crossed kerchief and no hem,
// because a gown continues there.
void Leisure(const Wearer & w, Garment * g) {
    const bool isWoman = w.IsWoman();
    const f32 skirt = isWoman ? 3 : 16;
    g->isClosed = true;
    ClothesCoat(w, LEATHER, skirt, g, true);
    const f32 neck = w.Neck(), waist = w.Waist(), hip = w.Hip();
    // positive on the kerchief: a band from each shoulder to the belt
    const auto kerchief = [=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), x = std::fabs(p.x), arm = w.Arm(p);
        if (!isWoman || arm > 0.12f) return -9.0f;
        if (p.y < 0) return h - neck + 9.5f - 0.9f * x;
        return 2.3f - std::fabs(x - 0.42f * (h - waist) - 0.2f);
    };
    g->model.Displace([=](const Coord3f & p) { return 0.55f * SmoothStep(-0.1f, 0.1f, kerchief(p)); });
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position),
                  on = kerchief(s.position);
        const f32 belt = arm < -0.2f ? SmoothBand(h, waist - 0.7f, waist + 0.6f, 0.08f) : 0;
        if (belt > 0.5f)
            return LayerColors{Mix(Leather(s, DARK_HIDE), Metal(s, GOLD),
                                   s.position.y > 0 ? SmoothBand(x, 0.5f, 1.1f, 0.05f) : 0)};
        if (on > 0) {
            const f32 check = std::max(SmoothBand(std::fmod(h + x + 60, 2.2f), 0, 0.35f, 0.06f),
                                       SmoothBand(std::fmod(h - x + 60, 2.2f), 0, 0.35f, 0.06f));
            return LayerColors{Cloth(s, Mix(CREAM, HIDE, 0.6f * check))};
        }
        // The border around the neck has a point at the front.
        const f32 ring = h - neck + 3.6f + (s.position.y > 0 ? std::max(0.0f, 3.0f - 1.5f * x) : 0);
        const f32 trunk = isWoman ? -1 : std::max(ring, hip - skirt + 5 - h);
        const f32 at = arm > 1 ? (arm - 1.72f) * 8 : arm > -0.2f ? -1 : trunk;
        const f32 border = SmoothStep(-0.05f, 0.05f, at), line = SmoothBand(at, 0, 0.4f, 0.06f);
        const f32 along = arm > 1 ? s.position.y : x + s.position.y;
        Color over = Cloth(s, DYE * 0.9f);
        over.a = 1 - border;
        return LayerColors{Mix(Cloth(s, CREAM), Cloth(s, NIGHT * 1.6f),
                               std::max(line, HemPattern(along, (at - 1.5f) * 0.8f))),
                           over};
    };
}

// A warm jacket with diagonal seams, a high collar and a row of buttons
void Winter(const Wearer & w, Garment * g) {
    const bool isWoman = w.IsWoman();
    const f32 skirt = isWoman ? 7 : 11;
    g->isClosed = true;
    ClothesCoat(w, LEATHER, skirt, g, true);
    const f32 neck = w.Neck(), waist = w.Waist(), hip = w.Hip(), small = isWoman ? 0.86f : 1;
    const auto seam = [=](const Coord3f & p) {  // 0 in a seam, 1 between seams
        const f32 h = Wearer::Height(p), around = 5.2f * std::atan2(std::fabs(p.x), p.y);
        return std::min(std::fabs(std::fmod(h + around + 60, 3.2f) - 1.6f),
                        std::fabs(std::fmod(h - around + 60, 3.2f) - 1.6f)) /
               0.8f;
    };
    g->model.Displace([=](const Coord3f & p) { return w.Arm(p) < 1.45f ? 0.5f : 0.3f; });
    g->model.Add(SdfTorus(At(0, -0.9f, neck + 0.6f), Normalize(At(0, 0.3f, 1)), 3.4f * small, 1.0f * small),
                 0.6f);
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position);
        const f32 fur =
            std::max({arm > 1 ? SmoothStep(1.72f, 1.75f, arm) : 0, SmoothStep(neck - 0.9f, neck - 0.6f, h),
                      SmoothStep(hip - skirt + 3.4f, hip - skirt + 3.1f, h)});
        if (fur > 0.5f) return LayerColors{Cloth(s, DARK_HIDE * (0.8f + 0.9f * Noise(s.position * 2.6f)))};
        const f32 belt = arm < -0.2f ? SmoothBand(h, waist - 0.7f, waist + 0.6f, 0.08f) : 0,
                  open = arm < -0.2f && s.position.y > 0 ? SmoothStep(0.2f, 0.1f, x) : 0;
        const f32 button =
            s.position.y > 0 ? SmoothStep(0.5f, 0.4f, std::hypot(x - 0.9f, std::fmod(h, 2.6f) - 1.3f)) : 0;
        Color over = Cloth(s, DYE * 0.75f) * (0.62f + 0.38f * SmoothStep(0.05f, 0.45f, seam(s.position))) *
                     (1 - 0.6f * open);
        over.a = 1 - std::max(belt, button);
        return LayerColors{Mix(Leather(s, HIDE), Metal(s, GOLD), button * (1 - belt)), over};
    };
}

// For scribes: dark cloth, buttons down to the sash, and a white ruff
void Letters(const Wearer & w, Garment * g) {
    g->isClosed = true;
    g->lining = CREAM;
    ClothesCoat(w, ROBE, 3, g);
    const f32 neck = w.Neck(), waist = w.Waist(), small = w.IsWoman() ? 0.84f : 1;
    g->paint = [=, before = g->paint](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x), arm = w.Arm(s.position);
        if (arm > 1.6f || (arm < -1 && h < waist + 1.2f)) return before(s);
        const f32 button = s.position.y > 0 && arm < -0.2f
                               ? SmoothStep(0.5f, 0.4f, std::hypot(x, std::fmod(h - waist + 60, 2.4f) - 1.2f))
                               : 0;
        const f32 seam = s.position.y > 0 ? SmoothBand(x, 3.0f, 3.25f, 0.06f) : 0;
        Color over = Cloth(s, DYE * 0.62f) * (1 - 0.4f * seam);
        over.a = 1 - button;
        return LayerColors{Metal(s, GOLD * 1.1f), over};
    };
    const Coord3f axis = Normalize(At(0, 0.22f, 1)), middle = At(0, -0.6f, neck + 0.9f);
    g->Attach(SdfIntersect(SdfTorus(middle, axis, 4.5f * small, 2.1f * small),
                           SdfIntersect(SdfPlane(middle + axis * 0.7f, axis),
                                        SdfPlane(middle - axis * 0.7f, axis * -1.0f))),
              0.05f, BONE_CHEST, [=](const SurfacePoint & s) {
                  const f32 fold =
                      std::sin(std::atan2(s.position.x, s.position.y + 0.6f) * 22 + s.position.z * 2);
                  return LayerColors{Cloth(s, CREAM * 1.2f) * (0.84f + 0.16f * fold)};
              });
}

// --- skirts

void Tatters(const Wearer & w, Garment * g) {
    ClothesLegs(w, ROBE, g);
    const auto edge = [](const Coord3f & p) {
        return 3.2f + 3.4f * std::fabs(std::sin(std::atan2(std::fabs(p.x), p.y) * 5.5f));
    };
    g->model.Intersect({[=](const Coord3f & p) { return 0.6f * (edge(p) + p.z); }, At(0, 0, 36), 60});
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x);
        const f32 burnt = SmoothStep(15, 5, h + 3 * Noise({x * 0.6f, s.position.y * 0.6f, h * 0.2f}));
        const f32 glow = SmoothStep(2.6f, 0.4f, h - edge(s.position)) * Noise({x, s.position.y, h * 0.5f});
        Color over = Cloth(s, DYE) * (0.85f - 0.3f * burnt);
        over.a = (1 - 0.85f * burnt) * (1 - SmoothStep(0.1f, 0.3f, glow));
        return Ashen(s, {Mix(Cloth(s, ASH * 0.45f), EMBER, SmoothStep(0.2f, 0.5f, glow)), over}, -9);
    };
}

void Tiers(const Wearer & w, Garment * g) {  // three, each overlapping the next
    constexpr f32 TIER = 11.5f;
    ClothesLegs(w, ROBE, g);
    const f32 hip = w.Hip();
    const auto below = [=](const Coord3f & p) {  // height above the hem of the tier
        return std::fmod(Wearer::Height(p) + 0.4f * std::sin(std::atan2(p.x, p.y) * 14) + TIER - 2, TIER);
    };
    g->model.Displace([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p);
        return (0.9f - 0.16f * below(p)) * SmoothStep(hip, hip - 6, h);
    });
    g->paint = [=](const SurfacePoint & s) {
        const f32 on = below(s.position), around = std::atan2(s.position.x, s.position.y);
        const f32 thread = 0.5f + 0.5f * std::sin(around * 70);
        const f32 fringe = SmoothStep(1.9f, 1.7f, on), row = SmoothBand(on, 1.9f, 2.4f, 0.06f);
        Color over = Cloth(s, DYE) * (0.72f + 0.28f * SmoothStep(TIER, TIER - 3, on));
        over.a = 1 - std::max({fringe, row, HemPattern(around * 12, (on - 4) * 0.8f)});
        return LayerColors{Mix(Cloth(s, LINEN * 1.1f) * (0.55f + 0.5f * thread), Cloth(s, GOLD), row), over};
    };
}

// Legs that are visible below a torn robe. top: upper end
Sdf LegsBelow(const Wearer & w, f32 top, f32 grown, Garment * g) {
    const f32 ankle = w.Ankle();
    g->AddOpening(At(0, 0, ankle - 0.8f), {0, 0, 1});
    g->triangles = 460;
    for (const u8 thigh : {BONE_THIGH_R, BONE_THIGH_L}) {
        g->guide.AddBoneInfluence(SdfRoundCone(w.at[thigh], w.at[thigh + 1], 4, 3.4f), thigh);
        g->guide.AddBoneInfluence(SdfRoundCone(w.at[thigh + 1], w.at[thigh + 2], 3.4f, 3),
                                  static_cast<u8>(thigh + 1));
    }
    const auto legs = [body = w.body, grown](const Coord3f & p) { return body.Distance(p) - grown; };
    return SdfIntersect({legs, At(0, 0, 36), 60}, SdfSlab(ankle - 3, top));
}

void Gusts(const Wearer & w, Garment * g) {  // torn to points by the wind, longer at the back
    ClothesLegs(w, ROBE, g);
    const f32 hip = w.Hip(), knee = w.Knee();
    const auto above = [=](const Coord3f & p) {  // height above the hem
        const f32 around = std::atan2(std::fabs(p.x), p.y);
        return Wearer::Height(p) - knee - 3 + 2.6f * around + 7 * std::fabs(std::cos(around * 2.5f));
    };
    const Sdf inside = SdfLoft(At(0, -0.2f, 0), At(0, -0.1f, hip - 5), VEC_FRONT,
                               {{0, 8.6f, 6.4f, 7.4f}, {hip - 5, 5.6f, 3.2f, 4.4f}}, 0.1f);
    g->model.Intersect({[=](const Coord3f & p) { return -0.5f * above(p); }, At(0, 0, 36), 60});
    g->model.Subtract(inside);
    const Sdf legs = LegsBelow(w, hip - 2, 0.35f, g);
    g->model.Add(legs);
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), on = above(s.position);
        const bool isLeg =
            legs.distance(s.position) < 0.3f && (on < 0 || inside.distance(s.position) < -0.4f);
        if (h < hip - 3 && isLeg) return LayerColors{Cloth(s, SLATE * 0.62f)};
        if (h < hip - 3 && inside.distance(s.position) < 0.25f) return LayerColors{Cloth(s, SLATE * 0.5f)};
        const f32 rim = SmoothStep(0.9f, 0.8f, on), band = SmoothBand(on, 2, 5, 0.06f);
        Color over = Cloth(s, DYE) * (0.8f + 0.2f * SmoothStep(0, 12, on));
        over.a = 1 - std::max(rim, band);
        return LayerColors{Mix(Cloth(s, SLATE), Cloth(s, GOLD * 1.1f), rim), over};
    };
}

void Trousers(const Wearer & w, Garment * g) {  // wide and striped, gathered at the ankles
    ClothesLegs(w, ROBE, g);
    const f32 hip = w.Hip(), ankle = w.Ankle();
    const Coord3f * at = w.at;
    g->guide = {};
    g->guide.AddBoneInfluence(SdfSlab(hip - 1, hip + 9), BONE_PELVIS);
    g->model.Intersect(SdfSlab(hip - 3, hip + 9));
    g->model.Add(LegsBelow(w, hip, 0.5f, g), 0.5f);
    const Coord3f thigh = at[BONE_THIGH_R] + At(0.6f, 0, -2), knee = at[BONE_SHIN_R] + At(1.2f, 0.2f, 0),
                  low = Mix(at[BONE_SHIN_R], at[BONE_FOOT_R], 0.55f) + At(1.0f, 0, 0);
    AddBoth(&g->model, SdfRoundCone(thigh, knee, 4.6f, 4.9f), 1.5f, BONE_THIGH_R);
    AddBoth(&g->model, SdfRoundCone(knee, low, 4.9f, 4.3f), 1.0f, BONE_SHIN_R);
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x);
        const f32 stripe =
            std::fabs(std::fmod(std::atan2(x - knee.x, s.position.y) * 12 / 3.1415927f + 24, 2.0f) - 1);
        const f32 sash = SmoothStep(hip - 0.2f, hip, h), cuff = SmoothStep(ankle + 3.2f, ankle + 3, h);
        Color over = Cloth(s, DYE) * (1 - 0.3f * sash);
        over.a = 1 - std::max(SmoothStep(0.3f, 0.25f, stripe) * (1 - sash), cuff);
        return LayerColors{Mix(Cloth(s, CREAM), Cloth(s, GOLD), cuff), over};
    };
}

void Apron(const Wearer & w, Garment * g) {  // over a plain skirt
    ClothesLegs(w, ROBE, g);
    const f32 hip = w.Hip();
    g->paint = [=](const SurfacePoint & s) {
        const f32 h = Wearer::Height(s.position), x = std::fabs(s.position.x);
        const f32 apron = s.position.y > 0 && h > 14 ? SmoothStep(5.0f, 4.9f, x) : 0;
        const f32 seam = apron * (SmoothBand(x, 4.5f, 4.65f, 0.05f) + SmoothBand(h, 14.8f, 15.0f, 0.05f));
        Color over = Cloth(s, DYE * 0.8f) * (0.8f + 0.2f * SmoothStep(2, hip, h)) *
                     (1 - 0.25f * SmoothBand(h, 4, 4.4f, 0.06f));
        over.a = 1 - apron;
        return LayerColors{Cloth(s, LINEN * 1.05f) * (1 - 0.3f * std::min(seam, 1.0f)), over};
    };
}

void Gown(const Wearer & w, Garment * g) {  // of the same dark cloth as the torso
    ClothesLegs(w, ROBE, g);
    g->paint = [](const SurfacePoint & s) {
        return LayerColors{
            {}, Cloth(s, DYE * 0.62f) * (1 - 0.45f * SmoothBand(Wearer::Height(s.position), 5, 5.4f, 0.06f))};
    };
}

}  // namespace

Mesh TradeMake(Sex sex, Trade trade, Piece piece) {
    constexpr void (*TORSOS[TRADES])(const Wearer &, Garment *) = {
        Lanterns, Ashes, Mirrors, Storms, Reeds,   Banners, Scarves, Fringes,
        Work,     Watch, Office,  Craft,  Leisure, Winter,  Letters};
    return Sew(sex, [=](const Wearer & w, Garment * g) {
        if (piece == HEADGEAR) return HeadgearOfTrade(w, trade, g);
        if (piece == LEGS)
            return trade == ASHES     ? Tatters(w, g)
                   : trade == STORMS  ? Gusts(w, g)
                   : trade == WORK    ? Apron(w, g)
                   : trade == LETTERS ? Gown(w, g)
                   : w.IsWoman()      ? Tiers(w, g)
                                      : Trousers(w, g);
        TORSOS[trade](w, g);
        if (trade < WORK) g->box.min = {-1, -12, -(w.Neck() + (trade == BANNERS ? 19 : 12))};
    });
}
