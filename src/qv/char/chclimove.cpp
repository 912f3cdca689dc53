#include "qv/char/chclimove.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIMOVE_MESSAGES = {};

void    CharCliMoveDirection(const Coord2f &, f32, i32, i32, bool) {}
void    CharCliGoToPoint(const MapPoint &) {}
void    CharCliMoveToPoint(const MapPoint &) {}
void    CharCliSetRotation(f32) {}
void    CharCliReportPosition() {}
void    CharCliSetFacing(const Coord2f &) {}
Coord2f CharCliGetControlledFacing() { return {}; }
bool    CharCliControlledIsLocked() { return false; }
bool    CharCliRecentlyMoved() { return false; }
void    CharCliSetCameraHidden(bool) {}
