/*
 * Loads cube textures with their positions and picks one for a point in the map. CubeMapsImport
 * builds the layer sample by sample, and a failure destroys whatever was read so far. The layer
 * owns the textures: CubeMapsFind lends one out, while CubeMapsGet returns a duplicate that the
 * caller has to close.
 */
#include "engine/map/cubemap/cubemap.h"
#include "base/rtl/log.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtexcube.h"
#include <limits>

constexpr u32 SAMPLE_GLOBAL = 0x1;  // used for characters, regardless of their position

struct CubeMapSample {
    Coord3f position;
    u32 flags;
    HGrTextureCube texture;
};
struct CubeMapLayer {
    TArray<CubeMapSample> samples;
    HGrTextureCube fallback = nullptr;  // for maps without cube maps
};

CubeMapLayer * CubeMapsCreate() { return new CubeMapLayer; }

void CubeMapsDestroy(CubeMapLayer * cubeMaps) {
    if (!cubeMaps) return;
    for (const CubeMapSample & sample : cubeMaps->samples) HandleClose(sample.texture);
    HandleCloseSafe(cubeMaps->fallback);
    delete cubeMaps;
}

static HGrTextureCube CreateCubeTexture(MsReader image) {
    ImgCubeBits faces;
    GrFormat format;
    u32 levels;
    Coord2u dims;
    if (GrImageDecodeCube(image.Data(), image.RemainingBytes(), &faces, &format, &dims, &levels)) {
        const HGrTextureCube texture = GrTextureCubeCreate(faces, format, dims, levels);
        GrImageFreeCube(faces);
        return texture;
    }
    LogMsg(LOG_NOTICE, "Failed to load cubeMap sample cube texture data.");
    // An image that cannot be decoded does not make the import fail. The sample stays, with a
    // plain white cube.
    return GrTextureCubeCreateSolid(GR_WHITE);
}

static bool ImportSamples(MsReader data, CubeMapLayer * cubeMaps) {
    constexpr u32 MAGIC = 0x45425543, VERSION = 2, TAG_SAMPLES = 0;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION || !MsTagRead(&data, TAG_SAMPLES))
        return false;
    for (u32 remaining = data.Get<u16>(); remaining; --remaining) {
        CubeMapSample sample;
        const u32 imageBytes = data.Get<u32>();
        sample.position = data.Get<Coord3f>();
        sample.flags = data.Get<u32>();
        const MsReader image = data.TakeReader(imageBytes);
        // This check has to come before the sample is added. Its texture is not set yet, and
        // CubeMapsDestroy closes the texture of each sample in the array.
        if (!data.IsGood()) return false;
        sample.texture = CreateCubeTexture(image);
        cubeMaps->samples.Add(sample);
    }
    return MsTagRead(&data, MS_TAG_END);
}

CubeMapLayer * CubeMapsImport(MsReader data) {
    CubeMapLayer * cubeMaps = CubeMapsCreate();
    if (ImportSamples(data, cubeMaps)) return cubeMaps;
    CubeMapsDestroy(cubeMaps);
    return nullptr;
}

HGrTexture CubeMapsFind(CubeMapLayer * cubeMaps, const Coord3f & point) {
    constexpr u32 GREY = 0xFF808080;
    const CubeMapSample * nearest = nullptr;
    f32 minDistanceSq = std::numeric_limits<f32>::infinity();
    for (const CubeMapSample & sample : cubeMaps->samples) {
        const Coord3f offset = MathSub3(sample.position, point);
        const f32 distanceSq = MathDot3(offset, offset);
        // Of two samples at the same distance the first one wins. The negated comparison also
        // skips a distance that is NaN, which would otherwise become the minimum and block all
        // later samples.
        if (!(distanceSq < minDistanceSq)) continue;
        nearest = &sample;
        minDistanceSq = distanceSq;
    }
    if (nearest) return nearest->texture;
    // Created on the first search that finds no sample, then kept until the layer is destroyed.
    if (!cubeMaps->fallback) cubeMaps->fallback = GrTextureCubeCreateSolid(GREY);
    return cubeMaps->fallback;
}

HGrTexture CubeMapsGet(CubeMapLayer * cubeMaps, u32 selector) {
    constexpr u32 GLOBAL = 1;
    // Only selector 1 is supported, and only the first sample is considered: if it lacks the
    // global flag, later samples are not searched.
    if (!cubeMaps || selector != GLOBAL || cubeMaps->samples.IsEmpty()) return nullptr;
    const CubeMapSample & first = cubeMaps->samples[0];
    return first.flags & SAMPLE_GLOBAL ? HandleDuplicate<HGrTexture>(first.texture) : nullptr;
}
