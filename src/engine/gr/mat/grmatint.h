// grmatint.h - material objects. Internal to the renderer.
#pragma once
#include "engine/gr/mat/grmat.h"
#include "engine/gr/mat/grshader.h"
#include "engine/gr/tex/grtex.h"

class GrDevice;

class GrCollage : public GrIdObject, public GrInterned {  // the list of a material's textures
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_COLLAGE;

    explicit GrCollage(const TArray<GrTexture *> & textures);
    ~GrCollage() override;

    u32 CalcContentHash() const { return GrContentHash().Add(m_textures).value; }
    bool IsSame(const GrCollage & other) const { return GrIsSameArray(m_textures, other.m_textures); }

    const TArray<u32> & GetTextureIds() {
        if (m_idsCopyCount != GrTextureGetCopyCount()) UpdateTextureIds();
        return m_ids;
    }
    u32 CubeMask() const { return m_cubeMask; }  // bit i & 31: texture i is a cube texture
    bool IsLoaded();

private:
    void UpdateTextureIds();

    TArray<GrTexture *> m_textures;
    TArray<u32> m_ids;
    u32 m_idsCopyCount;  // GrTextureGetCopyCount when m_ids was read
    u32 m_cubeMask = 0;
    bool m_isLoaded = false;
};

class GrMaterial : public CHandleObject, public GrInterned {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grmt");

    GrMaterial(const GrRef<GrCollage> & collage, const GrRef<GrMaterialShader> & shader, u32 flags,
               u32 sortOrder);

    u32 CalcContentHash() const;
    bool IsSame(const GrMaterial & other) const;

    // Applies the header of the material file. False: not loaded yet, try again later.
    bool Resolve(GrFileWait wait) { return m_isResolved || ReadFile(wait); }
    bool IsReady() {  // false: models with this material are not drawn
        const bool isResolved = Resolve(GR_NO_WAIT);
        if (!m_isEnabled) return false;
        return !(m_flags & GR_MATERIAL_NEEDS_TEXTURES) || (isResolved && m_collage->IsLoaded());
    }
    // False: the file is invalid, or needs more textures or texture transforms than the material has.
    bool IsEnabled() const { return m_isEnabled; }

    GrMaterialShader & Shader() const { return *m_shader.Get(); }
    GrCollage & Collage() const { return *m_collage.Get(); }
    u32 Flags() const { return m_flags; }
    u32 SortOrder() const { return m_sortOrder; }

    void MarkTexturesUsed(GrDevice * device, u32 shaderLevel);

private:
    bool ReadFile(GrFileWait wait);

    GrRef<GrCollage> m_collage;
    GrRef<GrMaterialShader> m_shader;
    u32 m_flags;
    u32 m_sortOrder;
    bool m_isResolved;
    bool m_isEnabled = true;
};

GrMaterial * GrMaterialFromHandle(HGrMaterial handle);  // null is reported

// Like GrMaterialCreate, but with texture objects, and without removing hidden layers.
GrRef<GrMaterial> GrMaterialCreateLayered(u32 layerCount, GrTexture * const * texture, const GrTexOp * texOp,
                                          const u32 * texFlags, const i32 * texArray,
                                          const i32 * texTransform, u32 flags, u32 sortOrder);

bool DdiCollageGetTextures(u32 collage, u32 * count, const u32 ** textures);
