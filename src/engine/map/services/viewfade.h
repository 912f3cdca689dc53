// viewfade.h - what stands between the camera and what it looks at fades after a while, and comes back. Trees, banners
// and awnings do not hold the camera off: they vanish at once when it gets in among them.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"
#include "engine/model/model.h"

struct ViewLine {
    Coord3f eye = {};
    Coord3f way = {};  // to what it looks at
    f32 length = 0;    // of that
};
ViewLine ViewLineBetween(const Coord3f & eye, const Coord3f & target);

// Whether something within an upright cylinder is in the way: any of its models.
bool ViewIsBlocked(const ViewLine & view, const Circle2f & circle, u32 count, const HGrModel * models);

// Whether the eye is in, or next to, what a standing model draws.
bool ViewIsWithin(const ViewLine & view, const Coord3f & position, const ModelCylinder & bounds, f32 scale);

constexpr f32 VIEW_FADE_LOWEST = 36;  // one looks over what is smaller

enum ViewCover : u32 {
    VIEW_COVER_NONE,
    VIEW_COVER_BEFORE,  // it is in the way
    VIEW_COVER_AROUND,  // the eye is among its branches
};

class ViewFade {
public:
    f32 Opacity() const { return m_opacity; }
    void Update(ViewCover cover, f32 seconds);

private:
    static constexpr f32 STAYS = 1.5f;  // seconds, before it fades

    f32 m_opacity = 1;
    f32 m_holdTime = STAYS;  // until it fades, or comes back
};
