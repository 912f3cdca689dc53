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

// --- A view -------------------------------------------------------------------------------------------

CAvView::CAvView(u32 agent, AvType type) : m_agent(agent), m_type(type) {}
CAvView::~CAvView() = default;

AvSelectInfo CAvView::GetSelectInfo(bool) { return {}; }
void         CAvView::GetLabels(AvLabel *, AvLabel *) {}
void         CAvView::Update(f32) {}
bool         CAvView::Intersect(const AvRay &, f32 *) { return false; }
bool         CAvView::Filter(AvMask, f32 *) { return false; }
