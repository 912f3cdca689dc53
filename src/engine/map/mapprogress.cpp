#include "engine/map/mapint.h"

MapProgress::MapProgress(MapProgressProc proc, uptr user) : m_proc(proc), m_user(user) {
    m_tasks.Add({0, 1});
}

void MapProgress::BeginTask(f32 fractionOfParent) {
    if (!VERIFY(fractionOfParent <= 1)) fractionOfParent = 1;
    const Task parent = m_tasks.Top();
    m_tasks.Add({m_completedFraction, m_completedFraction + fractionOfParent * (parent.end - parent.start)});
}

void MapProgress::EndTask() {
    if (!VERIFY(m_tasks.Count() > 1)) return;  // the root task never ends
    m_completedFraction = m_tasks.Pop().end;
    Report(m_completedFraction);
}

void MapProgress::Set(f32 fraction) {
    const Task task = m_tasks.Top();
    Report(task.start + fraction * (task.end - task.start));
}

void MapProgress::Report(f32 fraction) {
    m_reported = fraction;
    if (m_proc) m_proc(m_user, fraction);
}
