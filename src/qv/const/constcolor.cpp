#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include <algorithm>
#include <cmath>

static constexpr f32 DEGREE = 3.14159265f / 180;

// --- teams ---

static constexpr struct {
    GrColorAdjustment shift;
    u32 color;
    u32 light;
} TEAMS[TEAM_COUNT] = {
    {{.hue = 220 * DEGREE}, 0xFF3B6CE0, 0xFFA9C2FF},                                     // blue
    {{}, 0xFFD83A32, 0xFFFFAFA8},                                                        // red
    {{.hue = 48 * DEGREE}, 0xFFE2C02E, 0xFFFFEFA0},                                      // yellow
    {{.hue = 120 * DEGREE, .saturation = 0.8f, .value = 0.8f}, 0xFF3FA83C, 0xFFB0EFA8},  // green
    {{.hue = 280 * DEGREE, .saturation = 0.8f}, 0xFF9A4FD0, 0xFFDDB8FF},                 // violet
    {{.hue = 180 * DEGREE, .saturation = 0.8f, .value = 0.9f}, 0xFF37AEB0, 0xFFA8F0EE},  // teal
    {{.saturation = 0, .value = 0.8f}, 0xFFB0B0B0, 0xFFE2E2E2},                          // grey
};

static const auto & GetTeam(u32 team) { return TEAMS[VERIFY(team) ? std::min(team, TEAM_COUNT) - 1 : 0]; }

const GrColorAdjustment & ConstColorGetTeamShift(u32 team) { return GetTeam(team).shift; }
u32 ConstColorGetTeamColor(u32 team) { return GetTeam(team).color; }
u32 ConstColorGetTeamColorLight(u32 team) { return GetTeam(team).light; }

// --- guilds ---

GrColorAdjustment ConstColorGuildGetAdjust(const GuildColor & color) {
    static constexpr struct {
        f32 minBrightness;
        f32 maxBrightness;
        f32 hue;
        f32 saturation;
    } ROWS[COLOR_COUNT_GUILD] = {
        {-0.55f, 0.25f, 0, 1},      {-0.55f, 0.25f, 18, 1},     {-0.55f, 0.25f, 34, 1},
        {-0.55f, 0.25f, 48, 1},     {-0.55f, 0.25f, 75, 0.9f},  {-0.55f, 0.25f, 110, 0.8f},
        {-0.55f, 0.25f, 145, 0.8f}, {-0.55f, 0.25f, 175, 0.8f}, {-0.55f, 0.30f, 200, 0.9f},
        {-0.50f, 0.30f, 220, 1},    {-0.50f, 0.35f, 245, 1},    {-0.50f, 0.30f, 275, 0.9f},
        {-0.55f, 0.30f, 300, 0.9f}, {-0.55f, 0.30f, 330, 0.9f}, {-0.60f, 0.20f, 28, 0.45f},
        {-0.70f, 0.60f, 0, 0},  // from black to white
    };
    if (!VERIFY(color.color < COLOR_COUNT_GUILD && color.brightness < COLOR_COUNT_GUILD_BRIGHTNESS))
        return {};
    const auto & row = ROWS[color.color];
    const f32 fraction = static_cast<f32>(color.brightness) / (COLOR_COUNT_GUILD_BRIGHTNESS - 1);
    return {.brightness = row.minBrightness + (row.maxBrightness - row.minBrightness) * fraction,
            .hue = row.hue * DEGREE,
            .saturation = row.saturation};
}

// --- items ---

static constexpr ConstItemColor ITEM_COLOR_ROWS[ITEM_COLORS] = {
    {TEXT_EMPTY, 0, 1, 1},
    {TextId{25400}, 0, 1, 1},          // undyed
    {TextId{25401}, 2, 1, 0.9f},       // madder
    {TextId{25402}, 32, 1, 1},         // amber
    {TextId{25403}, 118, 0.8f, 0.7f},  // moss
    {TextId{25404}, 178, 0.8f, 0.8f},  // teal
    {TextId{25405}, 218, 1, 0.9f},     // woad
    {TextId{25406}, 280, 0.8f, 0.8f},  // plum
    {TextId{25407}, 24, 0.6f, 0.55f},  // walnut
    {TextId{25408}, 0, 0, 0.75f},      // pewter
    {TextId{25409}, 0, 0, 1.35f},      // chalk
    {TextId{25410}, 0, 0, 0.3f},       // soot
    {TextId{25411}, 340, 0.6f, 1.2f},  // rose
    {TextId{25412}, 46, 0.9f, 1.2f},   // straw
};

const ConstItemColor & ConstItemColorGet(u32 color) { return ConstGetRow(ITEM_COLOR_ROWS, color); }

u32 ConstItemColorGetChoice(u32 index) {
    static constexpr u8 CHOICES[] = {9, 2, 3, 4, 5, 6, 7, 8};
    return index < ArrayLength(CHOICES) ? CHOICES[index] : 0;
}

bool ConstItemColorIsIdentity(u32 packed, u32 itemFlags) {
    return packed == (itemFlags & ITEM_DYEABLE ? 0 : ITEM_COLOR_NEUTRAL);
}

// Mixes up to four dyes. Hues are added as vectors, because the mean of 350 and 10 degrees is 0.
static GrColorAdjustment MixDyes(u32 packedDyes) {
    f32 hueX = 0, hueY = 0, saturation = 0, value = 0, dyeCount = 0;
    constexpr u32 DYE_BITS = 4, DYE_MASK = 15;
    for (; packedDyes; packedDyes >>= DYE_BITS) {
        const u32 color = packedDyes & DYE_MASK;
        if (!color || color >= ITEM_COLORS) continue;  // from a newer version of the game
        const ConstItemColor & row = ITEM_COLOR_ROWS[color];
        hueX += std::cos(row.hue * DEGREE) * row.saturation;
        hueY += std::sin(row.hue * DEGREE) * row.saturation;
        saturation += row.saturation;
        value += row.value;
        ++dyeCount;
    }
    if (!dyeCount) return {};
    return {.hue = hueX || hueY ? std::atan2(hueY, hueX) : 0,
            .saturation = saturation / dyeCount,
            .value = value / dyeCount};
}

GrColorAdjustment ConstItemColorGetShift(u32 packedColor, u32 itemFlags) {
    if (ConstItemColorIsIdentity(packedColor, itemFlags)) return {};
    if (itemFlags & ITEM_DYEABLE) return MixDyes(packedColor & 0xFFFF);
    constexpr u32 VALUE_SHIFT = 13, VALUE_MASK = 7, HUE_SHIFT = 8, SATURATION_SHIFT = 3, CHANNEL_MASK = 31;
    constexpr f32 DEGREES_PER_HUE = 11.25f, NEUTRAL = 7;  // NEUTRAL: value and saturation without a change
    const f32 value = static_cast<f32>(packedColor >> VALUE_SHIFT & VALUE_MASK),
              hue = static_cast<f32>(packedColor >> HUE_SHIFT & CHANNEL_MASK),
              saturation = static_cast<f32>(packedColor >> SATURATION_SHIFT & CHANNEL_MASK);
    return {
        .hue = hue * DEGREES_PER_HUE * DEGREE, .saturation = saturation / NEUTRAL, .value = value / NEUTRAL};
}

GrColorAdjustment ConstColorGetDyeShift(i8 hue, i8 saturation, i8 value) {
    constexpr i32 FULL_CIRCLE = 100;  // the unit of the hue is a hundredth of it
    constexpr f32 RADIANS_PER_HUE = 0.06283186f, PERCENT = 0.01f;
    const i8 positiveHue = static_cast<i8>(hue < 0 ? hue + FULL_CIRCLE : hue);
    return {.hue = static_cast<f32>(positiveHue) * RADIANS_PER_HUE,
            .saturation = 1 + static_cast<f32>(saturation) * PERCENT,
            .value = 1 + static_cast<f32>(value) * PERCENT};
}

// --- hair and skin ---

// Hair and skin colours never match, because a random character with both would look bald.
static constexpr u32 COLORS_PER_RACE = 8;
static constexpr ConstBodyColor HAIR_COLORS[CONST_RACES][COLORS_PER_RACE] = {
    {{0xFF2A1D14, true},
     {0xFF4A2F1B, true},
     {0xFF5E361C, true},
     {0xFFCF9A3E, true},
     {0xFFE6CC86, true},
     {0xFF8C3A1C, true},
     {0xFF8E8A84, false},
     {0xFFE8E4DA, false}},
    {{0xFF2A231E, true},
     {0xFF382B23, true},
     {0xFF3C2A20, true},
     {0xFF5A3A26, true},
     {0xFF6E2A20, true},
     {0xFF3A3F55, false},
     {0xFF7C7C80, false},
     {0xFFDEDEE2, false}},
    {{0xFF2B221D, true},
     {0xFF3B281E, true},
     {0xFF46281A, true},
     {0xFF552C18, true},
     {0xFFC08C34, true},
     {0xFFB0562A, false},
     {0xFF77706A, false},
     {0xFFD8D2C6, false}},
};
static constexpr ConstBodyColor SKIN_COLORS[CONST_RACES][COLORS_PER_RACE] = {
    {{0xFFF2D6C2, true},
     {0xFFE9C5AB, true},
     {0xFFDDB294, true},
     {0xFFCB9C7A, true},
     {0xFFB98563, true},
     {0xFFA06E4E, true},
     {0xFF84573C, true},
     {0xFFF7E6DC, false}},
    {{0xFFEFD3B4, true},
     {0xFFE5C49F, true},
     {0xFFD8B28A, true},
     {0xFFC79C72, true},
     {0xFFB3865E, true},
     {0xFF9A6F4B, true},
     {0xFF7E583A, true},
     {0xFFF4E2CC, false}},
    {{0xFFD0A078, true},
     {0xFFC29068, true},
     {0xFFB38059, true},
     {0xFFA4724D, true},
     {0xFF956542, true},
     {0xFF86593A, true},
     {0xFF774E34, true},
     {0xFFD8AA80, false}},
};

static ConstBodyColors GetColors(const ConstBodyColor (&rows)[CONST_RACES][COLORS_PER_RACE], u32 race) {
    return {rows[race < CONST_RACES ? race : 0], COLORS_PER_RACE};
}

ConstBodyColors ConstColorHairGetChoices(u32 race) { return GetColors(HAIR_COLORS, race); }
ConstBodyColors ConstColorSkinGetChoices(u32 race) { return GetColors(SKIN_COLORS, race); }
