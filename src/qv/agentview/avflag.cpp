// Flags on the ground, which tell heroes where to stand.
#include "qv/agentview/avview.h"
#include "qv/agentview/fx/avghost.h"

static struct Flag {
    AvGhost * ghost;
    MapPos point;
    bool isPlaced;
} s_flags[AV_FLAGS];

static void Show(u32 flag) {
    static constexpr AvFile FILES[] = {AV_FILE_FLAG_1, AV_FILE_FLAG_2, AV_FILE_FLAG_3, AV_FILE_FLAG_4};
    const AvFile file = flag < ArrayLength(FILES) ? FILES[flag] : AV_FILE_FLAG_2;
    s_flags[flag].ghost = AvGhostCreateFromFile(file, AV_SEQ_FIRST, AV_GHOST_FOR_EVER,
                                                AvMapPoint(s_flags[flag].point), AV_GHOST_RESIDENT);
    const Coord2f ahead = AvGetCameraDir2d();
    AvGhostSetFacing(s_flags[flag].ghost, {-ahead.x, -ahead.y});  // whoever places it sees it well
}

bool AvFlagRemove(u32 flag) {
    if (!VERIFY(flag < AV_FLAGS)) return false;
    const Flag former = std::exchange(s_flags[flag], {});
    if (former.ghost) AvGhostDestroy(former.ghost);
    return former.isPlaced;
}

void AvFlagPlace(u32 flag, const MapPos & point) {
    if (!VERIFY(flag < AV_FLAGS)) return;
    AvFlagRemove(flag);
    s_flags[flag] = {nullptr, point, true};
    if (AvIsShown()) Show(flag);
}

void AvFlagShowAll() {
    for (u32 flag = 0; flag < AV_FLAGS; ++flag)
        if (s_flags[flag].isPlaced && !s_flags[flag].ghost) Show(flag);
}
void AvFlagShutdown() {
    for (u32 flag = 0; flag < AV_FLAGS; ++flag) AvFlagRemove(flag);
}
