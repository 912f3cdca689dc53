// uiinterfacestate.h - navigation between the pages of a screen: the current page, and the pages that Next and Back
// lead to from each.
//
// The screen may change these links at any time, and shows the page that Next or Back returns. Next sets the link
// back to the page that the player came from.
#pragma once
#include "host/types.h"
#include <vector>

class UiInterfaceState {
public:
    static constexpr u32 NONE = ~0u;

    explicit UiInterfaceState(u32 count, u32 state = NONE);

    u32 Get() const { return m_state; }
    void SetState(u32 state);  // does not change the links
    bool ValidateState(u32 state) const { return state < m_links.size(); }

    u32 GetNext() const;  // NONE: the current page has no link
    u32 GetBack() const;
    void SetNext(u32 to) { SetNextOf(m_state, to); }
    void SetNextOf(u32 from, u32 to);
    void SetBackOf(u32 from, u32 to);

    u32 Next();  // returns the new page, which is the current one if there is no link
    u32 Back();  // likewise
    // Goes to `newState`, from where Back skips the current page. False: `newState` is the current page.
    bool Replace(u32 newState);

private:
    struct Link {
        u32 nextState = NONE;
        u32 previousState = NONE;
    };
    std::vector<Link> m_links;
    u32 m_state = NONE;
};
