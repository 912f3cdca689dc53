// grtex.h - textures: base classes for all modules of the renderer.
//
// An HGrTexture handle refers to a texture object, which is an owner of texture data. The data has an id for the
// device back end. Textures can share data. Before one of them is modified, it gets a copy of the data, with another
// id. So code that stores texture ids must query them again when GrTextureGetCopyCount has changed.
//
// 2-D and cube textures (grtex2d.h, grtexcube.h) derive their data from GrTextureData. Only for the rendering thread.
#pragma once
#include "engine/gr/core/grobject.h"
#include "engine/gr/grhandle.h"

class GrTexture;

enum GrTextureAccess : bool {
    GR_MODIFIABLE,
    GR_READ_ONLY,
};
enum GrPixelOwnership : bool {
    GR_COPY_PIXELS,
    GR_TAKE_OWNERSHIP,
};

// The alpha channel is not used, so while the texture is loading, its placeholder is grey instead of transparent.
constexpr u32 GR_TEXTURE_OPAQUE = 0x800;

class GrTextureData : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_TEXTURE;

    virtual void AddOwner(GrTexture * texture, GrTextureAccess access) = 0;  // adds a reference
    virtual void RemoveOwner(GrTexture * texture) = 0;
    virtual void DiscardBits() = 0;  // frees the pixels, since the device has a copy
    virtual GrTextureData * Clone(u32 flags) = 0;
    virtual void Update() = 0;  // completes loading and all queued modifications
    virtual void GetDescription(Coord2u * dims, u32 * levels, u32 * flags) = 0;
    virtual u32 GetFlags() const = 0;
    virtual GrFormat GetFormat() = 0;
    virtual DdiTextureType GetType() const = 0;
    virtual bool IsReady() const = 0;
    virtual bool TryMakeExclusive() = 0;  // prevents further sharing; false: already shared
    virtual bool Save(const char16_t * filename) = 0;

protected:
    GrTextureData() : GrIdObject(ID_TYPE) {}
};

using GrTextureReleaseProc = void (*)(GrTexture * texture, uptr user);

class GrTexture : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grtx");

    GrTexture(GrTextureData * data, GrTextureAccess access);
    ~GrTexture() override;

    GrTextureData * Data() const { return m_data; }
    u32 Id() const { return m_data->Id(); }
    void SetData(GrTextureData * data, GrTextureAccess access);  // replaces the previous data
    void SetReleaseProc(GrTextureReleaseProc proc, uptr user) { m_release = proc, m_user = user; }

private:
    GrTextureData * m_data;
    GrTextureReleaseProc m_release = nullptr;  // called by the destructor
    uptr m_user = 0;
};

GrTexture * GrTextureFromHandle(HGrTexture handle);  // reports invalid handles

// How many textures have got their own copy of shared data, and so a new id.
extern u32 g_grTextureCopies;
inline u32 GrTextureGetCopyCount() { return g_grTextureCopies; }
void GrTextureCountCopy();
