// gmclock.h - the clock over a recharging icon: a dark sector that shrinks clockwise from the top until the time is
// up.
//
// The caller positions the model by its transform 0. Advance only changes the vertices, so the frame need not be
// redrawn.
#pragma once
#include "base/rtl/owner.h"
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"

class GmClock {
public:
    GmClock();

    HGrModel CreateModel(const Rect2f & rect);  // the caller closes it
    void SetTimes(f32 elapsedSeconds, f32 totalSeconds);
    bool Advance(f32 seconds);  // false: the time is up

private:
    void BuildFan();

    HandleOwner<HGrDynaset> m_fan;
    Rect2f m_rect = {};
    f32 m_elapsedSeconds = 0;
    f32 m_totalSeconds = 0;
};
