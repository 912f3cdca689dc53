// trntex.h - the textures of a terrain: its tile types, and the materials of its chunks.
//
// For near chunks the GPU blends the tile types, far chunks get a baked colour texture. Both have a light texture.
#pragma once
#include "base/rtl/owner.h"
#include "engine/gr/mat/grmat.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/tex/trnatlas.h"
#include "engine/map/terrain/tex/trnbake.h"
#include "engine/map/terrain/trnwork.h"
#include <memory>

enum TrnPart : u32 {   // parts of a near chunk
    TRN_PART_BLENDED,  // tiles with several types; a far chunk has only this part
    TRN_PART_PLAIN,    // tiles with one type, whose pixels cost half as much
    TRN_PARTS,
};

struct TrnMaterials {  // of a chunk
    HandleOwner<HGrMaterial> parts[TRN_PARTS];
    HandleOwner<HGrTexture> light;
};

constexpr u32 TRN_MIN_NORMAL_MAP_QUALITY = 3;  // texture quality from which wet terrain has a normal map

class TrnTex {
public:
    // names: the normal map of wet terrain, if MAP_FLAG_SHINE is set, then a texture file per tile type.
    // Missing ones are white.
    TrnTex(const TrnData & terrain, u32 mapFlags, const MapFileNames & names);
    ~TrnTex();
    TrnTex(const TrnTex &) = delete;

    const TrnAtlas & Atlas() const { return m_atlas; }
    const u16 * TileColors(u32 * count) const;  // average colours, 5:6:5

    // *materials must exist until the work is done or cancelled.
    TrnWork BuildMaterials(const TerrainRecord & terrain, Coord2u chunk, u32 level, bool isNear,
                           TrnMaterials * materials) const;

    TrnDisplay display = TRN_DISPLAY_NORMAL;
    void SetOverlay(HGrTexture texture);  // adds a reference

private:
    HGrMaterial CreateMaterial(HGrTexture colors, HGrTexture light, HGrTexture cubeMap, bool isNear,
                               TrnPart part) const;

    std::unique_ptr<TrnTileArt[]> m_artStore;
    TArray<TrnTileArt *> m_arts;  // per tile type
    TArray<u16> m_tileColors;
    TrnAtlas m_atlas;
    HGrTexture m_normalMap = nullptr;  // for wet terrain
    HGrTexture m_overlay = nullptr;
};

void TrnSetShineConstants(const TrnShine & shine);
