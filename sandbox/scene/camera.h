// camera.h - the eye of the visitor: it looks at a point on the island, from around it.
//
// A held mouse button turns it, the wheel goes near or far, W A S D or the arrows walk. Until somebody does
// any of this it drifts slowly around.
#pragma once
#include "engine/event/event.h"
#include "engine/gr/math/grvec.h"

class Camera {
public:
    void Listen();  // takes the events of the thread's context
    void Update(f32 seconds);

    Coord3f         Eye() const;
    const Coord3f & Target() const { return m_target; }
    void            LoadView(bool isMirrored) const;  // as the current view; mirrored: as the lake sees it

private:
    static void OnPress(const EventHdr *, const void * data);
    static void OnMove(const EventHdr *, const void * data);
    static void OnDrag(const EventHdr *, const void * data);
    static void OnWheel(const EventHdr *, const void * data);
    void        Turn(f32 x, f32 y);  // as far as the mouse went
    Coord3f     Direction() const;   // from the target to the eye

    Coord3f m_target = {0, 0, 5.6f};
    f32     m_around = 2.23f;  // radians; opposite the sun
    f32     m_up = 0.15f;
    f32     m_away = 22;
    Coord2f m_mouse = {};
    bool    m_isDrifting = true;
};
