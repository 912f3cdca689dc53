// uicardmesh.h - the rim around a card (uicardselect.h), and the light that runs along it when the card is chosen.
//
// Both lie around {0, 0}, for a card of the size given. Whoever gets a handle closes it.
#pragma once
#include "engine/gr/grhandle.h"
#include "host/types.h"

HGrGeoset UiCardBuildRim(const Coord2f & card);
HGrGeoset UiCardBuildGlow(const Coord2f & card);

// The first texture transform of a model moves the light on the rim, and the sparks.
HGrMaterial UiCardCreateRimMaterial();
HGrMaterial UiCardCreateGlowMaterial();
