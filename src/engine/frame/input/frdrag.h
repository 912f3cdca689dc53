// frdrag.h - for drags that only remove something from its place: a skill from the skill bar, an item from a trade.
//
// Windows accept drops even if they have no use for them, so that an item that is dropped on a window does not land
// on the ground of the map. A drag that only removes something ignores the windows.
#pragma once

void FrameDragIgnoreWindows();  // call it after FrameDragStart
