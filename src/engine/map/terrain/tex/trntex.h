// trntex.h - the textures of a terrain: its tile types, and the materials of its chunks.
//
// For near chunks the GPU blends the tile types, far chunks get a baked colour texture. Both have a light texture.
// The materials of a chunk are built in steps, one chunk at a time:
//
//     tex->StartChunk(terrain, chunk, level, isNear, isShiny, position);
//     while (tex->Step(terrain, &budget)) ...;      // until IsDone
//     HGrMaterial material = tex->TakeMaterial(TRN_PART_BLENDED);
#pragma once
#include "engine/gr/mat/grmat.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/tex/trnatlas.h"
#include "engine/map/terrain/tex/trnbake.h"
#include <memory>

// Costs are in units of about a microsecond. Returns false if the budget is too small.
inline bool TrnSpendBudget(i32 * budget, i32 cost) {
    if (*budget < cost) return false;
    *budget -= cost;
    return true;
}

enum TrnPart : u32 {   // parts of a near chunk
    TRN_PART_BLENDED,  // tiles with several types; a far chunk has only this part
    TRN_PART_PLAIN,    // tiles with one type, whose pixels cost half as much
    TRN_PARTS,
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

    void StartChunk(const TrnData & terrain, Coord2u chunk, u32 level, bool isNear, bool isShiny,
                    const Coord3f & position);
    bool Step(const TrnData & terrain, i32 * budget);  // returns false when complete, or out of budget
    bool IsDone() const { return m_phase == PHASE_NONE; }
    void Cancel();
    HGrMaterial TakeMaterial(TrnPart part) { return std::exchange(m_materials[part], nullptr); }
    HGrTexture TakeLightTexture() { return std::exchange(m_light, nullptr); }

    TrnDisplay display = TRN_DISPLAY_NORMAL;
    void SetOverlay(HGrTexture texture);  // adds a reference

private:
    enum Phase : u32 {
        PHASE_NONE,
        PHASE_LIGHT,
        PHASE_COLORS,
        PHASE_MATERIAL,
    };
    HGrMaterial CreateMaterial(HGrTexture colors, TrnPart part) const;

    std::unique_ptr<TrnTileArt[]> m_artStore;
    TArray<TrnTileArt *> m_arts;  // per tile type
    TArray<u16> m_tileColors;
    TrnAtlas m_atlas;
    HGrTexture m_normalMap = nullptr;  // for wet terrain
    HGrTexture m_overlay = nullptr;

    // The chunk in progress.
    Phase m_phase = PHASE_NONE;
    Coord2u m_chunk = {};
    u32 m_level = 0;
    bool m_isNear = false;
    bool m_isShiny = false;
    Coord3f m_position = {};
    TrnChunkBlend m_blend;
    TrnColorBaker m_baker;
    HGrTexture m_light = nullptr;
    HGrMaterial m_materials[TRN_PARTS] = {};
};

void TrnSetShineConstants(const TrnShine & shine);
