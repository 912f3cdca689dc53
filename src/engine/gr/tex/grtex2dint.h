// grtex2dint.h - data of 2-D textures. Internal to the renderer.
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexfile.h"

class GrTexture2dData;

enum class GrModType {
    ADJUST_COLOR,
    BLT,
    COPY,
    REMOVE_LEVEL,
    TINT,
    UNPACK,
};

struct GrModBlt {
    Coord2u destPos;
    GrRectu sourceRect;
    u32 sourceLevel;
    u32 bltFlags;
};

struct GrTextureChange {  // a modification; each type has its own field
    GrModType type;
    GrColorAdjustment adjustment = {};
    GrModBlt blt = {};
    bool notifiesDevices = false;  // REMOVE_LEVEL
    u32 isLowerMask = 0;           // UNPACK: see ImgUnpack
    u32 tint = 0;
};

// A queued modification. It is in the queues of its target and its source, and is applied when it is first in both.
struct GrTextureMod {
    struct QueueEntry {
        GrTextureMod * mod;
        GrTexture2dData * data;
        TLink link;
    };
    GrTextureChange change;
    GrRef<GrTexture2dData> source;  // only for BLT and COPY
    QueueEntry targetEntry;
    QueueEntry sourceEntry;
};

class GrTexture2dData final : public GrStoredTexture {
public:
    explicit GrTexture2dData(u32 flags) : GrStoredTexture(flags) {}
    ~GrTexture2dData() override;

    void RemoveOwner(GrTexture * texture) override;
    void DiscardBits() override;
    GrTextureData * Clone(u32 flags) override;
    void Update() override;
    void GetDescription(Coord2u * dims, u32 * levels, u32 * flags) override;
    GrFormat GetFormat() override;
    DdiTextureType GetType() const override { return DDI_TEXTURE_2D; }
    bool IsReady() const override { return m_ready && m_mods.IsEmpty(); }
    bool TryMakeExclusive() override;
    bool Save(const char16_t * filename) override;
    const char16_t * SetFileImage(const GrFileImage & image) override;
    void SetPlaceholder() override;

    void SetBits(ImgBits bits, GrFormat format, Coord2u dims, u32 sourceLevels, u32 requestedLevels,
                 GrPixelOwnership ownership);
    void SetBlank(GrFormat format, Coord2u dims, u32 requestedLevels);  // allocates no pixels
    void MarkDirty(const GrRectu & rect);  // notifies devices of changed pixels with the next flush
    bool HasImage();
    void EnsureBits(GrFileWait wait);  // loads the file again after DiscardBits
    GrTexture * ReadOnlyTexture() const { return m_readOnlyTexture; }
    const u8 * GetLevel(u32 level);  // null: no pixels
    ImgBits Bits() const { return m_bits; }
    bool AllocBits(u32 memFlags = 0);  // after SetBlank
    Coord2u Dims() const { return m_dims; }
    u32 Levels() const { return m_levels; }

    void ApplyOrQueueChange(const GrTextureChange & change,
                            GrTexture2dData * source = nullptr);  // applies or queues it

    bool isVisible = true;  // for DDI_TEXTURE_OCCLUSION_QUERY

    static void ProcessFrame();  // continues loading, then applies queued modifications within the budget
    static void FlushDirty();    // notifies devices of changed pixels; call before sending the command queues
    static void ResetModificationCost();

private:
    void QueueChange(const GrTextureChange & change, GrTexture2dData * source);
    void ProcessMods(GrFileWait wait);
    void ApplyChange(const GrTextureChange & change, GrTexture2dData * source);
    bool CanModify() const;
    void ApplyColorAdjustment(const GrColorAdjustment & adjustment);
    void ApplyBlt(GrTexture2dData * source, GrModBlt blt);
    void ApplyCopy(GrTexture2dData * source);
    void ApplyRemoveLevel(bool notifiesDevices);
    void ApplyTint(u32 color);
    void ApplyUnpack(u32 isLowerMask);
    void DiscardUnusedMods();
    void CopyBits(ImgBits source, u32 levels);  // same format and size; generates missing levels
    static void ProcessPendingMods();

    using ModQueue = TList<GrTextureMod::QueueEntry, &GrTextureMod::QueueEntry::link>;

    ImgBits m_bits = nullptr;
    GrRectu m_dirtyRect = {};
    ModQueue m_mods;    // queued modifications with this data as target or source
    TLink m_modLink;    // in the list of all data with queued modifications
    TLink m_dirtyLink;  // in the list of all data with an m_dirtyRect to send

public:
    using TexturesWithMods = TList<GrTexture2dData, &GrTexture2dData::m_modLink>;
    using DirtyTextures = TList<GrTexture2dData, &GrTexture2dData::m_dirtyLink>;
};

HGrTexture GrTextureMakeHandle(GrTexture * texture);

void GrTextureTint(HGrTexture texture, u32 color);          // multiplies red, green and blue
bool GrTextureGetDims(HGrTexture texture, Coord2u * dims);  // false: still loading, or unusable
