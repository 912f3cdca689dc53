// files.h - icons of map markers.
#pragma once
#include "host/types.h"

enum CompassFileId : u32 {
    MARKER_SQUARE = 2206500,
    MARKER_GATE,
    MARKER_QUAY,
    MARKER_BRIDGE,
    MARKER_LAKE,
    COMPASS_FILES_END,
};
