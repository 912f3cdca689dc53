#include "qv/agentview/avview.h"
#include <algorithm>

// --- Attach points ------------------------------------------------------------------------------------

bool AvGetActionPoints(HModel model, u32 key, u32 count, Coord3f * points) {
    static TArray<Coord3f> s_places;
    s_places.Clear();
    if (model) ModelGetAttachPoints(model, key, &s_places, nullptr);
    if (s_places.Count() < count) return false;
    std::copy_n(s_places.Data(), count, points);
    return true;
}
bool AvGetAttachPoint(HModel model, u32 key, Coord3f * point) {
    *point = {};
    return AvGetActionPoints(model, key, 1, point);
}

// --- The manager --------------------------------------------------------------------------------------

CAvView * ManagerFindAgent(u32) { return nullptr; }
bool      ManagerIsAlert() { return false; }
