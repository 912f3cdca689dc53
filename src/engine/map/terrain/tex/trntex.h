// trntex.h - how the ground of a terrain looks: its types' pictures, and the materials of its chunks.
//
// Near chunks blend the types of ground while they are drawn; those farther away get a picture of their own, which is
// computed here. Both have a picture of their light. It takes some steps, of one chunk after the other:
//
//     looks->Begin(ground, chunk, level, isNear);
//     while (looks->Step(ground, &budget)) ...;      // until IsDone
//     HGrMaterial material = looks->TakeMaterial(TRN_PART_BLENDED);
#pragma once
#include "engine/gr/mat/grmat.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/terrain/tex/trnatlas.h"
#include "engine/map/terrain/tex/trnbake.h"
#include <memory>

// Work is counted in units, about a microsecond each. False: there is not enough left for a step.
inline bool TrnSpendBudget(i32 * budget, i32 cost) {
    if (*budget < cost) return false;
    *budget -= cost;
    return true;
}

enum TrnPart : u32 {   // of a near chunk
    TRN_PART_BLENDED,  // tiles at which types of ground meet; a far chunk is all of it
    TRN_PART_PLAIN,    // those of one type: their pixels cost half as much
    TRN_PARTS,
};

constexpr u32 TRN_MIN_WAVES_QUALITY = 3;  // from this texture quality on wet ground has waves

class TrnTex {
public:
    // names: what makes the ground shine where the flag says so, then a file a type. Types without one are white.
    TrnTex(const TrnData & ground, u32 mapFlags, const MapFileNames & names);
    ~TrnTex();
    TrnTex(const TrnTex &) = delete;

    const TrnAtlas & Atlas() const { return m_atlas; }
    const u16 * Colors(u32 * count) const;  // the mean one of each type, 5:6:5

    void Begin(const TrnData & ground, Coord2u chunk, u32 level, bool isNear, bool isWet,
               const Coord3f & place);
    bool Step(const TrnData & ground, i32 * budget);  // false: the budget is spent, or it is done
    bool IsDone() const { return m_phase == PHASE_NONE; }
    void Cancel();
    HGrMaterial TakeMaterial(TrnPart part) { return std::exchange(m_materials[part], nullptr); }
    HGrTexture TakeLight() { return std::exchange(m_light, nullptr); }

    TrnDisplay display = TRN_DISPLAY_NORMAL;
    void SetOverlay(HGrTexture texture);  // keeps a handle of its own

private:
    enum Phase : u32 {
        PHASE_NONE,
        PHASE_LIGHT,
        PHASE_COLORS,
        PHASE_MATERIAL,
    };
    HGrMaterial MakeMaterial(HGrTexture colors, TrnPart part) const;

    std::unique_ptr<TrnTileArt[]> m_artStore;
    TArray<TrnTileArt *> m_arts;  // by type
    TArray<u16> m_colors;
    TrnAtlas m_atlas;
    HGrTexture m_waves = nullptr;  // how the surface of wet ground leans
    HGrTexture m_overlay = nullptr;

    // The chunk that is worked on
    Phase m_phase = PHASE_NONE;
    Coord2u m_chunk = {};
    u32 m_level = 0;
    bool m_isNear = false;
    bool m_isWet = false;
    Coord3f m_place = {};
    TrnChunkBlend m_look;
    TrnColorBaker m_baker;
    HGrTexture m_light = nullptr;
    HGrMaterial m_materials[TRN_PARTS] = {};
};

void TrnSetShineConstants(const TrnShine & shine);
