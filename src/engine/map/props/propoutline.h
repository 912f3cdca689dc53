// propoutline.h - what one runs into of the things on a map, and what one walks on.
//
// The outlines of models are brought to where the props stand. Floors become planes of the whole map, numbered from 1
// in the order of the props, and the ways onto them portals.
#pragma once
#include "engine/map/props/props.h"
#include "engine/model/collide/mdlcollide.h"
#include <vector>

struct PropPlace {
    u32 file;
    Coord3f position;
    Coord3f forward;
    f32 scale;
};

class PropOutlines {
public:
    explicit PropOutlines(const MapFileNames & names) : m_names(names), m_models(names.Count()) {}

    f32 GetRadius(u32 file);                                // of its model; 0: none is known
    void AddFootprint(u32 count, const Coord2f * corners);  // a wall on the ground
    bool Add(u32 prop, const PropPlace & place);            // false: more planes than fit

    // Those of the ground come first.
    const TArray<PathPoint> & Ground() const { return m_ground; }
    const TArray<PathPoint> & Floors() const { return m_floors; }
    const TArray<u16> & PlaneOwners() const { return m_planeOwners; }  // entry 0 is nobody's
    // The edges through which one steps from the ground onto a floor, two points each.
    void GetPortals(TArray<Coord2f> * portals) const;

private:
    struct Model {
        bool isRead = false;
        f32 radius = 0;
        TArray<MdlOutlinePoint> outline;  // without the points on straight edges
    };
    const Model & Read(u32 file);

    const MapFileNames & m_names;
    std::vector<Model> m_models;
    TArray<PathPoint> m_ground;
    TArray<PathPoint> m_floors;
    TArray<u16> m_planeOwners;
    u32 m_portals = 0;
};
