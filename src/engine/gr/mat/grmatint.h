// grmatint.h - materials, for the renderer's own modules.
#pragma once
#include "engine/gr/mat/grmat.h"
#include "engine/gr/mat/grshader.h"
#include "engine/gr/tex/grtex.h"

class GrDevice;

class GrCollage : public GrIdObject, public GrInterned {  // the textures of a material
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_COLLAGE;

    explicit GrCollage(const TArray<GrTexture *> & textures);
    ~GrCollage() override;

    u32 ContentHash() const { return GrContentHash().Add(m_textures).value; }
    bool IsSame(const GrCollage & other) const { return GrIsSameArray(m_textures, other.m_textures); }

    const TArray<u32> & TextureIds() {
        if (m_idsAt != GrTextureGetCopyCount()) RefreshIds();
        return m_ids;
    }
    u32 CubeMask() const { return m_cubeMask; }  // texture i in bit i & 31
    bool IsLoaded();

private:
    void RefreshIds();

    TArray<GrTexture *> m_textures;
    TArray<u32> m_ids;
    u32 m_idsAt;  // the copy count when they were read
    u32 m_cubeMask = 0;
    bool m_isLoaded = false;
};

class GrMaterial : public CHandleObject, public GrInterned {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grmt");

    GrMaterial(const GrRef<GrCollage> & collage, const GrRef<GrMaterialShader> & shader, u32 flags,
               u32 sortOrder);

    u32 ContentHash() const;
    bool IsSame(const GrMaterial & other) const;

    // What a material file says holds from here on. False: the file is not there yet, try again later.
    // wait: reads the file now; otherwise it must have come in by itself.
    bool Resolve(bool wait) { return m_isResolved || ReadFile(wait); }
    bool IsReady() {  // does not keep a model from being drawn
        const bool isResolved = Resolve(false);
        if (!m_isEnabled) return false;
        return !(m_flags & GR_MATERIAL_NEEDS_TEXTURES) || (isResolved && m_collage->IsLoaded());
    }
    bool IsEnabled() const {
        return m_isEnabled;
    }  // false: its file is no use, or wants more than it was given

    GrMaterialShader & Shader() const { return *m_shader.Get(); }
    GrCollage & Collage() const { return *m_collage.Get(); }
    u32 Flags() const { return m_flags; }
    u32 SortOrder() const { return m_sortOrder; }

    void MarkTexturesUsed(GrDevice * device, u32 shaderLevel);

private:
    bool ReadFile(bool wait);

    GrRef<GrCollage> m_collage;
    GrRef<GrMaterialShader> m_shader;
    u32 m_flags;
    u32 m_sortOrder;
    bool m_isResolved;
    bool m_isEnabled = true;
};

GrMaterial * GrMaterialFromHandle(HGrMaterial handle);  // null is reported

// The textures themselves, in place of handles; the op of a layer is not checked.
GrRef<GrMaterial> GrMaterialCreateLayered(u32 layerCount, GrTexture * const * texture, const GrTexOp * texOp,
                                          const u32 * texFlags, const i32 * texArray,
                                          const i32 * texTransform, u32 flags, u32 sortOrder);

bool DdiCollageGetTextures(u32 collage, u32 * count, const u32 ** textures);
