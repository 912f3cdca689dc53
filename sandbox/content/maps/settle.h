// settle.h - adds buildings and other props to a map, with their shadows and lights.
#pragma once
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"
#include <algorithm>

// Beyond wading depth the ground drops steeply. Characters cannot walk down there, so nobody walks into the sea.
inline f32 LimitWadingDepth(f32 height) {
    constexpr f32 MAX_WADING_HEIGHT = -36, DEEP_WATER_HEIGHT = -150;
    return height > MAX_WADING_HEIGHT ? height : std::min(height, DEEP_WATER_HEIGHT);
}

// Height of the ground by its distance from the shore, positive on land. Linear on both sides: otherwise interpolation
// between tiles would distort the shoreline.
constexpr f32 BeachHeight(f32 shoreDistance) { return 0.28f * shoreDistance; }

class PropPlacer {
public:
    explicit PropPlacer(MapFile * map) : m_map(map) {}

    // returns the prop's index
    u32 AddProp(u32 fileId, const Coord2f & position, f32 degrees = 0, f32 scale = 1, f32 heightOffset = 0);
    // Adds a prop of a town plan with everything that it needs: campfires get a light, boats float on the water.
    void AddPlannedProp(u32 fileId, const Coord2f & position, f32 degrees);
    // each house differs from the previous one
    void AddHouse(const Coord2f & position, f32 degrees, f32 scale = 1);
    // A rock on the ground. On a slope it is sunk until its lower edge touches the ground.
    void AddRock(const Coord2f & position, f32 degrees, f32 scale, f32 heightOffset);
    void AddTree(u32 fileId, const Coord2f & position, f32 scale = 1);
    bool IsNearTree(const Coord2f & position, f32 maxDistance) const;  // a tree that was added earlier
    void AddTower(const Coord2f & position, f32 degrees);
    void AddLantern(const Coord2f & position, f32 degrees);
    void AddLanternPair(const Coord2f & first, const Coord2f & second);  // with a single light between them
    // Marks an exit with a row of these props along its edge, where players enter it. The row has a gap for the road.
    void AddExitMarkers(u32 fileId, const MapExit & exit);
    void AddCampfire(const Coord2f & position, f32 height = 0, f32 scale = 1);
    // The stones of the gate that the game server adds at PLACE_LONE_GATE, between ruins of a wall.
    void AddLoneGateway(u32 mapFile);
    // TOWN_GATE between two towers, with this number of wall segments on each side.
    void AddGateWall(u32 segments);

protected:
    static constexpr f32 WALL_LENGTH = 190;  // of a segment

    MapFile * m_map;

private:
    void ClearGround(const Coord2f & position);  // plants would grow through a prop there
    // How much lower the ground is at this distance, in the direction in which it is lowest.
    f32 DropAround(const Coord2f & position, f32 radius) const;
    // Adds a segment of a town wall. Its stones continue those of the other segments, also on sloping ground.
    void AddWall(u32 fileId, const Coord2f & position, f32 degrees);
    void AddGatewayShadow(const Coord2f & position, f32 degrees = 0);

    u32 m_houseCount = 0;
    std::vector<Coord2f> m_trees;
};
