// worldcamera.h - which part of the world the world's map shows: all of it, a pixel a unit, or what lies between.
#pragma once
#include "qv/ui/game/map/gmmap.h"

class WorldCamera {
public:
    explicit WorldCamera(const ConstRect & bounds);

    bool SetSize(const Coord2f & size);  // false: it is the same
    const Coord2f & Size() const { return m_size; }
    void SetZoom(f32 nearness) { m_nearness = nearness; }  // 0: the whole world, 1: near
    void SetCentre(const Coord2f & point, bool isAtOnce);  // as near to it as the world allows
    const Coord2f & Centre() const { return m_smooth.value; }
    bool Advance(f32 seconds);  // true: something else is seen

    Rect2f View() const;
    f32 Scale() const;  // pixels of the map a unit
    Coord2f FrameToMap(const Coord2f & point) const;
    Coord2f MapToFrame(const Coord2f & point) const;

private:
    Rect2f m_bounds;
    Coord2f m_size = {1, 1};
    f32 m_nearness = 1;
    MathSpring2 m_smooth = {0.25f, {}, {}, {}};
};
