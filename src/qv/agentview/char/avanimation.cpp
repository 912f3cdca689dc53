/*
 * Turns an animation number and a weapon class into a sequence of a particular model.
 * AvAnimDataGet hands out a shared, reference-counted cache entry for the model's file, whose
 * constructor indexes the model's sequence ids once. AvAnimDataResolve then takes the table row of
 * the animation, searches that index through weapon classes and fallback ids, and remembers the
 * outcome in the entry, so that later calls only choose a variant. A non-null AvAnimDataGet must
 * be paired with AvAnimDataRelease, and AvAnimDataShutdown has to come after the last use of an
 * entry.
 */
#include "qv/agentview/char/avanimation.h"
#include "base/rtl/list.h"
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <iterator>

constexpr u32 ONCE = MODEL_PLAY_ONCE;

// The names are in the order of AvAnimation. A new enum value needs a name at the same place here
// and a row in AvAnimationGet; the assertion below checks the number of names, not their order.
const char16_t * AvAnimationGetName(u32 animation) {
    static constexpr const char16_t * NAMES[] = {u"kneel",
                                                 u"sit",
                                                 u"idle",
                                                 u"combat idle",
                                                 u"kneel fidget",
                                                 u"sit fidget",
                                                 u"idle fidget",
                                                 u"combat fidget",
                                                 u"kneel down",
                                                 u"kneel up",
                                                 u"sit down",
                                                 u"stand up",
                                                 u"emote",
                                                 u"emote loop",
                                                 u"burrow",
                                                 u"transform",
                                                 u"emerge",
                                                 u"walk",
                                                 u"back",
                                                 u"back left",
                                                 u"back right",
                                                 u"combat run",
                                                 u"combat left",
                                                 u"combat right",
                                                 u"run",
                                                 u"side left",
                                                 u"side right",
                                                 u"run left",
                                                 u"run right",
                                                 u"limp",
                                                 u"sprint",
                                                 u"turn left",
                                                 u"turn right",
                                                 u"stoop",
                                                 u"rise",
                                                 u"ready",
                                                 u"cast self",
                                                 u"cast other",
                                                 u"cast global",
                                                 u"cast brief",
                                                 u"cast unused",
                                                 u"attack",
                                                 u"attack slow",
                                                 u"attack other",
                                                 u"attack again",
                                                 u"attack skill",
                                                 u"release global",
                                                 u"release brief",
                                                 u"release long self",
                                                 u"release long other",
                                                 u"release self",
                                                 u"release other",
                                                 u"release short",
                                                 u"flinch",
                                                 u"kneel flinch",
                                                 u"stagger",
                                                 u"fall",
                                                 u"lie",
                                                 u"get up",
                                                 u"scripted",
                                                 u"scripted held",
                                                 u"dead",
                                                 u"dying",
                                                 u"none"};
    static_assert(ArrayLength(NAMES) == ANIMATIONS + 1);
    // ANIM_NONE and larger values are clamped to the last entry: 200 reads index 63, "none", and
    // not past the array.
    return NAMES[std::min<u32>(animation, ANIMATIONS)];
}

// The rows follow the enum. The array has a fixed size, so a forgotten row still compiles: the
// rows after it move up by one and the last is filled with zeros.
const AvAnimationRow & AvAnimationGet(u32 animation) {
    constexpr u32 NONE = SEQ_NONE, CAST = ANIM_IS_CASTING, MOVE = ANIM_IS_MOVING,
                  DOWN = ANIM_IS_KNOCKED_DOWN | ANIM_BLOCKS_QUEUE, READY = ANIM_WEAPON_READY;
    static constexpr AvAnimationRow ROWS[ANIMATIONS + 1] = {
        {AV_SEQ_KNEEL, NONE, 0x0, 0, false, false, 0},
        {AV_SEQ_SIT, NONE, 0x0, 0, false, false, 0},
        {AV_SEQ_IDLE, NONE, 0x0, 0, false, false, 0},
        {AV_SEQ_COMBAT_IDLE, NONE, 0x1, 0, true, false, 0},
        {AV_SEQ_KNEEL_FIDGET, NONE, 0x10, 0, false, false, ONCE},
        {AV_SEQ_SIT_FIDGET, 0x33E3FEA7, 0x10, 0, false, false, ONCE},
        {AV_SEQ_IDLE_FIDGET, NONE, 0x10, 0, false, false, ONCE},
        {AV_SEQ_COMBAT_FIDGET, NONE, 0x11, 0, true, false, ONCE},
        {AV_SEQ_KNEEL_DOWN, NONE, 0x18, 0, false, false, ONCE},
        {AV_SEQ_KNEEL_UP, NONE, 0x18, 0, false, false, ONCE},
        {AV_SEQ_SIT_DOWN, NONE, 0x18, 0, false, false, ONCE},
        {AV_SEQ_STAND_UP, NONE, 0x18, 0, false, false, ONCE},
        {NONE, NONE, 0x20, 0, false, false, ONCE},  // sequence given by the emote
        {NONE, NONE, 0x20, 0, false, false, 0},
        {AV_SEQ_BURROW, NONE, 0x30, 0, false, false, ONCE},
        {AV_SEQ_TRANSFORM, NONE, 0x30, 0, false, false, ONCE},
        {AV_SEQ_EMERGE, NONE, 0x30, 0, false, false, ONCE},
        {AV_SEQ_WALK, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_BACK, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_BACK_LEFT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_BACK_RIGHT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_COMBAT_RUN, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_COMBAT_RUN_LEFT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_COMBAT_RUN_RIGHT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_RUN, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_SIDE_LEFT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_SIDE_RIGHT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_RUN_LEFT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_RUN_RIGHT, NONE, 0x40, MOVE, false, false, 0},
        {0x35A3BF31, 0, 0x40, MOVE, false, false, 0},
        {AV_SEQ_SPRINT, 0x37316AC3, 0x40, MOVE, false, false, 0},
        {AV_SEQ_TURN_LEFT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_TURN_RIGHT, NONE, 0x40, MOVE, false, false, 0},
        {AV_SEQ_PICK_UP, NONE, 0x50, 0, false, false, ONCE},
        {AV_SEQ_GET_UP, 0x300F0B66, 0x50, ANIM_BLOCKS_QUEUE, false, false, ONCE},
        {AV_SEQ_COMBAT_IDLE, NONE, 0x110, READY, false, false, 0},
        {AV_SEQ_CAST_SELF_LOOP, NONE, 0x110, CAST, false, false, 0},
        {AV_SEQ_CAST_OTHER_LOOP, NONE, 0x110, CAST, false, false, 0},
        {0x36557AF2, NONE, 0x110, CAST, false, false, 0},
        {0x3719E6E0, NONE, 0x110, CAST, false, false, 0},
        {0x305EA15B, NONE, 0x110, 0, false, false, 0},
        {AV_SEQ_ATTACK, NONE, 0x120, READY, false, false, ONCE},
        {0x3001DCFE, NONE, 0x120, READY, false, false, ONCE},
        {0x3011E7B1, NONE, 0x120, READY, false, false, ONCE},
        {0x34D2901F, NONE, 0x120, READY, false, true, ONCE},
        {NONE, NONE, 0x120, 0, false, false, ONCE},  // sequence given by the skill
        {0x34249693, NONE, 0x120, CAST, false, false, ONCE},
        {0x35621277, NONE, 0x120, CAST, false, false, ONCE},
        {0x30398267, NONE, 0x120, CAST, false, false, ONCE},
        {0x3160244C, NONE, 0x120, CAST, false, false, ONCE},
        {AV_SEQ_CAST_SELF, NONE, 0x120, CAST, false, false, ONCE},
        {AV_SEQ_CAST_OTHER, NONE, 0x120, CAST, false, false, ONCE},
        {AV_SEQ_CAST_SHORT, 0x30500FF1, 0x120, CAST, false, false, ONCE},
        {AV_SEQ_FLINCH, NONE, 0x180, 0, false, false, ONCE},
        {AV_SEQ_KNEEL_FLINCH, NONE, 0x180, 0, false, false, ONCE},
        {AV_SEQ_FLINCH, 0x36D2D133, 0x200, DOWN, false, false, ONCE},
        {AV_SEQ_KNOCKED_DOWN, NONE, 0x201, DOWN, false, false, ONCE},
        {AV_SEQ_LIE, NONE, 0x200, DOWN, false, false, 0},
        {AV_SEQ_GET_UP, 0x300F0B66, 0x201, DOWN, false, false, ONCE},
        {NONE, NONE, 0x300, 0, false, false, ONCE},  // sequences given by cinematics
        {NONE, NONE, 0x300, 0, false, false, 0},
        {AV_SEQ_DIE, NONE, 0x500, 0, false, false, MODEL_PLAY_AT_END | MODEL_PLAY_NO_BLEND | ONCE},
        {AV_SEQ_DIE, NONE, 0x500, ANIM_BLOCKS_QUEUE, false, false, ONCE},
        {NONE, NONE, 0, 0, false, false, 0}};  // none
    return ROWS[std::min<u32>(animation, ANIMATIONS)];
}

// --- Weapon classes -----------------------------------------------------------------------------------

constexpr char CLASS_LETTERS[ANIM_CLASSES + 1] = "uswhbtprcdya";
constexpr u32 PREFERRED_CLASSES = 8;  // followed by all other classes
// Indexed by AvAnimClass; the entries are class numbers too, and index CLASS_LETTERS. Each row
// begins with its own class, which needsOwnClass relies on. For the bow, row 4, the search goes 4,
// 1, 2, 9, that is the letters b, s, w, d, before it comes to unarmed.
static constexpr u8 CLASS_ORDER[ANIM_CLASSES][PREFERRED_CLASSES] = {
    {0, 1, 9, 5, 3, 4, 8, 7}, {1, 9, 5, 0, 3, 4, 8, 7}, {2, 1, 9, 5, 0, 3, 4, 7},  {3, 4, 2, 1, 9, 0, 8, 7},
    {4, 1, 2, 9, 0, 3, 8, 7}, {5, 1, 7, 8, 0, 4, 3, 9}, {6, 3, 4, 0, 1, 8, 7, 9},  {7, 1, 2, 8, 9, 0, 4, 3},
    {8, 7, 1, 2, 9, 0, 3, 4}, {9, 1, 2, 5, 0, 3, 8, 4}, {10, 3, 8, 2, 1, 0, 7, 9}, {11, 5, 1, 8, 2, 7, 3, 9}};

// --- Cache --------------------------------------------------------------------------------------------

class CAvAnimData {
public:
    // The variants of an id are the model's sequences first to first + count - 1.
    struct SequenceRange {  // sequences with the same id
        u32 id;
        u32 first;
        u32 count;
    };
    // UNKNOWN must be 0, because rangeNumbers starts zeroed and the result of FindRangeNumber is
    // tested as a truth value. MISSING records a failed search, so that it is not run again.
    static constexpr u16 UNKNOWN = 0, MISSING = 0xFFFF;  // other values: index of a range + 1

    CAvAnimData(HModel model, const char16_t * file, bool hasIdleHabits);
    u16 FindRangeNumber(u32 id) const;
    u16 ResolveRangeNumber(AvAnimClass animClass, const AvAnimationRow & row) const;

    char16_t file[260];
    // In ascending order of id, for the binary search. Not changed after construction, so stored
    // range numbers stay valid.
    TArray<SequenceRange> ranges;
    TArray<u32> idleHabits;
    TArray<u32> attachKeys;
    u16 rangeNumbers[ANIMATIONS][ANIM_CLASSES] = {};
    u32 refCount = 0;
    // Has a meaning only while refCount is 0.
    u32 releaseTime = 0;
    TLink link;
};

static TList<CAvAnimData, &CAvAnimData::link> s_cache;

CAvAnimData::CAvAnimData(HModel model, const char16_t * name, bool hasIdleHabits) {
    static constexpr u32 IDLE_HABITS[] = {0x3036F616, 0x313AC9D1, 0x358F8A7B,
                                          0x48A1B171, 0x5E4178FF, 0xBEC590C6};
    TArray<u32> ids;
    StrCopy(file, name, ArrayLength(file));
    // The ids must come in ascending order, with equal ones side by side, since they are not
    // sorted here as the attach keys are. The position in the list serves as the sequence index.
    ModelSeqGetIds(model, &ids);
    ModelGetAttachKeys(model, &attachKeys);
    std::sort(attachKeys.begin(), attachKeys.end());
    // The limit keeps range numbers, index + 1, below MISSING: at most 65534 ranges are stored.
    for (u32 i = 0; i < ids.Count() && ranges.Count() + 1 < MISSING; ++i) {
        // Ids 5, 5, 9 become the ranges {5, 0, 2} and {9, 2, 1}. Testing i first keeps the first
        // pass from reading ids[-1].
        if (i && ids[i] == ids[i - 1]) {
            ++ranges.Top().count;
            continue;
        }
        ranges.Add({ids[i], i, 1});
        if (hasIdleHabits &&
            std::find(std::begin(IDLE_HABITS), std::end(IDLE_HABITS), ids[i]) != std::end(IDLE_HABITS))
            idleHabits.Add(ids[i]);
    }
}

u16 CAvAnimData::FindRangeNumber(u32 id) const {  // the index in `ranges` plus 1
    const auto range = std::lower_bound(ranges.begin(), ranges.end(), id,
                                        [](const SequenceRange & a, u32 key) { return a.id < key; });
    // The search stops at the first id that is not below the key, which may be a larger one or the
    // end. With ids 5 and 9, the key 9 gives 2, and the key 7 gives 0.
    return range != ranges.end() && range->id == id ? static_cast<u16>(range - ranges.begin() + 1) : UNKNOWN;
}

// Tries the row's sequence with all its fallbacks before the alternate sequence. For one id all
// weapon classes are tried before the next fallback, so a sequence of another class normally wins
// over a fallback.
u16 CAvAnimData::ResolveRangeNumber(AvAnimClass animClass, const AvAnimationRow & row) const {
    for (const u32 baseId : {row.sequence, row.alternateSequence}) {
        // SEQ_NONE skips the loop. Rows whose sequence is given from outside have it twice, and
        // end up as MISSING.
        for (u32 attempt = 0; baseId != SEQ_NONE && attempt <= SEQ_FALLBACKS; ++attempt) {
            const u32 id = AvSeqFallback(baseId, attempt);
            // A gap does not end the search, since a later attempt may still give an id.
            if (id == SEQ_NONE) continue;
            const auto findInClass = [&](u32 index) {
                return FindRangeNumber(AvSeqKey(id, CLASS_LETTERS[index]));
            };
            // Only ANIM_ATTACK_AGAIN has needsOwnClass. Its attempt 0 stops after the character's
            // own class; from attempt 1 on, other classes are allowed again.
            const bool usesOwnClassOnly = !attempt && row.needsOwnClass;
            for (const u8 index : CLASS_ORDER[animClass]) {
                if (const u16 rangeNumber = findInClass(index)) return rangeNumber;
                if (usesOwnClassOnly) break;
            }
            // Adds the four classes that the preferred order lacks. Looking up the other eight
            // again changes nothing, as they have just missed.
            for (u32 index = 0; !usesOwnClassOnly && index < ANIM_CLASSES; ++index)
                if (const u16 rangeNumber = findInClass(index)) return rangeNumber;
        }
    }
    return MISSING;
}

// A non-null result holds one reference. Null takes none, so the caller can simply ask again
// later.
CAvAnimData * AvAnimDataGet(HModel model, bool hasIdleHabits) {
    constexpr u32 CACHE_MS = 60000;
    const u32 now = TimeGetMs();
    char16_t file[260];
    if (!model || !ModelIsLoaded(model)) return nullptr;
    ModelGetFileName(model, ArrayLength(file), file);
    CAvAnimData * cached = nullptr;
    for (CAvAnimData * data : s_cache) {
        // The entry for this file is kept even if its time is over. Others go once unused for more
        // than a minute; as there is no timer, they stay until a call of this function. The
        // unsigned subtraction gives the right age even when the clock wraps: 0x100 - 0xFFFFFF00 =
        // 0x200, or 512 ms.
        if (!StrCmpI(data->file, file))
            cached = data;
        else if (!data->refCount && now - data->releaseTime > CACHE_MS)
            delete data;
    }
    // hasIdleHabits counts only here; a later call for the same file gets the entry as it is.
    if (!cached) s_cache.LinkTail(cached = new CAvAnimData(model, file, hasIdleHabits));
    ++cached->refCount;
    return cached;
}

void AvAnimDataRelease(CAvAnimData * data) {
    // At 0 references the entry stays in the cache for reuse. VERIFY keeps a surplus release from
    // wrapping the unsigned count.
    if (data && VERIFY(data->refCount) && !--data->refCount) data->releaseTime = TimeGetMs();
}
// Ignores refCount, so pointers still held elsewhere dangle afterwards. The loop ends because
// deleting an entry also takes it out of the list.
void AvAnimDataShutdown() {
    while (CAvAnimData * data = s_cache.Head()) delete data;
}

// --- Queries ------------------------------------------------------------------------------------------

AvSequence AvAnimDataResolve(CAvAnimData * data, AvAnimClass animClass, u32 animation) {
    // ANIM_NONE equals ANIMATIONS, so it would index past rangeNumbers and fails this check.
    if (!data || !VERIFY(animation < ANIMATIONS && animClass < ANIM_CLASSES)) return {};
    u16 & rangeNumber = data->rangeNumbers[animation][animClass];
    if (rangeNumber == CAvAnimData::UNKNOWN)
        rangeNumber = data->ResolveRangeNumber(animClass, AvAnimationGet(animation));
    if (rangeNumber == CAvAnimData::MISSING) return {};
    const CAvAnimData::SequenceRange & range = data->ranges[rangeNumber - 1u];
    // The cache holds the range and not the variant, so repeated calls can give different
    // sequences. With first 12 and count 3, a random 7 gives 7 % 3 = 1 and index 13.
    const u32 variant = range.count > 1 ? RandomUnsigned() % range.count : 0;
    return {range.id, static_cast<i32>(range.first + variant)};
}

// Stricter than AvAnimDataResolve: it tries no fallback ids and takes the first variant instead of
// a random one. animClass indexes CLASS_ORDER directly and must be below ANIM_CLASSES.
AvSequence AvAnimDataFindSkill(const CAvAnimData * data, AvAnimClass animClass, u32 baseId) {
    if (!data || !baseId) return {};
    const u8 * const order = CLASS_ORDER[animClass];
    // The three best classes, then unarmed as the last resort. For the unarmed class itself this
    // is 0, 1, 9, 0, where the last lookup merely misses again.
    for (const u32 index : {u32{order[0]}, u32{order[1]}, u32{order[2]}, u32{ANIM_CLASS_UNARMED}})
        if (const u16 rangeNumber = data->FindRangeNumber(AvSeqKey(baseId, CLASS_LETTERS[index])))
            return {data->ranges[rangeNumber - 1u].id,
                    static_cast<i32>(data->ranges[rangeNumber - 1u].first)};
    return {};
}

bool AvAnimDataHasAttachKey(const CAvAnimData * data, u32 key) {
    return data && std::binary_search(data->attachKeys.begin(), data->attachKeys.end(), key);
}
// The test for an empty list also keeps the modulo from dividing by zero.
u32 AvAnimDataPickIdleHabit(const CAvAnimData * data) {
    return data && !data->idleHabits.IsEmpty() ? data->idleHabits[RandomUnsigned() % data->idleHabits.Count()]
                                               : SEQ_NONE;
}
