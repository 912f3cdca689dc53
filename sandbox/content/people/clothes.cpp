#include "sandbox/content/people/clothes.h"
#include <algorithm>

namespace {

f32 CollarWeight(const Coord3f & p, f32 from, f32 radius) {  // 1 on a collar that begins at the height `from`
    return SmoothStep(from - 0.1f, from + 0.1f, Wearer::Height(p)) *
           SmoothStep(radius + 0.1f, radius - 0.1f, std::hypot(p.x, p.y + 1));
}

f32 NarrowAtGlove(f32 armPosition, f32 swelling) {  // narrows a sleeve at the wrist
    return Mix(0.04f, swelling, SmoothStep(1.93f, 1.84f, armPosition));
}

Sdf ThickenedBody(const SdfModel & body, f32 thickness) {
    return {[body, thickness](const Coord3f & p) { return body.Distance(p) - thickness; }, ZUp(0, 0, 36), 60};
}

void MakeBareTorso(const Wearer & wearer, Garment * garment) {
    const f32 neck = wearer.NeckHeight(), hip = wearer.HipHeight();
    garment->model = wearer.body;
    garment->AddOpening(ZUp(0, 0, neck + 1.1f), {0, 0.25f, -1}, 6);
    garment->AddOpening(ZUp(0, 0, hip + 2.2f), {0, 0, 1});
    garment->paint = [=](const SurfacePoint & point) {
        const f32 light = SurfaceLight(point);
        f32 cloth = wearer.sex == FEMALE && wearer.PositionOnArm(point.position) < -1
                        ? SmoothBand(Wearer::Height(point.position), 47.5f, 53.3f)
                        : 0;
        return LayerColors{Mix(BodySkinColor(light), Color{0.55f, 0.52f, 0.5f} * SurfaceLight(point), cloth)};
    };
}

// With shoulder pads, sleeves with straps, and pouches. A woman's has a laced bodice, a man's a placket.
struct LeatherCoat {
    Wearer wearer;
    f32 skirt;  // length below the hips
    bool isWoman = wearer.IsWoman();
    f32 waist = wearer.WaistHeight(), neck = wearer.NeckHeight(), hip = wearer.HipHeight();
    Coord3f pouch = ZUp(isWoman ? 5.0f : 5.6f, 2.6f, waist - 2.6f);
    Sdf neckline = wearer.Neckline();

    void AddParts(SdfModel * model) const;
    f32 Thickness(const Coord3f & p) const;
    LayerColors Paint(const SurfacePoint & point) const;
    LayerColors PaintTrunk(const SurfacePoint & point) const;
};

void LeatherCoat::AddParts(SdfModel * model) const {
    // Shoulder pads, collar, pouches
    AddMirroredPair(
        model,
        SdfEllipsoid(wearer.joints[BONE_ARM_R] + ZUp(isWoman ? -0.2f : 0.5f, 0, isWoman ? 0.4f : 0.5f),
                     isWoman ? Coord3f{2.4f, 2.5f, 1.7f} : Coord3f{3.5f, 3.4f, 1.9f}, {0, 0.75f, 0}),
        0.15f, BONE_ARM_R);
    if (!isWoman) model->Add(SdfTorus(ZUp(0, -1.0f, neck + 0.4f), {0, 0.25f, -1}, 3.1f, 0.65f), 0.6f);
    AddMirroredPair(model, SdfBox(pouch, {1.3f, 1.2f, 1.4f}, 0.4f, {0, 0, -0.7f}), 0.1f, BONE_PELVIS);
}

f32 LeatherCoat::Thickness(const Coord3f & p) const {
    const f32 height = Wearer::Height(p), armPosition = wearer.PositionOnArm(p);
    if (armPosition > 0.35f)
        return NarrowAtGlove(armPosition, 0.3f + WrinkleDisplacement(p, armPosition < 1.55f ? 0.2f : 0.05f) +
                                              0.25f * SmoothBand(armPosition, 0.35f, 0.42f, 0.02f));
    const f32 belt = SmoothBand(height, waist - 1.3f, waist + 0.5f, 0.4f),
              hem = SmoothBand(height, 0, hip - skirt + 3.0f, 0.4f);
    return 0.35f + (isWoman ? 0.25f : 0.45f) * belt + 0.15f * hem +
           (height < waist - 1 ? FoldDisplacement(p, 9, 0.25f) : WrinkleDisplacement(p, 0.1f));
}

LayerColors LeatherCoat::Paint(const SurfacePoint & point) const {
    const f32 armPosition = wearer.PositionOnArm(point.position);
    if (armPosition > 0.39f) {
        const f32 strap = std::max(SmoothBand(armPosition, 0.62f, 0.68f, 0.01f),
                                   SmoothBand(armPosition, 0.80f, 0.86f, 0.01f));
        return {Mix(ClothColor(point, LINEN * 0.9f), LeatherColor(point, HIDE), strap)};
    }
    if (armPosition > (isWoman ? -0.25f : -0.6f)) {  // the shoulder pad: rim, seam, studs
        const f32 rim = SmoothBand(armPosition, 0.28f, 0.39f, 0.02f),
                  seam = SmoothBand(armPosition, 0.20f, 0.215f, 0.008f);
        const f32 stud = SmoothStep(
            0.3f, 0.2f,
            std::hypot((armPosition - 0.245f) * 10, std::fmod(point.position.y + 20, 1.5f) - 0.75f));
        return {Mix(LeatherColor(point, Mix(HIDE, DARK_HIDE, rim)) * (1 - 0.6f * seam),
                    MetalColor(point, GOLD), stud)};
    }
    return PaintTrunk(point);
}

LayerColors LeatherCoat::PaintTrunk(const SurfacePoint & point) const {
    const Coord3f & p = point.position;
    const f32 height = Wearer::Height(p), x = std::fabs(p.x);
    const f32 belt = SmoothBand(height, waist - 1.35f, waist + 0.55f, 0.08f);
    const f32 buckle = SmoothBand(height, waist - 1.2f, waist + 0.4f) * SmoothStep(1.3f, 1.1f, x) *
                       (p.y > 0 ? 1 : 0) *
                       (1 - SmoothBand(height, waist - 0.8f, waist) * SmoothStep(0.8f, 0.6f, x));
    const f32 hem = SmoothStep(hip - skirt + 3.1f, hip - skirt + 2.9f, height),
              collar = isWoman ? SmoothStep(0.45f, 0.35f, neckline.distance(p))
                               : SmoothStep(neck - 0.8f, neck - 0.6f, height);
    const f32 bag = Length(Coord3f{x, p.y, p.z} - pouch) < 2.3f && height < waist - 1.3f ? 1 : 0;
    // The bodice is leather up to the breast, and laced over its full height.
    const f32 bodice = isWoman ? SmoothBand(height, waist, waist + 5.0f + 0.25f * x, 0.08f) : 0;
    const f32 laced = isWoman ? bodice : p.y > 0 && height > waist + 1 ? 1.0f : 0.0f;
    const f32 lace = p.y > 0 ? laced * SmoothStep(0.75f, 0.6f, x) : 0;
    const f32 cross = lace * (std::fabs(std::fmod(height, 1.6f) - 0.8f - x) < 0.16f ? 1 : 0);
    const f32 slit = p.y > 0 && height < waist - 1.4f ? SmoothStep(0.22f, 0.1f, x) : 0;
    const f32 hide = std::max({belt, hem, collar, bodice, bag, lace * 0.999f});
    Color base = LeatherColor(point, Mix(HIDE, DARK_HIDE, std::max({belt, lace, hem * 0.6f})));
    if (isWoman) base = Mix(base, ClothColor(point, LINEN), collar);
    base = Mix(base, LINEN * SurfaceLight(point), cross);
    base = Mix(base, MetalColor(point, GOLD), buckle);
    const f32 seam = height > waist + 1 ? SmoothBand(x, 4.1f, 4.2f, 0.06f)
                                        : SmoothBand(std::fmod(x, 2.4f), 1.2f, 1.3f, 0.06f) * 0.7f;
    const f32 rib = bodice * SmoothBand(std::fmod(x + 0.6f, 1.3f), 0.6f, 0.7f, 0.05f);
    Color overlay = LeatherColor(point, DYE * 1.05f) * ((1 - 0.5f * seam) * (1 - 0.8f * slit));
    overlay.a = 1 - hide;
    return {base * (1 - 0.45f * rib), overlay};
}

// A breastplate with a belt, plates over shoulders, elbows and hips, and a skirt of dyed cloth
struct PlateCoat {
    Wearer wearer;
    f32 skirt;  // length below the hips
    bool isWoman = wearer.IsWoman();
    f32 waist = wearer.WaistHeight(), neck = wearer.NeckHeight(), hip = wearer.HipHeight();
    f32 shoulderScale = isWoman ? 0.72f : 0.9f;  // of the plates
    Coord3f shoulder = wearer.joints[BONE_ARM_R], upperArm = wearer.joints[BONE_FOREARM_R] - shoulder,
            down = Normalize(upperArm);
    Coord3f throat = ZUp(0, -1.0f, neck + 0.2f), collarAxis = Normalize({0, 0.25f, -1});
    f32 collarRadius = isWoman ? 2.5f : 3.3f;
    Sdf collar = SdfTorus(throat, collarAxis, collarRadius, isWoman ? 0.5f : 0.65f);

    void AddParts(SdfModel * model) const;
    f32 Thickness(const Coord3f & p) const;
    LayerColors Paint(const SurfacePoint & point) const;
    LayerColors PaintArm(const SurfacePoint & point, f32 armPosition) const;
    LayerColors PaintHips(const SurfacePoint & point) const;
    LayerColors PaintBreastplate(const SurfacePoint & point) const;
    f32 HipPlatesEnd(const Coord3f & p) const {  // height of their lower edge
        return hip + (isWoman ? 1.2f : 0.4f) - 0.22f * std::fabs(p.x);
    }
};

void PlateCoat::AddParts(SdfModel * model) const {
    // The curve of the breastplate
    if (!isWoman) model->Add(SdfEllipsoid(ZUp(0, 0.6f, neck - 7.5f), {7.2f, 5.0f, 6.6f}), 2.5f);
    for (u32 i = 0; i < 3; ++i) {  // each shoulder plate protrudes below the one above it
        const f32 layer = static_cast<f32>(i);
        AddMirroredPair(
            model,
            SdfIntersect(
                SdfEllipsoid(shoulder + ZUp(-0.3f, 0, -0.1f) + down * (layer * 1.7f * shoulderScale),
                             Coord3f{4.6f - 0.5f * layer, 4.1f - 0.35f * layer, 2.4f} * shoulderScale,
                             {0, 0.80f, 0}),
                SdfPlane(shoulder + down * ((0.9f + layer * 1.7f) * shoulderScale), down)),
            0, BONE_ARM_R);
    }
    AddMirroredPair(model,
                    SdfEllipsoid(wearer.joints[BONE_FOREARM_R] + ZUp(0.3f, -0.4f, 0),
                                 Coord3f{2.3f, 2.5f, 2.0f} * (isWoman ? 0.8f : 1)),
                    0.1f, BONE_FOREARM_R);
    model->Add(collar, 0.5f);
}

f32 PlateCoat::Thickness(const Coord3f & p) const {
    const f32 height = Wearer::Height(p), armPosition = wearer.PositionOnArm(p);
    if (armPosition > 0.2f)
        return NarrowAtGlove(armPosition, 0.4f - 0.05f * SmoothStep(0.2f, 0.4f, armPosition) -
                                              0.3f * SmoothBand(armPosition, 0.5f, 0.82f, 0.01f) +
                                              0.2f * SmoothBand(armPosition, 1.1f, 1.2f, 0.03f) +
                                              0.25f * SmoothStep(1.75f, 1.8f, armPosition));
    const f32 belt = SmoothBand(height, waist - 1.2f, waist + 0.3f, 0.4f);
    if (height < HipPlatesEnd(p)) return 0.3f + FoldDisplacement(p, 8, 0.35f);
    if (height < waist - 1) return 0.55f + 0.3f * belt - 0.07f * std::fmod(height + 20, 1.5f);
    const f32 ridge = (isWoman ? 0.1f : 0.3f) * SmoothStep(0.9f, 0.1f, std::fabs(p.x)) *
                      SmoothStep(neck - 1.5f, neck - 3, height) * (p.y > 0 ? 1.0f : 0.0f);
    return 0.4f + (isWoman ? 0.2f : 0.4f) * belt + ridge;
}

LayerColors PlateCoat::Paint(const SurfacePoint & point) const {
    const Coord3f & p = point.position;
    const f32 armPosition = wearer.PositionOnArm(p);
    if (armPosition > -0.6f && (armPosition > 0.1f || std::fabs(p.x) > shoulder.x - 2.6f * shoulderScale))
        return PaintArm(point, armPosition);
    return Wearer::Height(p) < waist - 1.2f ? PaintHips(point) : PaintBreastplate(point);
}

LayerColors PlateCoat::PaintArm(const SurfacePoint & point, f32 armPosition) const {
    const Coord3f & p = point.position;
    const f32 shoulderDistance =
        MathDot3({std::fabs(p.x) - shoulder.x, p.y - shoulder.y, p.z - shoulder.z}, down) / shoulderScale;
    Color plate = ForgedMetalColor(point, STEEL);
    if (armPosition < 0.55f)
        for (const f32 rim : {0.6f, 2.3f, 4.0f})
            plate = GoldTrimmedColor(point, plate, shoulderDistance, rim, 0.26f);
    else
        plate = GoldTrimmedColor(point, plate, armPosition, 1.8f, 0.03f);
    const f32 leatherDistance = (std::fabs(armPosition - 0.66f) - 0.16f) * Length(upperArm);
    return {
        PlateEdgeColor(Mix(LeatherColor(point, DARK_HIDE), plate, SmoothStep(-0.05f, 0.05f, leatherDistance)),
                       leatherDistance)};
}

LayerColors PlateCoat::PaintHips(const SurfacePoint & point) const {
    const f32 height = Wearer::Height(point.position), platesEnd = HipPlatesEnd(point.position);
    if (height > platesEnd) {
        const f32 row = std::fmod(height + 20, 1.5f);
        return {GoldTrimmedColor(point,
                                 PlateEdgeColor(ForgedMetalColor(point, STEEL), row < 1 ? row : row - 1.5f),
                                 height - platesEnd, 0.2f, 0.25f)};
    }
    // dyed cloth with a golden hem
    const f32 hem = SmoothBand(height, hip - skirt + 2.4f, hip - skirt + 3.2f, 0.06f);
    Color overlay = ClothColor(point, DYE);
    overlay.a = 1 - hem;
    return {MetalColor(point, GOLD * 0.9f), overlay};
}

LayerColors PlateCoat::PaintBreastplate(const SurfacePoint & point) const {
    const Coord3f & p = point.position;
    const f32 height = Wearer::Height(p), x = std::fabs(p.x);
    SurfacePoint outerSide = point;  // without bright streaks on the inner sides of the breasts
    outerSide.normal.x = std::max(outerSide.normal.x, 0.0f);
    Color base = ForgedMetalColor(outerSide, STEEL);
    Color overlay = ClothColor(point, DYE * 1.05f);
    overlay.a = 0;
    if (p.y > 0) {
        // A man's breastplate has a dyed field down to the belt; a woman's is engraved along its curve.
        const f32 fieldDistance = isWoman ? height - (neck - 4.6f + 0.16f * x * x)
                                          : 2.3f - x + 0.12f * std::max(0.0f, height - neck + 6);
        base = GoldTrimmedColor(point, base, fieldDistance, 0, 0.3f);
        if (isWoman)
            base = GoldTrimmedColor(point, base, x - 0.14f * (height - waist) * (height - waist) * 0.3f, 2.3f,
                                    0.14f);
        overlay.a = SmoothStep(0.2f, 0.35f, fieldDistance) *
                    (isWoman ? SmoothStep(neck - 1.0f, neck - 1.2f, height) : 1);
    }
    const f32 collarWeight = SmoothStep(0.8f, 0.7f, collar.distance(p)),
              aboveCollar = MathDot3(p - throat, collarAxis),
              outsideCollar = Length(p - throat - collarAxis * aboveCollar) - collarRadius;
    base = Mix(
        base,
        GoldTrimmedColor(point, ForgedMetalColor(point, STEEL * 1.1f), aboveCollar - outsideCollar, 0, 0.3f),
        collarWeight);
    const f32 belt = SmoothBand(height, waist - 1.25f, waist + 0.35f, 0.06f);
    base = Mix(base, LeatherColor(point, DARK_HIDE), belt);
    const f32 buckle = belt * (p.y > 0 ? SmoothBand(x, 0.7f, 1.3f, 0.06f) : 0);
    base = Mix(base, MetalColor(point, GOLD), buckle);
    overlay.a *= (1 - belt) * (1 - collarWeight);
    return {base, overlay};
}

// With wide sleeves and a sash. Men wear a mantle over the shoulders with a pointed end in front and behind.
struct Robe {
    Wearer wearer;
    Color lining;
    bool isWoman = wearer.IsWoman();
    f32 waist = wearer.WaistHeight(), neck = wearer.NeckHeight();
    Coord3f elbow = wearer.joints[BONE_FOREARM_R], wrist = wearer.joints[BONE_HAND_R],
            forearm = Normalize(wrist - elbow);
    f32 sashHalfWidth = isWoman ? 0.9f : 1.5f;
    Sdf neckline = wearer.Neckline();

    void AddParts(SdfModel * model) const;
    f32 Thickness(const Coord3f & p) const;
    LayerColors Paint(const SurfacePoint & point) const;
    LayerColors PaintTrunk(const SurfacePoint & point, f32 armPosition) const;
    f32 DistanceFromMantleEdge(const Coord3f & p) const {  // positive on the mantle
        const f32 x = std::fabs(p.x), armPosition = wearer.PositionOnArm(p);
        return isWoman ? -9.0f
                       : std::min(Wearer::Height(p) - (neck - 9.5f + 0.42f * x), (0.42f - armPosition) * 8);
    }
    f32 HeightAboveSash(const Coord3f & p) const {  // from its middle. A woman's sash hangs lower in front
        return Wearer::Height(p) - waist + 0.4f +
               (isWoman && p.y > 0 ? 0.3f * std::max(0.0f, 3 - std::fabs(p.x)) : 0);
    }
};

void Robe::AddParts(SdfModel * model) const {
    AddMirroredPair(model,
                    SdfRoundCone(elbow - forearm * (isWoman ? 1.0f : 4.0f), wrist + ZUp(-0.2f, -0.6f, -0.8f),
                                 isWoman ? 1.3f : 2.1f, isWoman ? 3.2f : 3.1f),
                    1.2f, BONE_FOREARM_R);
    if (!isWoman) model->Add(SdfTorus(ZUp(0, -1.0f, neck + 0.2f), {0, 0.3f, -1}, 3.1f, 0.6f), 0.6f);
}

f32 Robe::Thickness(const Coord3f & p) const {
    const f32 height = Wearer::Height(p), armPosition = wearer.PositionOnArm(p);
    const f32 sash = SmoothBand(HeightAboveSash(p), -sashHalfWidth, sashHalfWidth, 0.3f);
    const f32 trunk = (HeightAboveSash(p) < -sashHalfWidth - 0.1f ? -0.5f : 0.4f) +
                      (isWoman ? 0.3f : 0.45f) * sash +
                      (isWoman && height > waist ? 0 : FoldDisplacement(p, 10, 0.1f));
    return 0.4f * SmoothStep(-0.1f, 0.1f, DistanceFromMantleEdge(p)) +
           Mix(trunk, 0.3f + WrinkleDisplacement(p, isWoman ? 0.15f : 0.25f),
               SmoothStep(0.1f, 0.5f, armPosition));
}

LayerColors Robe::Paint(const SurfacePoint & point) const {
    const Coord3f & p = point.position;
    const f32 armPosition = wearer.PositionOnArm(p), mantle = DistanceFromMantleEdge(p);
    if (armPosition > 1.9f && std::fabs(point.normal.x) * forearm.x + point.normal.z * forearm.z > 0.8f)
        return {ClothColor(point, lining * 0.75f), {0, 0, 0, 0}};  // the inside of the sleeve
    const f32 cuff = SmoothStep(1.74f, 1.76f, armPosition);
    const Color lined = ClothColor(point, lining), gold = ClothColor(point, GOLD * 1.1f);
    if (cuff > 0) {
        Color overlay = ClothColor(point, DYE);
        overlay.a = 1 - cuff;
        return {Mix(lined, gold,
                    std::max(SmoothBand(armPosition, 1.74f, 1.77f, 0.01f),
                             SmoothBand(armPosition, 1.93f, 1.96f, 0.01f))),
                overlay};
    }
    if (mantle > 0) {
        const f32 edge = std::max(SmoothBand(mantle, 0, 0.3f, 0.06f), SmoothBand(mantle, 1.3f, 1.5f, 0.05f));
        const f32 sewn = HemPattern(std::fabs(p.x), (mantle - 0.8f) * 1.1f),
                  collar = CollarWeight(p, neck + 0.1f, 4.3f);
        return {Mix(lined, gold, std::max({edge, sewn, collar})), {0, 0, 0, 0}};
    }
    return PaintTrunk(point, armPosition);
}

LayerColors Robe::PaintTrunk(const SurfacePoint & point, f32 armPosition) const {  // and the upper arms
    const Coord3f & p = point.position;
    const f32 height = Wearer::Height(p), x = std::fabs(p.x), aboveSash = HeightAboveSash(p);
    const bool isTrunk = armPosition < -1;
    const f32 sash = isTrunk ? SmoothBand(aboveSash, -sashHalfWidth, sashHalfWidth, 0.06f) : 0,
              rim =
                  isTrunk ? SmoothBand(std::fabs(aboveSash), sashHalfWidth - 0.3f, sashHalfWidth, 0.05f) : 0;
    const Color lined = ClothColor(point, lining), gold = ClothColor(point, GOLD * 1.1f);
    Color overlay = ClothColor(point, DYE);
    if (!isWoman) {
        overlay.a = 1 - sash;
        return {Mix(lined, gold, rim), overlay};
    }
    // A laced panel from the breast to the belt, and a band around the upper arm
    const f32 halfWidth = 0.7f + 0.16f * std::max(0.0f, height - waist),
              opening = isTrunk && p.y > 0 && height > waist ? 1 : 0;
    const f32 panel = opening * SmoothStep(halfWidth + 0.05f, halfWidth - 0.05f, x),
              edge = opening * SmoothBand(x, halfWidth, halfWidth + 0.35f, 0.05f);
    const f32 lace = panel * (std::fabs(std::fmod(height, 1.3f) - 0.65f) < 0.13f ? 1 : 0);
    const f32 border = SmoothStep(0.42f, 0.34f, neckline.distance(p)),
              band = SmoothBand(armPosition, 0.58f, 0.66f, 0.01f);
    const Color trimmed =
        Mix(ClothColor(point, LINEN * 1.1f), gold, std::max({edge, lace, border, band, sash}));
    overlay.a = 1 - std::max({panel, edge, border, band, sash});
    return {Mix(trimmed, lined, sash * (1 - rim) * (1 - HemPattern(x, aboveSash * 1.2f))), overlay};
}

template <typename Coat>
void ShapeAndPaint(const Coat & coat, Garment * garment) {
    coat.AddParts(&garment->model);
    garment->model.Displace([coat](const Coord3f & p) { return coat.Thickness(p); });
    garment->paint = [coat](const SurfacePoint & point) { return coat.Paint(point); };
}

void MakePlateCoat(const Wearer & wearer, f32 skirt, Garment * garment) {
    garment->maxTriangles = 700;
    garment->textureWidth = garment->textureHeight = 512;  // for the edges of the plates
    ShapeAndPaint(PlateCoat{wearer, skirt}, garment);
}

void MakeRobe(const Wearer & wearer, Garment * garment) {
    const Robe robe = {wearer, garment->lining};
    ShapeAndPaint(robe, garment);
    // The open ends of the sleeves
    garment->model.Subtract(SdfIntersect(SdfInfiniteCylinder(robe.wrist, robe.forearm, 6),
                                         SdfPlane(robe.wrist + robe.forearm * 0.4f, robe.forearm * -1.0f)));
}

// A shirt, a waistcoat and an apron
void MakeSmock(const Wearer & wearer, Garment * garment) {
    const f32 neck = wearer.NeckHeight(), waist = wearer.WaistHeight();
    const bool isWoman = wearer.IsWoman();
    garment->model.Displace([=](const Coord3f & p) {
        const f32 height = Wearer::Height(p), armPosition = wearer.PositionOnArm(p);
        if (armPosition > 1.45f) return -0.2f;  // below the rolled-up sleeves
        const f32 belt = SmoothBand(height, waist - 0.6f, waist + 0.5f, 0.3f);
        const f32 trunk = 0.4f + 0.35f * belt +
                          (height < waist ? FoldDisplacement(p, 9, 0.3f) : WrinkleDisplacement(p, 0.12f));
        const f32 sleeve =
            0.55f + WrinkleDisplacement(p, 0.3f) + 0.5f * SmoothBand(armPosition, 1.22f, 1.45f, 0.02f);
        return Mix(trunk, sleeve, SmoothStep(-0.1f, 0.4f, armPosition));
    });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
                  armPosition = wearer.PositionOnArm(point.position);
        const Color linen = ClothColor(point, LINEN * 0.92f);
        if (armPosition > 1.45f) return LayerColors{ClothColor(point, LINEN * 0.8f)};
        if (armPosition > -0.2f) return LayerColors{linen};
        const f32 belt = SmoothBand(height, waist - 0.6f, waist + 0.5f, 0.08f);
        const f32 opening = point.position.y > 0
                                ? SmoothStep(0.1f, 0, x - 0.5f - 0.24f * std::max(0.0f, height - waist - 2))
                                : 0;
        const f32 lace =
            opening * (std::fabs(std::fmod(height, 1.5f) - 0.75f) < 0.13f && height < neck - 6 ? 1 : 0);
        const f32 apron = point.position.y > -1 && height < waist ? SmoothStep(4.7f, 4.6f, x) : 0;
        Color base = Mix(linen, LeatherColor(point, HIDE), std::max(belt, lace));
        base = Mix(base, isWoman ? ClothColor(point, LINEN * 1.05f) : ClothColor(point, LINEN * 0.95f),
                   apron * (1 - belt));
        base = base * (1 - 0.4f * (height < waist ? SmoothBand(x, 4.6f, 4.8f, 0.06f) : 0));
        Color overlay = ClothColor(point, DYE * 0.8f);
        overlay.a = (1 - belt) * (1 - apron) * (1 - opening);
        return LayerColors{base, overlay};
    };
}

// The opening for the neck
void AddNeckOpening(const Wearer & wearer, bool hasNeckline, Garment * garment) {
    const f32 neck = wearer.NeckHeight();
    const Coord3f throat = ZUp(0, -1.2f, neck + 0.2f),
                  up = Normalize(wearer.joints[BONE_HEAD] - wearer.joints[BONE_NECK] + ZUp(0, 0.3f, 0)),
                  top = throat + up * 1.2f;
    garment->model.Subtract(SdfIntersect(SdfInfiniteCylinder(throat, up, 4.3f), SdfPlane(top, up * -1.0f)));
    garment->model.Subtract(SdfIntersect(SdfInfiniteCylinder(throat, up, wearer.sex == MALE ? 2.8f : 1.95f),
                                         SdfPlane(throat, up * -1.0f)));
    garment->model.Subtract(SdfPlane(ZUp(0, 0, neck + 3), {0, 0, 1}));
    if (hasNeckline) garment->model.Subtract(wearer.Neckline());
}

}  // namespace

void ClothesMakeCoat(const Wearer & wearer, Outfit outfit, f32 skirt, Garment * garment, CoatCut cut) {
    const Coord3f wrist = wearer.joints[BONE_HAND_R],
                  along = Normalize(wrist - wearer.joints[BONE_FOREARM_R]);
    const f32 neck = wearer.NeckHeight(), hip = wearer.HipHeight();
    if (outfit != ROBE) garment->AddOpening(wrist + along * 0.4f, along, 5);
    garment->bounds = {{-1, -9, -(neck + 6)}, {25, 9, std::max(-28.0f, skirt - hip - 1)}};
    garment->maxTriangles = 620;
    garment->textureWidth = 512;
    garment->normalStep = 0.5f;
    if (outfit == BARE) return MakeBareTorso(wearer, garment);

    // The coat: the body, slightly wider, with a skirt over the hips
    garment->model.Add(ThickenedBody(wearer.body, 0));
    const f32 halfWidth = outfit == ROBE ? 6.1f : 6.9f,
              extraDepth = outfit == ROBE ? -0.9f : 0;  // under a robe's own skirt
    const f32 flare = (outfit == ROBE      ? 0.2f
                       : wearer.IsWoman()  ? 1.5f
                       : outfit == LEATHER ? 0.6f
                                           : 0.9f) +
                      0.09f * std::max(0.0f, skirt - 10);
    const f32 thighRoom = wearer.IsWoman() ? 0 : 0.09f * std::max(0.0f, skirt - 10);  // below long coats
    const f32 backDepth = wearer.IsWoman() && outfit != ROBE ? 7 : 6;                 // over a woman's skirt
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    const Sdf skirtModel =
        SdfLoft(ZUp(0, -0.2f, hip - skirt), ZUp(0, 0, hip + 9), VEC_FRONT,
                {{0, halfWidth + flare + thighRoom, 4.9f + extraDepth + flare + thighRoom,
                  backDepth + 0.1f + extraDepth + flare},
                 {skirt, halfWidth + 0.5f + thighRoom, 4.8f + extraDepth + thighRoom, backDepth + extraDepth},
                 {skirt + 9, 2.6f, 1.6f, 1.5f}});
    garment->model.Add(skirtModel, 0.8f);
    if (cut == SMOCK)
        MakeSmock(wearer, garment);
    else if (outfit == LEATHER)
        ShapeAndPaint(LeatherCoat{wearer, skirt}, garment);
    else if (outfit == PLATE)
        MakePlateCoat(wearer, skirt, garment);
    else
        MakeRobe(wearer, garment);
    // A robe ends above the hips, below the sash, where it would pierce the skirt.
    const f32 hem = outfit == ROBE ? hip + 2.5f : hip - skirt + 2;
    garment->model.Intersect(SdfPlane(ZUp(0, 0, hem), {0, 0, 1}));
    AddNeckOpening(wearer, wearer.IsWoman() && outfit != PLATE && !garment->isClosed, garment);
}

static void MakeTorso(const Wearer & wearer, Outfit outfit, Garment * garment) {
    ClothesMakeCoat(wearer, outfit, outfit == ROBE ? 3 : 8.5f, garment);
}

// --- legs

// Each quarter of a long skirt has its own bones, and the parts between them are bound to both.
static void BindSkirt(const Wearer & wearer, SdfModel * boneModel) {
    const f32 hip = wearer.HipHeight(), knee = wearer.KneeHeight();
    boneModel->AddBoneInfluence(SdfSlab(hip - 1, hip + 9), BONE_PELVIS);
    const auto addPanel = [=](u8 rightBone, f32 front, f32 upper) {  // 1, or -1 for the other half
        for (const f32 side : {1.0f, -1.0f}) {
            const auto distance = [=](const Coord3f & p) {
                return 1.86f - 0.2f * side * Clamp(p.x, -5, 5) - 0.12f * front * Clamp(p.y, -8, 8) -
                       0.15f * upper * Clamp(Wearer::Height(p) - knee, -6, 6);
            };
            boneModel->AddBoneInfluence({distance, ZUp(0, 0, knee), 60},
                                        side > 0 ? rightBone : MIRROR_BONES[rightBone]);
        }
    };
    addPanel(BONE_SKIRT_FRONT_R, 1, 1), addPanel(BONE_SKIRT_FRONT_LOW_R, 1, -1);
    addPanel(BONE_SKIRT_BACK_R, -1, 1), addPanel(BONE_SKIRT_BACK_LOW_R, -1, -1);
}

static LayerColors PaintSkirt(const SurfacePoint & point, f32 hip, bool isWoman) {
    const f32 height = Wearer::Height(point.position), x = std::fabs(point.position.x),
              around = 6 * std::atan2(x, point.position.y);
    const f32 trim = std::max(SmoothBand(height, 5.6f, 6.0f, 0.06f), SmoothBand(height, 2.6f, 3.0f, 0.06f)),
              hem = SmoothStep(6.05f, 5.9f, height);
    // A woman's skirt opens downward over a light one.
    const f32 halfWidth = 0.5f + 0.13f * (hip + 5 - height),
              frontWeight = isWoman && point.position.y > 0 ? 1 : 0;
    const f32 panel = frontWeight * SmoothStep(halfWidth + 0.05f, halfWidth - 0.05f, x),
              edge = frontWeight * SmoothBand(x, halfWidth, halfWidth + 0.4f, 0.05f);
    Color base = Mix(ClothColor(point, NIGHT), ClothColor(point, LINEN * 1.05f), panel);
    base = Mix(base, ClothColor(point, GOLD * 1.1f),
               std::max({edge, trim, hem * HemPattern(around, (height - 4.3f) * 0.5f)}));
    Color overlay = ClothColor(point, DYE) * (0.78f + 0.22f * SmoothStep(2, 24, height));
    overlay.a = 1 - std::max({hem, panel, edge});
    return {base, overlay};
}

static void MakeSkirt(const Wearer & wearer, Garment * garment) {
    constexpr f32 HEM = 2.2f;
    const f32 hip = wearer.HipHeight();
    const bool isWoman = wearer.IsWoman();
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    garment->model.Add(isWoman ? SdfLoft(ZUp(0, -0.2f, HEM), ZUp(0, -0.1f, hip + 8), VEC_FRONT,
                                         {{0, 11.4f, 8.6f, 9.6f},
                                          {hip * 0.5f, 8.7f, 6.3f, 7.4f},
                                          {hip - HEM, 7.0f, 4.3f, 6.2f},
                                          {hip + 3.5f - HEM, 6.3f, 3.8f, 5.0f},
                                          {hip + 6.3f - HEM, 5.0f, 3.3f, 3.5f}},
                                         0.1f)
                               : SdfLoft(ZUp(0, -0.2f, HEM), ZUp(0, -0.1f, hip + 8), VEC_FRONT,
                                         {{0, 11.6f, 8.6f, 9.4f},
                                          {hip * 0.5f, 9.4f, 6.5f, 7.4f},
                                          {hip - HEM, 6.9f, 4.4f, 6.1f},
                                          {hip + 3.5f - HEM, 6.4f, 4.1f, 4.7f},
                                          {hip + 6.3f - HEM, 5.7f, 3.8f, 3.6f}},
                                         0.1f));
    garment->model.Displace([=](const Coord3f & p) {
        return FoldDisplacement(p, 9, 0.12f + 0.7f * SmoothStep(hip, 0, Wearer::Height(p)));
    });
    garment->model.Intersect(SdfPlane(ZUp(0, 0, HEM), {0, 0, 1}));
    garment->jointSoftness = 0.6f;
    BindSkirt(wearer, &garment->boneModel);
    garment->paint = [=](const SurfacePoint & point) { return PaintSkirt(point, hip, isWoman); };
}

static void MakeBareLegs(const Wearer & wearer, Garment * garment) {
    const f32 hip = wearer.HipHeight();
    garment->model.Displace(
        [=](const Coord3f & p) { return 0.12f * SmoothStep(hip - 6.6f, hip - 6.4f, Wearer::Height(p)); });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 cloth = SmoothStep(hip - 6.6f, hip - 6.4f, Wearer::Height(point.position)),
                  light = SurfaceLight(point);
        return LayerColors{
            Mix(BodySkinColor(light), Color{0.50f, 0.47f, 0.45f} * SurfaceLight(point), cloth)};
    };
}

static f32 TuckedThickness(f32 height, f32 hip) {
    return 0.15f - 1.2f * SmoothStep(hip - 5.5f, hip - 3.5f, height);
}

static void MakeTrousers(const Wearer & wearer, Garment * garment) {
    const f32 hip = wearer.HipHeight(), knee = wearer.KneeHeight(), ankle = wearer.AnkleHeight();
    garment->model.Displace([=](const Coord3f & p) {
        const f32 height = Wearer::Height(p);
        // Tight at the ankles, where they would pierce boots.
        const f32 looseness = SmoothStep(hip - 3, hip - 7, height) * SmoothStep(ankle, ankle + 3, height);
        return TuckedThickness(height, hip) +
               looseness * (0.2f + 0.22f * SmoothBand(height, knee - 2, knee + 3.2f, 0.15f) +
                            WrinkleDisplacement(p, 0.18f));
    });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position),
                  patch =
                      SmoothBand(height, knee - 2, knee + 3.2f, 0.08f) * (point.position.y > -0.6f ? 1 : 0);
        const f32 seam = SmoothBand(height, knee + 2.8f, knee + 2.95f, 0.06f) +
                         SmoothBand(height, knee - 1.75f, knee - 1.6f, 0.06f);
        const f32 side = SmoothStep(0.15f, 0.05f, std::fabs(point.position.y + 0.2f));
        Color overlay = ClothColor(point, DYE * 0.52f) * (1 - 0.35f * side);
        overlay.a = 1 - patch;
        return LayerColors{LeatherColor(point, HIDE * 0.9f) * (1 - 0.5f * std::min(seam, 1.0f)), overlay};
    };
}

static void MakePlateLegs(const Wearer & wearer, Garment * garment) {
    const f32 hip = wearer.HipHeight(), knee = wearer.KneeHeight();
    garment->maxTriangles = 400;
    AddMirroredPair(&garment->model,
                    SdfEllipsoid(wearer.joints[BONE_SHIN_R] + ZUp(0, 0.9f, 0.3f),
                                 Coord3f{2.7f, 2.7f, 2.5f} * (wearer.sex == MALE ? 1 : 0.94f)),
                    0.1f, BONE_SHIN_R);
    garment->model.Displace([=](const Coord3f & p) {
        const f32 height = Wearer::Height(p), cuisse = SmoothBand(height, knee + 2.6f, hip - 6.5f, 0.4f),
                  greave = SmoothStep(knee - 2, knee - 2.2f, height);
        return TuckedThickness(height, hip) + 0.4f * std::max(cuisse, greave) +
               0.2f * greave * SmoothStep(0.6f, 0.1f, std::fabs(std::fabs(p.x) - 4.6f)) * (p.y > 0 ? 1 : 0);
    });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position),
                  cuisse = SmoothBand(height, knee + 2.6f, hip - 7.1f, 0.05f),
                  greave = SmoothStep(knee - 2, knee - 2.2f, height);
        const f32 kneeDistance =
            point.position.y > 0.6f
                ? std::hypot(std::fabs(point.position.x) - wearer.joints[BONE_SHIN_R].x, height - knee - 0.3f)
                : 9;
        Color plate = GoldTrimmedColor(
            point, GoldTrimmedColor(point, ForgedMetalColor(point, STEEL), height, knee + 3.0f, 0.3f), height,
            knee - 2.5f, 0.3f);
        if (kneeDistance < 2.5f)
            plate = GoldTrimmedColor(point, ForgedMetalColor(point, STEEL), kneeDistance, 1.9f, 0.25f);
        Color overlay = ClothColor(point, DYE * 0.8f);  // quilted cloth between the plates
        overlay =
            overlay * (0.75f + 0.25f * SmoothStep(0.02f, 0.2f, std::fabs(std::fmod(height, 1.2f) - 0.6f)));
        overlay.a = 1 - std::max({cuisse, greave, kneeDistance < 2.5f ? 1.0f : 0.0f});
        return LayerColors{plate, overlay};
    };
}

void ClothesMakeLegs(const Wearer & wearer, Outfit outfit, Garment * garment) {
    const f32 hip = wearer.HipHeight();
    garment->bounds = {{-1, -11, -(hip + 8)}, {13, 10, 0.5f}};
    garment->AddOpening(ZUp(0, 0, hip + (outfit == ROBE ? 6 : 4.5f)), {0, 0, -1});
    garment->maxTriangles = 360;
    if (outfit == ROBE) return MakeSkirt(wearer, garment);
    garment->AddOpening(ZUp(0, 0, wearer.AnkleHeight() - 0.8f), {0, 0, 1});
    garment->model = wearer.body;
    if (outfit == BARE) return MakeBareLegs(wearer, garment);
    if (outfit == LEATHER) return MakeTrousers(wearer, garment);
    MakePlateLegs(wearer, garment);
}

// --- feet, hands

static void MakeFeet(const Wearer & wearer, Outfit outfit, Garment * garment) {
    const f32 knee = wearer.KneeHeight(), ankle = wearer.AnkleHeight(),
              top = outfit == BARE    ? ankle + 1.2f
                    : outfit == ROBE  ? ankle + 3.8f  // below the hem of a robe
                    : outfit == PLATE ? ankle + 3.5f
                                      : knee - 5.5f;
    garment->model = wearer.body;
    BodyAddFoot(&garment->model, wearer.sex);
    garment->bounds = {{-1, -8, -top - 1.5f}, {11, 12, 1.5f}};
    garment->cellSize = 0.4f;
    garment->maxTriangles = 170;
    garment->textureWidth = garment->textureHeight = 128;
    if (outfit == BARE) {
        garment->AddOpening(ZUp(0, 0, top), {0, 0, -1});
        garment->paint = [](const SurfacePoint & point) {
            const f32 light = SurfaceLight(point);
            return LayerColors{BodySkinColor(light)};
        };
        return;
    }
    const f32 toe = wearer.joints[BONE_TOES_R].y;
    garment->model.Displace([=](const Coord3f & p) {
        const f32 height = Wearer::Height(p), cuff = SmoothStep(top - 2.3f, top - 2.1f, height),
                  sole = SmoothStep(0.55f, 0.4f, height);
        const f32 leg = SmoothStep(ankle, ankle + 2, height);
        const f32 lames =
            outfit == PLATE && height < ankle + 1 ? 0.14f * std::fabs(std::fmod(p.y + 20, 1.5f) - 0.75f) : 0;
        return 0.35f + 0.45f * leg + 0.3f * cuff + 0.15f * sole + lames +
               (outfit == PLATE ? 0 : WrinkleDisplacement(p, 0.15f) * leg);
    });
    garment->model.Intersect(SdfPlane(ZUp(0, 0, 0), {0, 0, 1}));
    garment->model.Intersect(SdfPlane(ZUp(0, 0, top), {0, 0, -1}));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = Wearer::Height(point.position), cuff = SmoothStep(top - 2.3f, top - 2.15f, height),
                  sole = SmoothStep(0.6f, 0.45f, height);
        const f32 strap = SmoothBand(height, ankle + 0.6f, ankle + 1.5f, 0.08f);
        const f32 plateEdgeDistance = std::fabs(std::fmod(point.position.y + 20, 1.5f) - 0.75f);
        const Color steel = ForgedMetalColor(point, STEEL * 0.85f) *
                            (0.6f + 0.4f * SmoothStep(0.05f, 0.3f, plateEdgeDistance));
        const Color boot = outfit == PLATE
                               ? GoldTrimmedColor(point, steel, height, top - 0.6f, 0.3f)
                               : LeatherColor(point, outfit == ROBE ? Mix(DARK_HIDE, HIDE, 0.3f)
                                                                    : Mix(HIDE, HIDE * 1.25f, cuff));
        Color overlay = LeatherColor(point, DYE);
        overlay.a = outfit == LEATHER ? strap
                    : outfit == PLATE ? SmoothBand(height, top - 2.0f, top - 1.2f, 0.06f)
                                      : cuff;
        return LayerColors{
            Mix(boot, LeatherColor(point, DARK_HIDE * 0.7f), sole * (point.position.y < toe + 9 ? 1 : 0)),
            overlay};
    };
}

static void MakeHands(const Wearer & wearer, Outfit outfit, Garment * garment) {
    const Coord3f wrist = wearer.joints[BONE_HAND_R],
                  along = Normalize(wrist - wearer.joints[BONE_FOREARM_R]);
    const f32 cuffLength = outfit == BARE ? 0.2f : outfit == ROBE ? 0.5f : 4.6f;
    garment->model = wearer.body;
    BodyAddHand(&garment->model, wearer.sex);
    garment->bounds = {{10, -5, wrist.z - 7}, {31, 7, wrist.z + 10}};
    garment->cellSize = 0.2f;
    garment->maxTriangles = 420;
    const auto positionOnHand = [=](Coord3f p) {
        p.x = std::fabs(p.x);
        return MathDot3(p - wrist, along);
    };
    if (outfit == BARE || outfit == ROBE) {
        garment->AddOpening(wrist - along * cuffLength, along * -1.0f);
        garment->paint = [](const SurfacePoint & point) {
            const f32 light = std::max(SurfaceLight(point), 0.62f);  // creases would get black specks
            return LayerColors{BodySkinColor(light)};
        };
        return;
    }
    garment->model.Displace([=](const Coord3f & p) {
        const f32 handPosition = positionOnHand(p), cuff = SmoothStep(-0.6f, -0.8f, handPosition);
        return 0.12f + cuff * (0.55f + 0.12f * SmoothStep(-1, -cuffLength, handPosition) * 3) +
               (outfit == PLATE ? 0.25f * SmoothBand(handPosition, 0.2f, 3.4f, 0.1f) : 0);
    });
    garment->model.Intersect(SdfPlane(wrist - along * cuffLength, along * -1.0f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 handPosition = positionOnHand(point.position),
                  cuff = SmoothStep(-0.6f, -0.75f, handPosition),
                  rim = SmoothStep(-cuffLength + 0.6f, -cuffLength + 0.45f, handPosition);
        Color overlay = LeatherColor(point, DYE);
        overlay.a = SmoothBand(handPosition, -3.3f, -1.7f, 0.05f);
        if (outfit == PLATE)
            return LayerColors{Mix(Mix(LeatherColor(point, DARK_HIDE), ForgedMetalColor(point, STEEL),
                                       std::max(cuff, SmoothBand(handPosition, 0.2f, 3.4f, 0.06f))),
                                   MetalColor(point, GOLD * 0.75f), rim),
                               overlay};
        return LayerColors{LeatherColor(point, Mix(Mix(HIDE * 0.8f, HIDE * 1.2f, cuff), DARK_HIDE, rim)),
                           overlay};
    };
}

Mesh ClothesMakeMesh(Sex sex, Outfit outfit, Piece piece) {
    constexpr void (*MAKERS[PIECES])(const Wearer &, Outfit, Garment *) = {MakeTorso, ClothesMakeLegs,
                                                                           MakeFeet, MakeHands, HeadgearMake};
    return GarmentMakeMesh(
        sex, [=](const Wearer & wearer, Garment * garment) { MAKERS[piece](wearer, outfit, garment); });
}
