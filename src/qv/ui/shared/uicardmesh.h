// uicardmesh.h - meshes and materials for the rim of a card (uicardselect.h), and for the glow around a selected one.
//
// The meshes are centred on {0, 0}. The caller must close all handles.
#pragma once
#include "engine/gr/grhandle.h"
#include "host/types.h"

HGrGeoset UiCardBuildRim(const Coord2f & cardSize);
HGrGeoset UiCardBuildGlow(const Coord2f & cardSize);

// The model's first texture transform moves the highlight on the rim, and the sparks of the glow.
HGrMaterial UiCardCreateRimMaterial();
HGrMaterial UiCardCreateGlowMaterial();
