#include "sandbox/content/people/clothes.h"
#include <algorithm>

namespace {

constexpr Color GLOW = {1.0f, 0.84f, 0.46f}, EMBER = {0.95f, 0.42f, 0.12f};
constexpr f32 SHORT_SKIRT = 3, LONG_SKIRT = 19;  // below the hip
constexpr f32 NOT_ON_ARM = -9;                   // position on the arm of other parts of the body
constexpr Color CREAM = {0.80f, 0.74f, 0.62f}, SLATE = {0.30f, 0.36f, 0.45f}, MAIL = {0.40f, 0.42f, 0.46f};

// A robe with a lantern on a hook on each shoulder
void MakeLanternsTorso(const Wearer & wearer, Garment * garment) {
    garment->lining = CREAM;
    ClothesMakeCoat(wearer, ROBE, SHORT_SKIRT, garment);
    const f32 neck = wearer.NeckHeight(), scale = wearer.IsWoman() ? 0.88f : 1;
    const auto positionAt = [=](f32 x, f32 y, f32 height) {
        return ZUp(x * scale, y * scale, neck + height * scale);
    };
    const auto gold = [](const SurfacePoint & point) { return LayerColors{MetalColor(point, GOLD)}; };
    const Coord3f hook[] = {positionAt(4.6f, -3.4f, -2.2f), positionAt(6.4f, -5.6f, 4.2f),
                            positionAt(8.8f, -5.4f, 7.8f), positionAt(11.2f, -4.8f, 7.4f)};
    for (u32 i = 0; i < 3; ++i)
        garment->Attach(SdfRoundCone(hook[i], hook[i + 1], 0.42f, 0.36f), 0.1f, BONE_CHEST, gold);
    const Coord3f lanternCentre = positionAt(11.2f, -4.8f, 3.4f);
    garment->Attach(
        SdfBox(lanternCentre, Coord3f{1.35f, 1.35f, 2.0f} * scale, 0.4f), 0, BONE_CHEST,
        [=](const SurfacePoint & point) {
            const Coord3f fromCentre =
                (Coord3f{std::fabs(point.position.x), point.position.y, point.position.z} - lanternCentre) *
                (1 / scale);
            const f32 pane =
                SmoothStep(0.95f, 0.8f, std::min(std::fabs(fromCentre.x), std::fabs(fromCentre.y))) *
                SmoothStep(1.7f, 1.5f, std::fabs(fromCentre.z));
            return LayerColors{
                Mix(MetalColor(point, GOLD * 0.8f), GLOW * (1 - 0.12f * std::fabs(fromCentre.z)), pane)};
        });
    garment->Attach(SdfRoundCone(lanternCentre + ZUp(0, 0, 2.2f * scale),
                                 lanternCentre + ZUp(0, 0, 4.0f * scale), 1.5f * scale, 0.25f),
                    0, BONE_CHEST, gold);
}

// Grey except for a dyed strip down the front and the sleeves below the elbows
LayerColors AshenColors(const SurfacePoint & point, const LayerColors & dyed, f32 armPosition) {
    const f32 dyedWeight = armPosition > -0.2f    ? SmoothStep(0.95f, 1.05f, armPosition)
                           : point.position.y > 0 ? SmoothStep(2.7f, 2.6f, std::fabs(point.position.x))
                                                  : 0;
    LayerColors colors = dyed;
    colors.base = Mix(ClothColor(point, ASH * 0.72f), dyed.base, std::max(dyedWeight, 1 - dyed.overlay.a));
    colors.overlay.a *= dyedWeight;
    return colors;
}

// A heavy cowl with its hood on the back, and a ragged shawl down to the breast
void MakeAshesTorso(const Wearer & wearer, Garment * garment) {
    garment->isClosed = true;
    ClothesMakeCoat(wearer, ROBE, SHORT_SKIRT, garment);
    const f32 neck = wearer.NeckHeight(), scale = wearer.IsWoman() ? 0.86f : 1;
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x);
        const f32 edge = neck - 10.5f + 0.55f * x + 1.3f * std::fabs(std::sin(x * 2.1f + point.position.y));
        return height > edge && wearer.PositionOnArm(point.position) < 0.35f
                   ? LayerColors{Mix(ClothColor(point, ASH), EMBER * 0.9f,
                                     SmoothStep(edge + 0.9f, edge + 0.2f, height))}
                   : AshenColors(point, previousPaint(point), wearer.PositionOnArm(point.position));
    };
    const auto ash = [](const SurfacePoint & point) { return LayerColors{ClothColor(point, ASH)}; };
    // A woman's cowl is flat at the back, so that long hair and capes lie on it.
    const bool isWoman = wearer.IsWoman();
    garment->Attach(SdfTorus(ZUp(0, isWoman ? -0.1f : -0.9f, neck - 0.3f), Normalize(ZUp(0, 0.35f, 1)),
                             4.6f * scale, (isWoman ? 1.4f : 1.55f) * scale),
                    0.8f, BONE_CHEST, ash);
    const Sdf hood = SdfEllipsoid(ZUp(0, isWoman ? -3.5f : -5.0f, neck - 4.2f),
                                  Coord3f{4.9f, 1.8f, 5.2f} * scale, {0.25f, 0, 0});
    garment->Attach(hood, 1.2f, BONE_CHEST, ash);
}

// A long coat, open in front of the legs, with silver lines on dark cloth and a fan-shaped collar
void MakeMirrorsTorso(const Wearer & wearer, Garment * garment) {
    ClothesMakeCoat(wearer, LEATHER, LONG_SKIRT, garment);
    const f32 neck = wearer.NeckHeight(), hip = wearer.HipHeight(), waist = wearer.WaistHeight(),
              scale = wearer.IsWoman() ? 0.86f : 1;
    garment->jointSoftness = 1.6f;
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        const f32 slit = 0.5f + 0.13f * std::max(0.0f, hip + 2 - height);
        LayerColors colors = previousPaint(point);
        if (armPosition > 0.39f) {
            colors = {ClothColor(point, NIGHT), ClothColor(point, DYE * 0.9f)};
            colors.overlay.a = 1 - std::max(SmoothBand(armPosition, 0.39f, 0.46f, 0.01f),
                                            SmoothStep(1.7f, 1.72f, armPosition));
            colors.base = Mix(colors.base, MetalColor(point, SILVER),
                              std::max(SmoothBand(armPosition, 0.43f, 0.46f, 0.01f),
                                       SmoothBand(armPosition, 1.7f, 1.74f, 0.01f)));
        } else if (armPosition > -0.25f) {
            colors = {Mix(ClothColor(point, NIGHT), MetalColor(point, SILVER),
                          SmoothBand(armPosition, 0.3f, 0.36f, 0.01f))};
        } else if (height < waist - 1.3f) {
            const f32 rim = std::max(point.position.y > 0 ? SmoothBand(x, slit, slit + 0.5f, 0.06f) : 0,
                                     SmoothBand(height, hip - 14.4f, hip - 13.8f, 0.06f));
            const f32 opening = point.position.y > 0 ? SmoothStep(slit + 0.05f, slit - 0.05f, x) : 0;
            colors = {Mix(ClothColor(point, NIGHT), MetalColor(point, SILVER), rim * (1 - opening)),
                      ClothColor(point, DYE)};
            colors.overlay.a = 1 - std::max({opening, rim, SmoothStep(hip - 13.9f, hip - 14.1f, height)});
        }
        return colors;
    };
    // A cone that opens upwards, without its front
    const auto fanDistance = [=](const Coord3f & p) {
        const f32 height = Wearer::Height(p) - neck + 2, centreY = -0.8f - 0.28f * height;
        return std::fabs(0.85f * (std::hypot(p.x / (1.25f * scale), p.y - centreY) - 3.2f - 0.35f * height)) -
               0.45f;
    };
    const Sdf fan = SdfIntersect({fanDistance, ZUp(0, -2, neck + 2), 14},
                                 SdfIntersect(SdfPlane(ZUp(0, 1.2f, neck - 1), Normalize(ZUp(0, 1, 0.3f))),
                                              SdfSlab(neck - 1.5f, neck + 6.4f)));
    garment->Attach(fan, 0.2f, BONE_CHEST, [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position),
                  rib = std::fabs(
                      std::fmod(std::atan2(point.position.x, -point.position.y - 1) * 5 + 60, 2.0f) - 1);
        Color overlay = ClothColor(point, DYE);
        overlay.a = SmoothStep(neck + 5.6f, neck + 5.4f, height) * SmoothStep(0.12f, 0.2f, rib);
        return LayerColors{MetalColor(point, SILVER), overlay};
    });
}

void MakeStormsTorso(const Wearer & wearer, Garment * garment) {  // with wing-shaped shoulders
    garment->lining = SLATE;
    ClothesMakeCoat(wearer, ROBE, SHORT_SKIRT, garment);
    const Coord3f shoulder = wearer.joints[BONE_ARM_R];
    const f32 neck = wearer.NeckHeight(), scale = wearer.IsWoman() ? 0.86f : 1;
    if (wearer.IsWoman())  // men have a mantle there
        garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
            const f32 yoke =
                std::min(Wearer::Height(point.position) - neck + 3.5f + 0.35f * std::fabs(point.position.x),
                         (0.40f - wearer.PositionOnArm(point.position)) * 8);
            return yoke < 0 || wearer.Neckline().distance(point.position) < 0.42f
                       ? previousPaint(point)
                       : LayerColors{Mix(ClothColor(point, SLATE), ClothColor(point, GOLD * 1.1f),
                                         SmoothStep(0.4f, 0.3f, yoke))};
        };
    for (u32 i = 0; i < 5; ++i) {
        const f32 angle = 0.1f + 0.28f * static_cast<f32>(i),
                  length = (10.5f - 0.9f * static_cast<f32>(i)) * scale;
        const Coord3f root = shoulder + ZUp(-1.8f + 0.45f * static_cast<f32>(i), -1.0f, 0.6f),
                      tip = root + ZUp(std::sin(angle) * length, -0.35f * length, std::cos(angle) * length);
        garment->Attach(
            SdfRoundCone(root, tip, 0.95f * scale, 0.3f), 0.2f, BONE_COLLAR_R,
            [=](const SurfacePoint & point) {
                const f32 fraction =
                    Length(Coord3f{std::fabs(point.position.x), point.position.y, point.position.z} - root) /
                    length;
                return LayerColors{
                    Mix(ClothColor(point, SKY) * (1.1f - 0.3f * SmoothBand(fraction, 0.55f, 0.75f, 0.05f)),
                        MetalColor(point, GOLD), SmoothStep(0.84f, 0.88f, fraction))};
            });
    }
}

// The cape covers shoulders and upper arms, and ends in tufts. The distance is positive on the cape.
f32 DistanceFromCapeEdge(const Wearer & wearer, const Coord3f & p, f32 edgeDepth, f32 maxTuftLength) {
    const f32 x = std::fabs(p.x), tuftLength = maxTuftLength * std::fabs(std::sin(x * 2.6f + p.y * 2.2f));
    return std::min(Wearer::Height(p) - (wearer.NeckHeight() - edgeDepth + 0.3f * x + tuftLength),
                    (0.72f - wearer.PositionOnArm(p)) * 8 - tuftLength);
}

void MakeReedsTorso(const Wearer & wearer, Garment * garment) {  // a cape of straw
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, 8.5f, garment);
    const auto cape = [=](const Coord3f & p) { return DistanceFromCapeEdge(wearer, p, 11.5f, 0.9f); };
    garment->model.Displace([=](const Coord3f & p) {
        const f32 edgeDistance = cape(p);
        return SmoothStep(-0.1f, 0.1f, edgeDistance) * (1.5f - 0.09f * std::min(edgeDistance, 10.0f));
    });
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 edgeDistance = cape(point.position);
        if (edgeDistance < 0) return previousPaint(point);
        const f32 blade =
            0.5f + 0.5f * std::sin(std::atan2(point.position.y, std::fabs(point.position.x)) * 52 +
                                   point.position.z * 0.4f);
        const f32 cord =
            SmoothBand(edgeDistance, 3.9f, 4.4f, 0.06f) + SmoothBand(edgeDistance, 7.9f, 8.4f, 0.06f);
        return LayerColors{Mix(ClothColor(point, STRAW) * (0.62f + 0.5f * blade), ClothColor(point, HIDE),
                               std::min(cord, 1.0f))};
    };
}

// Plates over a knee-length surcoat in two colours, and a banner over each shoulder
void MakeBannersTorso(const Wearer & wearer, Garment * garment) {
    constexpr f32 SKIRT = 19;
    ClothesMakeCoat(wearer, PLATE, SKIRT, garment);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), hip = wearer.HipHeight(),
              scale = wearer.IsWoman() ? 0.86f : 1;
    garment->jointSoftness = 1.6f;
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        if (armPosition > 0.5f)
            return LayerColors{ClothColor(
                point, LINEN * (1.15f - 0.25f * SmoothBand(std::fmod(armPosition * 8, 1.0f), 0, 0.2f)))};
        if (armPosition > -1 || height > neck - 1.5f || std::fabs(height - waist + 0.45f) < 0.85f)
            return previousPaint(point);
        const f32 row = std::fmod(height - 0.75f * x + 90, 9.0f),
                  hem = SmoothStep(hip - SKIRT + 3.3f, hip - SKIRT + 3.1f, height);
        const f32 light = SmoothBand(row, 0, 3.6f, 0.06f), edge = SmoothBand(row, 3.6f, 4.1f, 0.05f);
        LayerColors colors = {
            Mix(ClothColor(point, LINEN * 1.25f), ClothColor(point, GOLD * 1.1f), std::max(edge, hem)),
            ClothColor(point, DYE)};
        colors.overlay.a = 1 - std::max({light, edge, hem});
        return colors;
    };
    const Coord3f foot = ZUp(4.3f * scale, -4.2f, neck - 3),
                  top = ZUp(7.8f * scale, -8.4f, neck + 17);  // above a cape
    garment->Attach(SdfRoundCone(foot, top, 0.5f, 0.42f), 0.1f, BONE_CHEST, [](const SurfacePoint & point) {
        return LayerColors{Mix(ClothColor(point, WOOD * 0.7f), MetalColor(point, GOLD), 0.3f)};
    });
    const Coord3f bannerTop = Mix(foot, top, 0.80f), bannerOffset = ZUp(2.9f, -0.2f, 0);
    garment->Attach(
        SdfIntersect(SdfBox(bannerTop + bannerOffset, {2.9f, 0.3f, 5.0f}, 0.1f, {-0.1f, 0.11f, 0}),
                     SdfPlane(bannerTop + bannerOffset + ZUp(0, 0, -3.6f), Normalize(ZUp(0.75f, 0, -1)))),
        0.05f, BONE_CHEST, [=](const SurfacePoint & point) {
            Color overlay = ClothColor(point, DYE);
            overlay.a =
                1 - SmoothBand(std::fabs(point.position.x), bannerTop.x + 2.2f, bannerTop.x + 3.6f, 0.08f);
            return LayerColors{ClothColor(point, LINEN * 1.2f), overlay};
        });
}

// A dark jacket with crossed straps, and a scarf wound twice with its end on the back
void MakeScarvesTorso(const Wearer & wearer, Garment * garment) {
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, 8, garment);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), scale = wearer.IsWoman() ? 0.84f : 1;
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        if (armPosition > 0.39f) {  // wrapped sleeves
            const f32 turn = std::fabs(std::fmod(armPosition * 11 + 0.3f * point.position.y, 1.0f) - 0.5f);
            return LayerColors{ClothColor(point, NIGHT * (0.9f + 0.5f * turn))};
        }
        if (height < waist + 0.6f) return previousPaint(point);
        const f32 strap =
            SmoothBand(height - waist - 1 - 1.05f * x, -0.8f, 0.8f, 0.08f) * (armPosition < -0.25f ? 1 : 0);
        const f32 ring =
            SmoothStep(1.1f, 1.0f, std::hypot(x, height - waist - 1)) * (point.position.y > 0 ? 1 : 0);
        const f32 stitch = SmoothBand(std::fmod(height + 0.5f * x + 40, 2.6f), 0, 0.16f, 0.05f);
        return LayerColors{Mix(
            Mix(LeatherColor(point, NIGHT * 1.15f) * (1 - 0.4f * stitch), LeatherColor(point, HIDE), strap),
            MetalColor(point, SILVER), ring)};
    };
    const auto wool = [=](const SurfacePoint & point) {
        const f32 rib =
            0.86f + 0.14f * std::sin(Wearer::Height(point.position) * 5 + point.position.x * 1.5f);
        return LayerColors{{}, ClothColor(point, DYE) * rib};
    };
    const Coord3f axis = Normalize(ZUp(0, 0.28f, 1));
    garment->Attach(SdfTorus(ZUp(0, -0.5f, neck - 0.6f), axis, 3.9f * scale, 1.45f * scale), 0.3f, BONE_CHEST,
                    wool);
    garment->Attach(SdfTorus(ZUp(0, -0.7f, neck + 1.3f), axis, 3.2f * scale, 1.25f * scale), 0.1f, BONE_CHEST,
                    wool);
    // A woman's scarf ends above her skirt, whose back would share the texture with it.
    const f32 halfLength = wearer.IsWoman() ? 5.5f : 10;
    garment->Attach(SdfBox(ZUp(2.1f * scale, -6.1f * scale, neck - 0.5f - halfLength),
                           Coord3f{1.5f * scale, 0.42f, halfLength}, 0.3f, {0.04f, -0.08f, 0}),
                    0.2f, BONE_CHEST, wool);
}

// A shawl with a fringe and chains of coins
void MakeFringesTorso(const Wearer & wearer, Garment * garment) {
    garment->isClosed = true;
    ClothesMakeCoat(wearer, ROBE, SHORT_SKIRT, garment);
    const f32 neck = wearer.NeckHeight();
    const auto shawl = [=](const Coord3f & p) {
        return DistanceFromCapeEdge(wearer, p, 14.5f - 0.35f * std::fabs(p.x), 0.5f);
    };
    garment->model.Displace([=](const Coord3f & p) {
        const f32 edgeDistance = shawl(p);
        return SmoothStep(-0.1f, 0.1f, edgeDistance) * (1.1f - 0.05f * std::min(edgeDistance, 10.0f));
    });
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 edgeDistance = shawl(point.position), x = std::fabs(point.position.x),
                  height = Wearer::Height(point.position);
        if (edgeDistance < 0) return previousPaint(point);
        const f32 thread =
            0.5f + 0.5f * std::sin(std::atan2(point.position.y, x) * 60 + point.position.z * 0.3f);
        const f32 fringe = SmoothStep(2.3f, 2.1f, edgeDistance),
                  row = std::max(SmoothBand(edgeDistance, 2.3f, 2.8f, 0.06f),
                                 SmoothBand(edgeDistance, 5.6f, 6.0f, 0.06f));
        const f32 coin = SmoothStep(0.55f, 0.45f,
                                    std::hypot(std::fmod(x + 0.9f, 1.8f) - 0.9f,
                                               (height - neck + 4.6f - 0.09f * x * x) * 1.0f)) *
                         (point.position.y > 0 ? 1 : 0);
        Color overlay = ClothColor(point, DYE * (0.9f + 0.1f * thread));
        overlay.a =
            1 - std::max({fringe, row, coin, HemPattern(x + point.position.y, (edgeDistance - 4.2f) * 0.8f)});
        return LayerColors{
            Mix(Mix(ClothColor(point, LINEN * 1.1f) * (0.55f + 0.5f * thread), ClothColor(point, GOLD), row),
                MetalColor(point, GOLD * 1.15f), coin),
            overlay};
    };
}

// Mail under a tabard with the ring of the town's banners
void MakeWatchTorso(const Wearer & wearer, Garment * garment) {
    constexpr f32 SKIRT = 18;
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, SKIRT, garment, SMOCK);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), hip = wearer.HipHeight(),
              scale = wearer.IsWoman() ? 0.86f : 1;
    garment->jointSoftness = 1.6f;
    garment->textureWidth = 256;
    // positive on the tabard: wider over the shoulders and below
    const auto tabard = [=](const Coord3f & p) {
        const f32 height = Wearer::Height(p), x = std::fabs(p.x);
        const f32 halfWidth =
            (5.2f + 0.05f * std::max(0.0f, waist - height) + 3.4f * SmoothStep(neck - 6, neck - 3, height)) *
            scale;
        return std::min(halfWidth - x, (0.28f - wearer.PositionOnArm(p)) * 8);
    };
    garment->model.Displace([=](const Coord3f & p) { return 0.5f * SmoothStep(-0.1f, 0.1f, tabard(p)); });
    garment->model.Add(
        SdfTorus(ZUp(0, -0.9f, neck + 0.2f), Normalize(ZUp(0, 0.3f, 1)), 3.7f * scale, 1.1f * scale), 0.6f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  edgeDistance = tabard(point.position);
        if (std::fabs(height - waist) < 0.8f && wearer.PositionOnArm(point.position) < -0.2f)
            return LayerColors{Mix(LeatherColor(point, DARK_HIDE), MetalColor(point, GOLD),
                                   point.position.y > 0 ? SmoothStep(1.2f, 1.1f, x) : 0)};
        if (edgeDistance < 0 || height > neck - 0.6f) {
            const f32 link = std::sin(height * 6) * std::sin((x + point.position.y) * 6);
            return LayerColors{MetalColor(point, MAIL) * (0.8f + 0.3f * link)};
        }
        const f32 hem = std::max(SmoothStep(0.8f, 0.7f, edgeDistance),
                                 SmoothStep(hip - SKIRT + 3.2f, hip - SKIRT + 3, height)),
                  ring = SmoothBand(std::hypot(x, height - neck + 7.5f), 2, 3.1f, 0.06f);
        Color overlay = ClothColor(point, DYE);
        overlay.a = 1 - std::max(hem, ring);
        return LayerColors{ClothColor(point, CREAM), overlay};
    };
}

// A long coat with ermine over the shoulders and a golden chain
void MakeOfficeTorso(const Wearer & wearer, Garment * garment) {
    constexpr f32 SKIRT = 21;
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, SKIRT, garment, SMOCK);
    const f32 neck = wearer.NeckHeight(), hip = wearer.HipHeight();
    garment->jointSoftness = 1.6f;
    garment->textureWidth = 256;
    const auto fur = [=](const Coord3f & p) {
        return std::max(DistanceFromCapeEdge(wearer, p, 7.5f, 0.2f), hip - SKIRT + 5 - Wearer::Height(p));
    };
    garment->model.Displace([=](const Coord3f & p) { return 1.1f * SmoothStep(-0.2f, 0.2f, fur(p)); });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  edgeDistance = fur(point.position);
        const f32 chain =
            point.position.y > 0 ? SmoothBand(height - neck + 12.5f - 0.2f * x * x, -0.6f, 0.6f, 0.08f) : 0;
        if (chain > 0.5f && x < 6) return LayerColors{MetalColor(point, GOLD * 1.2f)};
        if (edgeDistance > 0 || wearer.PositionOnArm(point.position) > 1.72f) {
            const f32 tail = SmoothStep(
                0.35f, 0.25f,
                std::hypot(std::fmod(x + 60, 2.4f) - 1.2f, (std::fmod(height, 2.6f) - 1.3f) * 0.6f));
            return LayerColors{ClothColor(point, Mix(CREAM * 1.15f, DARK_HIDE, tail))};
        }
        const f32 opening = point.position.y > 0 ? SmoothBand(x, 0, 0.25f, 0.05f) : 0;
        return LayerColors{{}, ClothColor(point, DYE * 0.85f) * (1 - 0.6f * opening)};
    };
}

void MakeWorkTorso(const Wearer & wearer, Garment * garment) {  // a shirt, a waistcoat and an apron
    ClothesMakeCoat(wearer, LEATHER, wearer.IsWoman() ? 3 : 15, garment, SMOCK);
}

// For work with fire, lye or knives: a leather apron up to the breast over a shirt
void MakeCraftTorso(const Wearer & wearer, Garment * garment) {
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, LONG_SKIRT, garment, SMOCK);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), scale = wearer.IsWoman() ? 0.86f : 1;
    const auto bib = [=](const Coord3f & p) {  // positive on the apron
        const f32 height = Wearer::Height(p), x = std::fabs(p.x);
        const f32 halfWidth =
            height > waist ? 4.4f - 0.10f * (height - waist) : 4.4f + 0.30f * (waist - height);
        return p.y > -0.5f ? std::min(halfWidth * scale - x, neck - 5.5f - height) : -9;
    };
    garment->model.Displace([=](const Coord3f & p) { return 0.45f * SmoothStep(-0.1f, 0.1f, bib(p)); });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position), edgeDistance = bib(point.position);
        if (armPosition > 1.45f) return LayerColors{ClothColor(point, LINEN * 0.8f)};
        if (armPosition > -0.2f) return LayerColors{{}, ClothColor(point, DYE * 0.8f)};
        const f32 pocket =
            SmoothBand(height, waist - 7.5f, waist - 7.1f, 0.06f) * SmoothStep(3.1f, 3.0f, x) +
            SmoothBand(x, 2.9f, 3.1f, 0.06f) * SmoothBand(height, waist - 12, waist - 7.1f, 0.06f);
        const f32 strings = SmoothBand(height, waist - 0.5f, waist + 0.4f, 0.08f);
        if (edgeDistance > 0) {
            const f32 seam = SmoothBand(edgeDistance, 0.45f, 0.6f, 0.05f) + pocket,
                      wear = Noise(point.position * 0.35f);
            return LayerColors{
                Mix(LeatherColor(point, HIDE * (0.85f + 0.4f * wear)) * (1 - 0.5f * std::min(seam, 1.0f)),
                    LeatherColor(point, DARK_HIDE), strings)};
        }
        // The straps are crossed at the back.
        const f32 strapX = point.position.y > 0 ? 2.6f * scale : 0.42f * (height - waist);
        const f32 strap = height > waist ? SmoothBand(x, strapX - 0.55f, strapX + 0.55f, 0.07f) : 0;
        Color overlay = ClothColor(point, DYE * 0.8f);
        overlay.a = 1 - std::max(strap, strings);
        return LayerColors{LeatherColor(point, DARK_HIDE * 1.2f), overlay};
    };
}

// A knee-length coat with a broad border at the neck and the hem. Women have a crossed kerchief and no hem,
// because a gown continues there.
void MakeLeisureTorso(const Wearer & wearer, Garment * garment) {
    const bool isWoman = wearer.IsWoman();
    const f32 skirt = isWoman ? 3 : 16;
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, skirt, garment, SMOCK);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), hip = wearer.HipHeight();
    // positive on the kerchief: a band from each shoulder to the belt
    const auto kerchief = [=](const Coord3f & p) {
        const f32 height = Wearer::Height(p), x = std::fabs(p.x);
        if (!isWoman || x > wearer.joints[BONE_ARM_R].x) return -9.0f;
        if (p.y < 0) return height - neck + 9.5f - 0.9f * x;
        return 2.3f - std::fabs(x - 0.42f * (height - waist) - 0.2f);
    };
    garment->model.Displace([=](const Coord3f & p) { return 0.5f * SmoothStep(-0.6f, 0.6f, kerchief(p)); });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position),
                  kerchiefDistance = kerchief(point.position);
        const f32 belt = armPosition < -0.2f ? SmoothBand(height, waist - 0.7f, waist + 0.6f, 0.08f) : 0;
        if (belt > 0.5f)
            return LayerColors{Mix(LeatherColor(point, DARK_HIDE), MetalColor(point, GOLD),
                                   point.position.y > 0 ? SmoothBand(x, 0.5f, 1.1f, 0.05f) : 0)};
        if (kerchiefDistance > 0) {
            const f32 check = std::max(SmoothBand(std::fmod(height + x + 60, 2.2f), 0, 0.35f, 0.06f),
                                       SmoothBand(std::fmod(height - x + 60, 2.2f), 0, 0.35f, 0.06f));
            return LayerColors{ClothColor(point, Mix(CREAM, HIDE, 0.6f * check))};
        }
        // The border around the neck has a point at the front.
        const f32 ring = height - neck + 3.6f + (point.position.y > 0 ? std::max(0.0f, 3.0f - 1.5f * x) : 0);
        const f32 trunk = isWoman ? -1 : std::max(ring, hip - skirt + 5 - height);
        const f32 edgeDistance = armPosition > 1       ? (armPosition - 1.72f) * 8
                                 : armPosition > -0.2f ? -1
                                                       : trunk;
        const f32 border = SmoothStep(-0.05f, 0.05f, edgeDistance),
                  line = SmoothBand(edgeDistance, 0, 0.4f, 0.06f);
        const f32 hemPosition = armPosition > 1 ? point.position.y : x + point.position.y;
        Color overlay = ClothColor(point, DYE * 0.9f);
        overlay.a = 1 - border;
        return LayerColors{Mix(ClothColor(point, CREAM), ClothColor(point, NIGHT * 1.6f),
                               std::max(line, HemPattern(hemPosition, (edgeDistance - 1.5f) * 0.8f))),
                           overlay};
    };
}

// A warm jacket with diagonal seams, a high collar and a row of buttons
void MakeWinterTorso(const Wearer & wearer, Garment * garment) {
    const bool isWoman = wearer.IsWoman();
    const f32 skirt = isWoman ? 7 : 11;
    garment->isClosed = true;
    ClothesMakeCoat(wearer, LEATHER, skirt, garment, SMOCK);
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), hip = wearer.HipHeight(),
              scale = isWoman ? 0.86f : 1;
    const auto seam = [=](const Coord3f & p) {  // 0 in a seam, 1 between seams
        const f32 height = Wearer::Height(p), arcLength = 5.2f * std::atan2(std::fabs(p.x), p.y);
        return std::min(std::fabs(std::fmod(height + arcLength + 60, 3.2f) - 1.6f),
                        std::fabs(std::fmod(height - arcLength + 60, 3.2f) - 1.6f)) /
               0.8f;
    };
    garment->model.Displace([=](const Coord3f & p) { return wearer.PositionOnArm(p) < 1.45f ? 0.5f : 0.3f; });
    garment->model.Add(
        SdfTorus(ZUp(0, -0.9f, neck + 0.6f), Normalize(ZUp(0, 0.3f, 1)), 3.4f * scale, 1.0f * scale), 0.6f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        const f32 fur = std::max({armPosition > 1 ? SmoothStep(1.72f, 1.75f, armPosition) : 0,
                                  SmoothStep(neck - 0.9f, neck - 0.6f, height),
                                  SmoothStep(hip - skirt + 3.4f, hip - skirt + 3.1f, height)});
        if (fur > 0.5f)
            return LayerColors{ClothColor(point, DARK_HIDE * (0.8f + 0.9f * Noise(point.position * 2.6f)))};
        const f32 belt = armPosition < -0.2f ? SmoothBand(height, waist - 0.7f, waist + 0.6f, 0.08f) : 0,
                  opening = armPosition < -0.2f && point.position.y > 0 ? SmoothStep(0.2f, 0.1f, x) : 0;
        const f32 button = point.position.y > 0
                               ? SmoothStep(0.5f, 0.4f, std::hypot(x - 0.9f, std::fmod(height, 2.6f) - 1.3f))
                               : 0;
        Color overlay = ClothColor(point, DYE * 0.75f) *
                        (0.62f + 0.38f * SmoothStep(0.05f, 0.45f, seam(point.position))) *
                        (1 - 0.6f * opening);
        overlay.a = 1 - std::max(belt, button);
        return LayerColors{Mix(LeatherColor(point, HIDE), MetalColor(point, GOLD), button * (1 - belt)),
                           overlay};
    };
}

// For scribes: dark cloth, buttons down to the sash, and a white ruff
void MakeLettersTorso(const Wearer & wearer, Garment * garment) {
    garment->isClosed = true;
    garment->lining = CREAM;
    ClothesMakeCoat(wearer, ROBE, SHORT_SKIRT, garment);
    const bool isWoman = wearer.IsWoman();
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight(), scale = isWoman ? 0.84f : 1;
    garment->paint = [=, previousPaint = garment->paint](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        // A woman's sash is narrower, and hangs lower in front.
        const f32 lowering = isWoman && point.position.y > 0 ? 0.3f * std::max(0.0f, 3 - x) : 0,
                  sashTop = waist + (isWoman ? 0.5f : 1.2f) - lowering,
                  lowestButton = waist + (isWoman ? 0.8f : 2.4f);
        if (armPosition > 1.6f || (armPosition < -1 && height < sashTop)) return previousPaint(point);
        const f32 button =
            point.position.y > 0 && armPosition < -0.2f
                ? SmoothStep(0.5f, 0.4f, std::hypot(x, std::fmod(height - lowestButton + 61.2f, 2.4f) - 1.2f))
                : 0;
        const f32 seam = point.position.y > 0 ? SmoothBand(x, 3.0f, 3.25f, 0.06f) : 0;
        Color overlay = ClothColor(point, DYE * 0.62f) * (1 - 0.4f * seam);
        overlay.a = 1 - button;
        return LayerColors{MetalColor(point, GOLD * 1.1f), overlay};
    };
    const Coord3f axis = Normalize(ZUp(0, 0.22f, 1)), centre = ZUp(0, -0.6f, neck + (isWoman ? 0.9f : 1.8f));
    garment->Attach(SdfIntersect(SdfTorus(centre, axis, 4.5f * scale, 2.1f * scale),
                                 SdfIntersect(SdfPlane(centre + axis * 0.7f, axis),
                                              SdfPlane(centre - axis * 0.7f, axis * -1.0f))),
                    0.05f, BONE_CHEST, [=](const SurfacePoint & point) {
                        const f32 fold = std::sin(std::atan2(point.position.x, point.position.y + 0.6f) * 22 +
                                                  point.position.z * 2);
                        return LayerColors{ClothColor(point, CREAM * 1.2f) * (0.84f + 0.16f * fold)};
                    });
}

// --- skirts

void MakeTatteredSkirt(const Wearer & wearer, Garment * garment) {
    ClothesMakeLegs(wearer, ROBE, garment);
    garment->maxTriangles = 520;  // the ragged hem needs many, and the waist would collapse
    const auto edge = [](const Coord3f & p) {
        return 3.2f + 3.4f * std::fabs(std::sin(std::atan2(std::fabs(p.x), p.y) * 5.5f));
    };
    garment->model.Intersect({[=](const Coord3f & p) { return 0.6f * (edge(p) + p.z); }, ZUp(0, 0, 36), 60});
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x);
        const f32 burnt =
            SmoothStep(15, 5, height + 3 * Noise({x * 0.6f, point.position.y * 0.6f, height * 0.2f}));
        const f32 glow = SmoothStep(2.6f, 0.4f, height - edge(point.position)) *
                         Noise({x, point.position.y, height * 0.5f});
        Color overlay = ClothColor(point, DYE) * (0.85f - 0.3f * burnt);
        overlay.a = (1 - 0.85f * burnt) * (1 - SmoothStep(0.1f, 0.3f, glow));
        return AshenColors(
            point, {Mix(ClothColor(point, ASH * 0.45f), EMBER, SmoothStep(0.2f, 0.5f, glow)), overlay},
            NOT_ON_ARM);
    };
}

void MakeTieredSkirt(const Wearer & wearer, Garment * garment) {  // three, each overlapping the next
    constexpr f32 TIER = 11.5f;
    ClothesMakeLegs(wearer, ROBE, garment);
    const f32 hip = wearer.HipHeight();
    const auto heightAboveHem = [=](const Coord3f & p) {  // height above the hem of the tier
        return std::fmod(Wearer::Height(p) + 0.4f * std::sin(std::atan2(p.x, p.y) * 14) + TIER - 2, TIER);
    };
    garment->model.Displace([=](const Coord3f & p) {
        const f32 height = Wearer::Height(p);
        return (0.9f - 0.16f * heightAboveHem(p)) * SmoothStep(hip, hip - 6, height);
    });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 hemDistance = heightAboveHem(point.position),
                  angle = std::atan2(point.position.x, point.position.y);
        const f32 thread = 0.5f + 0.5f * std::sin(angle * 70);
        const f32 fringe = SmoothStep(1.9f, 1.7f, hemDistance),
                  row = SmoothBand(hemDistance, 1.9f, 2.4f, 0.06f);
        Color overlay = ClothColor(point, DYE) * (0.72f + 0.28f * SmoothStep(TIER, TIER - 3, hemDistance));
        overlay.a = 1 - std::max({fringe, row, HemPattern(angle * 12, (hemDistance - 4) * 0.8f)});
        return LayerColors{
            Mix(ClothColor(point, LINEN * 1.1f) * (0.55f + 0.5f * thread), ClothColor(point, GOLD), row),
            overlay};
    };
}

// outset: thickness of the cloth at the calves; kneeOutset: at the knees and above
Sdf MakeLegsBelowSkirt(const Wearer & wearer, f32 topHeight, f32 outset, f32 kneeOutset, Garment * garment) {
    const f32 ankle = wearer.AnkleHeight(), knee = wearer.KneeHeight();
    garment->AddOpening(ZUp(0, 0, ankle - 0.8f), {0, 0, 1});
    garment->maxTriangles = 460;
    const auto legs = [=, body = wearer.body](const Coord3f & p) {
        return body.Distance(p) - Mix(outset, kneeOutset, SmoothStep(knee - 7, knee - 1, Wearer::Height(p)));
    };
    return SdfIntersect({legs, ZUp(0, 0, 36), 60}, SdfSlab(ankle - 3, topHeight));
}

// Torn to points by the wind, longer at the back
void MakeTornSkirt(const Wearer & wearer, Garment * garment) {
    ClothesMakeLegs(wearer, ROBE, garment);
    const f32 hip = wearer.HipHeight(), knee = wearer.KneeHeight();
    const auto heightAboveHem = [=](const Coord3f & p) {  // height above the hem
        const f32 angle = std::atan2(std::fabs(p.x), p.y);
        return Wearer::Height(p) - knee - 3 + 2.6f * angle + 7 * std::fabs(std::cos(angle * 2.5f));
    };
    // Hollow up to above the knees: a longer hollow would leave thin cloth, which the legs pierce.
    const f32 ceiling = knee + 4;
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    const Sdf inside = SdfLoft(ZUp(0, -0.2f, 0), ZUp(0, -0.2f, ceiling), VEC_FRONT,
                               {{0, 7.5f, 5.3f, 6.3f}, {ceiling, 6.9f, 4.2f, 5.4f}}, 0.1f);
    garment->model.Displace(
        [=](const Coord3f & p) { return 0.7f * SmoothStep(hip, knee, Wearer::Height(p)); });
    garment->model.Intersect(
        {[=](const Coord3f & p) { return -0.5f * heightAboveHem(p); }, ZUp(0, 0, 36), 60});
    garment->model.Subtract(inside);
    const Sdf legs = MakeLegsBelowSkirt(wearer, ceiling + 1, -0.3f, -1.3f, garment);
    // Only the legs follow their bones, not the cloth close to them: hence the steep distances.
    const auto addLegBone = [&](u8 bone, f32 upperRadius, f32 lowerRadius) {
        const Sdf leg =
            SdfIntersect(SdfRoundCone(wearer.joints[bone], wearer.joints[bone + 1], upperRadius, lowerRadius),
                         SdfSlab(0, ceiling));
        garment->boneModel.AddBoneInfluence(
            {[=](const Coord3f & p) { return 4 * leg.distance(p); }, leg.center, leg.radius}, bone);
    };
    for (const u8 thigh : {BONE_THIGH_R, BONE_THIGH_L})
        addLegBone(thigh, 3, 2.5f), addLegBone(static_cast<u8>(thigh + 1), 2.5f, 2.2f);
    garment->model.Add(legs);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), hemDistance = heightAboveHem(point.position);
        const bool isLeg = legs.distance(point.position) < 0.3f &&
                           (hemDistance < 0 || inside.distance(point.position) < -0.4f);
        if (height < hip - 3 && isLeg) return LayerColors{ClothColor(point, SLATE * 0.62f)};
        if (height < hip - 3 && inside.distance(point.position) < 0.25f)
            return LayerColors{ClothColor(point, SLATE * 0.5f)};
        const f32 rim = SmoothStep(0.9f, 0.8f, hemDistance), band = SmoothBand(hemDistance, 2, 5, 0.06f);
        Color overlay = ClothColor(point, DYE) * (0.8f + 0.2f * SmoothStep(0, 12, hemDistance));
        overlay.a = 1 - std::max(rim, band);
        return LayerColors{Mix(ClothColor(point, SLATE), ClothColor(point, GOLD * 1.1f), rim), overlay};
    };
}

void MakeTrousers(const Wearer & wearer, Garment * garment) {  // wide and striped, gathered at the ankles
    ClothesMakeLegs(wearer, ROBE, garment);
    const f32 hip = wearer.HipHeight(), ankle = wearer.AnkleHeight();
    const Coord3f * joints = wearer.joints;
    garment->boneModel = {};
    garment->boneModel.AddBoneInfluence(SdfSlab(hip - 1, hip + 9), BONE_PELVIS);
    garment->model.Intersect(SdfSlab(hip - 3, hip + 9));
    for (const u8 thigh : {BONE_THIGH_R, BONE_THIGH_L}) {
        garment->boneModel.AddBoneInfluence(SdfRoundCone(joints[thigh], joints[thigh + 1], 4, 3.4f), thigh);
        garment->boneModel.AddBoneInfluence(SdfRoundCone(joints[thigh + 1], joints[thigh + 2], 3.4f, 3),
                                            static_cast<u8>(thigh + 1));
    }
    garment->model.Add(MakeLegsBelowSkirt(wearer, hip, 0.15f, 0.5f, garment), 0.5f);
    const Coord3f thigh = joints[BONE_THIGH_R] + ZUp(0.6f, 0, -2),
                  knee = joints[BONE_SHIN_R] + ZUp(1.2f, 0.2f, 0),
                  low = Mix(joints[BONE_SHIN_R], joints[BONE_FOOT_R], 0.55f) + ZUp(1.0f, 0, 0);
    AddMirroredPair(&garment->model, SdfRoundCone(thigh, knee, 4.6f, 4.9f), 1.5f, BONE_THIGH_R);
    AddMirroredPair(&garment->model, SdfRoundCone(knee, low, 4.9f, 4.3f), 1.0f, BONE_SHIN_R);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x);
        const f32 stripe =
            std::fabs(std::fmod(std::atan2(x - knee.x, point.position.y) * 12 / 3.1415927f + 24, 2.0f) - 1);
        // The stripes would meet at odd angles between the legs.
        const f32 seat = SmoothStep(hip - 13, hip - 10, height) * SmoothStep(3.4f, 2.4f, x);
        const f32 sash = std::max(SmoothStep(hip - 1.7f, hip - 1.5f, height), seat),
                  cuff = SmoothStep(ankle + 3.2f, ankle + 3, height);
        Color overlay = ClothColor(point, DYE) * (1 - 0.3f * sash);
        overlay.a = 1 - std::max(SmoothStep(0.3f, 0.25f, stripe) * (1 - sash), cuff);
        return LayerColors{Mix(ClothColor(point, CREAM), ClothColor(point, GOLD), cuff), overlay};
    };
}

void MakeSkirtWithApron(const Wearer & wearer, Garment * garment) {  // over a plain skirt
    ClothesMakeLegs(wearer, ROBE, garment);
    const f32 hip = wearer.HipHeight();
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x);
        const f32 apron = point.position.y > 0 && height > 14 ? SmoothStep(5.0f, 4.9f, x) : 0;
        const f32 seam =
            apron * (SmoothBand(x, 4.5f, 4.65f, 0.05f) + SmoothBand(height, 14.8f, 15.0f, 0.05f));
        Color overlay = ClothColor(point, DYE * 0.8f) * (0.8f + 0.2f * SmoothStep(2, hip, height)) *
                        (1 - 0.25f * SmoothBand(height, 4, 4.4f, 0.06f));
        overlay.a = 1 - apron;
        return LayerColors{ClothColor(point, LINEN * 1.05f) * (1 - 0.3f * std::min(seam, 1.0f)), overlay};
    };
}

void MakePlainSkirt(const Wearer & wearer, Garment * garment) {  // of the same dark cloth as the torso
    ClothesMakeLegs(wearer, ROBE, garment);
    garment->paint = [](const SurfacePoint & point) {
        return LayerColors{{},
                           ClothColor(point, DYE * 0.62f) *
                               (1 - 0.45f * SmoothBand(Wearer::Height(point.position), 5, 5.4f, 0.06f))};
    };
}

}  // namespace

Mesh TradeMakeMesh(Sex sex, Trade trade, Piece piece) {
    constexpr void (*TORSOS[TRADES])(const Wearer &, Garment *) = {
        MakeLanternsTorso, MakeAshesTorso,   MakeMirrorsTorso, MakeStormsTorso, MakeReedsTorso,
        MakeBannersTorso,  MakeScarvesTorso, MakeFringesTorso, MakeWorkTorso,   MakeWatchTorso,
        MakeOfficeTorso,   MakeCraftTorso,   MakeLeisureTorso, MakeWinterTorso, MakeLettersTorso};
    return GarmentMakeMesh(sex, [=](const Wearer & wearer, Garment * garment) {
        if (piece == HEADGEAR) return HeadgearMakeForTrade(wearer, trade, garment);
        if (piece == LEGS)
            return trade == ASHES     ? MakeTatteredSkirt(wearer, garment)
                   : trade == STORMS  ? MakeTornSkirt(wearer, garment)
                   : trade == WORK    ? MakeSkirtWithApron(wearer, garment)
                   : trade == LETTERS ? MakePlainSkirt(wearer, garment)
                   : wearer.IsWoman() ? MakeTieredSkirt(wearer, garment)
                                      : MakeTrousers(wearer, garment);
        TORSOS[trade](wearer, garment);
        if (trade < WORK)
            garment->bounds.min = {-1, -12, -(wearer.NeckHeight() + (trade == BANNERS ? 19 : 12))};
    });
}
