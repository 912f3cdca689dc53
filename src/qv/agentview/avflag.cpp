// Flags on the ground, which mark where heroes are to stand.
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avghost.h"

static AvGhost * s_flags[AV_FLAGS];

bool AvFlagRemove(u32 flag) {
    if (!VERIFY(flag < AV_FLAGS)) return false;
    AvGhost * const removedFlag = std::exchange(s_flags[flag], nullptr);
    if (removedFlag) AvGhostDestroy(removedFlag);
    return removedFlag;
}

void AvFlagPlace(u32 flag, const MapPos & point) {
    static constexpr AvFile FILES[] = {AV_FILE_FLAG_1, AV_FILE_FLAG_2, AV_FILE_FLAG_3, AV_FILE_FLAG_4};
    if (!VERIFY(flag < AV_FLAGS)) return;
    AvFlagRemove(flag);
    // All further heroes share one model.
    const AvFile file = flag < ArrayLength(FILES) ? FILES[flag] : AV_FILE_FLAG_2;
    s_flags[flag] = AvGhostCreateFromFile(file, AV_SEQ_FIRST, AV_GHOST_FOREVER, AvMapPoint(point),
                                          AV_GHOST_LOAD_SYNC | AV_GHOST_INDICATOR);
    const Coord2f cameraDirection = AvGetCameraDir2d();
    AvGhostSetFacing(s_flags[flag], {-cameraDirection.x, -cameraDirection.y});  // turned to the camera
}

void AvFlagShutdown() {
    for (u32 flag = 0; flag < AV_FLAGS; ++flag) AvFlagRemove(flag);
}
