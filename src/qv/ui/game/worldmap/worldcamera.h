// worldcamera.h - the visible part of the world map, zoomed between the complete world and one map pixel per unit.
#pragma once
#include "qv/ui/game/map/gmmap.h"

class WorldCamera {
public:
    enum Motion : bool {
        SMOOTH,
        IMMEDIATE
    };
    explicit WorldCamera(const ConstRect & bounds);

    bool SetSize(const Coord2f & size);  // false: the size has not changed
    const Coord2f & Size() const { return m_size; }
    void SetZoom(f32 zoom) { m_zoom = zoom; }              // 0: complete world, 1: one map pixel per unit
    void SetCentre(const Coord2f & point, Motion motion);  // clamped to the bounds of the world
    const Coord2f & Centre() const { return m_centre.value; }
    bool Advance(f32 seconds);  // true: the view has changed

    Rect2f ViewRect() const;
    f32 Scale() const;  // map pixels per unit of the frame
    Coord2f FrameToMap(const Coord2f & point) const;
    Coord2f MapToFrame(const Coord2f & point) const;

private:
    Rect2f m_bounds;
    Coord2f m_size = {1, 1};
    f32 m_zoom = 1;
    MathSpring2 m_centre = {0.25f, {}, {}, {}};
};
