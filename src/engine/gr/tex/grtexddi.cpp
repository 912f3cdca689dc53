#include "engine/gr/tex/grtexddi.h"
#include "engine/gr/tex/grtex2dint.h"
#include "engine/gr/tex/grtexcubeint.h"

static GrTextureData * DataFromId(u32 texture) { return GrIdDerefId<GrTextureData>(texture); }

static GrTexture2dData * Data2dFromId(u32 texture) {
    GrTextureData * data = DataFromId(texture);
    return data && VERIFY(data->GetType() == DDI_TEXTURE_2D) ? static_cast<GrTexture2dData *>(data) : nullptr;
}

void DdiTextureDiscardBits(u32 texture) {
    if (GrTextureData * data = DataFromId(texture)) data->DiscardBits();
}

// Copies a mip level to the device's buffer. pixels null: copies the placeholder.
static void WriteLevel(const char * operation, GrStoredTexture * data, const u8 * pixels, Coord2u sourceDims,
                       u32 level, void * dest, GrFormat format, u32 pitch) {
    const u8 * const sourceLevels[] = {pixels ? pixels : data->Placeholder(), nullptr};
    u8 * const destLevels[] = {static_cast<u8 *>(dest), nullptr};
    const Coord2u dims = ImgCalcLevelDims(pixels ? sourceDims : GR_PLACEHOLDER_DIMS, level);
    const GrFormat sourceFormat = pixels ? data->GetFormat() : GR_PLACEHOLDER_FORMAT;
    const u32 passCount = ImgBlt({.bits = destLevels, .format = format, .pitches = &pitch},
                                 {.bits = sourceLevels, .format = sourceFormat}, dims);
    GrImageReportSlowBlt(operation, passCount, format, sourceFormat);
}

void DdiTextureBlt(u32 texture, void * dest, GrFormat format, u32 pitch, u32 level) {
    GrTexture2dData * data = Data2dFromId(texture);
    if (!data || !VERIFY(!data->IsRenderTarget())) return;
    const u8 * pixels = data->GetLevel(level);
    WriteLevel("DdiTextureBlt()", data, pixels, data->Dims(), level, dest, format, pitch);
}

void DdiTextureCubeBlt(u32 texture, u32 face, void * dest, GrFormat format, u32 pitch, u32 level) {
    GrTextureData * data = DataFromId(texture);
    if (!data || !VERIFY(data->GetType() == DDI_TEXTURE_CUBE)) return;
    auto * cube = static_cast<GrTextureCubeData *>(data);
    const u8 * pixels = cube->GetLevel(face, level);
    WriteLevel("DdiTextureCubeBlt()", cube, pixels, cube->Dims(), level, dest, format, pitch);
}

void DdiTextureBltRect(u32 texture, void * const * destLevels, GrFormat format, const Coord2u & destPos,
                       const Coord2u & destDims, const u32 * destPitches, const GrRectu & sourceRect,
                       u32 levels) {
    if (!DdiTextureIsValid(texture)) return;
    GrTexture2dData * data = Data2dFromId(texture);
    if (!data || !VERIFY(!data->IsRenderTarget())) return;
    data->EnsureBits(GR_NO_WAIT);
    if (!data->Bits()) return;
    ImgBltRect({.bits = reinterpret_cast<u8 * const *>(destLevels), .format = format, .pitches = destPitches},
               destPos, destDims, {.bits = data->Bits(), .format = data->GetFormat()}, sourceRect,
               data->Dims(), levels);
}

void DdiTextureGetDescription(u32 texture, Coord2u * dims, u32 * levels, u32 * flags) {
    *dims = GR_PLACEHOLDER_DIMS;
    *levels = GR_PLACEHOLDER_LEVELS;
    *flags = 0;
    if (GrTextureData * data = DataFromId(texture)) data->GetDescription(dims, levels, flags);
}

DdiTextureType DdiTextureGetType(u32 texture) {
    const GrTextureData * data = DataFromId(texture);
    return data ? data->GetType() : DDI_TEXTURE_2D;
}

bool DdiTextureIsValid(u32 texture) { return IdMgrGet(DDI_ID_TEXTURE, texture) != nullptr; }

void DdiTextureNoteVisible(u32 texture, bool isVisible) {
    if (GrTexture2dData * data = Data2dFromId(texture)) data->isVisible = isVisible;
}

// --- Formats ------------------------------------------------------------------------------------------

namespace {
// Substitutes for formats that a device does not support, the best first. canReplace: for which formats.
struct Candidate {
    GrFormat format;
    bool (*canReplace)(GrFormat format, u32 classes);
};
}  // namespace

static bool HasNoAlpha(GrFormat, u32 classes) { return !(classes & IMG_FMT_ALPHA); }

static constexpr Candidate CANDIDATES[] = {
    {GR_FORMAT_AL88, [](GrFormat, u32 classes) { return (classes & IMG_FMT_PACKED_LUMINANCE) != 0; }},
    {GR_FORMAT_ARGB8888, [](GrFormat format, u32) { return format == GR_FORMAT_RGB888; }},
    {GR_FORMAT_ARGB1555, [](GrFormat format, u32) { return format == GR_FORMAT_RGB555; }},
    {GR_FORMAT_DXT5, [](GrFormat format, u32) { return format == GR_FORMAT_DXTA; }},
    {GR_FORMAT_DXT3, [](GrFormat format, u32) { return format == GR_FORMAT_DXT1; }},
    {GR_FORMAT_RGB565, HasNoAlpha},
    {GR_FORMAT_RGB555, HasNoAlpha},
    {GR_FORMAT_ARGB1555,
     [](GrFormat format, u32 classes) {
         return !(classes & IMG_FMT_ALPHA_MULTIBIT) && format != GR_FORMAT_RGB555;
     }},
    {GR_FORMAT_ARGB4444, [](GrFormat, u32) { return true; }},
    {GR_FORMAT_RGB888, HasNoAlpha},
    {GR_FORMAT_XRGB8888,
     [](GrFormat format, u32 classes) { return HasNoAlpha(format, classes) && format != GR_FORMAT_RGB888; }},
    {GR_FORMAT_ARGB8888, [](GrFormat format, u32) { return format != GR_FORMAT_RGB888; }},
};

GrFormat GrTextureCandidateFormat(GrFormat format, u32 candidate) {
    // Candidates count from 1, the best one.
    const u32 formatClasses = ImgFmtClassify(format);
    if (formatClasses & IMG_FMT_VU) return GR_FORMATS;
    for (const Candidate & replacement : CANDIDATES)
        if (replacement.format != format && replacement.canReplace(format, formatClasses) && !--candidate)
            return replacement.format;
    return GR_FORMATS;
}

bool DdiTextureGetFormat(u32 texture, u32 candidate, GrFormat * format, u32 * bitsPerPixel) {
    GrTextureData * data = DataFromId(texture);
    const GrFormat ownFormat = data ? data->GetFormat() : GR_FORMATS;
    *format =
        ownFormat == GR_FORMATS || !candidate ? ownFormat : GrTextureCandidateFormat(ownFormat, candidate);
    *bitsPerPixel = *format == GR_FORMATS ? 0 : ImgFmtGetBitCount(*format);
    return *format != GR_FORMATS;
}
