// faketexture.h - textures without pixels, for tests of objects that refer to textures.
#pragma once
#include "engine/gr/tex/grtex.h"

class FakeTextureData : public GrTextureData {
public:
    explicit FakeTextureData(DdiTextureType type = DDI_TEXTURE_2D) : m_type(type) {}
    bool isReady = true;

    void AddOwner(GrTexture *, GrTextureAccess) override { AddRef(); }
    void RemoveOwner(GrTexture *) override { Release(); }
    void DiscardBits() override {}
    GrTextureData * Clone(u32) override { return new FakeTextureData(m_type); }
    void Update() override { isReady = true; }
    void GetDescription(Coord2u * dims, u32 * levels, u32 * flags) override {
        *dims = {4, 4};
        *levels = 1;
        *flags = 0;
    }
    u32 GetFlags() const override { return 0; }
    GrFormat GetFormat() override { return GR_FORMAT_DXT1; }
    DdiTextureType GetType() const override { return m_type; }
    bool IsReady() const override { return isReady; }
    bool TryMakeExclusive() override { return false; }
    bool Save(const char16_t *) override { return false; }

private:
    DdiTextureType m_type;
};

inline HGrTexture FakeTextureCreate(DdiTextureType type = DDI_TEXTURE_2D) {
    return HandleCreate<HGrTexture>(new GrTexture(new FakeTextureData(type), GR_READ_ONLY),
                                    GrTexture::ACCESS_KEY);
}
