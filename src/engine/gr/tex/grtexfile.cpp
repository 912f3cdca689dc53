#include "engine/gr/tex/grtexfile.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include <bit>

static constexpr u32 FRAMES_BETWEEN_ATTEMPTS = 10;
static constexpr u32 DECODED_BYTES_PER_FRAME = 65536;
static constexpr u32 SMALLEST_SIDE = 4;

static constexpr u32 VAIN_ATTEMPTS = 3;  // until a file counts as missing

using Block = u8[8];
static constexpr Block TRANSPARENT = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
static constexpr Block GREY = {0x14, 0xA5, 0x14, 0xA5, 0x00, 0x00, 0x00, 0x00};

static bool (*s_isDownloading)();

void GrTextureRegisterDownloads(bool (*isDownloading)()) { s_isDownloading = isDownloading; }

// --- data -------------------------------------------------------------------------------------------

static u32 ImpliedFlags(u32 flags) {
    flags &= ~GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (flags & (GR_TEXTURE_CURSOR | DDI_TEXTURE_RENDER_TARGET)) flags |= GR_TEXTURE_NO_MIPS;
    if (flags & GR_TEXTURE_NO_MIPS) flags |= GR_TEXTURE_NO_DETAIL_REDUCTION;
    if (flags & GR_TEXTURE_ENABLE_MODIFICATION) flags |= GR_TEXTURE_BLIT_SOURCE;
    // What is changed or copied here cannot be left to the device alone.
    if (flags & GR_TEXTURE_BLIT_SOURCE) flags &= ~DDI_TEXTURE_TRANSFER_DEVICE;
    return flags;
}

GrStoredTexture::GrStoredTexture(u32 flags) : m_flags(ImpliedFlags(flags)) {}

void GrStoredTexture::MergeFlags(u32 flags) { m_flags = ImpliedFlags(m_flags | flags); }

GrStoredTexture::~GrStoredTexture() {
    if (m_file) m_file->files->Destroy(m_file);
}

const char16_t * GrStoredTexture::FindDimsProblem(Coord2u dims) {
    if (dims.x < SMALLEST_SIDE || dims.y < SMALLEST_SIDE) return u"dimensions too small";
    const bool isPow2 = std::has_single_bit(dims.x) && std::has_single_bit(dims.y);
    return isPow2 ? nullptr : u"dimensions not a power of two";
}

void GrStoredTexture::AddOwner(GrTexture * texture, bool readOnly) {
    VERIFY(!m_ownerCount || m_flags & GR_TEXTURE_ENABLE_MODIFICATION);
    AddRef();
    ++m_ownerCount;
    if (readOnly && VERIFY(!m_readOnlyTexture)) m_readOnlyTexture = texture;
}

void GrStoredTexture::RemoveOwner(GrTexture * texture) {
    if (m_readOnlyTexture == texture) m_readOnlyTexture = nullptr;
    if (VERIFY(m_ownerCount)) --m_ownerCount;
    Release();
}

void GrStoredTexture::Describe(GrFormat format, Coord2u dims, u32 levelsGiven, u32 levelsWanted) {
    m_format = format;
    m_dims = dims;
    m_levels = m_flags & GR_TEXTURE_NO_MIPS ? 1 : ImgCalcLevelCount(dims);
    if (levelsWanted && m_flags & GR_TEXTURE_FORCE_MIP_LEVELS)
        m_levels = std::min(levelsWanted, ImgCalcLevelCount(dims));
    constexpr u32 WITH_FILTER = IMG_FMT_COLOR | IMG_FMT_ALPHA | IMG_FMT_PACKED_LUMINANCE;
    if (!(ImgFmtClassify(format) & WITH_FILTER)) m_levels = std::min(m_levels, levelsGiven);
}

void GrStoredTexture::MarkStale() {
    if (std::exchange(m_stale, true)) return;
    DdiIdRelease(DDI_ID_TEXTURE, Id());
}

const u8 * GrStoredTexture::Placeholder() const { return m_flags & GR_TEXTURE_OPAQUE ? GREY : TRANSPARENT; }

void GrStoredTexture::FinishRead() {
    if (!m_ready && m_file && m_file->file) m_file->files->Load(m_file, true);
}

// --- files ------------------------------------------------------------------------------------------

u32 HashKey(const GrTextureFileKey & key) { return StrHash(key.name) ^ key.withMips; }

bool HashKeyEqual(const GrTextureFileKey & a, const GrTextureFileKey & b) {
    return a.withMips == b.withMips && !StrCmpI(a.name, b.name);
}

static GrTextureFileKey MakeKey(const char16_t * name, u32 flags) {
    GrTextureFileKey key;
    StrCopy(key.name, name, ArrayLength(key.name));
    key.withMips = !(flags & GR_TEXTURE_NO_MIPS);
    return key;
}

GrTextureFiles::~GrTextureFiles() {
    while (GrTextureFile * file = m_files.Head()) Destroy(file);
}

GrTextureFile * GrTextureFiles::Find(const char16_t * name, u32 flags) const {
    return m_files.Find(MakeKey(name, flags));
}

void GrTextureFiles::Add(GrStoredTexture * data, const char16_t * name, u32 flags) {
    auto * file = new GrTextureFile{MakeKey(name, flags), this, data, nullptr, m_frame, {}, {}};
    m_files.Add(file);
    m_pending.LinkTail(file);
    data->m_file = file;
    Load(file, false);
}

// It is opened at once: whoever needs the pixels in this frame can wait for them.
void GrTextureFiles::LoadAgain(GrTextureFile * file) {
    if (!file->file) file->file = FileOpen(file->key.name, FILE_OPEN_READ);
    m_pending.LinkTail(file);
}

void GrTextureFiles::Forget(GrTextureFile * file) {
    if (!file->pending.IsLinked())
        Destroy(file);
    else if (file->hash.IsLinked())
        m_files.Remove(file);  // its load still completes
}

void GrTextureFiles::Destroy(GrTextureFile * file) {
    if (file->data->m_file == file) file->data->m_file = nullptr;
    if (file->hash.IsLinked()) m_files.Remove(file);
    if (file->decoding) MemFree(GrFileDecodingTake(file->decoding).bits);
    HandleCloseSafe(file->file);
    delete file;
}

void GrTextureFiles::Report(GrTextureFile * file, const char16_t * problem) {
    char16_t name[MAX_PATH];
    FileRefGetName(file->key.name, name, ArrayLength(name));
    LogMsg(LOG_ERROR, "%S '%S' %S", m_kind, name, problem);
}

// It will never be shown.
void GrTextureFiles::Refuse(GrTextureFile * file, const char16_t * problem) {
    Report(file, problem);
    file->data->m_hasContent = false;
    file->data->TakePlaceholder();
}

// The archive lacks it. Once nothing is on its way any more, somebody should know; it is still looked for.
void GrTextureFiles::Await(GrTextureFile * file) {
    if (file->vainAttempts == VAIN_ATTEMPTS) return;  // the log names it
    if (!m_isDownloading) m_isDownloading = s_isDownloading && s_isDownloading();
    file->vainAttempts = *m_isDownloading ? 0 : file->vainAttempts + 1;
    if (file->vainAttempts == VAIN_ATTEMPTS) Report(file, u"file not found");
}

// Who needs one picture mostly needs the others next.
void GrTextureFiles::DecodeAhead() {
    for (GrTextureFile * file : m_pending) {
        if (file->file && !file->decoding && FileIsLoaded(file->file))
            file->decoding = GrFileDecodingStart(file->file, m_decode);
    }
}

void GrTextureFiles::Load(GrTextureFile * file, bool wait, u32 * decodedBytes) {
    if (!file->pending.IsLinked()) return;
    const GrRef keep(file->data);
    if (!file->file) {
        file->file = FileOpen(file->key.name, FILE_OPEN_READ);
        if (!file->file) {
            if (ExtractArchiveFileId(file->key.name)) return Await(file);
            Refuse(file, u"file not found");
            return Destroy(file);  // whoever asks again has another look
        }
        m_pending.LinkTail(file);
    }
    if (!wait && !FileIsLoaded(file->file)) return;

    if (!file->decoding) DecodeAhead();
    const GrFilePicture picture = file->decoding ? GrFileDecodingTake(std::exchange(file->decoding, nullptr))
                                                 : GrFileDecode(file->file, m_decode);
    const char16_t * problem = picture.bits ? file->data->TakeFile(picture) : u"format unrecognized";
    if (decodedBytes) *decodedBytes += picture.fileBytes;
    HandleClose(std::exchange(file->file, nullptr));
    file->pending.Unlink();
    if (problem) Refuse(file, problem);
}

void GrTextureFiles::ProcessFrame() {
    ++m_frame;
    m_isDownloading.reset();
    u32 decodedBytes = 0;
    while (GrTextureFile * file = m_pending.Head()) {
        if (m_frame - file->lastAttempt < FRAMES_BETWEEN_ATTEMPTS || decodedBytes >= DECODED_BYTES_PER_FRAME)
            break;
        file->lastAttempt = m_frame;
        m_pending.LinkTail(file);
        Load(file, false, &decodedBytes);
    }
}
