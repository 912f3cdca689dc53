// Finds the sequences of models, and fallbacks for those that a model lacks.
#include "base/rtl/random.h"
#include "qv/agentview/avview.h"
#include <algorithm>
#include <limits>

static constexpr struct {
    u32 sequence;
    u32 fallbacks[SEQ_FALLBACKS];
    bool hasWeaponVariants;  // its variants for weapons fall back to SHARED_SEQUENCE
} FALLBACKS[] = {
    {0x337C96C1, {0x3712868A, SEQ_NONE}, true},    {0x34D2901F, {0x337C96C1, 0x3712868A}, true},
    {0x30213BC4, {0x3001EFF5, SEQ_NONE}, true},    {0x3001DCFE, {0x337C96C1, 0x3712868A}, true},
    {0x33E47BF0, {SEQ_NONE, SEQ_NONE}, false},     {0x3001EFF5, {0x338019B5, SEQ_NONE}, true},
    {0x37128598, {0x3712868A, 0x33E46F23}, false}, {0x33E46E31, {0x33E46F23, SEQ_NONE}, false},
    {0x370D234D, {0x33E48D3C, SEQ_NONE}, false},   {0x372F7BDC, {0x33E48DF5, SEQ_NONE}, false},
    {0x30022D0D, {0x3001CE8E, SEQ_NONE}, false},   {0x3001CE8E, {0x3001EFF5, SEQ_NONE}, true},
    {0x3011E7B1, {0x337C96C1, SEQ_NONE}, true},    {0x35B1C59C, {0x33E46F23, SEQ_NONE}, false},
    {0x365BD0E4, {0x365BEA51, 0x365BE353}, true},  {0x37136D6F, {0x371386DC, 0x365BEA51}, true},
    {0x372D0C35, {0x372D25A2, 0x365BEA51}, true},  {0x35A3BF31, {0x365BE353, 0x365BEA51}, true},
    {0x365BEA51, {0x37316AC3, 0x365BE353}, true},  {0x371386DC, {0x365BEA51, 0x365BE353}, true},
    {0x372D25A2, {0x365BEA51, 0x365BE353}, true},  {0x304ED229, {0x365BEA51, 0x365BE353}, true},
    {0x304FEF53, {0x365BEA51, 0x365BE353}, true},  {0x37316AC3, {0x365BEA51, 0x365BE353}, true},
    {0x300025FB, {0x33E46F23, SEQ_NONE}, false},   {0x33E48D3C, {0x33E46F23, SEQ_NONE}, false},
    {0x305EA15B, {0x30321B82, 0x3158BD67}, true},  {0x34249693, {0x35731EB7, 0x305009BE}, true},
    {0x30398267, {0x305009BE, 0x337C96C1}, true},  {0x3160244C, {0x30398267, 0x305009BE}, true},
    {0x305009BE, {0x3176ABA3, 0x337C96C1}, true},  {0x3176ABA3, {0x305009BE, 0x337C96C1}, true},
    {0x3869A0D8, {0x3712868A, SEQ_NONE}, false},   {0x37306E37, {0x305009BE, 0x337C96C1}, true},
    {0x30500FF1, {0x37306E37, 0x337C96C1}, true},  {0x35621277, {0x35731EB7, 0x305009BE}, true},
    {0x30321B82, {0x3158BD67, 0x3712868A}, true},  {0x3158BD67, {0x30321B82, 0x3712868A}, true},
    {0x36557AF2, {0x30321B82, 0x3158BD67}, true},  {0x3719E6E0, {0x30321B82, 0x33E46F23}, true},
    {0x300F0B66, {0x3712868A, SEQ_NONE}, false},   {0x3712868A, {0x33E46F23, SEQ_NONE}, false},
    {0x33D7112B, {0x300F0B66, 0x3712868A}, false}, {0x33E46F23, {0x3712868A, SEQ_NONE}, false},
    {0x370D243F, {0x33D7112B, SEQ_NONE}, false},   {0x372F7CCE, {0x370D243F, SEQ_NONE}, false},
    {0x338019B5, {SEQ_NONE, SEQ_NONE}, false},     {0x36FF1A97, {0x304FEF10, 0x33E46F23}, true},
    {0x304FEF10, {0x36FF1A97, 0x33E46F23}, true},  {0x33E48DF5, {0x33E48D3C, 0x33E46F23}, false},
    {0x36738A6D, {0x338019B5, SEQ_NONE}, false},   {0x31B7057B, {0x300025FB, 0x33E46F23}, false},
    {0x33BBD495, {0x300F0B66, 0x305009BE}, true},  {0x337428C9, {0x365BE353, SEQ_NONE}, true},
    {0x3712C1C2, {0x365BE353, SEQ_NONE}, true},    {0x372C6088, {0x365BE353, SEQ_NONE}, true},
    {0x365BE353, {0x365BEA51, 0x337428C9}, true},
};

u32 AvSeqFallback(u32 sequence, u32 attempt) {
    if (!attempt) return sequence;
    if (!VERIFY(attempt <= SEQ_FALLBACKS)) return SEQ_NONE;
    for (const auto & row : FALLBACKS)
        if (row.sequence == sequence) return row.fallbacks[attempt - 1];
    return SEQ_NONE;
}

// Sequence keys contain the letter of a weapon class. All of them fall back to one sequence that every body may have.
void AvSeqInit() {
    constexpr u32 SHARED_SEQUENCE = 0x9F04883F, BASE_KEY_OFFSET = 0x20000061;
    constexpr char WEAPON_LETTERS[] = "bhwsutpd";
    TArray<ModelSeqFallback> table;
    for (const auto & row : FALLBACKS) {
        if (!row.hasWeaponVariants) continue;
        for (const char letter : WEAPON_LETTERS)  // The terminating null stands for "no weapon".
            table.Add(
                {letter ? AvSeqKey(row.sequence, letter) : row.sequence * AV_SEQ_LETTERS - BASE_KEY_OFFSET,
                 SHARED_SEQUENCE});
    }
    ModelSeqSetFallbackTable(table.Count(), table.Data());
}

i32 AvSeqPickIndex(HModel model, u32 sequence, u32 variant) {
    u32 count, first;
    if (!model || !ModelSeqGetRange(model, sequence, &count, &first) || !count) return SEQ_INDEX_UNDEFINED;
    const u32 offset = count == 1 ? 0 : (variant ? variant - 1 : RandomUnsigned()) % count;
    return static_cast<i32>(first + offset);
}

f32 AvSeqGetDuration(HModel model, i32 index) {
    return index == SEQ_INDEX_UNDEFINED ? 1 : ModelSeqGetInfo(model, static_cast<u32>(index)).seconds;
}

f32 AvSeqGetEventTime(HModel model, i32 index, AvEventKey event) {
    constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
    if (!model || index == SEQ_INDEX_UNDEFINED) return NEVER;
    u32 count;
    const ModelSeqEvent * const events = ModelSeqGetEvents(model, static_cast<u32>(index), &count);
    const ModelSeqEvent * const foundEvent = std::find_if(
        events, events + count, [=](const ModelSeqEvent & candidate) { return candidate.key == event; });
    return foundEvent == events + count ? NEVER : foundEvent->time;
}
