#include "engine/gr/tex/grtexcube.h"
#include "base/rtl/prop.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/tex/grtexcubeint.h"

static void DecodeFileImage(const void * data, u32 bytes, GrFileImage * image) {
    ImgCubeBits faces;
    GrImageDecodeCube(data, bytes, &faces, &image->format, &image->dims, &image->levels);
    image->bits = faces;
}

static GrTextureLoader & GetLoader() {
    static GrTextureLoader s_loader(u"Cube texture", DecodeFileImage);
    return s_loader;
}

void GrTextureCubeProcessFrame() { GetLoader().ProcessFrame(); }

GrTextureCubeData::~GrTextureCubeData() { MemFree(m_bits); }

// Devices create square faces from the width. A greater height would overflow their buffers.
static const char16_t * FindFaceProblem(Coord2u dims) {
    const char16_t * problem = GrStoredTexture::FindDimsProblem(dims);
    return problem || dims.x == dims.y ? problem : u"dimensions not square";
}

// Copies the six faces to a new block.
static ImgCubeBits CopyFaces(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 sourceLevels, u32 levels) {
    ImgCubeBits copy = ImgAllocCube(format, dims, levels);
    const u32 copiedLevels = std::min(levels, sourceLevels);
    for (u32 face = 0; copy && face < IMG_CUBE_FACES; ++face)
        ImgBlt({.bits = copy[face], .format = format}, {.bits = faces[face], .format = format}, dims,
               copiedLevels);
    return copy;
}

void GrTextureCubeData::SetBits(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 sourceLevels,
                                u32 requestedLevels, GrPixelOwnership ownership) {
    if (!VERIFY(!m_bits && faces)) {
        if (ownership == GR_TAKE_OWNERSHIP) MemFree(faces);
        return;
    }
    SetDescription(format, dims, sourceLevels, requestedLevels);
    if (ownership == GR_TAKE_OWNERSHIP && ImgValidateCube(faces, format, dims, IMG_ALL_LEVELS)) {
        m_bits = faces;
    } else {
        m_bits = CopyFaces(faces, format, dims, sourceLevels, m_levels);
        if (ownership == GR_TAKE_OWNERSHIP) MemFree(faces);
    }
    for (u32 face = 0; m_bits && sourceLevels < m_levels && face < IMG_CUBE_FACES; ++face)
        ImgMipGenerate(m_bits[face], format, dims, sourceLevels, m_levels);
    m_ready = true;
    ReleaseDeviceCopies();
}

const char16_t * GrTextureCubeData::SetFileImage(const GrFileImage & image) {
    const char16_t * problem = FindFaceProblem(image.dims);
    const auto faces = static_cast<ImgCubeBits>(image.bits);
    if (problem)
        MemFree(faces);
    else
        SetBits(faces, image.format, image.dims, image.levels, image.levels, GR_TAKE_OWNERSHIP);
    return problem;
}

void GrTextureCubeData::SetPlaceholder() {
    u8 block[8];
    MemCopy(block, Placeholder(), sizeof(block));
    u8 * levels[] = {block, nullptr};
    u8 ** faces[] = {levels, levels, levels, levels, levels, levels};
    SetBits(faces, GR_PLACEHOLDER_FORMAT, GR_PLACEHOLDER_DIMS, GR_PLACEHOLDER_LEVELS, IMG_ALL_LEVELS,
            GR_COPY_PIXELS);
}

void GrTextureCubeData::GetDescription(Coord2u * dims, u32 * levels, u32 * flags) {
    FinishRead();
    m_areCopiesReleased = false;
    *dims = m_bits ? m_dims : GR_PLACEHOLDER_DIMS;
    *levels = m_bits ? m_levels : GR_PLACEHOLDER_LEVELS;
    *flags = m_flags;
}

GrTextureData * GrTextureCubeData::Clone(u32) {
    VERIFY(!"cube textures are never modified");
    return nullptr;
}

const u8 * GrTextureCubeData::GetLevel(u32 face, u32 level) const {
    return m_bits && VERIFY(face < IMG_CUBE_FACES && level < m_levels) ? m_bits[face][level] : nullptr;
}

static HGrTextureCube MakeHandle(GrTexture * texture) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrTextureCube>(texture, GrTexture::ACCESS_KEY);
}

HGrTextureCube GrTextureCubeCreate(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 levels, u32 flags) {
    auto * data = new GrTextureCubeData(flags & ~GR_TEXTURE_ENABLE_MODIFICATION);
    const bool isValid =
        VERIFY(faces && format < GR_FORMATS && !(ImgFmtClassify(format) & IMG_FMT_PALETTED)) &&
        VERIFY(!FindFaceProblem(dims)) && VERIFY(levels) && VERIFY(!(flags & GR_TEXTURE_ENABLE_MODIFICATION));
    const bool ownsBits = flags & GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (isValid)
        data->SetBits(faces, format, dims, levels, levels, ownsBits ? GR_TAKE_OWNERSHIP : GR_COPY_PIXELS);
    else if (ownsBits)
        MemFree(faces);
    return MakeHandle(new GrTexture(data, GR_READ_ONLY));
}

HGrTextureCube GrTextureCubeCreateFromFile(const char16_t * filename, u32 flags) {
    constexpr u32 INVALID_FLAGS =
        GR_TEXTURE_CURSOR | GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION;
    if (!VERIFY(filename)) return nullptr;
    if (!VERIFY(!(flags & INVALID_FLAGS))) flags &= ~INVALID_FLAGS;
    GrTextureFile * file = GetLoader().Find(filename, flags);
    auto * data = file ? static_cast<GrTextureCubeData *>(file->data) : new GrTextureCubeData(flags);
    const GrRef keepAlive(data);
    if (file) data->MergeFlags(flags);
    GrTexture * texture =
        data->ReadOnlyTexture() ? data->ReadOnlyTexture() : new GrTexture(data, GR_READ_ONLY);
    HGrTextureCube handle = MakeHandle(texture);
    if (!file) GetLoader().Add(data, filename, flags);
    return handle;
}
