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
    bool IsWoman() const { return sex == FEMALE; }
    Form Neckline() const {  // of a woman's coat or gown
        return FormEgg(At(0, 3.3f, Neck() - 1.1f), {3.0f, 3.6f, 3.3f});
    }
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

// Forged plates: darker than what they mirror, with hammered dents and a bright worn edge.
Paint Forged(const Spot & s, const Paint & color) {
    const f32 dents = Noise(s.at * 1.9f), scratches = Noise({s.at.x * 7, s.at.y * 7, s.at.z * 1.3f});
    return Metal(s, color * 0.74f) * ((0.72f + 0.28f * s.open) * (0.86f + 0.18f * dents + 0.10f * scratches));
}
// A golden line with a dark one on each side, as engraved or sewn on.
Paint Trimmed(const Spot & s, const Paint & ground, f32 value, f32 middle, f32 wide) {
    const Paint dark =
        Mix(ground, Paint{0.06f, 0.05f, 0.05f}, 0.6f * Band(value, middle - wide, middle + wide, 0.07f));
    return Mix(dark, Metal(s, GOLD * 0.9f), Band(value, middle - wide * 0.6f, middle + wide * 0.6f, 0.05f));
}

f32 AtNeck(const Coord3f & p, f32 from, f32 wide) {  // 1 on a collar that begins at this height
    return Smooth(from - 0.1f, from + 0.1f, Wearer::Height(p)) *
           Smooth(wide + 0.1f, wide - 0.1f, std::hypot(p.x, p.y + 1));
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
    const bool isWoman = w.IsWoman();
    // Shoulder pads, collar, pouches
    AddBoth(&g->solid,
            FormEgg(w.at[BONE_ARM_R] + At(isWoman ? -0.2f : 0.5f, 0, isWoman ? 0.4f : 0.5f),
                    isWoman ? Coord3f{2.4f, 2.5f, 1.7f} : Coord3f{3.5f, 3.4f, 1.9f}, {0, 0.75f, 0}),
            0.15f, BONE_ARM_R);
    if (!isWoman) g->solid.Add(FormRing(At(0, -1.0f, neck + 0.4f), {0, 0.25f, -1}, 3.1f, 0.65f), 0.6f);
    const Coord3f pouch = At(isWoman ? 5.0f : 5.6f, 2.6f, waist - 2.6f);
    AddBoth(&g->solid, FormBox(pouch, {1.3f, 1.2f, 1.4f}, 0.4f, {0, 0, -0.7f}), 0.1f, BONE_PELVIS);
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = w.Arm(p);
        if (arm > 0.35f)
            return IntoGlove(arm, 0.3f + Wrinkles(p, arm < 1.55f ? 0.2f : 0.05f) +
                                      0.25f * Band(arm, 0.35f, 0.42f, 0.02f));
        const f32 belt = Band(h, waist - 1.3f, waist + 0.5f, 0.4f),
                  hem = Band(h, 0, hip - skirt + 3.0f, 0.4f);
        return 0.35f + (isWoman ? 0.25f : 0.45f) * belt + 0.15f * hem +
               (h < waist - 1 ? Folds(p, 9, 0.25f) : Wrinkles(p, 0.1f));
    });
    const Form neckline = w.Neckline();
    g->paint = [=](const Spot & s) {
        const Coord3f & p = s.at;
        const f32 h = Wearer::Height(p), arm = w.Arm(p), x = std::fabs(p.x);
        if (arm > 0.39f) {
            const f32 strap = std::max(Band(arm, 0.62f, 0.68f, 0.01f), Band(arm, 0.80f, 0.86f, 0.01f));
            return Coat{Mix(Cloth(s, LINEN * 0.9f), Leather(s, HIDE), strap)};
        }
        if (arm > (isWoman ? -0.25f : -0.6f)) {  // the pad: its rim, a seam, studs
            const f32 rim = Band(arm, 0.28f, 0.39f, 0.02f), seam = Band(arm, 0.20f, 0.215f, 0.008f);
            const f32 stud =
                Smooth(0.3f, 0.2f, std::hypot((arm - 0.245f) * 10, std::fmod(p.y + 20, 1.5f) - 0.75f));
            return Coat{Mix(Leather(s, Mix(HIDE, DARK_HIDE, rim)) * (1 - 0.6f * seam), Metal(s, GOLD), stud)};
        }
        const f32 belt = Band(h, waist - 1.35f, waist + 0.55f, 0.08f);
        const f32 buckle = Band(h, waist - 1.2f, waist + 0.4f) * Smooth(1.3f, 1.1f, x) * (p.y > 0 ? 1 : 0) *
                           (1 - Band(h, waist - 0.8f, waist) * Smooth(0.8f, 0.6f, x));
        const f32 hem = Smooth(hip - skirt + 3.1f, hip - skirt + 2.9f, h),
                  collar = isWoman ? Smooth(0.45f, 0.35f, neckline.distance(p))
                                   : Smooth(neck - 0.8f, neck - 0.6f, h);
        const f32 bag = Length(Coord3f{x, p.y, p.z} - pouch) < 2.3f && h < waist - 1.3f ? 1 : 0;
        // A woman's bodice is leather up to the breast, and laced all the way; a man's coat has a placket.
        const f32 bodice = isWoman ? Band(h, waist, waist + 5.0f + 0.25f * x, 0.08f) : 0;
        const f32 laced = isWoman ? bodice : p.y > 0 && h > waist + 1 ? 1.0f : 0.0f;
        const f32 lace = p.y > 0 ? laced * Smooth(0.75f, 0.6f, x) : 0;
        const f32 cross = lace * (std::fabs(std::fmod(h, 1.6f) - 0.8f - x) < 0.16f ? 1 : 0);
        const f32 slit = p.y > 0 && h < waist - 1.4f ? Smooth(0.22f, 0.1f, x) : 0;
        const f32 hide = std::max({belt, hem, collar, bodice, bag, lace * 0.999f});
        Paint under = Leather(s, Mix(HIDE, DARK_HIDE, std::max({belt, lace, hem * 0.6f})));
        if (isWoman) under = Mix(under, Cloth(s, LINEN), collar);
        under = Mix(under, LINEN * Light(s), cross);
        under = Mix(under, Metal(s, GOLD), buckle);
        const f32 seam =
            h > waist + 1 ? Band(x, 4.1f, 4.2f, 0.06f) : Band(std::fmod(x, 2.4f), 1.2f, 1.3f, 0.06f) * 0.7f;
        const f32 rib = bodice * Band(std::fmod(x + 0.6f, 1.3f), 0.6f, 0.7f, 0.05f);
        Paint over = Leather(s, DYE * 1.05f) * ((1 - 0.5f * seam) * (1 - 0.8f * slit));
        over.a = 1 - hide;
        return Coat{under * (1 - 0.45f * rib), over};
    };
}

void PlateCoat(const Wearer & w, f32 skirt, Garment * g) {
    const f32 waist = w.Waist(), neck = w.Neck(), hip = w.Hip();
    const bool isWoman = w.IsWoman();
    g->triangles = 700;
    const f32 s = isWoman ? 0.72f : 1;
    const Coord3f shoulder = w.at[BONE_ARM_R], down = Unit(w.at[BONE_FOREARM_R] - shoulder);
    if (!isWoman)
        g->solid.Add(FormEgg(At(0, 0.6f, neck - 7.5f), {7.2f, 5.0f, 6.6f}), 1.0f);  // the breastplate's swell
    for (u32 i = 0; i < 3; ++i) {  // each plate comes out below the one above it
        const f32 k = static_cast<f32>(i);
        AddBoth(&g->solid,
                FormBoth(FormEgg(shoulder + At(-0.3f, 0, -0.1f) + down * (k * 1.7f * s),
                                 Coord3f{4.6f - 0.5f * k, 4.1f - 0.35f * k, 2.4f} * s, {0, 0.80f, 0}),
                         FormPlane(shoulder + down * ((0.9f + k * 1.7f) * s), down)),
                0, BONE_ARM_R);
    }
    AddBoth(
        &g->solid,
        FormEgg(w.at[BONE_FOREARM_R] + At(0.3f, -0.4f, 0), Coord3f{2.3f, 2.5f, 2.0f} * (isWoman ? 0.8f : 1)),
        0.1f, BONE_FOREARM_R);
    g->solid.Add(
        FormRing(At(0, -1.0f, neck + 0.2f), {0, 0.25f, -1}, isWoman ? 2.5f : 3.3f, isWoman ? 0.5f : 0.65f),
        0.3f);
    const f32 fauld = hip + (isWoman ? 1.2f : 0.4f);  // plates over the hips, down to here
    const auto edge = [=](const Coord3f & p) { return fauld - 0.22f * std::fabs(p.x); };
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = w.Arm(p);
        if (arm > 0.2f)
            return IntoGlove(arm,
                             0.35f + 0.2f * Band(arm, 1.1f, 1.2f, 0.03f) + 0.25f * Smooth(1.75f, 1.8f, arm));
        const f32 belt = Band(h, waist - 1.2f, waist + 0.3f, 0.4f);
        if (h < edge(p)) return 0.3f + Folds(p, 8, 0.35f);
        if (h < waist - 1) return 0.55f + 0.3f * belt - 0.07f * std::fmod(h + 20, 1.5f);
        const f32 ridge =
            (isWoman ? 0.1f : 0.3f) * Smooth(0.9f, 0.1f, std::fabs(p.x)) * (p.y > 0 ? 1.0f : 0.0f);
        return 0.4f + (isWoman ? 0.2f : 0.4f) * belt + ridge;
    });
    g->paint = [=](const Spot & spot) {
        const Coord3f & p = spot.at;
        const f32 h = Wearer::Height(p), arm = w.Arm(p), x = std::fabs(p.x);
        if (arm > -0.6f && (arm > 0.1f || x > shoulder.x - 2.6f * s)) {
            const f32 t = MathDot3({x - shoulder.x, p.y - shoulder.y, p.z - shoulder.z}, down) / s;
            if (arm > 0.5f && arm < 0.82f) return Coat{Leather(spot, DARK_HIDE)};
            Paint plate = Forged(spot, STEEL);
            if (arm < 0.55f)
                for (const f32 rim : {0.6f, 2.3f, 4.0f}) plate = Trimmed(spot, plate, t, rim, 0.26f);
            else
                plate = Trimmed(spot, plate, arm, 1.8f, 0.03f);
            return Coat{plate};
        }
        const f32 belt = Band(h, waist - 1.25f, waist + 0.35f, 0.06f);
        if (h < waist - 1.2f) {
            if (h > edge(p)) {
                const f32 row = std::fmod(h + 20, 1.5f);
                return Coat{Trimmed(spot, Forged(spot, STEEL) * (0.55f + 0.45f * Smooth(0, 0.9f, row)),
                                    h - edge(p), 0.35f, 0.25f)};
            }
            const f32 hem =
                Band(h, hip - skirt + 2.4f, hip - skirt + 3.2f, 0.06f);  // dyed cloth with a golden hem
            Paint over = Cloth(spot, DYE);
            over.a = 1 - hem;
            return Coat{Metal(spot, GOLD * 0.9f), over};
        }
        Paint under = Forged(spot, STEEL);
        Paint over = Cloth(spot, DYE * 1.05f);
        over.a = 0;
        if (p.y > 0) {
            // A man has a dyed field down to the belt; a woman's plate is engraved along its curve.
            const f32 field =
                isWoman ? h - (neck - 4.6f + 0.16f * x * x) : 2.3f - x + 0.12f * std::max(0.0f, h - neck + 6);
            under = Trimmed(spot, under, field, 0, 0.3f);
            if (isWoman)
                under = Trimmed(spot, under, x - 0.14f * (h - waist) * (h - waist) * 0.3f, 2.3f, 0.14f);
            over.a = Smooth(0.2f, 0.35f, field) * (isWoman ? Smooth(neck - 1.0f, neck - 1.2f, h) : 1);
        }
        const f32 collar = AtNeck(p, neck - 1.0f, isWoman ? 3.7f : 4.5f);
        under = Mix(under, Trimmed(spot, Forged(spot, STEEL * 1.1f), h, neck + 0.3f, 0.3f), collar);
        under = Mix(under, Leather(spot, DARK_HIDE), belt);
        const f32 buckle = belt * (p.y > 0 ? Band(x, 0.7f, 1.3f, 0.06f) : 0);
        under = Mix(under, Metal(spot, GOLD), buckle);
        over.a *= (1 - belt) * (1 - collar);
        return Coat{under, over};
    };
}

constexpr Paint NIGHT = {0.17f, 0.15f, 0.20f};  // what robes are lined and edged with

// A row of sewn diamonds along a hem, of height 1 around 0.
f32 Sewn(f32 along, f32 height) {
    return std::fabs(std::fmod(along + 60, 1.6f) - 0.8f) * 0.8f + std::fabs(height) < 0.42f ? 1.0f : 0.0f;
}

void Robe(const Wearer & w, Garment * g) {
    const f32 waist = w.Waist(), neck = w.Neck();
    const bool isWoman = w.IsWoman();
    const Coord3f wrist = w.at[BONE_HAND_R], along = Unit(wrist - w.at[BONE_FOREARM_R]);
    const Coord3f elbow = w.at[BONE_FOREARM_R];
    AddBoth(&g->solid,
            FormCone(elbow - along * (isWoman ? 1.0f : 4.0f), wrist + At(-0.2f, -0.6f, -0.8f),
                     isWoman ? 1.3f : 2.1f, isWoman ? 3.2f : 3.1f),
            1.2f,
            BONE_FOREARM_R);  // wide sleeves
    if (!isWoman) g->solid.Add(FormRing(At(0, -1.0f, neck + 0.2f), {0, 0.3f, -1}, 3.1f, 0.6f), 0.6f);
    // A man wears a mantle over his shoulders, which ends in a point before and behind.
    const Wearer & wearer = w;
    const auto mantle = [=](const Coord3f & p) {  // above 0 on it
        const f32 x = std::fabs(p.x), arm = wearer.Arm(p);
        return isWoman ? -9.0f : std::min(Wearer::Height(p) - (neck - 9.5f + 0.42f * x), (0.42f - arm) * 8);
    };
    const f32 girdle = isWoman ? 0.9f : 1.5f;
    const auto sashAt = [=](const Coord3f & p) {  // a woman's hangs lower before
        return Wearer::Height(p) - waist + 0.4f +
               (isWoman && p.y > 0 ? 0.3f * std::max(0.0f, 3 - std::fabs(p.x)) : 0);
    };
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = wearer.Arm(p);
        const f32 over = 0.4f * Smooth(-0.1f, 0.1f, mantle(p));
        if (arm > 0.3f) return 0.3f + over + Wrinkles(p, isWoman ? 0.15f : 0.25f);
        const f32 sash = Band(sashAt(p), -girdle, girdle, 0.3f);
        return (h < waist - 1.5f ? -0.3f : 0.4f) + over + (isWoman ? 0.3f : 0.45f) * sash +
               (isWoman && h > waist ? 0 : Folds(p, 10, 0.1f));
    });
    g->solid.Cut(FormBoth(FormPole(wrist, along, 6), FormPlane(wrist + along * 0.4f, along * -1.0f)));
    const Form neckline = w.Neckline();
    g->paint = [=](const Spot & s) {
        const Coord3f & p = s.at;
        const f32 h = Wearer::Height(p), arm = wearer.Arm(p), x = std::fabs(p.x), top = mantle(p);
        if (arm > 1.9f && std::fabs(s.normal.x) * along.x + s.normal.z * along.z > 0.8f)
            return Coat{Paint{0.05f, 0.04f, 0.05f}, {0, 0, 0, 0}};  // into the sleeve
        const f32 cuff = Smooth(1.74f, 1.76f, arm);
        const Paint night = Cloth(s, NIGHT), gold = Cloth(s, GOLD * 1.1f);
        Paint over = Cloth(s, DYE), under = night;
        if (cuff > 0) {
            under =
                Mix(night, gold, std::max(Band(arm, 1.74f, 1.77f, 0.01f), Band(arm, 1.93f, 1.96f, 0.01f)));
            over.a = 1 - cuff;
            return Coat{under, over};
        }
        if (top > 0) {
            const f32 edge = std::max(Band(top, 0, 0.3f, 0.06f), Band(top, 1.3f, 1.5f, 0.05f));
            const f32 sewn = Sewn(x, (top - 0.8f) * 1.1f), collar = AtNeck(p, neck - 0.8f, 4.3f);
            under = Mix(night, gold, std::max({edge, sewn, collar}));
            return Coat{under, {0, 0, 0, 0}};
        }
        const bool isTrunk = arm < -1;
        const f32 sash = isTrunk ? Band(sashAt(p), -girdle, girdle, 0.06f) : 0,
                  rim = isTrunk ? Band(std::fabs(sashAt(p)), girdle - 0.3f, girdle, 0.05f) : 0;
        if (isWoman) {  // a panel from the breast to the girdle, laced; a band around the upper arm
            const f32 wide = 0.7f + 0.16f * std::max(0.0f, h - waist),
                      open = isTrunk && p.y > 0 && h > waist ? 1 : 0;
            const f32 panel = open * Smooth(wide + 0.05f, wide - 0.05f, x),
                      edge = open * Band(x, wide, wide + 0.35f, 0.05f);
            const f32 lace = panel * (std::fabs(std::fmod(h, 1.3f) - 0.65f) < 0.13f ? 1 : 0);
            const f32 border = Smooth(0.42f, 0.34f, neckline.distance(p)),
                      band = Band(arm, 0.58f, 0.66f, 0.01f);
            under = Mix(Cloth(s, LINEN * 1.1f), gold, std::max({edge, lace, border, band, sash}));
            under = Mix(under, night, sash * (1 - rim) * (1 - Sewn(x, sashAt(p) * 1.2f)));
            over.a = 1 - std::max({panel, edge, border, band, sash});
            return Coat{under, over};
        }
        under = Mix(night, gold, rim);
        over.a = 1 - sash;
        return Coat{under, over};
    };
}

// A shirt, a waistcoat, and an apron over both
void Smock(const Wearer & w, f32, Garment * g) {
    const f32 neck = w.Neck(), waist = w.Waist();
    const bool isWoman = w.IsWoman();
    const Wearer wearer = w;
    g->solid.Swell([=](const Coord3f & p) {
        const f32 h = Wearer::Height(p), arm = wearer.Arm(p);
        if (arm > 0.1f)  // sleeves, rolled up below the elbow
            return (arm > 1.45f ? -0.2f : 0.55f + Wrinkles(p, 0.3f) + 0.5f * Band(arm, 1.22f, 1.45f, 0.02f));
        const f32 belt = Band(h, waist - 0.6f, waist + 0.5f, 0.3f);
        return 0.4f + 0.35f * belt + (h < waist ? Folds(p, 9, 0.3f) : Wrinkles(p, 0.12f));
    });
    g->paint = [=](const Spot & s) {
        const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x), arm = wearer.Arm(s.at);
        const Paint linen = Cloth(s, LINEN * 0.92f);
        if (arm > 1.45f) return Coat{Cloth(s, LINEN * 0.8f)};
        if (arm > -0.2f) return Coat{linen};
        const f32 belt = Band(h, waist - 0.6f, waist + 0.5f, 0.08f);
        const f32 open = s.at.y > 0 ? Smooth(0.1f, 0, x - 0.5f - 0.24f * std::max(0.0f, h - waist - 2)) : 0;
        const f32 lace = open * (std::fabs(std::fmod(h, 1.5f) - 0.75f) < 0.13f && h < neck - 6 ? 1 : 0);
        const f32 apron = s.at.y > -1 && h < waist ? Smooth(4.7f, 4.6f, x) : 0;
        Paint under = Mix(linen, Leather(s, HIDE), std::max(belt, lace));
        under = Mix(under, isWoman ? Cloth(s, LINEN * 1.05f) : Cloth(s, LINEN * 0.95f), apron * (1 - belt));
        under = under * (1 - 0.4f * (h < waist ? Band(x, 4.6f, 4.8f, 0.06f) : 0));
        Paint over = Cloth(s, DYE * 0.8f);
        over.a = (1 - belt) * (1 - apron) * (1 - open);
        return Coat{under, over};
    };
}

// What is left open for the neck
void OpenNeck(const Wearer & w, bool hasNeckline, Garment * g) {
    const f32 neck = w.Neck();
    const Coord3f throat = At(0, -1.2f, neck + 0.2f),
                  up = Unit(w.at[BONE_HEAD] - w.at[BONE_NECK] + At(0, 0.3f, 0)), top = throat + up * 1.2f;
    g->solid.Cut(FormBoth(FormPole(throat, up, 4.3f), FormPlane(top, up * -1.0f)));
    g->solid.Cut(FormBoth(FormPole(throat, up, w.sex == MALE ? 2.8f : 1.95f), FormPlane(throat, up * -1.0f)));
    g->solid.Cut(FormPlane(At(0, 0, neck + 3), {0, 0, 1}));
    if (hasNeckline) g->solid.Cut(w.Neckline());
}

void CoatOf(const Wearer & w, Outfit outfit, f32 skirt, Garment * g, bool isSmock = false) {
    const Coord3f wrist = w.at[BONE_HAND_R], along = Unit(wrist - w.at[BONE_FOREARM_R]);
    const f32 neck = w.Neck(), hip = w.Hip();
    if (outfit != ROBE) g->Border(wrist + along * 0.4f, along, 5);
    g->box = {{-1, -9, -(neck + 6)}, {25, 9, std::max(-28.0f, skirt - hip - 1)}};
    g->triangles = 620;
    g->width = 512;
    g->smooth = 0.5f;
    if (outfit == BARE) return BareTorso(w, g);

    // The coat: the body, a little wider, with a skirt over the hips
    g->solid.Add(BodyForm(w.body, 0));
    const f32 wide = outfit == ROBE ? 6.1f : 6.9f,
              deep = outfit == ROBE ? -0.9f : 0;  // under a robe's own skirt
    const f32 flare = (outfit == ROBE      ? 0.2f
                       : w.IsWoman()       ? 1.5f
                       : outfit == LEATHER ? 0.6f
                                           : 0.9f) +
                      0.09f * std::max(0.0f, skirt - 10);
    const Form hang = FormLoft(At(0, -0.2f, hip - skirt), At(0, 0, hip + 9), VEC_FRONT,  // cut off at its hem
                               {{0, wide + flare, 4.9f + deep + flare, 6.1f + deep + flare},
                                {skirt, wide + (w.IsWoman() ? 0.1f : 0.5f), 4.8f + deep, 6.0f + deep},
                                {skirt + (w.IsWoman() ? 7 : 9), 2.6f, 1.6f, 1.5f}},
                               0.1f);
    g->solid.Add(hang, 0.8f);
    if (isSmock)
        Smock(w, skirt, g);
    else if (outfit == LEATHER)
        LeatherCoat(w, skirt, g);
    else if (outfit == PLATE)
        PlateCoat(w, skirt, g);
    else
        Robe(w, g);
    g->solid.Keep(FormPlane(At(0, 0, hip - skirt + 2), {0, 0, 1}));
    OpenNeck(w, w.IsWoman() && outfit != PLATE, g);
}

void Torso(const Wearer & w, Outfit outfit, Garment * g) {
    CoatOf(w, outfit, outfit == LEATHER ? 8.5f : outfit == PLATE ? 7 : 3, g);
}

f32 Tucked(f32 height, f32 hip) {
    return 0.15f - 0.8f * Smooth(hip - 5.5f, hip - 3.5f, height);
}  // under a coat

void Legs(const Wearer & w, Outfit outfit, Garment * g) {
    const f32 hip = w.Hip(), knee = w.Knee(), ankle = w.Ankle();
    const Wearer wearer = w;
    g->box = {{-1, -11, -(hip + 8)}, {13, 10, 0.5f}};
    g->Border(At(0, 0, hip + (outfit == ROBE ? 6 : 4.5f)), {0, 0, -1});
    g->triangles = 360;
    if (outfit == ROBE) {
        constexpr f32 HEM = 2.2f;
        const bool isWoman = w.IsWoman();
        g->solid.Add(isWoman ? FormLoft(At(0, -0.2f, HEM), At(0, -0.1f, hip + 8), VEC_FRONT,
                                        {{0, 11.0f, 8.6f, 9.6f},
                                         {hip * 0.5f, 9.0f, 6.5f, 7.4f},
                                         {hip - HEM, 7.0f, 4.6f, 5.9f},
                                         {hip + 3.5f - HEM, 6.3f, 3.8f, 5.4f},
                                         {hip + 6.3f - HEM, 4.6f, 3.1f, 3.3f}},
                                        0.1f)
                             : FormLoft(At(0, -0.2f, HEM), At(0, -0.1f, hip + 8), VEC_FRONT,
                                        {{0, 9.4f, 7.2f, 8.0f},
                                         {hip * 0.5f, 8.3f, 6.0f, 6.6f},
                                         {hip - HEM, 6.9f, 4.6f, 5.7f},
                                         {hip + 3.5f - HEM, 6.6f, 4.3f, 5.0f},
                                         {hip + 6.3f - HEM, 6.0f, 3.9f, 3.8f}},
                                        0.1f));
        g->solid.Swell(
            [=](const Coord3f & p) { return Folds(p, 9, 0.12f + 0.7f * Smooth(hip, 0, Wearer::Height(p))); });
        g->solid.Keep(FormPlane(At(0, 0, HEM), {0, 0, 1}));
        // It hangs from the hips and thighs, and is pushed by the shins.
        const Coord3f * at = w.at;
        g->guide.Guide(FormSlab(hip - 1, hip + 9), BONE_PELVIS);
        for (const u8 thigh : {BONE_THIGH_R, BONE_THIGH_L}) {
            g->guide.Guide(FormCone(at[thigh], at[thigh + 1], 4, 3.4f), thigh);
            g->guide.Guide(FormCone(at[thigh + 1], at[thigh + 2], 3.4f, 3), static_cast<u8>(thigh + 1));
        }
        g->softness = 2.6f;
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x), around = 6 * std::atan2(x, s.at.y);
            const f32 trim = std::max(Band(h, 5.6f, 6.0f, 0.06f), Band(h, 2.6f, 3.0f, 0.06f)),
                      hem = Smooth(6.05f, 5.9f, h);
            // A woman's opens downwards over a light one; a man's has the ends of his sash before it.
            const f32 wide = isWoman ? 0.5f + 0.13f * (hip + 5 - h) : 1.9f;
            const f32 before = s.at.y > 0 && (isWoman || h > 11) ? 1 : 0;
            const f32 panel = before * Smooth(wide + 0.05f, wide - 0.05f, x),
                      edge = before * Band(x, wide, wide + 0.4f, 0.05f);
            const Paint night = Cloth(s, NIGHT), gold = Cloth(s, GOLD * 1.1f);
            const f32 end =
                isWoman ? 0 : panel * std::max(Band(h, 11, 11.5f, 0.06f), Band(h, 13.5f, 13.8f, 0.06f));
            Paint under = Mix(night, isWoman ? Cloth(s, LINEN * 1.05f) : night, panel);
            under = Mix(under, gold,
                        std::max({edge, end, hem * Sewn(around, (h - 4.3f) * 0.5f),
                                  isWoman ? 0 : panel * Sewn(x + 0.8f, (h - 12.5f) * 0.9f)}));
            under = Mix(under, gold, trim);
            Paint over = Cloth(s, DYE) * (0.78f + 0.22f * Smooth(2, 24, h));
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
                       (0.2f + 0.22f * Band(h, knee - 2, knee + 3.2f, 0.15f) + Wrinkles(p, 0.18f));
        });
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at),
                      patch = Band(h, knee - 2, knee + 3.2f, 0.08f) * (s.at.y > -0.6f ? 1 : 0);
            const f32 seam =
                Band(h, knee + 2.8f, knee + 2.95f, 0.06f) + Band(h, knee - 1.75f, knee - 1.6f, 0.06f);
            const f32 side = Smooth(0.15f, 0.05f, std::fabs(s.at.y + 0.2f));
            Paint over = Cloth(s, DYE * 0.52f) * (1 - 0.35f * side);
            over.a = 1 - patch;
            return Coat{Leather(s, HIDE * 0.9f) * (1 - 0.5f * std::min(seam, 1.0f)), over};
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
            const f32 h = Wearer::Height(s.at), cuisse = Band(h, knee + 2.6f, hip - 7.1f, 0.05f),
                      greave = Smooth(knee - 2, knee - 2.2f, h);
            const f32 cup =
                s.at.y > 0.6f ? std::hypot(std::fabs(s.at.x) - wearer.at[BONE_SHIN_R].x, h - knee - 0.3f) : 9;
            Paint plate =
                Trimmed(s, Trimmed(s, Forged(s, STEEL), h, knee + 3.0f, 0.3f), h, knee - 2.5f, 0.3f);
            if (cup < 2.5f) plate = Trimmed(s, Forged(s, STEEL), cup, 1.9f, 0.25f);
            Paint over = Cloth(s, DYE * 0.8f);  // what shows between the plates is quilted
            over = over * (0.75f + 0.25f * Smooth(0.02f, 0.2f, std::fabs(std::fmod(h, 1.2f) - 0.6f)));
            over.a = 1 - std::max({cuisse, greave, cup < 2.5f ? 1.0f : 0.0f});
            return Coat{plate, over};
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
               (outfit == PLATE ? 0 : Wrinkles(p, 0.15f) * leg);
    });
    g->solid.Keep(FormPlane(At(0, 0, 0), {0, 0, 1}));
    g->solid.Keep(FormPlane(At(0, 0, top), {0, 0, -1}));
    g->paint = [=](const Spot & s) {
        const f32 h = Wearer::Height(s.at), cuff = Smooth(top - 2.3f, top - 2.15f, h),
                  sole = Smooth(0.6f, 0.45f, h);
        const f32 strap = Band(h, ankle + 0.6f, ankle + 1.5f, 0.08f);
        const f32 between = std::fabs(std::fmod(s.at.y + 20, 1.5f) - 0.75f);  // the lames
        const Paint steel = Forged(s, STEEL * 0.85f) * (0.6f + 0.4f * Smooth(0.05f, 0.3f, between));
        const Paint boot = outfit == PLATE ? Trimmed(s, steel, h, top - 0.6f, 0.3f)
                                           : Leather(s, outfit == ROBE ? Mix(DARK_HIDE, HIDE, 0.3f)
                                                                       : Mix(HIDE, HIDE * 1.25f, cuff));
        Paint over = Leather(s, DYE);
        over.a = outfit == LEATHER ? strap : outfit == PLATE ? Band(h, top - 2.0f, top - 1.2f, 0.06f) : cuff;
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

// --- what tells professions apart

constexpr Paint ASH = {0.30f, 0.29f, 0.29f}, BONE = {0.72f, 0.67f, 0.56f}, STRAW = {0.68f, 0.54f, 0.28f};
constexpr Paint SILVER = {0.74f, 0.77f, 0.82f}, SKY = {0.62f, 0.72f, 0.80f};

// Paints what lies within a form, and leaves the rest as it was.
void PaintOver(Garment * g, const Form & form, const std::function<Coat(const Spot &)> & paint) {
    g->paint = [before = g->paint, form, paint](const Spot & s) {
        return form.distance({std::fabs(s.at.x), s.at.y, s.at.z}) < 0.3f ? paint(s) : before(s);
    };
}

struct Added {  // what stands off the body follows one bone
    const Wearer & w;
    Garment * g;

    void operator()(const Form & form, f32 blend, u8 bone,
                    const std::function<Coat(const Spot &)> & paint) const {
        if (g->guide.IsEmpty()) {
            g->guide = w.body;
            g->guide.Add(FormBall(At(0, 0, w.sex == MALE ? 67.5f : 65), 3.8f), 0, BONE_HEAD);
        }
        g->solid.Add(form, blend);
        g->guide.Guide(form, bone);
        PaintOver(g, form, paint);
    }
};

void TradeTorso(const Wearer & w, Trade trade, Garment * g) {
    const f32 neck = w.Neck(), hip = w.Hip(), waist = w.Waist();
    const Wearer wearer = w;
    const Coord3f shoulder = w.at[BONE_ARM_R];
    const Added add = {w, g};
    const bool isWoman = w.IsWoman();
    const f32 small = isWoman ? 0.86f : 1;
    if (trade == ASHES) {  // a heavy cowl, its hood on the back, and bones before it
        CoatOf(w, ROBE, 3, g);
        g->triangles = 460;
        const auto ash = [](const Spot & s) { return Coat{Cloth(s, ASH)}; };
        add(FormRing(At(0, -0.9f, neck - 0.3f), Unit(At(0, 0.35f, 1)), 4.6f * small, 1.55f * small), 0.8f,
            BONE_CHEST, ash);
        add(FormEgg(At(0, -6.4f * small, neck - 4.2f), Coord3f{4.9f, 2.3f, 5.2f} * small, {0.25f, 0, 0}),
            1.2f, BONE_CHEST, ash);
        g->paint = [=, before = g->paint](const Spot & s) {
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x), arm = wearer.Arm(s.at);
            Coat coat = before(s);
            // A shawl in tatters down to the breast
            const f32 edge = neck - 10.5f + 0.55f * x + 1.3f * std::fabs(std::sin(x * 2.1f + s.at.y));
            if (h > edge && arm < 0.35f) coat = {Cloth(s, ASH * (0.75f + 0.25f * Smooth(edge, edge + 1, h)))};
            return coat;
        };
    } else if (trade == MIRRORS) {  // a long coat, open before the legs, with a collar like a fan
        CoatOf(w, LEATHER, 19, g);
        g->softness = 1.6f;
        g->triangles = 560;
        const Form fan = FormBoth(
            FormShell(FormLoft(At(0, -0.8f, neck - 2.0f), At(0, -3.4f, neck + 7.2f), VEC_FRONT,
                               {{0, 3.6f * small, 3.4f, 3.4f},
                                {4, 5.4f * small, 3.6f, 3.8f},
                                {10, 8.4f * small, 4.6f, 4.6f}},
                               0.1f),
                      0.7f),
            FormBoth(FormPlane(At(0, -0.6f, 0), Unit(At(0, 1, -0.25f))), FormSlab(neck - 1.5f, neck + 6.4f)));
        g->paint = [=, before = g->paint](const Spot & s) {  // silver lines on dark cloth in place of leather
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x), arm = wearer.Arm(s.at);
            Coat coat = before(s);
            const f32 slit = 0.5f + 0.13f * std::max(0.0f, hip + 2 - h);
            if (arm > 0.39f) {
                coat = {Cloth(s, NIGHT), Cloth(s, DYE * 0.9f)};
                coat.over.a = 1 - std::max(Band(arm, 0.39f, 0.46f, 0.01f), Smooth(1.7f, 1.72f, arm));
                coat.under = Mix(coat.under, Metal(s, SILVER),
                                 std::max(Band(arm, 0.43f, 0.46f, 0.01f), Band(arm, 1.7f, 1.74f, 0.01f)));
            } else if (arm > -0.25f) {
                coat = {Mix(Cloth(s, NIGHT), Metal(s, SILVER), Band(arm, 0.3f, 0.36f, 0.01f))};
            } else if (h < waist - 1.3f) {
                const f32 rim = std::max(s.at.y > 0 ? Band(x, slit, slit + 0.5f, 0.06f) : 0,
                                         Band(h, hip - 14.4f, hip - 13.8f, 0.06f));
                const f32 open = s.at.y > 0 ? Smooth(slit + 0.05f, slit - 0.05f, x) : 0;
                coat = {Mix(Cloth(s, NIGHT), Metal(s, SILVER), rim * (1 - open)), Cloth(s, DYE)};
                coat.over.a = 1 - std::max({open, rim, Smooth(hip - 13.9f, hip - 14.1f, h)});
            }
            return coat;
        };
        add(fan, 0.2f, BONE_CHEST, [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at),
                      rib = std::fabs(std::fmod(std::atan2(s.at.x, -s.at.y - 1) * 9 + 60, 2.0f) - 1);
            Paint over = Cloth(s, DYE);
            over.a = Smooth(neck + 5.6f, neck + 5.4f, h) * Smooth(0.18f, 0.3f, rib);
            return Coat{Metal(s, SILVER), over};
        });
    } else if (trade == STORMS) {  // shoulders like wings
        CoatOf(w, ROBE, 3, g);
        g->triangles = 500;
        for (u32 i = 0; i < 3; ++i) {
            const f32 k = static_cast<f32>(i);
            const Form feather =
                FormCone(shoulder + At(-1.6f + 0.9f * k, -0.2f, 1.4f - 0.7f * k),
                         shoulder + At(3.6f + 1.9f * k, -2.2f, 7.4f - 2.9f * k) * 1.0f, 1.7f * small, 0.25f);
            add(feather, 0.25f, BONE_COLLAR_R, [=](const Spot & s) {
                const f32 out = Length(Coord3f{std::fabs(s.at.x), s.at.y, s.at.z} - shoulder);
                return Coat{Mix(Cloth(s, SKY), Metal(s, GOLD), Smooth(5.4f, 6.2f, out))};
            });
        }
    } else if (trade == REEDS) {  // a cape of straw
        CoatOf(w, LEATHER, 8.5f, g);
        g->triangles = 560;
        const auto cape = [=](const Coord3f & p) {  // above 0 on it
            const f32 x = std::fabs(p.x), arm = wearer.Arm(p);
            const f32 tuft = 0.9f * std::fabs(std::sin(x * 2.6f + p.y * 2.2f));
            return std::min(Wearer::Height(p) - (neck - 11.5f + 0.3f * x + tuft), (0.72f - arm) * 8 - tuft);
        };
        g->solid.Swell([=](const Coord3f & p) {
            const f32 on = cape(p);
            return Smooth(-0.1f, 0.1f, on) * (1.5f - 0.09f * std::min(on, 10.0f));
        });
        g->paint = [=, before = g->paint](const Spot & s) {
            const f32 on = cape(s.at);
            if (on < 0) return before(s);
            const f32 blade =
                0.5f + 0.5f * std::sin(std::atan2(s.at.y, std::fabs(s.at.x)) * 52 + s.at.z * 0.4f);
            const f32 cord = Band(on, 3.9f, 4.4f, 0.06f) + Band(on, 7.9f, 8.4f, 0.06f);
            return Coat{Mix(Cloth(s, STRAW) * (0.62f + 0.5f * blade), Cloth(s, HIDE), std::min(cord, 1.0f))};
        };
    } else if (trade == BANNERS) {  // a surcoat to the knees under the plates, in two colours
        constexpr f32 SKIRT = 19;
        CoatOf(w, PLATE, SKIRT, g);
        g->softness = 1.6f;
        g->triangles = 640;
        g->paint = [=, before = g->paint](const Spot & s) {
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x);
            Coat coat = before(s);
            if (h > hip - 2.0f || wearer.Arm(s.at) > -1) return coat;
            const f32 wide = 2.6f, hem = Smooth(hip - SKIRT + 4.3f, hip - SKIRT + 4.1f, h);
            const f32 strip = Smooth(wide + 0.05f, wide - 0.05f, x), edge = Band(x, wide, wide + 0.4f, 0.05f);
            const f32 sign = Smooth(1.7f, 1.6f, x + std::fabs(h - hip + 8.5f) * 0.6f);
            coat.under = Mix(Cloth(s, LINEN * 1.2f), Cloth(s, GOLD * 1.1f), std::max({edge, sign, hem}));
            coat.over = Cloth(s, DYE);
            coat.over.a = 1 - std::max({strip, edge, hem});
            return coat;
        };
        const Coord3f foot = At(4.3f * small, -4.2f, neck - 3),
                      top = At(7.8f * small, -8.4f, neck + 17);  // over a cape
        const auto wood = [](const Spot & s) {
            return Coat{Mix(Cloth(s, WOOD * 0.7f), Metal(s, GOLD), 0.3f)};
        };
        add(FormCone(foot, top, 0.5f, 0.42f), 0.1f, BONE_CHEST, wood);
        const Coord3f end = Mix(foot, top, 0.80f), out = At(2.9f, -0.2f, 0);
        add(FormBoth(FormBox(end + out, {2.9f, 0.3f, 5.0f}, 0.1f, {-0.1f, 0.11f, 0}),
                     FormPlane(end + out + At(0, 0, -3.6f), Unit(At(0.75f, 0, -1)))),
            0.05f, BONE_CHEST, [=](const Spot & s) {
                const f32 stripe = Band(std::fabs(s.at.x), end.x + 2.2f, end.x + 3.6f, 0.08f);
                Paint over = Cloth(s, DYE);
                over.a = 1 - stripe;
                return Coat{Cloth(s, LINEN * 1.2f), over};
            });
    } else {  // a shirt, a waistcoat, and an apron over both
        CoatOf(w, LEATHER, isWoman ? 3 : 15, g, true);
        g->triangles = 420;
    }
    g->width = 256;  // what is seen less is painted less finely
    if (trade != WORK) g->box.min = {-1, -12, -(neck + (trade == BANNERS ? 19 : 9))};
}

void TradeLegs(const Wearer & w, Trade trade, Garment * g) {
    const f32 hip = w.Hip();
    Legs(w, ROBE, g);
    g->height = 128;
    if (trade == ASHES) {  // in tatters
        g->triangles = 460;
        const auto edge = [](const Coord3f & p) {
            return 3.2f + 3.4f * std::fabs(std::sin(std::atan2(std::fabs(p.x), p.y) * 5.5f));
        };
        g->solid.Keep({[=](const Coord3f & p) { return 0.6f * (edge(p) + p.z); }, At(0, 0, 36), 60});
        g->paint = [=](const Spot & s) {
            const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x);
            const f32 burnt = Smooth(15, 5, h + 3 * Noise({x * 0.6f, s.at.y * 0.6f, h * 0.2f}));
            const f32 end = s.at.y > 0 ? Smooth(2.2f, 2.1f, x) : 0;
            Paint over = Cloth(s, DYE) * (0.85f - 0.3f * burnt);
            over.a = (1 - 0.85f * burnt) * (1 - end);
            return Coat{Mix(Cloth(s, ASH * 0.55f), Cloth(s, ASH), end), over};
        };
        return;
    }
    g->paint = [=](const Spot & s) {  // a plain skirt with an apron
        const f32 h = Wearer::Height(s.at), x = std::fabs(s.at.x);
        const f32 apron = s.at.y > 0 && h > 14 ? Smooth(5.0f, 4.9f, x) : 0;
        const f32 seam = apron * (Band(x, 4.5f, 4.65f, 0.05f) + Band(h, 14.8f, 15.0f, 0.05f));
        Paint over =
            Cloth(s, DYE * 0.8f) * (0.8f + 0.2f * Smooth(2, hip, h)) * (1 - 0.25f * Band(h, 4, 4.4f, 0.06f));
        over.a = 1 - apron;
        return Coat{Cloth(s, LINEN * 1.05f) * (1 - 0.3f * std::min(seam, 1.0f)), over};
    };
}

void TradeHeadgear(const Wearer & w, Trade trade, Garment * g) {
    const f32 s = w.sex == MALE ? 1 : 0.95f;
    const Coord3f chin = At(0, 0, w.sex == MALE ? 62.4f : 60.1f);
    const auto p = [=](f32 x, f32 y, f32 h) { return chin + At(x, y, h) * s; };
    const auto height = [=](const Coord3f & q) { return (chin.z - q.z) / s; };
    g->box = {{-1, -13, chin.z - 24 * s}, {14, 13, chin.z + 3}};
    g->cell = 0.32f;
    g->triangles = 180;
    g->width = g->height = 128;
    const auto band = [&](f32 low, f32 high) {  // around the hair
        g->solid.Add(FormBoth(FormShell(FormEgg(p(0, -0.4f, 5.8f), Coord3f{3.75f, 4.75f, 4.9f} * s), 0.5f),
                              FormSlab(-chin.z + low * s, -chin.z + high * s)));
    };
    if (trade == LANTERNS) {  // a sun behind the head
        band(6.6f, 7.6f);
        const Coord3f middle = p(0, -4.9f, 8.4f);
        g->solid.Add(FormRing(middle, {0, 1, 0}, 5.6f * s, 0.5f * s), 0.1f);
        for (u32 i = 0; i < 7; ++i) {
            const f32 turn = (-0.35f + static_cast<f32>(i) * 0.32f), reach = i % 2 ? 8.0f : 9.6f;
            const Coord3f way = At(std::cos(turn), 0, std::sin(turn));
            if (way.x < -0.05f) continue;
            g->solid.Add(FormCone(middle + way * (5.6f * s), middle + way * (reach * s), 0.62f * s, 0.18f),
                         0.1f);
        }
        g->paint = [=](const Spot & spot) {
            Paint over = DYE * 1.3f;
            over.a = Length(spot.at - middle) < 5.5f * s && height(spot.at) > 7.8f ? 1 : 0;
            return Coat{Metal(spot, GOLD * 1.15f), over};
        };
    } else if (trade == ASHES) {  // horns
        band(6.4f, 7.8f);
        const Coord3f way[] = {p(3.2f, -0.6f, 7.4f), p(6.2f, -1.6f, 8.6f), p(8.0f, -1.2f, 11.6f),
                               p(7.2f, 0.4f, 15.2f)};
        const f32 thick[] = {1.35f, 1.15f, 0.8f, 0.2f};
        for (u32 i = 0; i < 3; ++i)
            g->solid.Add(FormCone(way[i], way[i + 1], thick[i] * s, thick[i + 1] * s), 0.3f);
        g->paint = [=](const Spot & spot) {
            const f32 ring = 0.75f + 0.25f * std::sin(height(spot.at) * 7 + spot.at.x * 3);
            const f32 isHorn = spot.at.x > 3.9f * s ? 1 : 0;
            Paint over = Leather(spot, DYE * 0.7f);
            over.a = 1 - isHorn;
            return Coat{Cloth(spot, Mix(BONE * 1.2f, ASH * 0.5f, Smooth(11, 15.5f, height(spot.at)))) * ring,
                        over};
        };
    } else if (trade == MIRRORS) {  // a fan of glass
        band(6.6f, 7.5f);
        const auto turn = [=](const Coord3f & q) {
            return std::atan2(std::fabs(q.x), height(q) * s - 6.6f * s);
        };
        const auto reach = [=](const Coord3f & q) { return std::hypot(q.x, height(q) * s - 6.6f * s) / s; };
        g->solid.Add({[=](const Coord3f & q) {
                          const f32 rim = 7.9f - 0.8f * turn(q) + 0.55f * std::fabs(std::cos(turn(q) * 4.2f));
                          const f32 deep = std::fabs(q.y - 1.4f * s + 0.18f * (height(q) - 6.6f)) - 0.32f;
                          return std::max({0.8f * (reach(q) - rim) * s, deep, (7.2f - height(q)) * s});
                      },
                      p(0, 0, 10), 12},
                     0.05f);
        g->paint = [=](const Spot & spot) {
            const f32 out = reach(spot.at), at = turn(spot.at) * 4.2f / 3.1415927f;
            const f32 blade = std::fabs(at - std::floor(at + 0.5f));  // 0 in the middle of one
            const f32 glass =
                height(spot.at) > 7.6f && out > 4.6f
                    ? Smooth(0.36f, 0.30f, blade) * Smooth(7.7f, 7.4f, out + 0.8f * turn(spot.at))
                    : 0;
            const f32 gleam =
                Band(std::fmod(spot.at.x * 0.8f + height(spot.at) + 20, 3.1f), 0.4f, 1.0f, 0.15f);
            Paint over = DYE;
            over.a = Band(height(spot.at), 6.8f, 7.3f, 0.05f);
            return Coat{Mix(Metal(spot, SILVER),
                            Mix(Paint{0.36f, 0.50f, 0.62f}, Paint{0.95f, 0.98f, 1.0f}, gleam), glass),
                        over};
        };
    } else if (trade == STORMS) {  // a hat whose point the wind has bent
        g->solid.Add(FormEgg(p(0, -0.5f, 7.6f), Coord3f{8.6f, 9.2f, 0.75f} * s, {0.06f, 0, 0}));
        const Coord3f way[] = {p(0, -0.5f, 8.2f), p(0, -1.2f, 13.5f), p(0, -3.8f, 17.5f), p(0, -7.6f, 18.6f)};
        const f32 thick[] = {4.7f, 2.9f, 1.6f, 0.4f};
        for (u32 i = 0; i < 3; ++i)
            g->solid.Add(FormCone(way[i], way[i + 1], thick[i] * s, thick[i + 1] * s), 0.5f);
        g->solid.Cut(FormEgg(p(0, -0.4f, 5.6f), Coord3f{3.9f, 4.9f, 5.0f} * s));
        g->solid.Swell([=](const Coord3f & q) { return height(q) > 9 ? Wrinkles(q, 0.4f) : 0; });
        g->paint = [=](const Spot & spot) {
            const f32 h = height(spot.at), out = std::hypot(spot.at.x, spot.at.y + 0.5f * s) / s;
            const f32 ribbon = Band(h, 8.6f, 10.0f, 0.06f), rim = Smooth(7.7f, 7.9f, out);
            Paint over = Cloth(spot, DYE * 0.9f);
            over.a = 1 - std::max(ribbon, rim);
            return Coat{Mix(Cloth(spot, SKY), Metal(spot, GOLD), rim), over};
        };
    } else if (trade == REEDS) {  // a wide hat of straw
        g->solid.Add(FormCone(p(0, -0.4f, 7.9f), p(0, -0.4f, 10.2f), 4.4f * s, 3.2f * s));
        g->solid.Add(FormEgg(p(0, -0.4f, 7.6f), Coord3f{10.6f, 11.0f, 1.5f} * s), 0.8f);
        g->solid.Cut(FormEgg(p(0, -0.4f, 5.4f), Coord3f{9.6f, 10.0f, 2.0f} * s));
        g->solid.Cut(FormEgg(p(0, -0.4f, 5.6f), Coord3f{3.9f, 4.9f, 5.2f} * s));
        g->paint = [=](const Spot & spot) {
            const f32 out = std::hypot(spot.at.x, spot.at.y + 0.4f * s) / s;
            const f32 weave =
                0.8f + 0.2f * std::sin(out * 9) * std::sin(std::atan2(spot.at.x, spot.at.y) * 40);
            Paint over = Cloth(spot, DYE);
            over.a = Band(height(spot.at), 8.9f, 10.2f, 0.06f) * (out < 5.5f ? 1 : 0);
            return Coat{Cloth(spot, STRAW * 1.1f) * weave, over};
        };
    } else {  // a cap of linen
        g->solid.Add(FormEgg(p(0, -0.7f, 6.4f), Coord3f{4.25f, 5.2f, 5.0f} * s));
        g->solid.Swell([=](const Coord3f & q) {
            return 0.3f * std::sin(std::atan2(q.x, q.y) * 11) * Smooth(6, 9, height(q));
        });
        g->solid.Cut(FormPlane(p(0, 3.6f, 7.9f), Unit(At(0, -0.9f, 1))));
        g->solid.Cut(FormEgg(p(0, -0.4f, 5.2f), Coord3f{3.7f, 4.65f, 5.2f} * s));
        g->paint = [=](const Spot & spot) { return Coat{Cloth(spot, LINEN)}; };
    }
}

}  // namespace

static Skin Sew(const Wearer & wearer, Piece piece, const std::function<void(Garment *)> & make) {
    Solid guide = wearer.body;
    BodyAddFoot(&guide, wearer.sex);
    BodyAddHand(&guide, wearer.sex);
    guide.Add(FormBall(At(0, 0, wearer.sex == MALE ? 67.5f : 65), 3.8f), 0, BONE_HEAD);
    Garment garment;
    make(&garment);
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
    plan.mirrorBones = BONE_TWINS;
    plan.paint =
        [&](const Spot & spot) {  // where one layer hides the other, that has one colour: it packs better
            Coat coat = garment.paint(spot);
            if (coat.over.a <= 0) coat.over = {DYE.r, DYE.g, DYE.b, 0};
            if (coat.over.a >= 1) coat.under = HIDE;
            return coat;
        };
    return SkinMake(surface, plan);
}

Skin ClothesMake(Sex sex, Outfit outfit, Piece piece) {
    const Wearer wearer(sex);
    constexpr void (*MAKERS[PIECES])(const Wearer &, Outfit, Garment *) = {Torso, Legs, Feet, Hands,
                                                                           Headgear};
    return Sew(wearer, piece, [&](Garment * garment) { MAKERS[piece](wearer, outfit, garment); });
}

Skin TradeMake(Sex sex, Trade trade, Piece piece) {
    const Wearer wearer(sex);
    const auto make = piece == TORSO ? TradeTorso : piece == LEGS ? TradeLegs : TradeHeadgear;
    return Sew(wearer, piece, [&](Garment * garment) { make(wearer, trade, garment); });
}
