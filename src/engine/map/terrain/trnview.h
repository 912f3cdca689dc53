// trnview.h - the drawn part of a terrain: the chunks around the camera.
//
// A chunk has a mesh and materials. Their detail depends on its distance from the camera. When the camera moves,
// BuildChunks builds the chunks around it again. Parts that would be the same are taken from the drawn chunks. Each
// frame works on this as far as its budget allows. Then the new chunks replace the drawn ones together, because chunks
// from different moments would not fit together at their edges.
#pragma once
#include "engine/map/terrain/tex/trntex.h"
#include "engine/map/terrain/trnmesh.h"
#include "engine/map/terrain/trnwork.h"
#include <memory>
#include <vector>

struct TrnSettings {  // for all terrains
    u32 texQuality = 2;
    u32 detailFactor = 1;   // multiplies the view distance
    f32 distanceScale = 1;  // multiplies distances for the choice of detail
    i32 budget = 3000;      // per frame, in units of about a microsecond
};
extern TrnSettings g_trnSettings;

struct TrnGeosets {
    HandleOwner<HGrGeoset> parts[TRN_PARTS];  // null: no tiles
};

struct TrnChunk {
    Coord2u coord = {};
    u32 level = 0;        // 0 near to 3 far
    bool isNear = false;  // high detail: each tile has its own vertices, and the GPU blends the tile types
    TrnBoxErrors errors = {};
    TrnMesh mesh;
    std::shared_ptr<TrnGeosets> geosets;  // shared with the next version of the chunk, if that has the same
    std::shared_ptr<TrnMaterials> materials;
    HandleOwner<HGrModel> model;
    HandleOwner<HGrModel> borders;  // debugging: marks the chunk's edges
};

struct TrnChunks {
    GrRectu rect = {};             // in chunks
    std::vector<TrnChunk> chunks;  // row by row

    TrnChunk * Find(u32 x, u32 y) {  // returns null outside
        if (x < rect.x0 || x >= rect.x1 || y < rect.y0 || y >= rect.y1) return nullptr;
        return &chunks[(y - rect.y0) * (rect.x1 - rect.x0) + x - rect.x0];
    }
};

class TrnView {
public:
    TrnView(const TerrainRecord & terrain, const MapFileNames & names);
    TrnView(const TrnView &) = delete;

    // Returns true if the drawn mesh changed.
    bool Update(const Coord3f & eye, bool runsTasks);
    void AddVisibleModels(MapView view, TArray<HGrModel> * models);
    void CompletePendingWork();

    // After a change of settings: chooses the level of detail again, or rebuilds all materials.
    void InvalidateDetail() { m_needsUpdate = true; }
    void InvalidateMaterials() { m_needsUpdate = m_needsMaterials = true; }
    void ApplyTextureQuality();  // rebuilds materials if the texture quality changed
    void SetEnabled(bool isEnabled) { m_isEnabled = isEnabled; }

    const TrnChunk * FindChunk(u32 x, u32 y) { return m_drawn.Find(x, y); }  // null: not drawn
    TrnTex & Tex() { return m_tex; }
    const TrnTex & Tex() const { return m_tex; }

    bool showsBorders = false;

private:
    void RunWork(i32 budget);
    TrnWork BuildChunks();
    TrnChunks ListChunks() const;
    void ChooseDetailLevel(const Coord3f & eye, TrnChunk * chunk) const;
    TrnBoxErrors CalcErrors(Coord2u chunk) const;
    TrnMesh SplitMesh(const Coord3f & eye, const TrnChunk & chunk) const;
    std::shared_ptr<TrnGeosets> CreateGeosets(const TrnChunk & chunk) const;
    HGrModel CreateModel(const TrnChunk & chunk) const;

    const TerrainRecord & m_terrain;
    TrnTex m_tex;
    Coord2u m_dims;  // chunks
    TrnChunks m_drawn;

    Coord3f m_eye = {};
    Coord2i m_halfChunk = {INT32_MIN, INT32_MIN};  // position of the eye, in half chunks; initially none
    bool m_isEnabled = true;
    bool m_hasJumped = true;  // the eye is far from the drawn chunks: builds everything in one frame
    u32 m_texQuality = g_trnSettings.texQuality;  // quality of the current materials

    TrnWork m_work;
    bool m_needsUpdate = false;     // the eye or the settings changed since the work began
    bool m_needsMaterials = false;  // the drawn materials cannot be used again
    bool m_isNearMissing = false;   // a chunk near the eye still has low detail
    bool m_hasMeshChanged = false;  // not reported yet
};

// High detail: four vertices per tile. A part without tiles gets null.
void TrnCreateNearGeosets(const TerrainRecord & terrain, const TrnAtlas & atlas, Coord2u chunk,
                          TrnGeosets * geosets);
// Marks the chunk's edges, for debugging.
HGrModel TrnCreateBorderModel(const TerrainRecord & terrain, Coord2u chunk);
HGrGeoset TrnCreateFarGeoset(const TerrainRecord & terrain, Coord2u chunk, const TrnMesh & mesh);
