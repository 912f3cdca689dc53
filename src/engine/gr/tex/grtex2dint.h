// grtex2dint.h - the data behind 2-D textures, for the renderer's own modules.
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

struct GrTextureChange {  // what is to be done to a texture; each type reads its own field
    GrModType type;
    GrColorAdjustment adjustment = {};
    GrModBlt blt = {};
    bool notify = false;  // REMOVE_LEVEL
    u32 unpackKey = 0;
    u32 tint = 0;
};

// A change that waits. It stands in the line of its target and in that of its source, and runs when it is
// the first in both.
struct GrTextureMod {
    struct Place {
        GrTextureMod * mod;
        GrTexture2dData * data;
        TLink link;
    };
    GrTextureChange change;
    GrRef<GrTexture2dData> source;  // null but for BLT and COPY
    Place target;
    Place sourcePlace;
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
    bool MakeExclusive() override;
    bool Save(const char16_t * filename) override;
    const char16_t * TakeFile(const GrFilePicture & picture) override;
    void TakePlaceholder() override;

    void SetBits(ImgBits bits, GrFormat format, Coord2u dims, u32 levelsGiven, u32 levelsWanted,
                 bool transfer);
    void SetBlank(GrFormat format, Coord2u dims, u32 levelsWanted);  // ready, without pixels
    void MarkDirty(const GrRectu & rect);                            // valid pixels changed there
    bool HasImage();
    void NeedBits(bool wait);  // reads the file again after DiscardBits
    GrTexture * ReadOnlyTexture() const { return m_readOnlyTexture; }
    const u8 * GetLevel(u32 level);  // null without pixels
    ImgBits Bits() const { return m_bits; }
    bool AllocBits(u32 memFlags);  // for a texture that was made blank
    Coord2u Dims() const { return m_dims; }
    u32 Levels() const { return m_levels; }

    void Submit(const GrTextureChange & change, GrTexture2dData * source = nullptr);  // at once, or in line

    bool isSeen = true;  // of those that are watched

    static void ProcessFrame();  // files, then the lines within what is left of the budget
    static void FlushDirty();    // before the queues are sent: tells the devices what changed
    static void ResetFrameBudget();

private:
    void Queue(const GrTextureChange & change, GrTexture2dData * source);
    void ProcessMods(bool force);
    void Run(const GrTextureChange & change, GrTexture2dData * source);
    bool CanModify() const;
    void RunAdjust(const GrColorAdjustment & adjustment);
    void RunBlt(GrTexture2dData * source, GrModBlt blt);
    void RunCopy(GrTexture2dData * source);
    void RunRemoveLevel(bool notify);
    void RunTint(u32 color);
    void RunUnpack(u32 key);
    void DropUnseenMods();
    void CopyBits(ImgBits source, u32 levels);  // of the same kind; the levels it lacks are generated
    static void ProcessWaiting();

    using Mods = TList<GrTextureMod::Place, &GrTextureMod::Place::link>;

    ImgBits m_bits = nullptr;
    GrRectu m_dirtyRect = {};
    Mods m_mods;        // changes that touch this data, in their order
    TLink m_modLink;    // among the data that have such
    TLink m_dirtyLink;  // among the data whose rectangle devices must hear of

public:
    using WithMods = TList<GrTexture2dData, &GrTexture2dData::m_modLink>;
    using Dirty = TList<GrTexture2dData, &GrTexture2dData::m_dirtyLink>;
};

HGrTexture GrTextureMakeHandle(GrTexture * texture);

void GrTextureTint(HGrTexture texture, u32 color);          // a change: multiplies red, green and blue
bool GrTextureGetDims(HGrTexture texture, Coord2u * dims);  // false: it has still to come, or cannot be shown
