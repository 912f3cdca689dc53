// propoutline.h - outlines of props: obstacles, and walkable surfaces.
//
// Transforms the outlines of models to the positions of the props. Each walkable surface becomes a plane of the map,
// numbered from 1 in the order of the props. The edges that lead onto it become portals.
#pragma once
#include "engine/map/props/props.h"
#include "engine/model/collide/mdlcollide.h"
#include <vector>

struct PropTransform {
    u32 file;
    Coord3f position;
    Coord3f forward;
    f32 scale;
};

class PropOutlines {
public:
    explicit PropOutlines(const MapFileNames & names) : m_names(names), m_models(names.Count()) {}

    f32 GetRadius(u32 fileIndex);                           // of the model's collision; 0: unknown
    void AddFootprint(u32 count, const Coord2f * corners);  // an obstacle on the ground
    bool Add(u32 prop, const PropTransform & transform);    // returns false if there are too many planes

    // Outlines on plane 0, and on all other planes.
    const TArray<PathPoint> & Ground() const { return m_groundOutlines; }
    const TArray<PathPoint> & Floors() const { return m_floorOutlines; }
    // Prop per plane; entry 0 is the ground.
    const TArray<u16> & PlaneOwners() const { return m_planeOwners; }
    // Portal edges on the ground, two points each.
    void AppendPortalLines(TArray<Coord2f> * portalLines) const;

private:
    struct Model {
        bool isRead = false;
        f32 radius = 0;
        TArray<MdlOutlinePoint> outline;  // without points on straight edges
    };
    const Model & GetOrReadModel(u32 fileIndex);

    const MapFileNames & m_names;
    std::vector<Model> m_models;
    TArray<PathPoint> m_groundOutlines;
    TArray<PathPoint> m_floorOutlines;
    TArray<u16> m_planeOwners;
    u32 m_portalCount = 0;
};
