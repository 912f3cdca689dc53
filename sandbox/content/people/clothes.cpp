#include "sandbox/content/people/clothes.h"
#include "sandbox/builder/model/stuff.h"
#include <algorithm>

namespace {

// --- where on the body

struct Wearer {
    Sex sex;
    const Coord3f * at;
    Solid body;

    explicit Wearer(Sex s) : sex(s), at(RIGS[s].at), body(BodySolid(s)) {}

    static f32 Height(const Coord3f & p) { return -p.z; }
    // Along the arm: 0 the shoulder, 1 the elbow, 2 the wrist; below -1 on the trunk.
    f32 Arm(Coord3f p) const {
        p.x = std::fabs(p.x);
        const Coord3f upper = at[BONE_FOREARM_R] - at[BONE_ARM_R],
                      lower = at[BONE_HAND_R] - at[BONE_FOREARM_R];
        const f32 low = MathDot3(p - at[BONE_FOREARM_R], lower) / MathDot3(lower, lower);
        const f32 high = MathDot3(p - at[BONE_ARM_R], upper) / MathDot3(upper, upper);
        const Coord3f axis = low > 0 ? at[BONE_FOREARM_R] + lower * low : at[BONE_ARM_R] + upper * high;
        if (Length(p - axis) > 4.2f + 1.4f * Smooth(0.5f, 0.2f, high) * (p.x > at[BONE_ARM_R].x ? 1 : 0) ||
            high < -0.5f)
            return -9;
        return low > 0 ? 1 + low : std::min(high, 1.0f);
    }
    f32 Hip() const { return -at[BONE_THIGH_R].z; }
    f32 Waist() const { return -at[BONE_SPINE].z + 1.2f; }
    f32 Knee() const { return -at[BONE_SHIN_R].z; }
    f32 Ankle() const { return -at[BONE_FOOT_R].z; }
    f32 Neck() const { return -at[BONE_NECK].z; }
};

Form BodyForm(const Solid & body, f32 grown) {
    return {[body, grown](const Coord3f & p) { return body.Distance(p) - grown; }, At(0, 0, 36), 60};
}

struct Garment {
    Solid solid;
    Solid guide;  // where its bones differ from the body's
    SurfaceBox box;
    std::vector<SurfaceBorder> borders = {SURFACE_MIDDLE};
    f32 cell = 0.5f;
    u32 triangles = 400;  // of the right half
    u32 width = 256;
    u32 height = 256;
    f32 softness = 0.8f;
    f32 smooth = 0.4f;
    Painter paint;

    void Border(const Coord3f & point, const Coord3f & out, f32 reach = 1e6f) {  // open there
        borders.push_back({point, Unit(out), reach});
    }
};

// Folds that run down from where the cloth hangs.
f32 Folds(const Coord3f & p, f32 count, f32 depth) {
    const f32 around = std::atan2(std::fabs(p.x), p.y + 0.5f);
    return depth *
           std::sin(around * count + 1.6f * Noise({std::fabs(p.x) * 0.3f, p.y * 0.3f, p.z * 0.12f}) * 2);
}
f32 Wrinkles(const Coord3f & p, f32 depth) {  // across a sleeve or a leg, where it bends
    return depth * (std::sin(p.z * 1.9f + 3 * Noise({std::fabs(p.x) * 0.5f, p.y * 0.5f, p.z * 0.3f})) * 0.5f +
                    Noise({std::fabs(p.x), p.y, p.z * 0.8f}) - 0.5f);
}

f32 IntoGlove(f32 arm, f32 swelling) {  // a sleeve lies close to the wrist
    return Mix(0.04f, swelling, Smooth(1.93f, 1.84f, arm));
}

// --- the pieces

void BareTorso(const Wearer & w, Garment * g) {
    const f32 neck = w.Neck(), hip = w.Hip();
    g->solid = w.body;
    g->Border(At(0, 0, neck + 2), {0, 0.25f, -1}, 4.6f);
    g->Border(At(0, 0, hip + 2.2f), {0, 0, 1});
    g->paint = [=](const Spot & s) {
        const f32 light = 0.86f * Light(s);
        f32 cloth = w.sex == FEMALE && w.Arm(s.at) < -1 ? Band(Wearer::Height(s.at), 47.5f, 53.3f) : 0;
        return Coat{Mix(BodySkin(light), Paint{0.55f, 0.52f, 0.5f} * Light(s), cloth)};
    };
}

void LeatherCoat(const Wearer & w, f32 skirt, Garment * g) {
    const f32 waist = w.Waist(), neck = w.Neck(), hip = w.Hip();
    // Collar, shoulder pads, bracers' ends
    AddBoth(&g->solid,
            FormEgg(w.at[BONE_ARM_R] + At(0.6f, 0, 0.9f),
                    Coord3f{3.3f, 3.4f, 2.6f} * (w.sex == MALE ? 1 : 0.84f), {0, 0.7f, 0}),
            0.1f, BONE_ARM_R);
    g->solid.Add(FormRing(At(0, -1.0f, neck + 0.4f), {0, 0.25f, -1}, w.sex == MALE ? 3.1f : 2.5f, 0.65f),
                 0.6f);
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = w.Arm(p);
        if (arm > 0.35f)
            return IntoGlove(arm, 0.3f + Wrinkles(p, arm < 1.55f ? 0.35f : 0.05f) +
                                      0.25f * Band(arm, 0.35f, 0.42f, 0.02f));
        const f32 belt = Band(h, waist - 1.3f, waist + 0.5f, 0.4f),
                  hem = Band(h, 0, hip - skirt + 3.0f, 0.4f);
        return 0.35f + 0.5f * belt + 0.15f * hem + (h < waist - 1 ? Folds(p, 9, 0.22f) : Wrinkles(p, 0.12f));
    });
    g->paint = [=](const Spot & s) {
        const Coord3f & p = s.at;
        const f32 h = Wearer::Height(p), arm = w.Arm(p), x = std::fabs(p.x);
        if (arm > 0.39f) return Coat{Cloth(s, LINEN)};
        if (arm > -0.6f) {  // the pad: two rows of stitches
            const f32 rim = Band(arm, 0.29f, 0.39f, 0.02f);
            return Coat{Leather(s, Mix(HIDE, DARK_HIDE, rim))};
        }
        const f32 belt = Band(h, waist - 1.35f, waist + 0.55f, 0.08f);
        const f32 buckle = Band(h, waist - 1.2f, waist + 0.4f) * Smooth(1.3f, 1.1f, x) * (p.y > 0 ? 1 : 0) *
                           (1 - Band(h, waist - 0.8f, waist) * Smooth(0.8f, 0.6f, x));
        const f32 hem = Smooth(hip - skirt + 3.1f, hip - skirt + 2.9f, h),
                  collar = Smooth(neck - 0.8f, neck - 0.6f, h);
        const f32 lace = p.y > 0 && h > waist + 1 ? Smooth(0.75f, 0.6f, x) : 0;
        const f32 cross = lace * (std::fabs(std::fmod(h, 1.6f) - 0.8f - x) < 0.16f ? 1 : 0);
        const f32 hide = std::max({belt, hem, collar, lace * 0.999f});
        Paint under = Leather(s, Mix(HIDE, DARK_HIDE, std::max(belt, lace)));
        under = Mix(under, LINEN * Light(s), cross);
        under = Mix(under, Metal(s, GOLD), buckle);
        const f32 seam = Band(x, 4.1f, 4.2f, 0.06f) * (h > waist + 1 ? 1 : 0);
        Paint over = Leather(s, DYE * 1.05f) * (1 - 0.5f * seam);
        over.a = 1 - hide;
        return Coat{under, over};
    };
}

void PlateCoat(const Wearer & w, f32 skirt, Garment * g) {
    const f32 waist = w.Waist(), neck = w.Neck(), hip = w.Hip();
    g->triangles = 700;
    const f32 s = w.sex == MALE ? 1 : 0.86f;
    const Coord3f shoulder = w.at[BONE_ARM_R], down = Unit(w.at[BONE_FOREARM_R] - shoulder);
    g->solid.Add(FormEgg(At(0, 0.6f, neck - 7.5f), Coord3f{7.2f, 5.0f, 6.6f} * s),
                 1.0f);  // the breastplate's swell
    for (u32 i = 0; i < 3; ++i) {
        const f32 k = static_cast<f32>(i);
        AddBoth(&g->solid,
                FormBoth(FormEgg(shoulder + At(-0.2f, 0, 0.5f) + down * (k * 1.5f),
                                 Coord3f{4.3f - 0.35f * k, 4.2f - 0.3f * k, 3.6f} * s, {0, 0.72f, 0}),
                         FormPlane(shoulder + down * (1.2f + k * 1.5f), down)),
                0, BONE_ARM_R);
    }
    AddBoth(&g->solid, FormEgg(w.at[BONE_FOREARM_R] + At(0.3f, -0.4f, 0), Coord3f{2.4f, 2.6f, 2.4f} * s),
            0.1f, BONE_FOREARM_R);
    g->solid.Add(FormRing(At(0, -1.0f, neck + 0.2f), {0, 0.25f, -1}, w.sex == MALE ? 3.3f : 2.7f, 0.7f),
                 0.3f);
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = w.Arm(p);
        if (arm > 0.2f)
            return IntoGlove(arm,
                             0.35f + 0.2f * Band(arm, 1.1f, 1.2f, 0.03f) + 0.25f * Smooth(1.75f, 1.8f, arm));
        const f32 belt = Band(h, waist - 1.2f, waist + 0.3f, 0.4f);
        if (h < waist - 1) return 0.35f + 0.4f * belt + Folds(p, 8, 0.3f);
        return 0.4f + 0.4f * belt + 0.18f * Smooth(0.5f, 0.15f, std::fabs(p.x)) * (p.y > 0 ? 1 : 0);
    });
    g->paint = [=](const Spot & s) {
        const Coord3f & p = s.at;
        const f32 h = Wearer::Height(p), arm = w.Arm(p), x = std::fabs(p.x);
        if (arm > -0.6f && (arm > 0.1f || x > shoulder.x - 2.6f)) {
            const Coord3f fromShoulder = p - shoulder;
            const f32 t = MathDot3(
                {std::fabs(fromShoulder.x + shoulder.x) - shoulder.x, fromShoulder.y, fromShoulder.z}, down);
            const f32 rim = arm < 0.55f ? std::max({Band(t, 0.85f, 1.3f, 0.05f), Band(t, 2.35f, 2.8f, 0.05f),
                                                    Band(t, 3.85f, 4.3f, 0.05f)})
                                        : Smooth(1.76f, 1.8f, arm);
            if (arm > 0.5f && arm < 0.82f) return Coat{Leather(s, DARK_HIDE)};
            return Coat{Mix(Metal(s, STEEL), Metal(s, GOLD), rim)};
        }
        const f32 belt = Band(h, waist - 1.25f, waist + 0.35f, 0.06f),
                  collar = Smooth(neck - 1.1f, neck - 0.9f, h);
        if (h < waist - 1.2f) {  // the skirt: dyed cloth with a golden hem
            const f32 hem = Band(h, hip - skirt + 2.5f, hip - skirt + 3.1f, 0.06f);
            Paint over = Cloth(s, DYE);
            over.a = 1 - hem;
            return Coat{Metal(s, GOLD), over};
        }
        const f32 ridge = Band(h, neck - 9.7f, neck - 9.3f, 0.06f) * (p.y > 0 ? 1 : 0);
        Paint under = Mix(Metal(s, STEEL), Metal(s, GOLD), std::max(collar, ridge));
        under = Mix(under, Leather(s, DARK_HIDE), belt);
        // A dyed field on the breast
        const f32 field =
            p.y > 0 ? Smooth(0.1f, -0.1f, std::fabs(x) * 0.55f + std::fabs(h - neck + 5.2f) * 0.5f - 1.7f)
                    : 0;
        const f32 edge =
            p.y > 0 ? Smooth(0.1f, -0.1f, std::fabs(x) * 0.55f + std::fabs(h - neck + 5.2f) * 0.5f - 2.0f)
                    : 0;
        under = Mix(under, Metal(s, GOLD), edge);
        Paint over = Cloth(s, DYE * 1.1f);
        over.a = field;
        return Coat{under, over};
    };
}

void Robe(const Wearer & w, Garment * g) {
    const f32 waist = w.Waist(), neck = w.Neck();
    const Coord3f wrist = w.at[BONE_HAND_R], along = Unit(wrist - w.at[BONE_FOREARM_R]);
    const Coord3f elbow = w.at[BONE_FOREARM_R];
    const f32 s = w.sex == MALE ? 1 : 0.85f;
    AddBoth(&g->solid, FormCone(elbow - along * 4.0f, wrist + At(-0.2f, -0.6f, -0.8f), 2.1f * s, 3.1f * s),
            1.2f,
            BONE_FOREARM_R);  // wide sleeves
    g->solid.Add(FormRing(At(0, -1.0f, neck + 0.2f), {0, 0.3f, -1}, w.sex == MALE ? 3.1f : 2.5f, 0.6f), 0.6f);
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = w.Arm(p);
        if (arm > 0.3f) return 0.35f + Wrinkles(p, 0.4f);
        const f32 sash = Band(h, waist - 1.9f, waist + 1.1f, 0.4f);
        const f32 stole = Band(std::fabs(p.x), 1.4f, 3.2f, 0.06f) * (h > waist ? 1 : 0);
        return 0.45f + 0.35f * sash + 0.2f * stole + Folds(p, 10, h < waist ? 0.3f : 0.1f);
    });
    g->solid.Cut(FormBoth(FormPole(wrist, along, 6), FormPlane(wrist + along * 0.4f, along * -1.0f)));
    g->paint = [=](const Spot & s2) {
        const Coord3f & p = s2.at;
        const f32 h = Wearer::Height(p), arm = w.Arm(p), x = std::fabs(p.x);
        const f32 sash = arm < -1 ? Band(h, waist - 1.95f, waist + 1.15f, 0.06f) : 0;
        const f32 stole = arm < -1 && h > waist + 1 ? Band(x, 1.35f, 3.25f, 0.05f) : 0,
                  trim = arm < -1 && h > waist + 1
                             ? std::max(Band(x, 1.3f, 1.6f, 0.05f), Band(x, 3.0f, 3.3f, 0.05f))
                             : 0;
        if (arm > 1.9f && std::fabs(s2.normal.x) * along.x + s2.normal.z * along.z > 0.8f)
            return Coat{Paint{0.05f, 0.04f, 0.05f}, {0, 0, 0, 0}};  // into the sleeve
        const f32 cuff = Smooth(1.78f, 1.82f, arm), cuffTrim = Band(arm, 1.76f, 1.82f, 0.015f),
                  collar = Smooth(neck - 0.9f, neck - 0.7f, h);
        const f32 knots =
            stole * (std::fabs(std::fmod(h, 3.0f) - 1.5f) + std::fabs(x - 2.3f) < 0.45f ? 1 : 0);
        Paint under = Cloth(s2, Mix(LINEN * 1.15f, Paint{0.20f, 0.17f, 0.22f}, std::max(sash, cuff)));
        under = Mix(under, Cloth(s2, GOLD * 1.1f), std::max({trim, cuffTrim, collar, knots}));
        Paint over = Cloth(s2, DYE);
        over.a = 1 - std::max({sash, stole, trim, cuff, cuffTrim, collar});
        return Coat{under, over};
    };
}

// What is left open for the neck
void OpenNeck(const Wearer & w, Garment * g) {
    const f32 neck = w.Neck();
    const Coord3f throat = At(0, -1.2f, neck + 0.2f),
                  up = Unit(w.at[BONE_HEAD] - w.at[BONE_NECK] + At(0, 0.3f, 0)), top = throat + up * 1.2f;
    g->solid.Cut(FormBoth(FormPole(throat, up, 4.3f), FormPlane(top, up * -1.0f)));
    g->solid.Cut(FormBoth(FormPole(throat, up, w.sex == MALE ? 2.8f : 2.25f), FormPlane(throat, up * -1.0f)));
    g->solid.Cut(FormPlane(At(0, 0, neck + 3), {0, 0, 1}));
}

void Torso(const Wearer & w, Outfit outfit, Garment * g) {
    const Coord3f wrist = w.at[BONE_HAND_R], along = Unit(wrist - w.at[BONE_FOREARM_R]);
    const f32 neck = w.Neck(), hip = w.Hip();
    if (outfit != ROBE) g->Border(wrist + along * 0.4f, along, 5);
    g->box = {{-1, -9, -(neck + 6)}, {25, 9, -28}};
    g->triangles = 620;
    g->width = 512;
    g->smooth = 0.5f;
    if (outfit == BARE) return BareTorso(w, g);

    // The coat: the body, a little wider, with a skirt over the hips
    const f32 skirt = outfit == LEATHER ? 8.5f : outfit == PLATE ? 7 : 3;
    g->solid.Add(BodyForm(w.body, 0));
    const f32 wide = w.sex == MALE ? 6.9f : 7.0f, flare = outfit == LEATHER ? 0.6f : 0.9f;
    const Form hang = FormLoft(At(0, -0.2f, hip - skirt), At(0, 0, hip + 9), VEC_FRONT,  // cut off at its hem
                               {{0, wide + flare, 4.9f + flare, 6.1f + flare},
                                {skirt, wide + 0.5f, 4.8f, 6.0f},
                                {skirt + 9, 2.6f, 1.6f, 1.5f}},
                               0.1f);
    g->solid.Add(hang, 0.8f);
    if (outfit == LEATHER)
        LeatherCoat(w, skirt, g);
    else if (outfit == PLATE)
        PlateCoat(w, skirt, g);
    else
        Robe(w, g);
    g->solid.Keep(FormPlane(At(0, 0, hip - skirt + 2), {0, 0, 1}));
    OpenNeck(w, g);
}

f32 Tucked(f32 height, f32 hip) {
    return 0.15f - 0.8f * Smooth(hip - 5.5f, hip - 3.5f, height);
}  // under a coat

void Legs(const Wearer & w, Outfit outfit, Garment * g) {
    const f32 hip = w.Hip(), knee = w.Knee(), ankle = w.Ankle();
    const Wearer wearer = w;
    g->box = {{-1, -9, -(hip + 6)}, {12, 9, 0.5f}};
    g->Border(At(0, 0, hip + 4.5f), {0, 0, -1});
    g->triangles = 360;
    if (outfit == ROBE) {
        g->solid.Add(FormLoft(At(0, -0.2f, 2.2f), At(0, -0.1f, hip + 6), VEC_FRONT,
                              {{0, 9.8f, 7.4f, 8.2f},
                               {hip * 0.5f, 8.2f, 5.9f, 6.4f},
                               {hip - 3, 7.0f, 4.5f, 5.0f},
                               {hip + 3, w.sex == MALE ? 5.6f : 4.9f, 3.8f, 3.7f}},
                              0.1f));
        g->solid.Swell(
            [=](const Coord3f & p) { return Folds(p, 9, 0.15f + 0.6f * Smooth(hip, 0, Wearer::Height(p))); });
        g->solid.Keep(FormPlane(At(0, 0, 2.2f), {0, 0, 1}));
        // It hangs from the hips and thighs, and is pushed by the shins.
        const Coord3f * at = w.at;
        g->guide.Guide(FormSlab(hip - 1, hip + 9), BONE_PELVIS);
        for (const u8 thigh : {BONE_THIGH_R, BONE_THIGH_L}) {
            g->guide.Guide(FormCone(at[thigh], at[thigh + 1], 4, 3.4f), thigh);
            g->guide.Guide(FormCone(at[thigh + 1], at[thigh + 2], 3.4f, 3), static_cast<u8>(thigh + 1));
        }
        g->softness = 2.6f;
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x),
                      trim = std::max(Band(h, 4.6f, 5.1f, 0.06f), Band(h, 3.0f, 3.4f, 0.06f));
            const f32 panel = s.at.y > 0 ? Smooth(2.5f, 2.35f, x) : 0,
                      edge = s.at.y > 0 ? Band(x, 2.35f, 2.75f, 0.05f) : 0;
            const f32 hem = Smooth(5.15f, 5.0f, h);
            Paint under = Cloth(s, Mix(LINEN * 1.1f, Paint{0.20f, 0.17f, 0.22f}, hem));
            under = Mix(under, Cloth(s, GOLD * 1.1f), std::max(trim, edge * (1 - hem)));
            Paint over = Cloth(s, DYE);
            over.a = 1 - std::max({hem, panel, edge});
            return Coat{under, over};
        };
        return;
    }
    g->Border(At(0, 0, ankle - 0.8f), {0, 0, 1});
    g->solid = w.body;
    if (outfit == BARE) {
        g->solid.Swell(
            [=](const Coord3f & p) { return 0.12f * Smooth(hip - 6.6f, hip - 6.4f, Wearer::Height(p)); });
        g->paint = [=](const Spot & s) {
            const f32 cloth = Smooth(hip - 6.6f, hip - 6.4f, Wearer::Height(s.at)), light = 0.86f * Light(s);
            return Coat{Mix(BodySkin(light), Paint{0.50f, 0.47f, 0.45f} * Light(s), cloth)};
        };
    } else if (outfit == LEATHER) {
        g->solid.Swell([=](const Coord3f & p) {
            const f32 h = Wearer::Height(p);
            return Tucked(h, hip) +
                   Smooth(hip - 3, hip - 7, h) *
                       (0.2f + 0.22f * Band(h, knee - 2, knee + 3.2f, 0.15f) + Wrinkles(p, 0.3f));
        });
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at),
                      patch = Band(h, knee - 2, knee + 3.2f, 0.08f) * (s.at.y > -0.6f ? 1 : 0);
            const f32 seam =
                Band(h, knee + 2.8f, knee + 2.95f, 0.06f) + Band(h, knee - 1.75f, knee - 1.6f, 0.06f);
            Paint over = Leather(s, DYE) * (1 - 0.5f * seam);
            over.a = patch;
            return Coat{Cloth(s, Paint{0.30f, 0.26f, 0.21f}), over};
        };
    } else {
        g->triangles = 400;
        AddBoth(&g->solid,
                FormEgg(w.at[BONE_SHIN_R] + At(0, 0.9f, 0.3f),
                        Coord3f{2.7f, 2.7f, 2.5f} * (w.sex == MALE ? 1 : 0.94f)),
                0.1f, BONE_SHIN_R);
        g->solid.Swell([=](const Coord3f & p) {
            const f32 h = Wearer::Height(p), cuisse = Band(h, knee + 2.6f, hip - 6.5f, 0.4f),
                      greave = Smooth(knee - 2, knee - 2.2f, h);
            return Tucked(h, hip) + 0.4f * std::max(cuisse, greave) +
                   0.2f * greave * Smooth(0.6f, 0.1f, std::fabs(std::fabs(p.x) - 4.6f)) * (p.y > 0 ? 1 : 0);
        });
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at), cuisse = Band(h, knee + 2.6f, hip - 6, 0.05f),
                      greave = Smooth(knee - 2, knee - 2.2f, h);
            const f32 cup = Length(s.at - Coord3f{std::copysign(wearer.at[BONE_SHIN_R].x, s.at.x), 1.0f,
                                                  -knee - 0.3f}) < 2.95f &&
                                    s.at.y > 0
                                ? 1
                                : 0;
            const f32 rim =
                std::max(Band(h, knee + 2.6f, knee + 3.1f, 0.05f), Band(h, knee - 2.6f, knee - 2.1f, 0.05f));
            Paint over = Cloth(s, DYE * 1.1f);
            over.a = cup;
            return Coat{Mix(Leather(s, DARK_HIDE), Mix(Metal(s, STEEL), Metal(s, GOLD), rim),
                            std::max(cuisse, greave)),
                        over};
        };
    }
}

void Feet(const Wearer & w, Outfit outfit, Garment * g) {
    const f32 knee = w.Knee(), ankle = w.Ankle(),
              top = outfit == BARE    ? ankle + 1.2f
                    : outfit == ROBE  ? ankle + 5
                    : outfit == PLATE ? ankle + 3.5f
                                      : knee - 5.5f;
    g->solid = w.body;
    BodyAddFoot(&g->solid, w.sex);
    g->box = {{-1, -8, -top - 1.5f}, {11, 12, 1.5f}};
    g->cell = 0.4f;
    g->triangles = 170;
    g->width = g->height = 128;
    if (outfit == BARE) {
        g->Border(At(0, 0, top), {0, 0, -1});
        g->paint = [](const Spot & s) {
            const f32 light = 0.86f * Light(s);
            return Coat{BodySkin(light)};
        };
        return;
    }
    const f32 toe = w.at[BONE_TOES_R].y;
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), cuff = Smooth(top - 2.3f, top - 2.1f, h),
                  sole = Smooth(0.55f, 0.4f, h);
        const f32 leg = Smooth(ankle, ankle + 2, h);
        const f32 lames =
            outfit == PLATE && h < ankle + 1 ? 0.14f * std::fabs(std::fmod(p.y + 20, 1.5f) - 0.75f) : 0;
        return 0.35f + 0.45f * leg + 0.3f * cuff + 0.15f * sole + lames +
               (outfit == PLATE ? 0 : Wrinkles(p, 0.25f) * leg);
    });
    g->solid.Keep(FormPlane(At(0, 0, 0), {0, 0, 1}));
    g->solid.Keep(FormPlane(At(0, 0, top), {0, 0, -1}));
    g->paint = [=](const Spot & s) {
        const f32 h = Wearer::Height(s.at), cuff = Smooth(top - 2.3f, top - 2.15f, h),
                  sole = Smooth(0.6f, 0.45f, h);
        const f32 strap = Band(h, ankle + 0.6f, ankle + 1.5f, 0.08f);
        const f32 between = std::fabs(std::fmod(s.at.y + 20, 1.5f) - 0.75f);  // the lames
        const Paint steel = Metal(s, STEEL * 0.55f) * (0.6f + 0.4f * Smooth(0.05f, 0.3f, between));
        const Paint boot = outfit == PLATE ? Mix(steel, Metal(s, GOLD), cuff)
                                           : Leather(s, outfit == ROBE ? Mix(DARK_HIDE, HIDE, 0.3f)
                                                                       : Mix(HIDE, HIDE * 1.25f, cuff));
        Paint over = Leather(s, DYE);
        over.a = outfit == LEATHER ? strap : cuff;
        return Coat{Mix(boot, Leather(s, DARK_HIDE * 0.7f), sole * (s.at.y < toe + 9 ? 1 : 0)), over};
    };
}

void Hands(const Wearer & w, Outfit outfit, Garment * g) {
    const Coord3f wrist = w.at[BONE_HAND_R], along = Unit(wrist - w.at[BONE_FOREARM_R]);
    const f32 cuffs = outfit == BARE ? 0.2f : outfit == ROBE ? 0.5f : 4.6f;
    g->solid = w.body;
    BodyAddHand(&g->solid, w.sex);
    g->box = {{10, -5, wrist.z - 7}, {31, 7, wrist.z + 10}};
    g->cell = 0.24f;
    g->triangles = 210;
    g->width = g->height = 128;
    const auto from = [=](Coord3f p) {
        p.x = std::fabs(p.x);
        return MathDot3(p - wrist, along);
    };
    if (outfit == BARE || outfit == ROBE) {
        g->Border(wrist - along * cuffs, along * -1.0f);
        g->paint = [=](const Spot & s) {
            const f32 light = 0.86f * Light(s);
            return Coat{BodySkin(light)};
        };
        return;
    }
    g->solid.Swell([=](const Coord3f & p) {
        const f32 t = from(p), cuff = Smooth(-0.6f, -0.8f, t);
        return 0.12f + cuff * (0.55f + 0.12f * Smooth(-1, -cuffs, t) * 3) +
               (outfit == PLATE ? 0.25f * Band(t, 0.2f, 3.4f, 0.1f) : 0);
    });
    g->solid.Keep(FormPlane(wrist - along * cuffs, along * -1.0f));
    g->paint = [=](const Spot & s) {
        const f32 t = from(s.at), cuff = Smooth(-0.6f, -0.75f, t),
                  rim = Smooth(-cuffs + 0.6f, -cuffs + 0.45f, t);
        Paint over = Leather(s, DYE);
        over.a = Band(t, -3.3f, -1.7f, 0.05f);
        if (outfit == PLATE)
            return Coat{
                Mix(Mix(Leather(s, DARK_HIDE), Metal(s, STEEL), std::max(cuff, Band(t, 0.2f, 3.4f, 0.06f))),
                    Metal(s, GOLD), rim),
                over};
        return Coat{Leather(s, Mix(Mix(HIDE * 0.8f, HIDE * 1.2f, cuff), DARK_HIDE, rim)), over};
    };
}

void Headgear(const Wearer & w, Outfit outfit, Garment * g) {
    const f32 s = w.sex == MALE ? 1 : 0.95f;
    const Coord3f chin = At(0, 0, w.sex == MALE ? 62.4f : 60.1f);
    const auto p = [=](f32 x, f32 y, f32 h) { return chin + At(x, y, h) * s; };
    g->box = {{-1, -8, chin.z - 13 * s}, {8, 8, chin.z + 5}};
    g->cell = 0.35f;
    g->triangles = 230;
    const auto height = [=](const Coord3f & q) { return (chin.z - q.z) / s; };
    if (outfit == PLATE) {
        g->solid.Add(FormEgg(p(0, -0.3f, 5.3f), Coord3f{3.85f, 4.9f, 5.3f} * s));
        g->solid.Add(FormLoft(p(0, -0.3f, -0.6f), p(0, -0.3f, 5), VEC_FRONT,
                              {{0, 3.9f * s, 4.7f * s, 4.6f * s}, {5 * s, 3.85f * s, 4.8f * s, 4.9f * s}},
                              0.1f),
                     0.4f);
        g->solid.Add(FormBox(p(0, -0.5f, 8.6f), Coord3f{0.35f, 4.4f, 2.4f} * s, 0.3f), 0.3f);  // the comb
        // An opening for the face, with a bar over the nose
        g->solid.Cut(FormBox(p(0, 5, 1.6f), Coord3f{1.1f, 3.4f, 3.4f} * s, 0.3f));
        g->solid.Cut(FormBox(p(0, 5, 4.7f), Coord3f{2.9f, 3.4f, 0.85f} * s, 0.4f));
        g->solid.Cut(FormEgg(p(0, -0.2f, 3.6f), Coord3f{3.4f, 4.35f, 5.9f} * s));
        g->solid.Add(FormBox(p(0, 4.45f, 4.8f), Coord3f{0.38f, 0.3f, 1.9f} * s, 0.15f), 0.1f);
        g->paint = [=](const Spot & spot) {
            const Coord3f & q = spot.at;
            const f32 h = height(q), comb = std::fabs(q.x) < 0.42f * s && h > 8 ? 1 : 0;
            const f32 rim = std::max({Smooth(0.1f, 0, h), Band(h, 5.8f, 6.4f, 0.05f), comb * 0.0f});
            Paint over = Cloth(spot, DYE * 1.1f);
            over.a = comb * (h > 9.7f ? 1 : 0);
            return Coat{Mix(Metal(spot, STEEL), Metal(spot, GOLD), rim), over};
        };
    } else if (outfit == LEATHER) {  // a hood that lies open around the face
        g->solid.Add(FormEgg(p(0, -0.8f, 5.4f), Coord3f{4.0f, 5.0f, 5.0f} * s));
        g->solid.Add(FormCone(p(0, -2.4f, 6.6f), p(0, -5.4f, 6.9f), 2.8f * s, 0.6f * s), 1.5f);
        g->solid.Add(FormLoft(p(0, -1.2f, -3.0f), p(0, -0.8f, 3), VEC_FRONT,
                              {{0, 5.6f * s, 3.8f * s, 4.4f * s},
                               {2.4f * s, 3.7f * s, 3.4f * s, 3.9f * s},
                               {6 * s, 3.7f * s, 4.0f * s, 4.4f * s}},
                              0.1f),
                     1);
        g->solid.Cut(FormEgg(p(0, 3.6f, 3.9f), Coord3f{2.75f, 3.6f, 4.0f} * s), 0.3f);
        g->solid.Cut(FormEgg(p(0, -0.4f, 4.6f), Coord3f{3.45f, 4.4f, 4.6f} * s));
        g->solid.Swell([=](const Coord3f & q) { return Wrinkles(q, 0.35f); });
        g->paint = [=](const Spot & spot) {
            const f32 rim =
                Smooth(0.35f, 0.25f,
                       std::fabs(Length({spot.at.x / 2.75f, (spot.at.y - chin.y - 3.6f * s) / 3.6f,
                                         (spot.at.z - chin.z + 3.9f * s) / 4.0f}) -
                                 s) *
                           3);
            Paint over = Cloth(spot, DYE);
            over.a = 1 - rim;
            return Coat{Leather(spot, HIDE), over};
        };
    } else {  // a circlet with a stone
        g->solid.Add(FormBoth(FormShell(FormEgg(p(0, -0.4f, 5.8f), Coord3f{3.45f, 4.45f, 4.6f} * s), 0.35f),
                              FormSlab(-chin.z + 6.6f * s, -chin.z + 7.3f * s)));
        g->solid.Add(FormEgg(p(0, 3.95f, 7.0f), Coord3f{0.65f, 0.45f, 0.85f} * s), 0.1f);
        g->cell = 0.2f;
        g->triangles = 140;
        g->width = g->height = 64;
        g->paint = [=](const Spot & spot) {
            const f32 stone = Length(spot.at - p(0, 4.1f, 7.0f)) < 0.72f * s ? 1 : 0;
            Paint over = DYE * (0.8f + 0.9f * Smooth(0.2f, 0.9f, -spot.normal.z + spot.normal.y * 0.4f));
            over.a = stone;
            return Coat{Metal(spot, GOLD), over};
        };
    }
}

}  // namespace

Skin ClothesMake(Sex sex, Outfit outfit, Piece piece) {
    const Wearer wearer(sex);
    Solid guide = wearer.body;
    BodyAddFoot(&guide, sex);
    BodyAddHand(&guide, sex);
    guide.Add(FormBall(At(0, 0, sex == MALE ? 67.5f : 65), 3.8f), 0, BONE_HEAD);
    Garment garment;
    constexpr void (*MAKERS[PIECES])(const Wearer &, Outfit, Garment *) = {Torso, Legs, Feet, Hands,
                                                                           Headgear};
    MAKERS[piece](wearer, outfit, &garment);
    Surface surface = SurfaceMake(garment.solid, garment.box, garment.cell, garment.borders);
    const Coord3f throat = At(0, -1, wearer.Neck() + 0.5f);
    SurfaceThin(&surface, garment.triangles, [&](const Coord3f & p) {
        return piece == TORSO && Length(p - throat) < 4.6f ? 6.0f : 1.0f;  // faces are seen from near
    });
    SkinPlan plan = {};
    plan.solid = &garment.solid, plan.body = garment.guide.IsEmpty() ? &guide : &garment.guide,
    plan.softness = garment.softness;
    plan.smooth = garment.smooth;
    plan.width = garment.width, plan.height = garment.height;
    plan.paint = garment.paint, plan.mirrorBones = BONE_TWINS;
    return SkinMake(surface, plan);
}
