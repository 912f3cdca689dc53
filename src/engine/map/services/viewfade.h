// viewfade.h - fades out props and plants between the camera and its target, and those around the camera. Fades them
// in again afterwards.
#pragma once
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"
#include "engine/model/model.h"
#include <algorithm>

struct ViewLine {
    Coord3f eye = {};
    Coord3f toTarget = {};  // vector from the eye to the target
    f32 length = 0;         // distance
};
ViewLine ViewGetLine(const Coord3f & eye, const Coord3f & target);

struct ViewOccluder {  // shared by all objects with the same model
    ModelCylinder bounds = {};
    f32 trunkHeight = 0;  // 0: not a tree
    bool neverFades = false;
    bool isModelRead = false;
};
void ViewOccluderReadModel(HModel model, ViewOccluder * occluder);  // has no effect until the model is loaded

enum ViewObstruction : u32 {
    VIEW_FREE,
    VIEW_BLOCKED,  // the object hides the target
    VIEW_AT_EYE,   // the eye is among leaves or inside of the object, or the near plane cuts it
};
// models: what was last drawn of the object.
ViewObstruction ViewGetObstruction(const ViewLine & view, const ViewOccluder & occluder,
                                   const Coord3f & position, f32 scale, u32 count, const HGrModel * models);

// Models with this alpha value are not drawn. Alpha 0 would remove their parts, which ViewGetObstruction needs.
constexpr u32 VIEW_HIDDEN_ALPHA = 1;

class ViewFade {
public:
    u32 Alpha() const { return std::max(MathRoundToUnsigned(m_opacity * 255), VIEW_HIDDEN_ALPHA); }
    void Update(ViewObstruction obstruction, f32 seconds);

private:
    static constexpr f32 FADE_OUT_DELAY_SECONDS = 1.5f;  // delay before fading

    f32 m_opacity = 1;
    f32 m_delaySeconds = FADE_OUT_DELAY_SECONDS;  // seconds until the object fades out or in
};
