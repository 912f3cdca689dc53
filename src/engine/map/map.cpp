#include "engine/map/map.h"
#include "base/rtl/prop.h"
#include "engine/event/event.h"
#include "engine/map/mapint.h"

bool MapIsReplayed() { return PropGet(PROP_EVENT) && EventIsPlayback(); }
