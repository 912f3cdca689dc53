// actwizard.h - a screen of several pages, one after the other. Which child belongs to which pages stands in one
// table.
//
//     constexpr ActWizardChild CHILDREN[] = {
//         {{CHILD_ADDRESS, u"Address", ActAddressProc}, 1 << PAGE_ADDRESS},
//         {{CHILD_NEXT, u"BtnNext", StoreNextBtnProc}, 1 << PAGE_ADDRESS, ActWizardChild::NEEDS_NEXT},
//     };
//
// A child is made when its first page is shown, and stays: what was typed is there when the player comes back.
#pragma once
#include "qv/ui/shared/uiinterfacestate.h"
#include "qv/ui/shared/uirequestwindow.h"
#include <span>

struct ActWizardChild {
    enum Use : u32 {
        PLAIN,
        NEEDS_NEXT,  // enabled while there is a next page
        FORM,        // in a frame of its own; gets the keys
    };
    UiChild child;
    u32 pages;  // a bit each
    Use use = PLAIN;
};
struct ActWizardPage {
    TextId title;
    const char16_t * form;
};

class ActWizard : public UiRequestWindow {
protected:
    // Both tables stay there.
    void Begin(std::span<const ActWizardChild> children, std::span<const ActWizardPage> pages, u32 page);
    void Refresh();  // shows the current page
    void End();      // fades out, and tells the parent: AccountScreenDone
    void Next() {
        if (m_way.GetNext() == UiInterfaceState::NONE) return;
        m_way.Next();
        Refresh();
    }
    void SetNextOf(u32 page, u32 next) {  // UiInterfaceState::NONE: what is typed is not complete
        m_way.SetNextOf(page, next);
        EnableButtons();
    }

    void OnBack() override { Refresh(); }
    void OnLanguage(const FrameMsgLanguage &) override { Refresh(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    UiInterfaceState m_way{0};

private:
    void EnableButtons();

    std::span<const ActWizardChild> m_children;
    std::span<const ActWizardPage> m_pages;
};

constexpr u32 ACT_WIZARD_TITLE = 0x20000;  // the child that shows the page's title
