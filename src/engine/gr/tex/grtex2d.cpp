#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"
#include "engine/gr/tex/grtex2dint.h"

static constexpr u32 CURSOR_SIDE = 32;
static constexpr u32 RENDER_TARGET_FLAGS =
    DDI_TEXTURE_RENDER_TARGET | GR_TEXTURE_FORCE_MIP_LEVELS | GR_TEXTURE_NO_DETAIL_REDUCTION;

static void Decode(const void * data, u32 bytes, GrFilePicture * picture) {
    ImgBits bits;
    GrImageDecode(data, bytes, &bits, nullptr, &picture->format, &picture->dims, &picture->levels);
    picture->bits = bits;
}

static GrTextureFiles & Files() {
    static GrTextureFiles s_files(u"Texture", Decode);
    return s_files;
}
static GrTexture2dData::Dirty & DirtyList() {
    static GrTexture2dData::Dirty s_dirty;
    return s_dirty;
}

// --- pixels -------------------------------------------------------------------------------------------

GrTexture2dData::~GrTexture2dData() {
    while (GrTextureMod::Place * place = m_mods.Tail()) delete place->mod;
    MemFree(m_bits);
}

bool GrTexture2dData::AllocBits(u32 memFlags) {
    m_bits = ImgAlloc(m_format, m_dims, m_levels, nullptr, memFlags);
    return m_bits;
}

void GrTexture2dData::CopyBits(ImgBits source, u32 levels) {
    if (!AllocBits(0)) return;
    levels = std::min(levels, m_levels);
    ImgBlt({m_bits, nullptr, m_format, nullptr}, {source, nullptr, m_format, nullptr}, m_dims, levels, 0);
    if (levels < m_levels) ImgMipGenerate(m_bits, m_format, m_dims, nullptr, levels, m_levels);
}

static bool IsCursorOfWrongSize(u32 flags, Coord2u dims) {
    if (!(flags & GR_TEXTURE_CURSOR) || dims == Coord2u{CURSOR_SIDE, CURSOR_SIDE}) return false;
    LogMsg(LOG_ERROR, "Cursor dimensions must be %ux%u", CURSOR_SIDE, CURSOR_SIDE);
    return true;
}

// Whether a caller's block can become the texture's own: it needs room for the levels that are missing.
static bool IsUsableBlock(ImgBits bits, GrFormat format, Coord2u dims, u32 levelsGiven, u32 levels) {
    return ImgValidate(bits, format, dims, 0, false) ||
           (levelsGiven >= levels && ImgValidate(bits, format, dims, levelsGiven, false));
}

void GrTexture2dData::SetBits(ImgBits bits, GrFormat format, Coord2u dims, u32 levelsGiven, u32 levelsWanted,
                              bool transfer) {
    if (!VERIFY(!m_bits && bits) || IsCursorOfWrongSize(m_flags, dims)) {
        if (transfer) MemFree(bits);
        return;
    }
    Describe(format, dims, levelsGiven, levelsWanted);
    if (transfer && IsUsableBlock(bits, format, dims, levelsGiven, m_levels)) {
        m_bits = bits;
        m_bits[m_levels] = nullptr;  // what lies beyond was never filled
        if (levelsGiven < m_levels) ImgMipGenerate(m_bits, format, dims, nullptr, levelsGiven, m_levels);
    } else {
        CopyBits(bits, levelsGiven);
        if (transfer) MemFree(bits);
    }
    m_ready = true;
    MarkStale();
    ProcessMods(false);
}

void GrTexture2dData::SetBlank(GrFormat format, Coord2u dims, u32 levelsWanted) {
    if (IsCursorOfWrongSize(m_flags, dims)) return;
    Describe(format, dims, MAX_LEVEL_COUNT, levelsWanted);
    m_ready = true;
    MarkStale();
    ProcessMods(false);
}

const char16_t * GrTexture2dData::TakeFile(const GrFilePicture & picture) {
    const char16_t * problem = FindDimsProblem(picture.dims);
    const auto bits = static_cast<ImgBits>(picture.bits);
    if (problem)
        MemFree(bits);
    else
        SetBits(bits, picture.format, picture.dims, picture.levels, picture.levels, true);
    return problem;
}

void GrTexture2dData::TakePlaceholder() {
    u8 block[8];
    MemCopy(block, Placeholder(), sizeof(block));
    u8 * levels[] = {block, nullptr};
    SetBits(levels, GR_PLACEHOLDER_FORMAT, GR_PLACEHOLDER_DIMS, 1, 0, false);
}

void GrTexture2dData::NeedBits(bool wait) {
    if (!m_bits && m_ready && m_file && m_hasContent) {
        m_ready = false;
        m_file->files->LoadAgain(m_file);
    }
    if (wait) FinishRead();
}

const u8 * GrTexture2dData::GetLevel(u32 level) {
    NeedBits(false);
    return m_bits && VERIFY(level < m_levels) ? m_bits[level] : nullptr;
}

bool GrTexture2dData::Save(const char16_t * filename) {
    return VERIFY(m_bits) && GrImageSave(filename, m_bits, nullptr, m_format, m_dims, m_levels);
}

// --- what devices ask for -----------------------------------------------------------------------------

void GrTexture2dData::DiscardBits() {
    if (!VERIFY(m_flags & DDI_TEXTURE_TRANSFER_DEVICE)) return;
    if (!m_mods.IsEmpty() || !m_file) return;  // still read here, or could not be read again
    MemFree(std::exchange(m_bits, nullptr));
}

void GrTexture2dData::GetDescription(Coord2u * dims, u32 * levels, u32 * flags) {
    const GrRef keep(this);  // a change that waited may have been the last to hold it
    if (!IsReady()) Update();
    m_stale = false;
    NeedBits(false);
    const bool isShown = m_bits || IsRenderTarget();
    *dims = isShown ? m_dims : GR_PLACEHOLDER_DIMS;
    *levels = isShown ? m_levels : 1;
    *flags = m_flags;
}

GrFormat GrTexture2dData::GetFormat() {
    NeedBits(false);
    return m_bits || IsRenderTarget() ? m_format : GR_PLACEHOLDER_FORMAT;
}

void GrTexture2dData::Update() {
    FinishRead();
    ProcessMods(true);
}

bool GrTexture2dData::HasImage() {
    const GrRef keep(this);
    if (!IsReady()) Update();
    return IsReady() && m_hasContent;
}

void GrTexture2dData::MarkDirty(const GrRectu & rect) {
    if (m_stale) return;  // all of it will be read again
    if (m_dirtyLink.IsLinked()) {
        m_dirtyRect = {std::min(m_dirtyRect.x0, rect.x0), std::min(m_dirtyRect.y0, rect.y0),
                       std::max(m_dirtyRect.x1, rect.x1), std::max(m_dirtyRect.y1, rect.y1)};
    } else {
        m_dirtyRect = rect;
        DirtyList().LinkTail(this);
    }
}

void GrTexture2dData::FlushDirty() {
    while (GrTexture2dData * data = DirtyList().PopHead())
        if (!data->m_stale) DdiTextureChanged(data->Id(), data->m_dirtyRect);
}

// --- owners -------------------------------------------------------------------------------------------

void GrTexture2dData::RemoveOwner(GrTexture * texture) {
    if (m_ownerCount == 1) DropUnseenMods();
    GrStoredTexture::RemoveOwner(texture);
}

bool GrTexture2dData::MakeExclusive() {
    if (m_ownerCount > 1) return false;
    if (m_file) m_file->files->Forget(m_file);
    return true;
}

GrTextureData * GrTexture2dData::Clone(u32 flags) {
    VERIFY(!(m_flags & DDI_TEXTURE_TRANSFER_DEVICE));
    auto * clone = new GrTexture2dData(flags);
    clone->m_hasContent = m_hasContent;
    if (IsReady())
        clone->RunCopy(this);
    else
        clone->Queue({GrModType::COPY}, this);
    return clone;
}

void GrTexture2dData::ProcessFrame() {
    Files().ProcessFrame();
    ProcessWaiting();
}

// --- making -------------------------------------------------------------------------------------------

HGrTexture GrTextureMakeHandle(GrTexture * texture) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrTexture>(texture, GrTexture::ACCESS_KEY);
}

static HGrTexture MakeModifiable(GrTexture2dData * data) {
    return GrTextureMakeHandle(new GrTexture(data, false));
}

static bool IsUsableFormat(GrFormat format) {
    return format < GR_FORMATS && !(ImgFmtClassify(format) & IMG_FMT_PALETTED);
}

HGrTexture GrTextureCreate(ImgBits bits, GrFormat format, Coord2u dims, u32 levels, u32 flags) {
    auto * data = new GrTexture2dData(flags);
    const bool isSound =
        VERIFY(bits && IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)) && VERIFY(levels);
    const bool isOurs = flags & GR_TEXTURE_TRANSFER_OWNERSHIP;
    if (isSound)
        data->SetBits(bits, format, dims, levels, levels, isOurs);
    else if (isOurs)
        MemFree(bits);
    return GrTextureMakeHandle(new GrTexture(data, !(flags & GR_TEXTURE_ENABLE_MODIFICATION)));
}

HGrTexture GrTextureCreateBlank(GrFormat format, Coord2u dims, u32 levels, u32 flags) {
    auto * data = new GrTexture2dData(flags | GR_TEXTURE_ENABLE_MODIFICATION);
    const bool isSound = VERIFY(IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)) &&
                         VERIFY(!levels || flags & GR_TEXTURE_FORCE_MIP_LEVELS);
    if (isSound) data->SetBlank(format, dims, levels);
    return MakeModifiable(data);
}

static HGrTexture CreateTarget(Coord2u dims, GrFormat format, u32 flags) {
    auto * data = new GrTexture2dData(RENDER_TARGET_FLAGS | flags);
    if (VERIFY(IsUsableFormat(format)) && VERIFY(GrStoredTexture::CheckDims(dims)))
        data->SetBlank(format, dims, 1);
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

HGrTexture GrTextureCreateFromFile(const char16_t * filename, u32 flags) {
    VERIFY(!(flags & GR_TEXTURE_TRANSFER_OWNERSHIP));
    if (!VERIFY(filename)) return nullptr;
    flags |= DDI_TEXTURE_TRANSFER_DEVICE;  // what the device has, the file has too
    const bool isModifiable = flags & GR_TEXTURE_ENABLE_MODIFICATION;
    GrTextureFile * file = Files().Find(filename, flags);
    auto * data = file ? static_cast<GrTexture2dData *>(file->data) : new GrTexture2dData(flags);
    const GrRef keep(data);
    if (file) data->MergeFlags(flags);
    if (!(data->GetFlags() & DDI_TEXTURE_TRANSFER_DEVICE)) data->NeedBits(false);
    GrTexture * texture = isModifiable ? nullptr : data->ReadOnlyTexture();
    if (!texture) texture = new GrTexture(data, !isModifiable);
    HGrTexture handle = GrTextureMakeHandle(texture);
    if (!file) Files().Add(data, filename, flags);
    return handle;
}

// --- operations on handles ----------------------------------------------------------------------------

static GrTexture2dData * DataOf(GrTexture * texture) {
    if (!texture || !VERIFY(texture->Data()->GetType() == DDI_TEXTURE_2D)) return nullptr;
    return static_cast<GrTexture2dData *>(texture->Data());
}
static GrTexture2dData * DataOf(HGrTexture texture) { return DataOf(GrTextureFromHandle(texture)); }

void GrTextureSetRenderTargetDims(HGrTexture texture, Coord2u dims, GrFormat format) {
    GrTexture2dData * data = DataOf(texture);
    if (data && VERIFY(data->IsRenderTarget() && IsUsableFormat(format))) data->SetBlank(format, dims, 1);
}

HGrTexture GrTextureDuplicate(HGrTexture texture) {
    GrTexture * object = GrTextureFromHandle(texture);
    if (!object) return nullptr;
    if (object->Data()->GetFlags() & GR_TEXTURE_ENABLE_MODIFICATION)
        object = new GrTexture(object->Data(), false);
    return GrTextureMakeHandle(object);
}

// Before a change: an object that shares its data with others gets data of its own.
static GrTexture2dData * DataToChange(HGrTexture texture) {
    GrTexture * object = GrTextureFromHandle(texture);
    GrTexture2dData * data = DataOf(object);
    if (!data || !VERIFY(data->GetFlags() & GR_TEXTURE_ENABLE_MODIFICATION)) return nullptr;
    if (data->MakeExclusive()) return data;
    GrTextureData * clone = data->Clone(data->GetFlags());
    object->SetData(clone, false);
    GrTextureCountCopy();
    return static_cast<GrTexture2dData *>(clone);
}

void GrTextureAdjustColor(HGrTexture texture, const GrColorAdjustment & adjustment) {
    if (GrTexture2dData * data = DataToChange(texture))
        data->Submit({.type = GrModType::ADJUST_COLOR, .adjustment = adjustment});
}

void GrTextureTint(HGrTexture texture, u32 color) {
    if (GrTexture2dData * data = DataToChange(texture))
        data->Submit({.type = GrModType::TINT, .tint = color});
}

void GrTextureBltRect(HGrTexture dest, Coord2u destPos, HGrTexture source, const GrRectu & sourceRect,
                      u32 sourceLevel, u32 bltFlags) {
    GrTexture2dData * sourceData = DataOf(source);
    GrTexture2dData * destData = sourceData ? DataToChange(dest) : nullptr;
    const GrModBlt blt = {destPos, sourceRect, sourceLevel, bltFlags};
    if (destData) destData->Submit({.type = GrModType::BLT, .blt = blt}, sourceData);
}

void GrTextureBlt(HGrTexture dest, Coord2u destPos, HGrTexture source, u32 bltFlags) {
    GrTextureBltRect(dest, destPos, source, {0, 0, ~0u, ~0u}, 0, bltFlags);
}

void GrTextureRemoveLevel(HGrTexture texture, bool notify) {
    if (GrTexture2dData * data = DataToChange(texture))
        data->Submit({.type = GrModType::REMOVE_LEVEL, .notify = notify});
}

void GrTextureUnpack(HGrTexture texture, u32 key) {
    if (GrTexture2dData * data = DataToChange(texture))
        data->Submit({.type = GrModType::UNPACK, .unpackKey = key});
}

bool GrTextureIsVisible(HGrTexture texture) {
    const GrTexture2dData * data = DataOf(texture);
    return data && data->isSeen;
}

u32 GrTextureSampleAlpha(HGrTexture texture, Coord2f uv, u32 level) {
    constexpr u32 OPAQUE = 255;
    GrTexture2dData * data = DataOf(texture);
    if (!data) return OPAQUE;
    data->NeedBits(true);
    if (!data->IsReady()) data->Update();
    if (data->Levels()) level = std::min(level, data->Levels() - 1);
    const u8 * pixels = data->GetLevel(level);
    return pixels ? ImgSampleAlpha(pixels, data->GetFormat(), ImgCalcLevelDims(data->Dims(), level), uv)
                  : OPAQUE;
}

bool GrTextureHasImage(HGrTexture texture) {
    GrTexture2dData * data = DataOf(texture);
    return data && data->HasImage();
}

bool GrTextureGetDims(HGrTexture texture, Coord2u * dims) {
    GrTexture2dData * data = DataOf(texture);
    if (!data || !data->HasImage()) return false;
    *dims = data->Dims();
    return true;
}

bool GrTextureSave(HGrTexture texture, const char16_t * filename) {
    GrTexture * object = GrTextureFromHandle(texture);
    return object && object->Data()->Save(filename);
}
