/*
 * Loads texture files without blocking the frame, by polling a list of pending files. Add puts a
 * file into the hash table and the pending list, then calls Load, which opens it, returns while it
 * is being read, and finally hands the decoded image to the GrStoredTexture. ProcessFrame repeats
 * Load for files that are still pending. A file and its data point to each other, so Destroy
 * clears the data's pointer, and the data's destructor destroys the file.
 */
#include "engine/gr/tex/grtexfile.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include <bit>

static constexpr u32 FRAMES_BETWEEN_ATTEMPTS = 10;
// Counts bytes of the files, and is compared before each one, so a large file can exceed it: after
// 60000 bytes, a file of 300000 is still decoded, and only then the loop ends.
static constexpr u32 DECODED_BYTES_PER_FRAME = 65536;
static constexpr u32 MIN_SIDE = 4;

static constexpr u32 MAX_FAILED_ATTEMPTS = 3;  // then a file is reported as missing

using Block = u8[8];
static constexpr Block TRANSPARENT = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
static constexpr Block GREY = {0x14, 0xA5, 0x14, 0xA5, 0x00, 0x00, 0x00, 0x00};

static bool (*s_isDownloading)();

void GrTextureRegisterDownloads(bool (*isDownloading)()) { s_isDownloading = isDownloading; }

// --- Texture data -----------------------------------------------------------------------------------

static u32 AddImpliedFlags(u32 flags) {
    // The order matters, because a flag added by one line is tested by the next. A cursor gets
    // NO_MIPS and therefore NO_DETAIL_REDUCTION; a modifiable texture gets BLIT_SOURCE and
    // therefore loses TRANSFER_DEVICE.
    flags &= ~GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (flags & (GR_TEXTURE_CURSOR | DDI_TEXTURE_RENDER_TARGET)) flags |= GR_TEXTURE_NO_MIPS;
    if (flags & GR_TEXTURE_NO_MIPS) flags |= GR_TEXTURE_NO_DETAIL_REDUCTION;
    if (flags & GR_TEXTURE_ENABLE_MODIFICATION) flags |= GR_TEXTURE_BLIT_SOURCE;
    // To modify or copy pixels, they must stay in memory.
    if (flags & GR_TEXTURE_BLIT_SOURCE) flags &= ~DDI_TEXTURE_TRANSFER_DEVICE;
    return flags;
}

GrStoredTexture::GrStoredTexture(u32 flags) : m_flags(AddImpliedFlags(flags)) {}

void GrStoredTexture::MergeFlags(u32 flags) { m_flags = AddImpliedFlags(m_flags | flags); }

GrStoredTexture::~GrStoredTexture() {
    if (m_file) m_file->loader->Destroy(m_file);
}

const char16_t * GrStoredTexture::FindDimsProblem(Coord2u dims) {
    if (dims.x < MIN_SIDE || dims.y < MIN_SIDE) return u"dimensions too small";
    const bool isPow2 = std::has_single_bit(dims.x) && std::has_single_bit(dims.y);
    return isPow2 ? nullptr : u"dimensions not a power of two";
}

void GrStoredTexture::AddOwner(GrTexture * texture, GrTextureAccess access) {
    VERIFY(!m_ownerCount || m_flags & GR_TEXTURE_ENABLE_MODIFICATION);
    AddRef();
    ++m_ownerCount;
    if (access == GR_READ_ONLY && VERIFY(!m_readOnlyTexture)) m_readOnlyTexture = texture;
}

void GrStoredTexture::RemoveOwner(GrTexture * texture) {
    if (m_readOnlyTexture == texture) m_readOnlyTexture = nullptr;
    if (VERIFY(m_ownerCount)) --m_ownerCount;
    Release();
}

void GrStoredTexture::SetDescription(GrFormat format, Coord2u dims, u32 sourceLevels, u32 requestedLevels) {
    m_format = format;
    m_dims = dims;
    m_levels = m_flags & GR_TEXTURE_NO_MIPS ? 1 : ImgCalcLevelCount(dims);
    // A forced count also overrides GR_TEXTURE_NO_MIPS, but cannot exceed the full chain.
    if (requestedLevels && m_flags & GR_TEXTURE_FORCE_MIP_LEVELS)
        m_levels = std::min(requestedLevels, ImgCalcLevelCount(dims));
    constexpr u32 FILTERABLE_FORMAT_FLAGS = IMG_FMT_COLOR | IMG_FMT_ALPHA | IMG_FMT_PACKED_LUMINANCE;
    // Other formats cannot be filtered to make smaller levels, so they get no more than the source
    // has.
    if (!(ImgFmtClassify(format) & FILTERABLE_FORMAT_FLAGS)) m_levels = std::min(m_levels, sourceLevels);
}

void GrStoredTexture::ReleaseDeviceCopies() {
    if (std::exchange(m_areCopiesReleased, true)) return;
    DdiIdRelease(DDI_ID_TEXTURE, Id());
}

const u8 * GrStoredTexture::Placeholder() const { return m_flags & GR_TEXTURE_OPAQUE ? GREY : TRANSPARENT; }

void GrStoredTexture::FinishRead() {
    if (!m_ready && m_file && m_file->openFile) m_file->loader->Load(m_file, GR_WAIT_FOR_FILE);
}

// --- Files ------------------------------------------------------------------------------------------

u32 HashKey(const GrTextureFileKey & key) { return StrHash(key.name) ^ key.hasMips; }

bool HashKeyEqual(const GrTextureFileKey & a, const GrTextureFileKey & b) {
    return a.hasMips == b.hasMips && !StrCmpI(a.name, b.name);
}

static GrTextureFileKey MakeFileKey(const char16_t * name, u32 flags) {
    GrTextureFileKey key;
    StrCopy(key.name, name, ArrayLength(key.name));
    key.hasMips = !(flags & GR_TEXTURE_NO_MIPS);
    return key;
}

GrTextureLoader::~GrTextureLoader() {
    while (GrTextureFile * file = m_files.Head()) Destroy(file);
}

GrTextureFile * GrTextureLoader::Find(const char16_t * name, u32 flags) const {
    return m_files.Find(MakeFileKey(name, flags));
}

void GrTextureLoader::Add(GrStoredTexture * data, const char16_t * name, u32 flags) {
    auto * file = new GrTextureFile{.key = MakeFileKey(name, flags),
                                    .loader = this,
                                    .data = data,
                                    .lastAttempt = m_frame,
                                    .hashLink = {},
                                    .pendingLink = {}};
    m_files.Add(file);
    // Load ignores files that are not pending, so this has to come first, and data->m_file too,
    // since Load may already destroy the file.
    m_pending.LinkTail(file);
    data->m_file = file;
    Load(file, GR_NO_WAIT);
}

// Opens the file immediately, so that FinishRead can wait for the pixels.
void GrTextureLoader::Reload(GrTextureFile * file) {
    if (!file->openFile) file->openFile = FileOpen(file->key.name, FILE_OPEN_READ);
    m_pending.LinkTail(file);
}

void GrTextureLoader::StopSharing(GrTextureFile * file) {
    // A loaded file is only kept to be found again, so it can go at once. A pending one is still
    // needed by its data.
    if (!file->pendingLink.IsLinked())
        Destroy(file);
    else if (file->hashLink.IsLinked())
        m_files.Remove(file);  // loading continues
}

void GrTextureLoader::Destroy(GrTextureFile * file) {
    if (file->data->m_file == file) file->data->m_file = nullptr;
    if (file->hashLink.IsLinked()) m_files.Remove(file);
    // The task works on openFile, so it is finished before the handle is closed. Its pixels have
    // no other owner yet.
    if (file->decodeTask) MemFree(GrFileDecodeFinish(file->decodeTask).bits);
    HandleCloseSafe(file->openFile);
    delete file;
}

void GrTextureLoader::ReportProblem(GrTextureFile * file, const char16_t * problem) {
    char16_t name[MAX_PATH];
    FileRefGetName(file->key.name, name, ArrayLength(name));
    LogMsg(LOG_ERROR, "%S '%S' %S", m_kind, name, problem);
}

// The file is unusable: keeps the placeholder permanently.
void GrTextureLoader::Reject(GrTextureFile * file, const char16_t * problem) {
    ReportProblem(file, problem);
    file->data->m_hasContent = false;
    file->data->SetPlaceholder();
}

// The file is not in the archive yet. Reports it if nothing is being downloaded for some attempts, but keeps trying.
void GrTextureLoader::CountFailedAttempt(GrTextureFile * file) {
    if (file->failedAttempts == MAX_FAILED_ATTEMPTS) return;  // already reported
    if (!m_isDownloading) m_isDownloading = s_isDownloading && s_isDownloading();
    // Without a download, attempts at frames 0, 10 and 20 count 1, 2 and 3, and the third is
    // reported. A download seen at frame 20 would reset the count to 0 instead.
    file->failedAttempts = *m_isDownloading ? 0 : file->failedAttempts + 1;
    if (file->failedAttempts == MAX_FAILED_ATTEMPTS) ReportProblem(file, u"file not found");
}

// Starts decoding all files that have been read: if one image is needed, the others usually follow.
void GrTextureLoader::StartDecoding() {
    for (GrTextureFile * file : m_pending) {
        if (file->openFile && !file->decodeTask && FileIsLoaded(file->openFile))
            file->decodeTask = GrFileDecodeStart(file->openFile, m_decode);
    }
}

void GrTextureLoader::Load(GrTextureFile * file, GrFileWait wait, u32 * decodedBytes) {
    if (!file->pendingLink.IsLinked()) return;
    // SetFileImage may drop the last other reference to the data, whose destructor would destroy
    // the file while it is still used below.
    const GrRef keepAlive(file->data);
    if (!file->openFile) {
        file->openFile = FileOpen(file->key.name, FILE_OPEN_READ);
        if (!file->openFile) {
            // A file from the archive may still arrive, so it stays pending; one with an ordinary
            // name is given up at once.
            if (ExtractArchiveFileId(file->key.name)) return CountFailedAttempt(file);
            Reject(file, u"file not found");
            return Destroy(file);  // so that the next request tries to open the file again
        }
        m_pending.LinkTail(file);
    }
    if (!wait && !FileIsLoaded(file->openFile)) return;

    if (!file->decodeTask) StartDecoding();
    // When waiting, the file may still be unread, so that StartDecoding made no task; GrFileDecode
    // then does the work here. The exchange keeps Destroy from finishing a task twice.
    const GrFileImage image = file->decodeTask ? GrFileDecodeFinish(std::exchange(file->decodeTask, nullptr))
                                               : GrFileDecode(file->openFile, m_decode);
    const char16_t * problem = image.bits ? file->data->SetFileImage(image) : u"format unrecognized";
    if (decodedBytes) *decodedBytes += image.fileBytes;
    HandleClose(std::exchange(file->openFile, nullptr));
    file->pendingLink.Unlink();
    // Unlike a file that cannot be opened, this one is not destroyed, so later requests that find
    // it share the placeholder.
    if (problem) Reject(file, problem);
}

void GrTextureLoader::ProcessFrame() {
    ++m_frame;
    m_isDownloading.reset();
    u32 decodedBytes = 0;
    while (GrTextureFile * file = m_pending.Head()) {
        // Tried files move to the tail, so the first recent one ends the loop. The unsigned
        // difference stays right when m_frame wraps around.
        if (m_frame - file->lastAttempt < FRAMES_BETWEEN_ATTEMPTS || decodedBytes >= DECODED_BYTES_PER_FRAME)
            break;
        // Done before Load, which may destroy the file. If it stays pending, its difference is now
        // 0, so it is not tried twice in a frame.
        file->lastAttempt = m_frame;
        m_pending.LinkTail(file);
        Load(file, GR_NO_WAIT, &decodedBytes);
    }
}
