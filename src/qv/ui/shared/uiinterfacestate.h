// uiinterfacestate.h - the way through the pages of a screen: which one is shown, and where Next and Back lead from each.
//
// The screen says where its pages lead, as often as it likes, and shows the page that Next and Back give. The way back
// is the way that the player came.
#pragma once
#include "host/types.h"
#include <vector>

class UiInterfaceState {
public:
    static constexpr u32 NONE = ~0u;

    explicit UiInterfaceState(u32 count, u32 state = NONE);

    u32 Get() const { return m_state; }
    void SetState(u32 state);  // the links stay
    bool ValidateState(u32 state) const { return state < m_links.size(); }

    u32 GetNext() const;  // of the current page; NONE: nowhere
    u32 GetBack() const;
    void SetNext(u32 to) { SetNextOf(m_state, to); }
    void SetNextOf(u32 from, u32 to);
    void SetBackOf(u32 from, u32 to);

    u32 Next();  // goes there, and gives where that is. Without a link it stays
    u32 Back();
    bool Replace(u32 to);  // the current page leaves the way that leads back; false: it is the current one

private:
    struct Link {
        u32 next = NONE;
        u32 back = NONE;
    };
    std::vector<Link> m_links;
    u32 m_state = NONE;
};
