// compassflags.h - the flags that tell heroes and henchmen where to go: the buttons below the compass, and the flags
// on it.
//
// Flag 0 is for the whole party, flags 1 to 7 for the heroes in their order. Flags 0 to 3 have buttons; another
// button removes all flags.
#pragma once
#include "qv/state/topictypes.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/compass/compassview.h"

class CompassMarkers;

constexpr u32 COMPASS_BUTTON_COUNT = 4;

bool CompassCanCommand();               // true if the player commands any hero or henchman
bool CompassFlagIsAvailable(u32 flag);  // true if somebody would follow the flag
MapPoint CompassFlagGetPoint(u32 flag);
bool CompassFlagIsPlaced(u32 flag);
bool CompassFlagIsAnyPlaced();
void CompassFlagPlace(u32 flag, const MapPoint & point);
void CompassFlagRemove(u32 flag);  // COMPASS_ALL_FLAGS: removes all

struct CompassHit {                    // result of a hit test on the buttons
    u32 buttonFlag = COMPASS_NO_FLAG;  // the flag that the button places
    bool isClearButton = false;
    bool isOnRing = false;  // on the ring of buttons
    bool operator==(const CompassHit &) const = default;
};

class CompassFlags {
public:
    CompassFlags();
    void AddButtons(FrameId frame, f32 discSize, u32 activeFlag) const;
    void AddFlags(FrameId frame) const;
    void Update(const CompassView & view, const CompassMarkers & markers);
    CompassHit HitTest(const Coord2f & point, f32 size) const;
    bool SetHovered(const CompassHit & hit);  // true: the hovered button has changed
    void RefreshTip(FrameId frame, f32 size);

private:
    CompassHit m_hoveredHit;
    u32 m_tip = ~0u;  // the current tip
    HandleOwner<HFrameImageList> m_buttons;
    GmSprites m_flags;
};
