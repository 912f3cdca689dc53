/*
 * Turns events of characters into file ids and starts them as positional sounds. A file id of 0
 * means that there is nothing to play, and both ways of playing accept it silently: PlayFile
 * starts a sound and forgets it, while PlaySoundScript keeps the handle just long enough to set
 * script variables. Sounds of model keys and hits first pass a filter that drops equal sounds of
 * the same frame. That filter and the hit counter keep state between calls, which AvSoundInit
 * resets.
 */
#include "qv/agentview/fx/avsound.h"
#include "base/archive/file.h"
#include "base/rtl/random.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/fx/avtrigger.h"
#include <algorithm>
#include <bit>
#include <utility>

// --- Playing ------------------------------------------------------------------------------------------

constexpr f32 DEFAULT_DISTANCE_SCALE = 0;

static u32 GetPlayFlags(bool isFocus) { return SND_TYPE_EFFECT | (isFocus ? SND_FLAG_IMPORTANT : 0); }

// A sound that starts at many positions close together in one frame is played once: the sum would be too loud.
struct StartedSound {
    u32 fileId;
    Coord3f position;
    f32 distanceScale;
};
static TArray<StartedSound> s_startedSounds;  // in the current frame
static f64 s_startedTime;

// Returns true if the same sound has already started nearby in this frame. Otherwise remembers the new one.
static bool TryMergeWithEqualSound(u32 fileId, const Coord3f & position, f32 distanceScale) {
    constexpr f32 MERGE_DISTANCE = 300;  // up to here, sounds keep their full volume
    // A frame lasts as long as the clock returns the same value. The exchange stores the new time
    // and yields the old one, so the first sound of a new frame empties the list.
    if (std::exchange(s_startedTime, AvTriggerClock()) != AvTriggerClock()) s_startedSounds.Clear();
    // An earlier sound replaces the new one only if its distance scale is at least as large: scale
    // 2 covers a new sound of scale 0, but not the reverse. Merged sounds are not added, so
    // distances are measured from sounds that passed the filter, and a row of close sounds can't
    // extend the radius step by step.
    for (const StartedSound & other : s_startedSounds)
        if (other.fileId == fileId && other.distanceScale >= distanceScale &&
            MathLengthSq3(other.position - position) < MERGE_DISTANCE * MERGE_DISTANCE)
            return true;
    s_startedSounds.Add({fileId, position, distanceScale});
    return false;
}

static void PlayFile(u32 fileId, const Coord3f & position, f32 distanceScale, bool isFocus = false) {
    char16_t path[FILE_ID_MAX_PATH];
    if (!fileId) return;
    FileIdToPath(fileId, path);
    SndPlay3d(path, GetPlayFlags(isFocus) | SND_FLAG_NO_HANDLE, position, distanceScale);
}

struct ScriptVar {
    u32 key;
    i32 value;
};
// Plays a sound script, which selects its samples by the variables.
static void PlaySoundScript(u32 fileId, const Coord3f & position, f32 distanceScale, bool isFocus,
                            std::initializer_list<ScriptVar> vars) {
    char16_t path[FILE_ID_MAX_PATH];
    if (!fileId) return;
    FileIdToPath(fileId, path);
    const HSound sound = SndPlay3d(path, GetPlayFlags(isFocus), position, distanceScale);
    if (!sound) return;
    // The variables belong to this one sound, so they need its handle, and must be set before it
    // is detached and closed.
    for (const ScriptVar & var : vars) SndSoundSetScriptVar(sound, var.key, var.value);
    SndSoundDetach(sound);
    HandleClose(sound);
}

u32 AvSoundPickFile(HModel model, u32 key) {
    // Reused by all calls to save allocations, so calls must not overlap. A null model leaves it
    // empty, which gives 0.
    static TArray<u32> s_files;
    s_files.Clear();
    if (model) ModelGetSoundFiles(model, key, &s_files);
    if (s_files.Count() < 2) return s_files.IsEmpty() ? 0 : s_files[0];
    return s_files[RandomUnsigned() % s_files.Count()];
}

void AvSoundPlayModelKey(HModel model, AvSoundKey key, const Coord3f & position, bool isFocus) {
    // The file is chosen before the merge, so two characters that draw different variants of the
    // same key are both heard.
    const u32 file = AvSoundPickFile(model, key);
    if (!TryMergeWithEqualSound(file, position, DEFAULT_DISTANCE_SCALE))
        PlayFile(file, position, DEFAULT_DISTANCE_SCALE, isFocus);
}
void AvSoundPlayFile(u32 fileId, const Coord3f & position, bool isFocus) {
    PlayFile(fileId, position, DEFAULT_DISTANCE_SCALE, isFocus);
}

void AvSoundPlayFootstep(HModel model, u32 foot, u32 stepClass, u32 tileType, const Coord3f & position,
                         bool isFocus) {
    constexpr u32 DEFAULT_CLASS = 2;
    // Must precede the range check and the key, because classes count from 1 and 0 stands for the
    // default.
    if (!stepClass) stepClass = DEFAULT_CLASS;
    if (!VERIFY(tileType) || tileType > AV_STEP_TILE_TYPES || stepClass > AV_STEP_CLASSES || foot > 1) return;
    PlayFile(AvSoundPickFile(model, AvStepKey(tileType, stepClass, foot)), position, DEFAULT_DISTANCE_SCALE,
             isFocus);
}

// --- Gear ---------------------------------------------------------------------------------------------

u32 AvSoundGetMaterials(u32 modelFlags) {
    // Flag of the model, bit of the material
    static constexpr u32 MATERIALS_BY_FLAG[][2] = {{0x1, 0x1},     {0x800, 0x2},   {0x400, 0x4},
                                                   {0x2000, 0x10}, {0x10, 0x20},   {0x8, 0x40},
                                                   {0x80, 0x80},   {0x100, 0x100}, {0x4000, 0x200}};
    // Several flags may be set, and their bits add up: 0x10 and 0x80 give 0x20 | 0x80 = 0xA0.
    u32 materials = 0;
    for (const auto & [modelFlag, material] : MATERIALS_BY_FLAG)
        if (modelFlags & modelFlag) materials |= material;
    // Never 0, because PickMaterial needs at least one bit to choose from.
    return materials ? materials : AV_SOUND_PLAIN;
}

void AvSoundPlayGear(u32 foot, u32 materials, const Coord3f & position, bool isFocus) {
    // The order is the priority, and the columns of FILES follow it. With metal and leather both
    // set, foot 0 plays only 230139. Materials that are not listed, such as plain, make no sound.
    static constexpr u32 MATERIALS[] = {AV_SOUND_METAL, AV_SOUND_LEATHER, AV_SOUND_CLOTH, AV_SOUND_CHAIN};
    static constexpr u32 FILES[2][ArrayLength(MATERIALS)] = {{230139, 230040, 230106, 230073},
                                                             {230128, 230029, 230095, 230062}};
    constexpr u32 FOCUS_QUALITY = 1, OTHERS_QUALITY = 2;
    if (SndGetQuality() < (isFocus ? FOCUS_QUALITY : OTHERS_QUALITY) || !VERIFY(foot < 2)) return;
    for (u32 i = 0; i < ArrayLength(MATERIALS); ++i)
        if (materials & MATERIALS[i])
            return PlayFile(FILES[foot][i], position, DEFAULT_DISTANCE_SCALE, isFocus);
}

// --- Hits ---------------------------------------------------------------------------------------------

static u32 PickMaterial(u32 materials) {  // the number of a random bit that is set
    // Without a bit, the modulo below would divide by zero.
    if (!VERIFY(materials)) materials = AV_SOUND_PLAIN;
    // Drops a random number of the lowest bits, so that each set bit is equally likely to become
    // the lowest. For 0x22, skipping one leaves 0x20, which is material 5. The result is capped
    // because it indexes the tables by material.
    for (u32 skipped = RandomUnsigned() % static_cast<u32>(std::popcount(materials)); skipped; --skipped)
        materials &= materials - 1;  // clears the lowest bit
    return std::min(static_cast<u32>(std::countr_zero(materials)), AV_HIT_MATERIALS - 1);
}

static u32 PickHitFile(HModel attacker, u32 hitClass, u32 material) {
    // Model sounds for attacks without a weapon, by material
    static constexpr u32 UNARMED_KEYS[AV_HIT_MATERIALS][2] = {
        {0x301369CE, 0x314AC299}, {0x34BCBF43, 0x33D97C67}, {0x3002959E, 0x314AC299},
        {0x32F8E42D, 0x4C0EC2AB}, {0x3732DB6D, 0x32F8E42D}, {0x33D97C67, 0x34BCBF43},
        {0x4C0EC2AB, 0x32F8E42D}, {0x314AC299, 0x301369CE}, {0x300F55E9, 0x314AC299},
        {0x4C0EC2AB, 0x32F8E42D}};
    // Kinds of damage that sound the same on all materials
    static constexpr u32 DAMAGE_FILES[] = {111858, 107746, 111859, 107738, 111861, 107742, 111860};
    constexpr u32 DEFAULT_CLASS = 3;
    // Without a weapon, the first key for which the attacker's model has a file wins: the two of
    // the material, then the fist. If there is none, the hit sounds like weapon class 3.
    if (!hitClass) {
        for (const u32 key : {UNARMED_KEYS[material][0], UNARMED_KEYS[material][1], u32{AV_SOUND_FIST}})
            if (const u32 file = AvSoundPickFile(attacker, key)) return file;
        hitClass = DEFAULT_CLASS;
    }
    if (hitClass <= AV_HIT_WEAPONS) return AV_HIT_SOUNDS[hitClass - 1][material];
    // The kinds of damage follow the weapons. With seven weapons, class 9 gives index 1, file
    // 107746; classes beyond the table give 0, which is silent.
    const u32 damageClass = hitClass - AV_HIT_WEAPONS - 1;
    return damageClass < ArrayLength(DAMAGE_FILES) ? DAMAGE_FILES[damageClass] : 0;
}

// Counts the hits of the last six seconds. During large fights, a crowd is heard now and then.
struct HitCounter {
    static constexpr f64 BUCKET_SECONDS = 1.5;
    static constexpr u32 BUCKETS = 4;

    u32 counts[BUCKETS] = {};
    i64 currentBucket = 0;

    u32 AddAndCount(f64 now) {
        const i64 newBucket = static_cast<i64>(now / BUCKET_SECONDS);
        // Clears the buckets that began since the last hit, as they still hold counts from an
        // earlier round. From bucket 10 to 12, these are slots 3 and 0. After a long pause, the
        // lower bound limits the loop to one round.
        for (i64 i = std::max(currentBucket + 1, newBucket - BUCKETS + 1); i <= newBucket; ++i)
            counts[i % BUCKETS] = 0;
        currentBucket = newBucket;
        ++counts[newBucket % BUCKETS];
        u32 sum = 0;
        for (const u32 count : counts) sum += count;
        return sum;
    }
};
static HitCounter s_recentHits;

void AvSoundInit() {
    // s_startedTime may keep its value, since the list that it dates is empty.
    s_recentHits = {};
    s_startedSounds.Clear();
}

void AvSoundPlayHit(HModel attacker, const AvHitSound & hit, const Coord3f & position, f32 distanceScale,
                    bool isFocus) {
    static constexpr u32 CROWD_FILES[AV_HIT_WEAPONS + 1] = {0, 0, 78952, 78953, 175227, 205545, 0, 35027};
    constexpr u32 MIN_CROWD_HITS = 16, CROWD_ODDS = 6, VAR_IS_HEAVY = 0xD2064289, VAR_IS_FATAL = 0xD204D98E;
    // The count comes first in the condition so that every hit is included, even if its class has
    // no crowd or its own sound is merged later. The class is checked before it indexes
    // CROWD_FILES. The crowd is added to the sound of the hit and doesn't replace it.
    if (s_recentHits.AddAndCount(AvTriggerClock()) >= MIN_CROWD_HITS && hit.hitClass <= AV_HIT_WEAPONS &&
        CROWD_FILES[hit.hitClass] && RandomUnsigned() % CROWD_ODDS == 0)
        PlayFile(CROWD_FILES[hit.hitClass], position, distanceScale);
    const u32 file = PickHitFile(attacker, hit.hitClass, PickMaterial(hit.materials));
    // The merge is tried first, so that heavy and fatal hits are remembered too. They are played
    // even when an equal sound has started.
    if (!TryMergeWithEqualSound(file, position, distanceScale) || hit.isHeavy || hit.isFatal)
        PlaySoundScript(file, position, distanceScale, isFocus,
                        {{VAR_IS_HEAVY, hit.isHeavy}, {VAR_IS_FATAL, hit.isFatal}});
}

void AvSoundPlayIncoming(f32 secondsToImpact, const Coord3f & attacker, const Coord3f & target,
                         bool isFocus) {
    constexpr u32 FILE_INCOMING = 301114, VAR_DELAY_MS = 0xF604410C;
    constexpr f32 PATH_FRACTION = 0.9f, LEAD_SECONDS = 0.22f;
    // The script waits until shortly before the impact, but at least 100 ms: one second ahead
    // gives about 780 ms, and 0.25 seconds ahead would give about 30, which becomes 100.
    const i32 ms = MathFloorToInt((secondsToImpact - LEAD_SECONDS) * 1000);
    PlaySoundScript(FILE_INCOMING, attacker + (target - attacker) * PATH_FRACTION, DEFAULT_DISTANCE_SCALE,
                    isFocus, {{VAR_DELAY_MS, std::max(ms, 100)}});
}

void AvSoundPlayImpact(const AvHitSound & hit, u32 defence, const Coord3f & position, bool isFocus) {
    constexpr u32 FILE_IMPACT = 276806, VAR_CLASS = 0x590BA63D, VAR_DEFENCE = 0x590BC47E,
                  VAR_MATERIAL = 0x590BC668;
    // The script receives the number of one random material, not the bit mask.
    PlaySoundScript(FILE_IMPACT, position, DEFAULT_DISTANCE_SCALE, isFocus,
                    {{VAR_CLASS, static_cast<i32>(hit.hitClass)},
                     {VAR_DEFENCE, static_cast<i32>(defence)},
                     {VAR_MATERIAL, static_cast<i32>(PickMaterial(hit.materials))}});
}

void AvSoundPlaySkillEnd(const Coord3f & position, bool isFocus) {
    constexpr u32 FILE_SKILL_END = 230194;
    PlayFile(FILE_SKILL_END, position, DEFAULT_DISTANCE_SCALE, isFocus);
}

u32 AvSoundHitClassFromDamage(u32 damageKind) {
    constexpr u8 DEFAULT_CLASS = 3;
    // Indexed by the kind of damage. The values are hit classes as PickHitFile takes them: kind 3
    // becomes class 9, and kinds from 14 on get the default.
    static constexpr u8 CLASSES[] = {3, 3, 3, 9, 12, 13, 8, 10, 14, 3, 3, 11, 3, 10};
    return damageKind < ArrayLength(CLASSES) ? CLASSES[damageKind] : DEFAULT_CLASS;
}
