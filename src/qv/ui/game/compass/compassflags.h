// compassflags.h - the flags that tell where somebody shall stand: the buttons that give them out, below the compass, and
// the flags themselves on it.
//
// Flag 0 is the whole party's, 1 to 7 belong to heroes in their order. Buttons exist for the first four, and one takes
// all flags away.
#pragma once
#include "qv/state/topictypes.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/compass/compassview.h"

class CompassMarkers;

constexpr u32 COMPASS_BUTTONS = 4;

bool CompassMayCommand();               // anybody at all
bool CompassFlagIsAvailable(u32 flag);  // there is somebody who would go
MapPoint CompassFlagGetPoint(u32 flag);
bool CompassFlagIsPlaced(u32 flag);
bool CompassFlagAnyPlaced();
void CompassFlagPlace(u32 flag, const MapPoint & point);
void CompassFlagRemove(u32 flag);  // COMPASS_FLAGS: all

struct CompassHit {  // what of the buttons lies under a point
    u32 button = COMPASS_FLAGS;
    bool isClear = false;
    bool isRing = false;  // between them
    bool operator==(const CompassHit &) const = default;
};

class CompassFlags {
public:
    CompassFlags();
    void AddContent(FrameId frame, f32 size, u32 active) const;  // size: of the disc
    void AddFlags(FrameId frame) const;
    void Update(const CompassView & view, const CompassMarkers & markers);
    CompassHit Find(const Coord2f & point, f32 size) const;
    bool SetHovered(const CompassHit & hit);  // true: it is another one
    void ShowTip(FrameId frame, f32 size);

private:
    CompassHit m_hovered;
    u32 m_tip = ~0u;  // what the tip tells
    HandleOwner<HFrameImageList> m_buttons;
    GmSprites m_flags;
};
