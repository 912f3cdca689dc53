#include "qv/agentview/fx/avsound.h"
#include "base/archive/file.h"
#include "base/rtl/random.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/fx/avtrigger.h"
#include <algorithm>
#include <bit>
#include <utility>

// --- Playing ------------------------------------------------------------------------------------------

static u32 FlagsOf(bool isFocus) { return SND_TYPE_EFFECT | (isFocus ? SND_FLAG_IMPORTANT : 0); }

// What befalls many who stand together is heard once: it would be the louder the more they are.
struct Begun {
    u32 fileId;
    Coord3f position;
    f32 distanceScale;
};
static TArray<Begun> s_begun;  // in this picture
static f64 s_begunAt;

static bool IsHeardAlready(u32 fileId, const Coord3f & position, f32 distanceScale) {
    constexpr f32 TOGETHER = 300;  // so far a sound loses nothing
    if (std::exchange(s_begunAt, AvTriggerClock()) != AvTriggerClock()) s_begun.Clear();
    for (const Begun & other : s_begun)
        if (other.fileId == fileId && other.distanceScale >= distanceScale &&
            MathLengthSq3(other.position - position) < TOGETHER * TOGETHER)
            return true;
    s_begun.Add({fileId, position, distanceScale});
    return false;
}

static void Play(u32 fileId, const Coord3f & position, f32 distanceScale, bool isFocus) {
    char16_t path[FILE_ID_MAX_PATH];
    if (!fileId) return;
    FileIdToPath(fileId, path);
    SndPlay3d(path, FlagsOf(isFocus) | SND_FLAG_NO_HANDLE, position, distanceScale);
}

struct ScriptVar {
    u32 key;
    i32 value;
};
// A script that plays others by what it is told.
static void PlayScript(u32 fileId, const Coord3f & position, f32 distanceScale, bool isFocus,
                       std::initializer_list<ScriptVar> vars) {
    char16_t path[FILE_ID_MAX_PATH];
    if (!fileId) return;
    FileIdToPath(fileId, path);
    const HSound sound = SndPlay3d(path, FlagsOf(isFocus), position, distanceScale);
    if (!sound) return;
    for (const ScriptVar & var : vars) SndSoundSetScriptVar(sound, var.key, var.value);
    SndSoundDetach(sound);
    HandleClose(sound);
}

u32 AvSoundPickFile(HModel model, u32 key) {
    static TArray<u32> s_files;
    s_files.Clear();
    if (model) ModelGetSoundFiles(model, key, &s_files);
    if (s_files.Count() < 2) return s_files.IsEmpty() ? 0 : s_files[0];
    return s_files[RandomUnsigned() % s_files.Count()];
}

void AvSoundPlayModelKey(HModel model, AvSoundKey key, const Coord3f & position, bool isFocus) {
    const u32 file = AvSoundPickFile(model, key);
    if (!IsHeardAlready(file, position, 0)) Play(file, position, 0, isFocus);
}
void AvSoundPlayFile(u32 fileId, const Coord3f & position, bool isFocus) {
    Play(fileId, position, 0, isFocus);
}

void AvSoundPlayFootstep(HModel model, u32 foot, u32 stepClass, u32 tileType, const Coord3f & position,
                         bool isFocus) {
    constexpr u32 USUAL_CLASS = 2;
    if (!stepClass) stepClass = USUAL_CLASS;
    if (!VERIFY(tileType) || tileType > AV_STEP_TILE_TYPES || stepClass > AV_STEP_CLASSES || foot > 1) return;
    Play(AvSoundPickFile(model, AvStepKey(tileType, stepClass, foot)), position, 0, isFocus);
}

// --- Gear ---------------------------------------------------------------------------------------------

u32 AvSoundGetMaterials(u32 modelFlags) {
    static constexpr u32 BITS[][2] = {{0x1, 0x1},  {0x800, 0x2}, {0x400, 0x4},   {0x2000, 0x10}, {0x10, 0x20},
                                      {0x8, 0x40}, {0x80, 0x80}, {0x100, 0x100}, {0x4000, 0x200}};
    u32 materials = 0;
    for (const auto & [from, to] : BITS)
        if (modelFlags & from) materials |= to;
    return materials ? materials : AV_SOUND_PLAIN;
}

void AvSoundPlayGear(u32 foot, u32 materials, const Coord3f & position, bool isFocus) {
    static constexpr u32 ORDER[] = {AV_SOUND_METAL, AV_SOUND_LEATHER, AV_SOUND_CLOTH, AV_SOUND_CHAIN};
    static constexpr u32 FILES[2][ArrayLength(ORDER)] = {{230139, 230040, 230106, 230073},
                                                         {230128, 230029, 230095, 230062}};
    constexpr u32 FOCUS_QUALITY = 1, OTHERS_QUALITY = 2;
    if (SndGetQuality() < (isFocus ? FOCUS_QUALITY : OTHERS_QUALITY) || !VERIFY(foot < 2)) return;
    for (u32 i = 0; i < ArrayLength(ORDER); ++i)
        if (materials & ORDER[i]) return Play(FILES[foot][i], position, 0, isFocus);
}

// --- Blows --------------------------------------------------------------------------------------------

static u32 OneMaterial(u32 materials) {  // any of them, by its number
    if (!VERIFY(materials)) materials = AV_SOUND_PLAIN;
    for (u32 skipped = RandomUnsigned() % static_cast<u32>(std::popcount(materials)); skipped; --skipped)
        materials &= materials - 1;
    return std::min(static_cast<u32>(std::countr_zero(materials)), AV_HIT_MATERIALS - 1);
}

static u32 HitFile(HModel attacker, u32 hitClass, u32 material) {
    // Of those who fight without a weapon
    static constexpr u32 KEYS[AV_HIT_MATERIALS][2] = {{0x301369CE, 0x314AC299}, {0x34BCBF43, 0x33D97C67},
                                                      {0x3002959E, 0x314AC299}, {0x32F8E42D, 0x4C0EC2AB},
                                                      {0x3732DB6D, 0x32F8E42D}, {0x33D97C67, 0x34BCBF43},
                                                      {0x4C0EC2AB, 0x32F8E42D}, {0x314AC299, 0x301369CE},
                                                      {0x300F55E9, 0x314AC299}, {0x4C0EC2AB, 0x32F8E42D}};
    // Of kinds of damage that sound alike on everything
    static constexpr u32 OTHERS[] = {111858, 107746, 111859, 107738, 111861, 107742, 111860};
    constexpr u32 LIKE_FISTS = 3;
    if (!hitClass) {
        for (const u32 key : {KEYS[material][0], KEYS[material][1], u32{AV_SOUND_FIST}})
            if (const u32 file = AvSoundPickFile(attacker, key)) return file;
        hitClass = LIKE_FISTS;
    }
    if (hitClass <= AV_HIT_WEAPONS) return AV_HIT_SOUNDS[hitClass - 1][material];
    const u32 other = hitClass - AV_HIT_WEAPONS - 1;
    return other < ArrayLength(OTHERS) ? OTHERS[other] : 0;
}

// Counts blows in four pieces of time: when there are many, a crowd roars now and then.
struct Blows {
    static constexpr f64 PIECE = 1.5;
    static constexpr u32 PIECES = 4;

    u32 counts[PIECES] = {};
    i64 piece = 0;  // the present one

    u32 Count(f64 now) {
        const i64 present = static_cast<i64>(now / PIECE);
        for (i64 i = std::max(piece + 1, present - PIECES + 1); i <= present; ++i) counts[i % PIECES] = 0;
        piece = present;
        ++counts[present % PIECES];
        u32 sum = 0;
        for (const u32 count : counts) sum += count;
        return sum;
    }
};
static Blows s_blows;

void AvSoundInit() {
    s_blows = {};
    s_begun.Clear();
}

void AvSoundPlayHit(HModel attacker, const AvHitSound & hit, const Coord3f & position, f32 distanceScale,
                    bool isFocus) {
    static constexpr u32 CROWDS[AV_HIT_WEAPONS + 1] = {0, 0, 78952, 78953, 175227, 205545, 0, 35027};
    constexpr u32 MANY = 16, SELDOM = 6, VAR_HEAVY = 0xD2064289, VAR_FATAL = 0xD204D98E;
    if (s_blows.Count(AvTriggerClock()) >= MANY && hit.hitClass <= AV_HIT_WEAPONS && CROWDS[hit.hitClass] &&
        RandomUnsigned() % SELDOM == 0)
        Play(CROWDS[hit.hitClass], position, distanceScale, false);
    const u32 file = HitFile(attacker, hit.hitClass, OneMaterial(hit.materials));
    if (!IsHeardAlready(file, position, distanceScale) || hit.isHeavy || hit.isFatal)
        PlayScript(file, position, distanceScale, isFocus,
                   {{VAR_HEAVY, hit.isHeavy}, {VAR_FATAL, hit.isFatal}});
}

void AvSoundPlayIncoming(f32 secondsToImpact, const Coord3f & attacker, const Coord3f & target,
                         bool isFocus) {
    constexpr u32 FILE_INCOMING = 301114, VAR_MS = 0xF604410C;
    constexpr f32 NEAR_TARGET = 0.9f, OWN_SECONDS = 0.22f;
    const i32 ms = MathFloorToInt((secondsToImpact - OWN_SECONDS) * 1000);
    PlayScript(FILE_INCOMING, attacker + (target - attacker) * NEAR_TARGET, 0, isFocus,
               {{VAR_MS, std::max(ms, 100)}});
}

void AvSoundPlayImpact(const AvHitSound & hit, u32 defence, const Coord3f & position, bool isFocus) {
    constexpr u32 FILE_IMPACT = 276806, VAR_CLASS = 0x590BA63D, VAR_DEFENCE = 0x590BC47E,
                  VAR_MATERIAL = 0x590BC668;
    PlayScript(FILE_IMPACT, position, 0, isFocus,
               {{VAR_CLASS, static_cast<i32>(hit.hitClass)},
                {VAR_DEFENCE, static_cast<i32>(defence)},
                {VAR_MATERIAL, static_cast<i32>(OneMaterial(hit.materials))}});
}

void AvSoundPlaySkillEnd(const Coord3f & position, bool isFocus) {
    constexpr u32 FILE_SKILL_END = 230194;
    Play(FILE_SKILL_END, position, 0, isFocus);
}

u32 AvSoundHitClassFromDamage(u32 damageKind) {
    static constexpr u8 CLASSES[] = {3, 3, 3, 9, 12, 13, 8, 10, 14, 3, 3, 11, 3, 10};
    return damageKind < ArrayLength(CLASSES) ? CLASSES[damageKind] : 3;
}
