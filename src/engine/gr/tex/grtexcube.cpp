#include "engine/gr/tex/grtexcube.h"
#include "base/rtl/prop.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/tex/grtexcubeint.h"

static void Decode(const void * data, u32 bytes, GrFilePicture * picture) {
    ImgCubeBits faces;
    GrImageDecodeCube(data, bytes, &faces, &picture->format, &picture->dims, &picture->levels);
    picture->bits = faces;
}

static GrTextureFiles & Files() {
    static GrTextureFiles s_files(u"Cube texture", Decode);
    return s_files;
}

void GrTextureCubeProcessFrame() { Files().ProcessFrame(); }

GrTextureCubeData::~GrTextureCubeData() { MemFree(m_bits); }

// A device makes its faces from the width alone, and would be given more rows than it has room for.
static const char16_t * FindFaceProblem(Coord2u dims) {
    const char16_t * problem = GrStoredTexture::FindDimsProblem(dims);
    return problem || dims.x == dims.y ? problem : u"dimensions not square";
}

// The six faces in a block of our own.
static ImgCubeBits CopyFaces(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 levelsGiven, u32 levels) {
    ImgCubeBits copy = ImgAllocCube(format, dims, levels);
    const u32 copied = std::min(levels, levelsGiven);
    for (u32 face = 0; copy && face < IMG_CUBE_FACES; ++face)
        ImgBlt({copy[face], nullptr, format, nullptr}, {faces[face], nullptr, format, nullptr}, dims, copied,
               0);
    return copy;
}

void GrTextureCubeData::SetBits(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 levelsGiven,
                                u32 levelsWanted, bool transfer) {
    if (!VERIFY(!m_bits && faces)) {
        if (transfer) MemFree(faces);
        return;
    }
    Describe(format, dims, levelsGiven, levelsWanted);
    if (transfer && ImgValidateCube(faces, format, dims, 0)) {
        m_bits = faces;
    } else {
        m_bits = CopyFaces(faces, format, dims, levelsGiven, m_levels);
        if (transfer) MemFree(faces);
    }
    for (u32 face = 0; m_bits && levelsGiven < m_levels && face < IMG_CUBE_FACES; ++face)
        ImgMipGenerate(m_bits[face], format, dims, nullptr, levelsGiven, m_levels);
    m_ready = true;
    MarkStale();
}

const char16_t * GrTextureCubeData::TakeFile(const GrFilePicture & picture) {
    const char16_t * problem = FindFaceProblem(picture.dims);
    const auto faces = static_cast<ImgCubeBits>(picture.bits);
    if (problem)
        MemFree(faces);
    else
        SetBits(faces, picture.format, picture.dims, picture.levels, picture.levels, true);
    return problem;
}

void GrTextureCubeData::TakePlaceholder() {
    u8 block[8];
    MemCopy(block, Placeholder(), sizeof(block));
    u8 * levels[] = {block, nullptr};
    u8 ** faces[] = {levels, levels, levels, levels, levels, levels};
    SetBits(faces, GR_PLACEHOLDER_FORMAT, GR_PLACEHOLDER_DIMS, 1, 0, false);
}

void GrTextureCubeData::GetDescription(Coord2u * dims, u32 * levels, u32 * flags) {
    FinishRead();
    m_stale = false;
    *dims = m_bits ? m_dims : GR_PLACEHOLDER_DIMS;
    *levels = m_bits ? m_levels : 1;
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
    const bool isSound =
        VERIFY(faces && format < GR_FORMATS && !(ImgFmtClassify(format) & IMG_FMT_PALETTED)) &&
        VERIFY(!FindFaceProblem(dims)) && VERIFY(levels) && VERIFY(!(flags & GR_TEXTURE_ENABLE_MODIFICATION));
    const bool isOurs = flags & GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (isSound)
        data->SetBits(faces, format, dims, levels, levels, isOurs);
    else if (isOurs)
        MemFree(faces);
    return MakeHandle(new GrTexture(data, true));
}

HGrTextureCube GrTextureCubeCreateFromFile(const char16_t * filename, u32 flags) {
    constexpr u32 REFUSED =
        GR_TEXTURE_CURSOR | GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION;
    if (!VERIFY(filename)) return nullptr;
    if (!VERIFY(!(flags & REFUSED))) flags &= ~REFUSED;
    GrTextureFile * file = Files().Find(filename, flags);
    auto * data = file ? static_cast<GrTextureCubeData *>(file->data) : new GrTextureCubeData(flags);
    const GrRef keep(data);
    if (file) data->MergeFlags(flags);
    GrTexture * texture = data->ReadOnlyTexture() ? data->ReadOnlyTexture() : new GrTexture(data, true);
    HGrTextureCube handle = MakeHandle(texture);
    if (!file) Files().Add(data, filename, flags);
    return handle;
}
