// zonegrass.h - ground cover: grass and other small plants, rendered in clusters.
//
// A cluster contains the plants of 4 x 4 cells in one model, which is built when it first becomes visible. All plants
// share a texture atlas, sway in the wind, use the light texture of the terrain, and fade out in the distance.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/model/grmodel.h"
#include "engine/map/zones/zonefield.h"

class ZoneGrass {
public:
    ZoneGrass(const Rect2f & mapRect, const ZoneData & data, u32 detail);
    ~ZoneGrass() { Clear(); }
    ZoneGrass(const ZoneGrass &) = delete;

    void Clear();  // removes all clusters, since the terrain changed
    void UpdateWind(f32 seconds, f32 wind);
    // isVisible: tests a rectangle in world coordinates.
    template <class F>
    void AddModels(ZoneField * field, const TerrainRecord * terrain, const Coord3f & eye, const F & isVisible,
                   TArray<HGrModel> * models) {
        if (!m_hasPlants) return;
        const Coord2i centre = ToCluster({eye.x, eye.y});
        for (i32 y = centre.y - m_radius; y <= centre.y + m_radius; ++y)
            for (i32 x = centre.x - m_radius; x <= centre.x + m_radius; ++x)
                if (GetAlpha({x, y}, eye) && isVisible(GetRect({x, y})))
                    AddClusterModel({x, y}, field, terrain, eye, models);
    }

private:
    struct Cluster {
        Coord2i coord = {INT32_MIN, INT32_MIN};  // INT32_MIN: empty
        HandleOwner<HGrModel> model;             // null: no plants
        u32 alpha = 255;
        bool hasLight = false;  // the terrain's light texture was available
    };
    struct CoverModel {                 // geometry of a model, with its part of the atlas
        HandleOwner<HGrGeoset> geoset;  // null: unusable
        Coord3f textureU;
        Coord3f textureV;
    };

    static Coord2i ToCluster(const Coord2f & point);
    static Rect2f GetRect(const Coord2i & cluster);
    u32 GetAlpha(const Coord2i & cluster, const Coord3f & eye) const;  // 0 to 255
    void LoadModels();
    void BuildCluster(Cluster * cluster, ZoneField * field);
    bool ApplyTerrainLight(Cluster * cluster, const TerrainRecord * terrain) const;
    void AddClusterModel(const Coord2i & coord, ZoneField * field, const TerrainRecord * terrain,
                         const Coord3f & eye, TArray<HGrModel> * models);

    Rect2f m_mapRect;
    const ZoneData & m_data;
    bool m_hasPlants = false;
    f32 m_maxDistance;
    i32 m_radius;  // clusters
    std::vector<Cluster> m_clusters;
    u32 m_indexMask;
    f32 m_windPhase = 0;  // radians
    bool m_isLoaded = false;
    std::vector<CoverModel> m_models;  // by index in ZoneData::models
    HandleOwner<HGrTexture> m_atlas;
};
