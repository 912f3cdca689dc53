/*
 * Keeps the current page and each page's links forward and back; a move checks the target of its
 * link first, and an invalid one leaves the current page as it is.
 */
#include "qv/ui/shared/uiinterfacestate.h"

UiInterfaceState::UiInterfaceState(u32 count, u32 state) : m_links(count) {
    if (state != NONE) SetState(state);
}

void UiInterfaceState::SetState(u32 state) {
    if (VERIFY(ValidateState(state))) m_state = state;
}

u32 UiInterfaceState::GetNext() const {
    return VERIFY(ValidateState(m_state)) ? m_links[m_state].nextState : NONE;
}
u32 UiInterfaceState::GetBack() const {
    return VERIFY(ValidateState(m_state)) ? m_links[m_state].previousState : NONE;
}

// `to` is not checked against the page count, so NONE can remove a link; any other invalid target
// is noticed only when Next follows it.
void UiInterfaceState::SetNextOf(u32 from, u32 to) {
    if (VERIFY(ValidateState(from)) && VERIFY(from != to)) m_links[from].nextState = to;
}
void UiInterfaceState::SetBackOf(u32 from, u32 to) {
    if (VERIFY(ValidateState(from)) && VERIFY(from != to)) m_links[from].previousState = to;
}

u32 UiInterfaceState::Next() {
    const u32 nextState = GetNext();  // without one, the current state remains
    if (!VERIFY(ValidateState(nextState))) return m_state;
    m_links[nextState].previousState = m_state;
    return m_state = nextState;
}

u32 UiInterfaceState::Back() {
    const u32 previousState = GetBack();  // without one, the current state remains
    if (VERIFY(ValidateState(previousState))) m_state = previousState;
    return m_state;
}

// If page 0 led to page 1, Replace(2) on page 1 links 0 forward to 2 and 2 back to 0, while the
// links of page 1 remain. The result is also false for a page number out of range.
bool UiInterfaceState::Replace(u32 newState) {
    if (newState == m_state || !VERIFY(ValidateState(newState))) return false;
    // Back from the new state skips the current one.
    const u32 previousState = GetBack();
    if (ValidateState(previousState)) m_links[previousState].nextState = newState;
    m_links[newState].previousState = previousState;
    m_state = newState;
    return true;
}
