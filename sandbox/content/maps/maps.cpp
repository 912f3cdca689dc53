// Writes the sandbox's maps, and what only they need.
#include "sandbox/content/maps/art.h"

void ContentMake() {
    ContentUseSet(CONTENT_DEMAND);
    ArtWrite(), TownWrite(), WildsWrite();
}
