// Writes the props, gadgets, items and projectiles of the sandbox's maps.
#include "sandbox/content/objects/objects.h"
#include "sandbox/builder/content.h"

void ContentWriteAll() {
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WritePlantModels(), WriteBuildingModels(), WriteFurnitureModels(), WriteStallModels(),
        WriteGadgetModels(), WriteItemModels(), WriteLocationPropModels(), WriteDeckEdgeModel();
}
