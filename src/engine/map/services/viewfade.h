// viewfade.h - what stands between the camera and what it looks at fades after a while, and comes back.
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

struct ViewOccluder {  // what all that stand there with the same model file have in common
    ModelCylinder bounds = {};
    bool neverFades = false;
    bool isKnown = false;
};
void ViewOccluderRead(HModel model, ViewOccluder * body);  // once the model's file has come

// Whether it is in the way. models: what was drawn of it.
bool ViewIsBlocked(const ViewLine & view, const ViewOccluder & body, const Coord3f & position, f32 scale,
                   u32 count, const HGrModel * models);

class ViewFade {
public:
    f32 Opacity() const { return m_opacity; }
    void Update(bool isInTheWay, f32 seconds);

private:
    static constexpr f32 STAYS = 1.5f;  // seconds, before it fades

    f32 m_opacity = 1;
    f32 m_holdTime = STAYS;  // until it fades, or comes back
};
