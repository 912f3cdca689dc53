// Tabards: a background, a pattern and an emblem, each in a colour chosen by the guild. All layers are drawn in red,
// then recoloured with the same adjustments as in the colour pickers.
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

constexpr Coord2u HIGH_RESOLUTION_SIZE = {256, 128}, LOW_RESOLUTION_SIZE = {128, 64};
constexpr u32 ALPHA_MASK = 0xFF000000, RGB_MASK = 0xFFFFFF, CHANNEL_MASK = 0xFF, CHANNEL_BITS = 8,
              ALPHA_SHIFT = 24;

// --- Patterns -----------------------------------------------------------------------------------------

// 1 at whole numbers, -1 halfway between them.
static f32 TriangleWave(f32 x) { return std::fabs(x - std::floor(x) - 0.5f) * 4 - 1; }

enum Pattern : u32 {
    PALES,  // vertical stripes
    BARS,   // horizontal stripes
    BENDS,  // diagonal stripes
    CHEVRONS,
    CHECKS,
    LOZENGES,
    RAYS,
    NESTED_BORDERS,
    WAVES,
};

// Distance from the edge of the pattern, in widths of the tabard; above 0 inside. x: 0 to 1 from the left, y: 0 to 2
// from the top. fineness: 0 to 7.
static f32 PatternDepth(u32 pattern, u32 fineness, f32 x, f32 y) {
    // The divisors scale each wave to a slope of about 1, so that it is a distance.
    const f32 bandCount = static_cast<f32>(fineness) + 1, centerX = x - 0.5f;
    switch (pattern) {
    case PALES: return TriangleWave(x * bandCount) / (4 * bandCount);
    case BARS: return TriangleWave(y * bandCount) / (4 * bandCount);
    case BENDS: return TriangleWave((x + y) * bandCount * 0.5f) / (2.8f * bandCount);
    case CHEVRONS:
        return TriangleWave((y - std::fabs(centerX)) * bandCount * 0.5f + 0.25f) / (2.8f * bandCount);
    case CHECKS: {
        const f32 columns = TriangleWave(x * bandCount), rows = TriangleWave(y * bandCount);
        return (columns * rows > 0 ? 1.0f : -1.0f) * std::min(std::fabs(columns), std::fabs(rows)) /
               (4 * bandCount);
    }
    case LOZENGES:
        return (TriangleWave(x * bandCount) + TriangleWave(y * bandCount * 0.5f)) / (6 * bandCount);
    case RAYS: {
        const f32 radius = std::hypot(centerX, y - 1), revolutions = std::atan2(centerX, y - 1) / 6.2831853f;
        return TriangleWave(revolutions * (bandCount + 2)) * radius / (bandCount + 2);
    }
    case NESTED_BORDERS: {
        const f32 edgeDistance = std::min({x, 1 - x, y, 2 - y});
        return TriangleWave(edgeDistance * bandCount + 0.5f * (bandCount < 2)) / (4 * bandCount);
    }
    case WAVES:
    default:
        return TriangleWave(y * bandCount * 0.5f + 0.12f * std::sin(x * 12.566371f)) / (2.2f * bandCount);
    }
}

// Opacity of the pattern at a position.
static f32 PatternCoverage(u32 pattern, u32 variant, f32 x, f32 y, f32 texelSize) {
    constexpr u32 FINENESS_MASK = 7, UPSIDE_DOWN = 8, LOWER_HALF_ONLY = 16;
    const bool isUpsideDown = variant & UPSIDE_DOWN, isLowerHalf = variant & LOWER_HALF_ONLY;
    f32 depth = PatternDepth(pattern, variant & FINENESS_MASK, x, isUpsideDown ? 2 - y : y);
    if (isUpsideDown && pattern != CHEVRONS) depth = -depth;
    if (isLowerHalf) depth = std::min(depth, y - 1);
    return std::clamp(depth / texelSize + 0.5f, 0.0f, 1.0f);
}

// --- Layers -------------------------------------------------------------------------------------------

// getColor(x, y) returns the ARGB colour at a position of the upright tabard.
template <class T>
static HGrTexture CreateLayer(Coord2u dims, T getColor) {
    const ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, dims, 1);
    u8 * texel = image[0];
    for (u32 v = 0; v < dims.y; ++v)
        for (u32 u = 0; u < dims.x; ++u, texel += sizeof(u32)) {
            const f32 tabardWidth = static_cast<f32>(dims.y);
            const u32 argb = getColor((static_cast<f32>(v) + 0.5f) / tabardWidth,
                                      (static_cast<f32>(dims.x - 1 - u) + 0.5f) / tabardWidth);
            std::memcpy(texel, &argb, sizeof(argb));
        }
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, dims, 1,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                               GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_FORCE_MIP_LEVELS);
}

static u32 ShadeColor(f32 brightness, u32 argb) {
    u32 scaled = argb & ALPHA_MASK;
    for (u32 shift = 0; shift < ALPHA_SHIFT; shift += CHANNEL_BITS)
        scaled |= static_cast<u32>(static_cast<f32>(argb >> shift & CHANNEL_MASK) * brightness) << shift;
    return scaled;
}
static f32 FabricBrightness(f32 x, f32 y) {  // threads and vertical folds
    return 0.9f + 0.04f * std::sin(x * 400) * std::sin(y * 400) + 0.06f * std::sin(x * 19 + std::sin(y * 2));
}

static void RecolorAndBlend(HGrTexture dest, HGrTexture layer, const GrColorAdjustment & adjustment,
                            Coord2u position = {0, 0}) {
    GrTextureAdjustColor(layer, adjustment);
    GrTextureBlt(dest, position, layer, GR_BLT_ALPHA_BLEND);
}

// packedColor comes from other players, and may be invalid.
static GrColorAdjustment GetGuildColor(u32 packedColor) {
    return ConstColorGuildGetAdjust(ConstColorGuildUnpack(packedColor & 0xFF));
}

void CpsPaintEmblem(HGrTexture texture, u32 teamColor, const GuildTabard * tabard, bool isHighResolution) {
    constexpr u32 RED = 0xFFD03028, GOLD = 0xFFD8B060;
    constexpr f32 HEM_WIDTH = 0.055f;
    const Coord2u dims = isHighResolution ? HIGH_RESOLUTION_SIZE : LOW_RESOLUTION_SIZE;
    const f32 texelSize = 1 / static_cast<f32>(dims.y);
    using Texture = HandleOwner<HGrTexture>;
    if (!VERIFY(texture)) return;

    const Texture field =
        CreateLayer(dims, [](f32 x, f32 y) { return ShadeColor(FabricBrightness(x, y), RED); });
    RecolorAndBlend(texture, field,
                    teamColor || !tabard ? ConstColorGetTeamShift(std::max(teamColor, 1u))
                                         : GetGuildColor(tabard->background));
    if (tabard) {
        const u32 pattern = tabard->pattern % GUILD_PATTERNS;
        const u32 variant = tabard->variant % GUILD_PATTERN_VARIANTS;
        const Texture patternLayer = CreateLayer(dims, [=](f32 x, f32 y) {
            const f32 coverage = PatternCoverage(pattern, variant, x, y, texelSize);
            const u32 alpha = static_cast<u32>(coverage * 255);
            return (ShadeColor(FabricBrightness(x, y), RED) & RGB_MASK) | alpha << ALPHA_SHIFT;
        });
        RecolorAndBlend(texture, patternLayer, GetGuildColor(tabard->patternColor));

        const FilePath path(ConstGuildGetEmblem(tabard->emblem));
        const Texture emblem =
            GrTextureCreateFromFile(path, GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_NO_DETAIL_REDUCTION);
        if (!isHighResolution) GrTextureRemoveLevel(emblem, false);
        RecolorAndBlend(texture, emblem, GetGuildColor(tabard->emblemColor),
                        {dims.x * 3 / 8, 0});  // above the centre
    }
    const Texture hem = CreateLayer(dims, [=](f32 x, f32 y) {
        const f32 depth = HEM_WIDTH - std::min({x, 1 - x, 2 - y});
        const f32 coverage = std::clamp(depth / texelSize + 0.5f, 0.0f, 1.0f);
        const u32 alpha = static_cast<u32>(coverage * 255);
        // x and y are swapped: the threads of the hem run across those of the cloth.
        return (ShadeColor(FabricBrightness(y, x), GOLD) & RGB_MASK) | alpha << ALPHA_SHIFT;
    });
    RecolorAndBlend(texture, hem, {});
}

HGrTexture CpsCreateEmblemTexture(bool isHighResolution) {
    return GrTextureCreateBlank(GR_FORMAT_ARGB8888,
                                isHighResolution ? HIGH_RESOLUTION_SIZE : LOW_RESOLUTION_SIZE, 0,
                                GR_TEXTURE_NO_DETAIL_REDUCTION);
}

// --- Shared textures of capes -------------------------------------------------------------------------

struct TabardKey {
    GuildTabard guildTabard;
    bool isGuild;
    u32 teamColor;
    CpsDetail detail;
    bool operator==(const TabardKey & other) const {
        return isGuild == other.isGuild && teamColor == other.teamColor && detail == other.detail &&
               !std::memcmp(&guildTabard, &other.guildTabard, sizeof(guildTabard));
    }
};
static CpsTextureCache<TabardKey, 16> s_tabards;

HGrTexture CpsGetTabardTexture(const GuildTabard * tabard, u32 teamColor, CpsDetail detail) {
    const TabardKey key = {tabard ? *tabard : GuildTabard{}, tabard != nullptr, teamColor, detail};
    if (const HGrTexture cached = s_tabards.Find(key)) return cached;
    const bool isHighResolution = detail == CPS_DETAIL_FULL;
    const HGrTexture texture = CpsCreateEmblemTexture(isHighResolution);
    CpsPaintEmblem(texture, teamColor, tabard, isHighResolution);
    s_tabards.Add(key, texture);
    return texture;
}

void CpsReleaseTabards() { s_tabards.Release(); }
