// grtex.h - textures, as every module of the renderer sees them.
//
// What stands behind an HGrTexture handle is a texture object: one owner of texture data. The data is what
// a device back end knows by its id; several owners may share it, and an owner that changes a shared one
// first gets data of its own, with another id. Whoever keeps ids of textures compares GrTextureGetCopyCount
// and reads them again when it moved.
//
// 2-D data and cube data (grtex2d.h, grtexcube.h) derive from GrTextureData. One thread, the one that
// draws.
#pragma once
#include "engine/gr/core/grobject.h"
#include "engine/gr/grhandle.h"

class GrTexture;

// Nobody asks for its alpha: until its file has come it is grey, and not transparent.
constexpr u32 GR_TEXTURE_OPAQUE = 0x800;

class GrTextureData : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_TEXTURE;

    virtual void AddOwner(GrTexture * texture, bool readOnly) = 0;  // takes a reference
    virtual void RemoveOwner(GrTexture * texture) = 0;
    virtual void DiscardBits() = 0;  // the device has them
    virtual GrTextureData * Clone(u32 flags) = 0;
    virtual void Update() = 0;  // finishes a read in progress and all queued modifications
    virtual void GetDescription(Coord2u * dims, u32 * levels, u32 * flags) = 0;
    virtual u32 GetFlags() const = 0;
    virtual GrFormat GetFormat() = 0;
    virtual DdiTextureType GetType() const = 0;
    virtual bool IsReady() const = 0;
    virtual bool MakeExclusive() = 0;  // false: others own it too
    virtual bool Save(const char16_t * filename) = 0;

protected:
    GrTextureData() : GrIdObject(ID_TYPE) {}
};

using GrTextureReleaseProc = void (*)(GrTexture * texture, uptr user);

class GrTexture : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grtx");

    GrTexture(GrTextureData * data, bool readOnly);
    ~GrTexture() override;

    GrTextureData * Data() const { return m_data; }
    u32 Id() const { return m_data->Id(); }
    void SetData(GrTextureData * data, bool readOnly);  // leaves the previous
    void SetReleaseProc(GrTextureReleaseProc proc, uptr user) { m_release = proc, m_user = user; }

private:
    GrTextureData * m_data;
    GrTextureReleaseProc m_release = nullptr;  // called as the object dies
    uptr m_user = 0;
};

GrTexture * GrTextureFromHandle(HGrTexture handle);  // null is reported

// How often an owner got data, and so an id, of its own.
extern u32 g_grTextureCopies;
inline u32 GrTextureGetCopyCount() { return g_grTextureCopies; }
void GrTextureCountCopy();
