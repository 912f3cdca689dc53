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

struct ViewBody {  // what all that stand there with the same model file have in common
    ModelCylinder bounds = {};
    bool neverFades = false;
    bool holdsCamera = false;  // off: one sees nothing through it
    bool isKnown = false;
};
void ViewBodyRead(HModel model, const char16_t * file, ViewBody * body);  // once the model's file has come

enum ViewCover : u32 {
    VIEW_COVER_NONE,
    VIEW_COVER_BEFORE,  // it is in the way
    VIEW_COVER_AROUND,  // the eye is among its branches
};
// models: what was drawn of it.
ViewCover ViewFindCover(const ViewLine & view, const ViewBody & body, const Coord3f & position, f32 scale,
                        u32 count, const HGrModel * models);

class ViewFade {
public:
    f32 Opacity() const { return m_opacity; }
    void Update(ViewCover cover, f32 seconds);

private:
    static constexpr f32 STAYS = 1.5f;  // seconds, before it fades

    f32 m_opacity = 1;
    f32 m_holdTime = STAYS;  // until it fades, or comes back
};
