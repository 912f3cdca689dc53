#include "qv/ui/shared/uiinterfacestate.h"

UiInterfaceState::UiInterfaceState(u32 count, u32 state) : m_links(count) {
    if (state != NONE) SetState(state);
}

void UiInterfaceState::SetState(u32 state) {
    if (VERIFY(ValidateState(state))) m_state = state;
}

u32 UiInterfaceState::GetNext() const {
    return VERIFY(ValidateState(m_state)) ? m_links[m_state].next : NONE;
}
u32 UiInterfaceState::GetBack() const {
    return VERIFY(ValidateState(m_state)) ? m_links[m_state].back : NONE;
}

void UiInterfaceState::SetNextOf(u32 from, u32 to) {
    if (VERIFY(ValidateState(from)) && VERIFY(from != to)) m_links[from].next = to;
}
void UiInterfaceState::SetBackOf(u32 from, u32 to) {
    if (VERIFY(ValidateState(from)) && VERIFY(from != to)) m_links[from].back = to;
}

u32 UiInterfaceState::Next() {
    const u32 next = GetNext();
    if (!VERIFY(ValidateState(next))) return m_state;
    m_links[next].back = m_state;
    return m_state = next;
}

u32 UiInterfaceState::Back() {
    const u32 back = GetBack();
    if (VERIFY(ValidateState(back))) m_state = back;
    return m_state;
}

bool UiInterfaceState::Replace(u32 to) {
    if (to == m_state || !VERIFY(ValidateState(to))) return false;
    const u32 back = GetBack();
    if (ValidateState(back)) m_links[back].next = to;
    m_links[to].back = back;
    m_state = to;
    return true;
}
