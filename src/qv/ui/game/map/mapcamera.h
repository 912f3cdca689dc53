// mapcamera.h - which part of the world's map a map window shows.
//
// It follows the player, smoothly, and stays within the world. The window that floats over the game can come nearer; how
// near, the game remembers for the next one. The one that lies in the world's map shows all of the player's map, at the
// same scale as what is around it.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/map/gmmap.h"

constexpr f32 GM_MAP_ZOOM_MIN = 1, GM_MAP_ZOOM_MAX = 3.5f;  // units of the interface a pixel

class CGmMapCamera {
public:
    CGmMapCamera(FrameId frame, bool isEmbedded);

    FrameId Frame() const { return m_frame; }
    u32 World() const { return m_world; }
    const ConstRect & MissionRect() const {
        return m_missionRect;
    }  // the player's own map, also with a picture of its own
    const ConstRect & Bounds() const { return m_bounds; }  // what can be seen

    void Advance(f32 seconds);
    void SetSize(const Coord2f & size);
    const Coord2f & Size() const { return m_size; }
    f32 Zoom() const;
    void SetZoom(f32 zoom);
    void SetCentre(const Coord2f & point, bool isAtOnce);
    const Coord2f & Centre() const { return m_smooth.value; }
    Rect2f View() const;  // all that fits into the frame

    Coord2f PointerToMap(const Coord2f & pointer) const;  // -1 to 1 each way
    Coord2f WorldToMap(const Coord2f & place) const { return GmMapWorldToMapPoint(m_missionRect, place); }
    Coord2f MapToWorld(const Coord2f & point) const { return GmMapPointToWorld(m_missionRect, point); }
    Coord2f GetFocusPoint();  // where he is whom the player follows; if he is gone, where he was

private:
    Coord2f Clamp(const Coord2f & point) const;

    FrameId m_frame;
    bool m_isEmbedded;
    u32 m_world;
    ConstRect m_missionRect, m_bounds;
    Coord2f m_size = {0, 0};
    MathSpring2 m_smooth = {1, {}, {}, {}};
    Coord2f m_focus = {0, 0};
};

// One kind of things in a map window. Later layers lie above previous ones, and get the mouse before them.
class CGmMapLayer {
public:
    explicit CGmMapLayer(CGmMapCamera * camera) : m_camera(camera) {}
    CGmMapLayer(const CGmMapLayer &) = delete;
    virtual ~CGmMapLayer() noexcept(false) {}  // closing what it holds may find a fault

    virtual void Update(f32 /*seconds*/) {}
    virtual bool OnMouseDown(const FrameMouse &) { return false; }  // true: it was meant for this one
    virtual void OnMouseMove(const FrameMouse &) {}
    virtual void OnEvent(const FrameMsg &) {}  // of the game: those that some layer subscribed the frame to
    virtual void Draw(const Rect2f & /*seen*/) {}  // this part of the map is on the screen
    virtual void DrawOverlay(const Rect2f & /*seen*/) {}

protected:
    CGmMapCamera & Camera() const { return *m_camera; }
    void ShowTip(const FrameMouse & mouse, const CodedChar * text) const;  // beside the pointer; null: none

private:
    CGmMapCamera * m_camera;
};
