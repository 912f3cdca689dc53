// Writes the props, gadgets, items and projectiles of the sandbox's maps.
#include "sandbox/content/objects/objects.h"
#include "sandbox/builder/content.h"
#include "sandbox/builder/model/materials.h"

void ContentWriteAll() {
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WritePlantModels(), WriteBuildingModels(), WriteHouseModels(), WriteFurnitureModels(), WriteStallModels(),
        WriteGadgetModels(), WriteItemModels(), WriteLocationPropModels(), WriteDeckEdgeModel();
}

Painter PaintInSeason(Season season, const Painter & painter) {
    if (season == SUMMER) return painter;
    return [painter](const SurfacePoint & point) {
        constexpr Color SNOW = {0.72f, 0.75f, 0.77f};
        const f32 upFacing = -point.normal.z + 0.3f * (Grain(point.position * 0.12f) - 0.5f);
        LayerColors colors = painter(point);
        colors.base = Mix(colors.base, SNOW * SurfaceLight(point), SmoothStep(0.2f, 0.65f, upFacing));
        return colors;
    };
}
