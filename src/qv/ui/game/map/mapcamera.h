// mapcamera.h - the visible part of the map in a map window, and the base class of the window's layers.
//
// The camera follows the player smoothly and stays within the world. The map window has a zoom, which is kept for the
// next map. The map embedded in the world map always shows the player's complete map, at the scale of the world map.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/map/gmmap.h"

constexpr f32 GM_MAP_ZOOM_MIN = 1, GM_MAP_ZOOM_MAX = 3.5f;  // interface units per map pixel

class CGmMapCamera {
public:
    enum Motion : bool {
        SMOOTH,
        IMMEDIATE
    };
    CGmMapCamera(FrameId frame, bool isEmbedded);

    FrameId Frame() const { return m_frame; }
    u32 World() const { return m_world; }
    const ConstRect & MissionRect() const { return m_missionRect; }  // area of the player's map
    const ConstRect & Bounds() const { return m_bounds; }            // the view stays inside

    void AnimateCentre(f32 seconds);
    void SetSize(const Coord2f & size);
    const Coord2f & Size() const { return m_size; }
    f32 Zoom() const;
    void SetZoom(f32 zoom);
    void SetCentre(const Coord2f & point, Motion motion);
    const Coord2f & Centre() const { return m_centre.value; }
    Rect2f ViewRect() const;  // the part of the map that fits into the frame

    Coord2f PointerToMap(const Coord2f & pointer) const;  // pointer: FrameMouse::point, -1 to 1
    Coord2f WorldToMap(const Coord2f & position) const {
        return GmMapWorldToMapPoint(m_missionRect, position);
    }
    Coord2f MapToWorld(const Coord2f & point) const { return GmMapPointToWorld(m_missionRect, point); }
    Coord2f GetFocusPoint();  // last known point of the agent or marker that the player's camera follows

private:
    Coord2f ClampCentre(const Coord2f & point) const;

    FrameId m_frame;
    bool m_isEmbedded;
    u32 m_world;
    ConstRect m_missionRect, m_bounds;
    Coord2f m_size = {0, 0};
    MathSpring2 m_centre = {1, {}, {}, {}};
    Coord2f m_focusPoint = {0, 0};
};

// One kind of content in a map window. Later layers are drawn on top, and receive mouse clicks first.
class CGmMapLayer {
public:
    explicit CGmMapLayer(CGmMapCamera * camera) : m_camera(camera) {}
    CGmMapLayer(const CGmMapLayer &) = delete;
    virtual ~CGmMapLayer() noexcept(false) {}  // handles in derived classes may throw in their destructors

    virtual void Update(f32 /*seconds*/) {}
    virtual bool OnMouseDown(const FrameMouse &) { return false; }  // true: consumed
    virtual void OnMouseMove(const FrameMouse &) {}
    virtual void OnEvent(const FrameMsg &) {}  // also events that only other layers have subscribed to
    virtual void Draw(const Rect2f & /*visibleRect*/) {}  // visibleRect: the part of the map on the screen
    virtual void DrawOverlay(const Rect2f & /*visibleRect*/) {}  // drawn above all layers

protected:
    CGmMapCamera & Camera() const { return *m_camera; }
    // beside the cursor; null: removes the tip
    void ShowTip(const FrameMouse & mouse, const CodedChar * text) const;

private:
    CGmMapCamera * m_camera;
};
