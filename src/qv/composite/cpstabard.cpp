// Tabards: a field, a pattern and an emblem, each in a colour of the guild's. All are painted in red and turned to
// their colours by the adjustments that the pickers show too.
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include <algorithm>
#include <cmath>
#include <cstring>

constexpr Coord2u FINE = {256, 128}, COARSE = {128, 64};

// --- Patterns -----------------------------------------------------------------------------------------

// Waves of 1 at whole numbers and -1 between them, with straight flanks.
static f32 Saw(f32 x) { return std::fabs(x - std::floor(x) - 0.5f) * 4 - 1; }

// How far a place lies inside the pattern, in units of the tabard's width. x: 0 to 1 from the left, y: 0 to 2 from
// the top. The low three bits of a variant say how fine it is.
static f32 PatternDepth(u32 pattern, u32 size, f32 x, f32 y) {
    const f32 count = static_cast<f32>(size) + 1, middle = x - 0.5f;
    switch (pattern) {
    case 0: return Saw(x * count) / (4 * count);                                          // pales
    case 1: return Saw(y * count) / (4 * count);                                          // bars
    case 2: return Saw((x + y) * count * 0.5f) / (2.8f * count);                          // bends
    case 3: return Saw((y - std::fabs(middle)) * count * 0.5f + 0.25f) / (2.8f * count);  // chevrons
    case 4: {                                                                             // checks
        const f32 across = Saw(x * count), down = Saw(y * count);
        return (across * down > 0 ? 1.0f : -1.0f) * std::min(std::fabs(across), std::fabs(down)) /
               (4 * count);
    }
    case 5: return (Saw(x * count) + Saw(y * count * 0.5f)) / (6 * count);  // lozenges
    case 6: {                                                               // rays
        const f32 far = std::hypot(middle, y - 1), turn = std::atan2(middle, y - 1) / 6.2831853f;
        return Saw(turn * (count + 2)) * far / (count + 2);
    }
    case 7: {  // borders, one in the other
        const f32 edge = std::min({x, 1 - x, y, 2 - y});
        return Saw(edge * count + 0.5f * (count < 2)) / (4 * count);
    }
    default: return Saw(y * count * 0.5f + 0.12f * std::sin(x * 12.566371f)) / (2.2f * count);  // waves
    }
}

// The next two bits: upside down, and on the lower half alone.
static f32 PatternShare(u32 pattern, u32 variant, f32 x, f32 y, f32 texel) {
    const bool isTurned = variant & 8, isHalf = variant & 16;
    f32 depth = PatternDepth(pattern, variant & 7, x, isTurned ? 2 - y : y);
    if (isTurned && pattern != 3) depth = -depth;
    if (isHalf) depth = std::min(depth, y - 1);
    return std::clamp(depth / texel + 0.5f, 0.0f, 1.0f);
}

// --- Layers -------------------------------------------------------------------------------------------

// paint(x, y) gives ARGB for a place of the upright tabard.
template <class T>
static HGrTexture Layer(Coord2u dims, T paint) {
    const ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
    u8 * texel = image[0];
    for (u32 v = 0; v < dims.y; ++v)
        for (u32 u = 0; u < dims.x; ++u, texel += sizeof(u32)) {
            const f32 side = static_cast<f32>(dims.y);
            const u32 argb =
                paint((static_cast<f32>(v) + 0.5f) / side, (static_cast<f32>(dims.x - 1 - u) + 0.5f) / side);
            std::memcpy(texel, &argb, sizeof(argb));
        }
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, dims, 1,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                               GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_FORCE_MIP_LEVELS);
}

static u32 Gray(f32 share, u32 argb) {  // darkens
    u32 out = argb & 0xFF000000;
    for (u32 shift = 0; shift < 24; shift += 8)
        out |= static_cast<u32>(static_cast<f32>(argb >> shift & 0xFF) * share) << shift;
    return out;
}
static f32 Weave(f32 x, f32 y) {  // threads, and folds that run down
    return 0.9f + 0.04f * std::sin(x * 400) * std::sin(y * 400) + 0.06f * std::sin(x * 19 + std::sin(y * 2));
}

static void Lay(HGrTexture dest, HGrTexture layer, const GrColorAdjustment & color, Coord2u at = {0, 0}) {
    GrTextureAdjustColor(layer, color);
    GrTextureBlt(dest, at, layer, GR_BLT_ALPHA_BLEND);
}

static GrColorAdjustment GuildShift(u32 packed) {  // words come from other players
    return ConstColorGuildGetAdjust(ConstColorGuildUnpack(packed & 0xFF));
}

void CpsPaintEmblem(HGrTexture texture, bool isFine, u32 teamColor, const GuildTabard * tabard) {
    constexpr u32 RED = 0xFFD03028, GOLD = 0xFFD8B060;
    constexpr f32 HEM = 0.055f;
    const Coord2u dims = isFine ? FINE : COARSE;
    const f32 texel = 1 / static_cast<f32>(dims.y);
    using Texture = HandleOwner<HGrTexture>;
    if (!VERIFY(texture)) return;

    const Texture field = Layer(dims, [](f32 x, f32 y) { return Gray(Weave(x, y), RED); });
    Lay(texture, field,
        teamColor || !tabard ? ConstColorGetTeamShift(std::max(teamColor, 1u))
                             : GuildShift(tabard->background));
    if (tabard) {
        const u32 pattern = tabard->pattern % GUILD_PATTERNS;
        const u32 variant = tabard->variant % GUILD_PATTERN_VARIANTS;
        const Texture figure = Layer(dims, [=](f32 x, f32 y) {
            const f32 share = PatternShare(pattern, variant, x, y, texel);
            return (Gray(Weave(x, y), RED) & 0xFFFFFF) | static_cast<u32>(share * 255) << 24;
        });
        Lay(texture, figure, GuildShift(tabard->patternColor));

        const FilePath path(ConstGuildGetEmblem(tabard->emblem));
        const Texture emblem =
            GrTextureCreateFromFile(path, GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_NO_DETAIL_REDUCTION);
        if (!isFine) GrTextureRemoveLevel(emblem, false);
        Lay(texture, emblem, GuildShift(tabard->emblemColor), {dims.x * 3 / 8, 0});  // above the middle
    }
    const Texture hem = Layer(dims, [=](f32 x, f32 y) {
        const f32 inside = HEM - std::min({x, 1 - x, 2 - y});
        const f32 share = std::clamp(inside / texel + 0.5f, 0.0f, 1.0f);
        return (Gray(Weave(y, x), GOLD) & 0xFFFFFF) | static_cast<u32>(share * 255) << 24;
    });
    Lay(texture, hem, {});
}

HGrTexture CpsCreateEmblemTexture(bool isFine) {
    return GrTextureCreateBlank(GR_FORMAT_ARGB8888, isFine ? FINE : COARSE, 0,
                                GR_TEXTURE_NO_DETAIL_REDUCTION);
}

// --- Of capes: members of a guild come together -------------------------------------------------------

struct Tabard {
    GuildTabard words;
    bool isGuild;
    u32 teamColor;
    bool operator==(const Tabard & other) const {
        return isGuild == other.isGuild && teamColor == other.teamColor &&
               !std::memcmp(&words, &other.words, sizeof(words));
    }
};
static CpsShared<Tabard, 16> s_tabards;

HGrTexture CpsTabardTexture(const GuildTabard * words, u32 teamColor) {
    const Tabard tabard = {words ? *words : GuildTabard{}, words != nullptr, teamColor};
    if (const HGrTexture known = s_tabards.Find(tabard)) return known;
    const HGrTexture texture = CpsCreateEmblemTexture(true);
    CpsPaintEmblem(texture, true, teamColor, words);
    s_tabards.Keep(tabard, texture);
    return texture;
}

void CpsReleaseTabards() { s_tabards.Release(); }
