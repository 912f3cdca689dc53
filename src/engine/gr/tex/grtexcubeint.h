// grtexcubeint.h - data of cube textures. Internal to the renderer.
#pragma once
#include "engine/gr/tex/grtexcube.h"
#include "engine/gr/tex/grtexfile.h"

class GrTextureCubeData final : public GrStoredTexture {
public:
    explicit GrTextureCubeData(u32 flags) : GrStoredTexture(flags) {}
    ~GrTextureCubeData() override;

    void DiscardBits() override {}
    GrTextureData * Clone(u32 flags) override;
    void Update() override {}
    void GetDescription(Coord2u * dims, u32 * levels, u32 * flags) override;
    GrFormat GetFormat() override { return m_bits ? m_format : GR_PLACEHOLDER_FORMAT; }
    DdiTextureType GetType() const override { return DDI_TEXTURE_CUBE; }
    bool IsReady() const override { return m_ready; }
    bool TryMakeExclusive() override { return false; }
    bool Save(const char16_t *) override { return false; }
    const char16_t * SetFileImage(const GrFileImage & image) override;
    void SetPlaceholder() override;

    void SetBits(ImgCubeBits faces, GrFormat format, Coord2u dims, u32 sourceLevels, u32 requestedLevels,
                 GrPixelOwnership ownership);
    GrTexture * ReadOnlyTexture() const { return m_readOnlyTexture; }
    const u8 * GetLevel(u32 face, u32 level) const;  // null: no pixels
    Coord2u Dims() const { return m_dims; }

private:
    ImgCubeBits m_bits = nullptr;
};
