// compassmarkers.h - the map's markers on the compass. Those too far away stand on its rim; near the player they fade.
#pragma once
#include "qv/ui/game/compass/compassview.h"
#include <map>
#include <memory>
#include <vector>

class CompassMarkers {
public:
    void AddContent(FrameId frame) const;
    // True: they are other pictures than before, and the content must be painted anew.
    bool Update(const CompassView & view);
    void Forget() { m_isKnown = false; }  // a marker changed, or what is explored

    u32 FindAt(const CompassView & view, const Coord2f & point) const;  // of the frame; 0: none
    u32 FindNear(const Coord2f & place) const;                          // of the world
    void SetHovered(u32 marker) { m_hovered = marker; }

private:
    struct Marker {
        u32 id;
        Coord2f place;
        GmSprites * sprites;
        Coord2f offset;  // where it was shown last
    };
    void Collect();

    using Picture = std::pair<u32, u32>;  // file, team
    std::map<Picture, std::unique_ptr<GmSprites>> m_pictures;
    std::vector<Marker> m_markers;  // those that are seen
    u32 m_hovered = 0;
    bool m_isKnown = false;
};
