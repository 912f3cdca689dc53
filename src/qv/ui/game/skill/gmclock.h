// gmclock.h - a hand that sweeps darkness off a picture, from its top around to the right, until the time is over.
//
// The model is placed by its transform 0 and follows the clock by itself: nothing is painted anew while it runs.
#pragma once
#include "base/rtl/owner.h"
#include "base/rtl/rtlmath.h"
#include "engine/gr/grhandle.h"

class GmClock {
public:
    GmClock();

    HGrModel CreateModel(const Rect2f & rect);  // the caller closes it
    void Set(f32 elapsed, f32 seconds);
    bool Advance(f32 seconds);  // false: it has come around

private:
    void Build();

    HandleOwner<HGrDynaset> m_fan;
    Rect2f m_rect = {};
    f32 m_elapsed = 0;
    f32 m_seconds = 0;
};
