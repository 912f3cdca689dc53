// Whom the player means: under the mouse, chosen, or taken for him.
#include "qv/agentview/avview.h"

void        AvSelectOnViewRemoved(u32, bool) {}
void        AvSelectOnViewCreated(u32) {}
void        AvSelectRefresh(u32) {}
void        AvSelectSuspend(bool) {}
HMapOverlay AvSelectCreateRing(f32, u32) { return nullptr; }
