// compassmarkers.h - the map's markers on the compass. Distant ones are shown at its rim; markers near the player are
// faded.
#pragma once
#include "qv/ui/game/compass/compassview.h"
#include <map>
#include <memory>
#include <vector>

class CompassMarkers {
public:
    void AddContent(FrameId frame) const;
    // True: there are new or removed models, so the frame must be redrawn.
    bool Update(const CompassView & view);
    // Call it after markers or the explored area have changed.
    void Invalidate() { m_areMarkersCollected = false; }

    u32 FindAtFramePoint(const CompassView & view, const Coord2f & point) const;  // marker id; 0: none
    u32 FindAtPosition(const Coord2f & position) const;
    void SetHovered(u32 marker) { m_hoveredMarker = marker; }

private:
    struct Marker {
        u32 id;
        Coord2f position;
        GmSprites * sprites;
        Coord2f offset;  // current offset on the compass
    };
    void CollectVisibleMarkers();

    using ImageKey = std::pair<u32, u32>;  // file, team
    std::map<ImageKey, std::unique_ptr<GmSprites>> m_sprites;
    std::vector<Marker> m_markers;  // the visible ones
    u32 m_hoveredMarker = 0;
    bool m_areMarkersCollected = false;
};
