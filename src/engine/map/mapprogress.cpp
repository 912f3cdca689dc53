#include "engine/map/mapint.h"

MapProgress::MapProgress(MapProgressProc proc, uptr user) : m_proc(proc), m_user(user) {
    m_tasks.Add({0, 1});
}

void MapProgress::Begin(f32 share) {
    if (!VERIFY(share <= 1)) share = 1;
    const Task around = m_tasks.Top();
    m_tasks.Add({m_next, m_next + share * (around.end - around.start)});
}

void MapProgress::End() {
    if (!VERIFY(m_tasks.Count() > 1)) return;
    m_next = m_tasks.Pop().end;
    Report(m_next);
}

void MapProgress::Set(f32 fraction) {
    const Task task = m_tasks.Top();
    Report(task.start + fraction * (task.end - task.start));
}

void MapProgress::Report(f32 fraction) {
    m_reported = fraction;
    if (m_proc) m_proc(m_user, fraction);
}
