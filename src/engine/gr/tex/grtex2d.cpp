/*
 * Keeps the pixels of 2-D textures in memory and implements the handle functions that create,
 * modify and query them. Pixels from callers, decoded files and the placeholder all pass through
 * SetBits, while blank textures only get a description. A modification first goes through
 * GetDataToModify, which splits off shared data, and is then applied or queued. MarkDirty collects
 * changed areas in one list for all textures, which FlushDirty reports to the devices. Pixels that
 * came from a file can be discarded; EnsureBits requests them again, and devices see the
 * placeholder's description meanwhile.
 */
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"
#include "engine/gr/tex/grtex2dint.h"

static constexpr u32 CURSOR_SIDE = 32;
static constexpr u32 RENDER_TARGET_FLAGS =
    DDI_TEXTURE_RENDER_TARGET | GR_TEXTURE_FORCE_MIP_LEVELS | GR_TEXTURE_NO_DETAIL_REDUCTION;

// The decoded block belongs to the receiver of the image: SetFileImage either frees it or hands it
// on to SetBits.
static void DecodeFileImage(const void * data, u32 bytes, GrFileImage * image) {
    ImgBits bits;
    GrImageDecode(data, bytes, &bits, IMG_NO_PALETTE, &image->format, &image->dims, &image->levels);
    image->bits = bits;
}

static GrTextureLoader & GetLoader() {
    static GrTextureLoader s_loader(u"Texture", DecodeFileImage);
    return s_loader;
}
static GrTexture2dData::DirtyTextures & GetDirtyTextures() {
    static GrTexture2dData::DirtyTextures s_dirty;
    return s_dirty;
}

// --- Pixels -------------------------------------------------------------------------------------------

GrTexture2dData::~GrTexture2dData() {
    while (GrTextureMod::QueueEntry * entry = m_mods.Tail()) delete entry->mod;
    MemFree(m_bits);
}

bool GrTexture2dData::AllocBits(u32 memFlags) {
    m_bits = ImgAlloc(m_format, m_dims, m_levels, IMG_NO_PALETTE, memFlags);
    return m_bits;
}

// Copies the levels that both sides have and generates the rest from them. With 1 source level and
// 6 in the texture, level 0 is copied and 1 to 5 are generated; with 8 source levels, only 6 are
// copied. If the allocation fails, m_bits stays null.
void GrTexture2dData::CopyBits(ImgBits source, u32 levels) {
    if (!AllocBits()) return;
    levels = std::min(levels, m_levels);
    ImgBlt({.bits = m_bits, .format = m_format}, {.bits = source, .format = m_format}, m_dims, levels);
    if (levels < m_levels) ImgMipGenerate(m_bits, m_format, m_dims, levels, m_levels);
}

static bool IsCursorOfWrongSize(u32 flags, Coord2u dims) {
    if (!(flags & GR_TEXTURE_CURSOR) || dims == Coord2u{CURSOR_SIDE, CURSOR_SIDE}) return false;
    LogMsg(LOG_ERROR, "Cursor dimensions must be %ux%u", CURSOR_SIDE, CURSOR_SIDE);
    return true;
}

// Whether the texture can take over the caller's block. It must have space for the levels to be generated.
static bool IsUsableBlock(ImgBits bits, GrFormat format, Coord2u dims, u32 sourceLevels, u32 levels) {
    // A block that validates with all levels has room for any that must be generated. A shorter
    // one will do only if the source already fills every level that the texture keeps.
    return ImgValidate(bits, format, dims, IMG_ALL_LEVELS) ||
           (sourceLevels >= levels && ImgValidate(bits, format, dims, sourceLevels));
}

// With GR_TAKE_OWNERSHIP the block is used up on every path: adopted, or freed after copying or
// rejection. The caller must not touch it afterwards. Existing pixels are never replaced, so
// m_bits must be null on entry.
void GrTexture2dData::SetBits(ImgBits bits, GrFormat format, Coord2u dims, u32 sourceLevels,
                              u32 requestedLevels, GrPixelOwnership ownership) {
    if (!VERIFY(!m_bits && bits) || IsCursorOfWrongSize(m_flags, dims)) {
        if (ownership == GR_TAKE_OWNERSHIP) MemFree(bits);
        return;
    }
    // Must come before the test of the block, which needs the final m_levels.
    SetDescription(format, dims, sourceLevels, requestedLevels);
    if (ownership == GR_TAKE_OWNERSHIP && IsUsableBlock(bits, format, dims, sourceLevels, m_levels)) {
        m_bits = bits;
        m_bits[m_levels] = nullptr;  // further levels of the block are uninitialised
        if (sourceLevels < m_levels) ImgMipGenerate(m_bits, format, dims, sourceLevels, m_levels);
    } else {
        CopyBits(bits, sourceLevels);
        if (ownership == GR_TAKE_OWNERSHIP) MemFree(bits);
    }
    m_ready = true;
    ReleaseDeviceCopies();
    // Modifications queued while there were no pixels can run now, but those that depend on
    // another unfinished file are not waited for.
    ProcessMods(GR_NO_WAIT);
}

// Allocates no pixels. A render target still reports its real size and format to devices, but any
// other blank texture reports the placeholder's until it has pixels.
void GrTexture2dData::SetBlank(GrFormat format, Coord2u dims, u32 requestedLevels) {
    if (IsCursorOfWrongSize(m_flags, dims)) return;
    SetDescription(format, dims, MAX_LEVEL_COUNT, requestedLevels);
    m_ready = true;
    ReleaseDeviceCopies();
    ProcessMods(GR_NO_WAIT);
}

// Returns null on success, otherwise the text of the problem. The image's block is used up in both
// cases.
const char16_t * GrTexture2dData::SetFileImage(const GrFileImage & image) {
    const char16_t * problem = FindDimsProblem(image.dims);
    const auto bits = static_cast<ImgBits>(image.bits);
    if (problem)
        MemFree(bits);
    else
        SetBits(bits, image.format, image.dims, image.levels, image.levels, GR_TAKE_OWNERSHIP);
    return problem;
}

// The level list needs writable pointers and a null at its end, so the constant block goes through
// a local copy. As that lives on the stack, SetBits must copy it rather than take it over.
void GrTexture2dData::SetPlaceholder() {
    u8 block[8];
    MemCopy(block, Placeholder(), sizeof(block));
    u8 * levels[] = {block, nullptr};
    SetBits(levels, GR_PLACEHOLDER_FORMAT, GR_PLACEHOLDER_DIMS, GR_PLACEHOLDER_LEVELS, IMG_ALL_LEVELS,
            GR_COPY_PIXELS);
}

// Requests discarded pixels again. Clearing m_ready marks the reload as under way, so further
// calls before it ends do not request it twice. Without waiting, m_bits can still be null on
// return.
void GrTexture2dData::EnsureBits(GrFileWait wait) {
    if (!m_bits && m_ready && m_file && m_hasContent) {
        m_ready = false;
        m_file->loader->Reload(m_file);
    }
    if (wait) FinishRead();
}

// Returns null while the pixels are still loading, as well as for a level out of range. Callers
// must handle both.
const u8 * GrTexture2dData::GetLevel(u32 level) {
    EnsureBits(GR_NO_WAIT);
    return m_bits && VERIFY(level < m_levels) ? m_bits[level] : nullptr;
}

// Requests no reload, so the pixels must already be in memory.
bool GrTexture2dData::Save(const char16_t * filename) {
    return VERIFY(m_bits) && GrImageSave(filename, m_bits, IMG_NO_PALETTE, m_format, m_dims, m_levels);
}

// --- Access by devices --------------------------------------------------------------------------------

void GrTexture2dData::DiscardBits() {
    if (!VERIFY(m_flags & DDI_TEXTURE_TRANSFER_DEVICE)) return;
    if (!m_mods.IsEmpty() || !m_file) return;  // pixels are still needed, or cannot be loaded again
    MemFree(std::exchange(m_bits, nullptr));
}

void GrTexture2dData::GetDescription(Coord2u * dims, u32 * levels, u32 * flags) {
    const GrRef keepAlive(this);  // a queued modification may own the last reference
    if (!IsReady()) Update();
    // The device is about to copy the texture, so later changes must be tracked again. This
    // follows Update, because changes completed there are part of that copy.
    m_areCopiesReleased = false;
    EnsureBits(GR_NO_WAIT);
    // GetFormat uses the same condition, so that size, levels and format always describe the same
    // image. Change both together.
    const bool hasPixels = m_bits || IsRenderTarget();
    *dims = hasPixels ? m_dims : GR_PLACEHOLDER_DIMS;
    *levels = hasPixels ? m_levels : GR_PLACEHOLDER_LEVELS;
    *flags = m_flags;
}

GrFormat GrTexture2dData::GetFormat() {
    EnsureBits(GR_NO_WAIT);
    return m_bits || IsRenderTarget() ? m_format : GR_PLACEHOLDER_FORMAT;
}

// The file must be finished first, since the queued modifications work on its pixels.
void GrTexture2dData::Update() {
    FinishRead();
    ProcessMods(GR_WAIT_FOR_FILE);
}

// May block until the file and all queued modifications are done. Readiness is tested again
// afterwards, as waiting does not guarantee an image.
bool GrTexture2dData::HasImage() {
    const GrRef keepAlive(this);
    if (!IsReady()) Update();
    return IsReady() && m_hasContent;
}

void GrTexture2dData::MarkDirty(const GrRectu & rect) {
    if (m_areCopiesReleased) return;  // devices will copy the complete texture
    if (m_dirtyLink.IsLinked()) {
        // One rectangle per texture is kept, enclosing all changes. After {0, 0, 16, 16} and {32,
        // 8, 48, 24} it is {0, 0, 48, 24}, which includes unchanged pixels in between.
        m_dirtyRect = {std::min(m_dirtyRect.x0, rect.x0), std::min(m_dirtyRect.y0, rect.y0),
                       std::max(m_dirtyRect.x1, rect.x1), std::max(m_dirtyRect.y1, rect.y1)};
    } else {
        m_dirtyRect = rect;
        GetDirtyTextures().LinkTail(this);
    }
}

void GrTexture2dData::FlushDirty() {
    // Taking an entry off the list unlinks it, so the next change starts a new rectangle. Textures
    // whose copies were released after they were queued are skipped, since they will be copied
    // completely.
    while (GrTexture2dData * data = GetDirtyTextures().PopHead())
        if (!data->m_areCopiesReleased) DdiTextureChanged(data->Id(), data->m_dirtyRect);
}

// --- Owners -------------------------------------------------------------------------------------------

void GrTexture2dData::RemoveOwner(GrTexture * texture) {
    // The last owner is leaving, so nobody can see the results of pending modifications. They go
    // first, because the call below may release the data itself.
    if (m_ownerCount == 1) DiscardUnusedMods();
    GrStoredTexture::RemoveOwner(texture);
}

bool GrTexture2dData::TryMakeExclusive() {
    if (m_ownerCount > 1) return false;
    // Otherwise a later request for the same file could find this data and show the modified
    // pixels.
    if (m_file) m_file->loader->StopSharing(m_file);
    return true;
}

GrTextureData * GrTexture2dData::Clone(u32 flags) {
    // Data with this flag may have had its pixels discarded, which would leave nothing to copy.
    VERIFY(!(m_flags & DDI_TEXTURE_TRANSFER_DEVICE));
    auto * clone = new GrTexture2dData(flags);
    // Set at once, even if the pixels follow later through the queued copy.
    clone->m_hasContent = m_hasContent;
    if (IsReady())
        clone->ApplyCopy(this);
    else
        clone->QueueChange({GrModType::COPY}, this);
    return clone;
}

void GrTexture2dData::ProcessFrame() {
    // The loader runs first, so modifications waiting for a file that it completes now can be
    // applied in the same frame.
    GetLoader().ProcessFrame();
    ProcessPendingMods();
}

// --- Creation -----------------------------------------------------------------------------------------

HGrTexture GrTextureMakeHandle(GrTexture * texture) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrTexture>(texture, GrTexture::ACCESS_KEY);
}

static HGrTexture MakeModifiable(GrTexture2dData * data) {
    return GrTextureMakeHandle(new GrTexture(data, GR_MODIFIABLE));
}

// Paletted formats are excluded because all image functions here are called without a palette. The
// range is tested first, so that only known formats are classified.
static bool IsUsableFormat(GrFormat format) {
    return format < GR_FORMATS && !(ImgFmtClassify(format) & IMG_FMT_PALETTED);
}

// Returns a handle even for invalid arguments; its data then has no pixels. A block whose
// ownership was passed is freed in that case too.
HGrTexture GrTextureCreate(ImgBits bits, GrFormat format, Coord2u dims, u32 levels, u32 flags) {
    auto * data = new GrTexture2dData(flags);
    const bool isValid =
        VERIFY(bits && IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)) && VERIFY(levels);
    const bool ownsBits = flags & GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (isValid)
        data->SetBits(bits, format, dims, levels, levels, ownsBits ? GR_TAKE_OWNERSHIP : GR_COPY_PIXELS);
    else if (ownsBits)
        MemFree(bits);
    return GrTextureMakeHandle(
        new GrTexture(data, flags & GR_TEXTURE_ENABLE_MODIFICATION ? GR_MODIFIABLE : GR_READ_ONLY));
}

HGrTexture GrTextureCreateBlank(GrFormat format, Coord2u dims, u32 levels, u32 flags) {
    auto * data = new GrTexture2dData(flags | GR_TEXTURE_ENABLE_MODIFICATION);
    // A specific number of levels is accepted only together with GR_TEXTURE_FORCE_MIP_LEVELS,
    // while 0 needs no flag.
    const bool isValid = VERIFY(IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)) &&
                         VERIFY(!levels || flags & GR_TEXTURE_FORCE_MIP_LEVELS);
    if (isValid) data->SetBlank(format, dims, levels);
    return MakeModifiable(data);
}

static HGrTexture CreateTarget(Coord2u dims, GrFormat format, u32 flags) {
    constexpr u32 LEVELS = 1;
    auto * data = new GrTexture2dData(RENDER_TARGET_FLAGS | flags);
    if (VERIFY(IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)))
        data->SetBlank(format, dims, LEVELS);
    return MakeModifiable(data);
}

HGrTexture GrTextureCreateRenderTargetFormat(Coord2u dims, GrFormat format, bool preload) {
    return CreateTarget(dims, format, preload ? GR_TEXTURE_PRELOAD : 0);
}

HGrTexture GrTextureCreateRenderTarget(Coord2u dims, bool withAlpha) {
    return CreateTarget(dims, withAlpha ? GR_FORMAT_ARGB8888 : GR_FORMAT_XRGB8888, 0);
}

HGrTexture GrTextureCreateOcclusionQueryTarget(Coord2u dims) {
    return CreateTarget(dims, GR_FORMAT_XRGB8888, DDI_TEXTURE_OCCLUSION_QUERY);
}

// Requests for the same file share one data object if the loader finds a match for the name and
// flags. Modifiable textures also start out shared, and get their own copy on the first
// modification if others still use the data.
HGrTexture GrTextureCreateFromFile(const char16_t * filename, u32 flags) {
    VERIFY(!(flags & GR_TEXTURE_TRANSFER_OWNERSHIP));
    if (!VERIFY(filename)) return nullptr;
    flags |= DDI_TEXTURE_TRANSFER_DEVICE;  // discarded pixels can be loaded from the file again
    const bool isModifiable = flags & GR_TEXTURE_ENABLE_MODIFICATION;
    GrTextureFile * file = GetLoader().Find(filename, flags);
    auto * data = file ? static_cast<GrTexture2dData *>(file->data) : new GrTexture2dData(flags);
    // New data has no owner until a texture is made for it below.
    const GrRef keepAlive(data);
    if (file) data->MergeFlags(flags);
    // After merging, the data may no longer allow discarding, so pixels discarded earlier must be
    // brought back.
    if (!(data->GetFlags() & DDI_TEXTURE_TRANSFER_DEVICE)) data->EnsureBits(GR_NO_WAIT);
    // Read-only requests reuse the existing read-only texture and only get another handle to it. A
    // modifiable one needs its own object, whose data can be exchanged separately.
    GrTexture * texture = isModifiable ? nullptr : data->ReadOnlyTexture();
    if (!texture) texture = new GrTexture(data, isModifiable ? GR_MODIFIABLE : GR_READ_ONLY);
    HGrTexture handle = GrTextureMakeHandle(texture);
    // Only now, so that the loader receives data that already has an owner.
    if (!file) GetLoader().Add(data, filename, flags);
    return handle;
}

// --- Operations on handles ----------------------------------------------------------------------------

static GrTexture2dData * GetData(GrTexture * texture) {
    // Cube textures share the base class, so the type must be checked before the cast.
    if (!texture || !VERIFY(texture->Data()->GetType() == DDI_TEXTURE_2D)) return nullptr;
    return static_cast<GrTexture2dData *>(texture->Data());
}
static GrTexture2dData * GetData(HGrTexture texture) { return GetData(GrTextureFromHandle(texture)); }

void GrTextureSetRenderTargetDims(HGrTexture texture, Coord2u dims, GrFormat format) {
    GrTexture2dData * data = GetData(texture);
    // Changes the data in place, so every texture that shares it gets the new size.
    if (data && VERIFY(data->IsRenderTarget() && IsUsableFormat(format))) data->SetBlank(format, dims, 1);
}

// A texture that cannot be modified just gets a second handle to the same object. Otherwise a new
// object shares the data until one of the two is modified.
HGrTexture GrTextureDuplicate(HGrTexture handle) {
    GrTexture * texture = GrTextureFromHandle(handle);
    if (!texture) return nullptr;
    if (texture->Data()->GetFlags() & GR_TEXTURE_ENABLE_MODIFICATION)
        texture = new GrTexture(texture->Data(), GR_MODIFIABLE);
    return GrTextureMakeHandle(texture);
}

// If the texture shares its data, it first gets its own copy.
static GrTexture2dData * GetDataToModify(HGrTexture handle) {
    GrTexture * texture = GrTextureFromHandle(handle);
    GrTexture2dData * data = GetData(texture);
    if (!data || !VERIFY(data->GetFlags() & GR_TEXTURE_ENABLE_MODIFICATION)) return nullptr;
    // With two owners, the first one to be modified gets a clone. That leaves the other as the
    // only owner, which then keeps the data and its id.
    if (data->TryMakeExclusive()) return data;
    GrTextureData * clone = data->Clone(data->GetFlags());
    texture->SetData(clone, GR_MODIFIABLE);
    GrTextureCountCopy();
    return static_cast<GrTexture2dData *>(clone);
}

void GrTextureAdjustColor(HGrTexture texture, const GrColorAdjustment & adjustment) {
    if (GrTexture2dData * data = GetDataToModify(texture))
        data->ApplyOrQueueChange({.type = GrModType::ADJUST_COLOR, .adjustment = adjustment});
}

void GrTextureTint(HGrTexture texture, u32 color) {
    if (GrTexture2dData * data = GetDataToModify(texture))
        data->ApplyOrQueueChange({.type = GrModType::TINT, .tint = color});
}

void GrTextureBltRect(HGrTexture dest, Coord2u destPos, HGrTexture source, const GrRectu & sourceRect,
                      u32 sourceLevel, u32 bltFlags) {
    // The source is checked first, so an invalid one does not cause a needless copy of the
    // destination's data. The pointer stays valid even if both share data: only the destination
    // moves to the clone, and another owner keeps the original.
    GrTexture2dData * sourceData = GetData(source);
    GrTexture2dData * destData = sourceData ? GetDataToModify(dest) : nullptr;
    const GrModBlt blt = {destPos, sourceRect, sourceLevel, bltFlags};
    if (destData) destData->ApplyOrQueueChange({.type = GrModType::BLT, .blt = blt}, sourceData);
}

void GrTextureBlt(HGrTexture dest, Coord2u destPos, HGrTexture source, u32 bltFlags) {
    // The open-ended rectangle avoids asking for the source's size, which may not be known while
    // its file is loading.
    GrTextureBltRect(dest, destPos, source, {0, 0, ~0u, ~0u}, 0, bltFlags);
}

void GrTextureRemoveLevel(HGrTexture texture, bool notifiesDevices) {
    if (GrTexture2dData * data = GetDataToModify(texture))
        data->ApplyOrQueueChange({.type = GrModType::REMOVE_LEVEL, .notifiesDevices = notifiesDevices});
}

void GrTextureUnpack(HGrTexture texture, u32 isLowerMask) {
    if (GrTexture2dData * data = GetDataToModify(texture))
        data->ApplyOrQueueChange({.type = GrModType::UNPACK, .isLowerMask = isLowerMask});
}

bool GrTextureIsVisible(HGrTexture texture) {
    const GrTexture2dData * data = GetData(texture);
    return data && data->isVisible;
}

// Waits for the file if necessary. An invalid texture or one without pixels counts as opaque, 255.
u32 GrTextureSampleAlpha(HGrTexture texture, Coord2f uv, u32 level) {
    constexpr u32 OPAQUE = 255;
    GrTexture2dData * data = GetData(texture);
    if (!data) return OPAQUE;
    data->EnsureBits(GR_WAIT_FOR_FILE);
    // Waiting for the file does not apply queued modifications, which may change the alpha; Update
    // does.
    if (!data->IsReady()) data->Update();
    // Clamped before GetLevel, which rejects levels out of range: with 5 levels, a request for
    // level 9 samples level 4.
    if (data->Levels()) level = std::min(level, data->Levels() - 1);
    const u8 * pixels = data->GetLevel(level);
    return pixels ? ImgSampleAlpha(pixels, data->GetFormat(), ImgCalcLevelDims(data->Dims(), level), uv)
                  : OPAQUE;
}

bool GrTextureHasImage(HGrTexture texture) {
    GrTexture2dData * data = GetData(texture);
    return data && data->HasImage();
}

// Can block like HasImage. Without an image it returns false and leaves dims untouched.
bool GrTextureGetDims(HGrTexture texture, Coord2u * dims) {
    GrTexture2dData * data = GetData(texture);
    if (!data || !data->HasImage()) return false;
    *dims = data->Dims();
    return true;
}

bool GrTextureSave(HGrTexture handle, const char16_t * filename) {
    GrTexture * texture = GrTextureFromHandle(handle);
    // Uses the virtual method instead of GetData, so textures of other types are accepted too.
    return texture && texture->Data()->Save(filename);
}
