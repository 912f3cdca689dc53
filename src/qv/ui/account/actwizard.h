// actwizard.h - base class of a screen with several consecutive pages. A table assigns each child to its pages:
//
//     constexpr ActWizardChild CHILDREN[] = {
//         {{CHILD_ADDRESS, u"Address", ActAddressProc}, 1 << PAGE_ADDRESS},
//         {{CHILD_NEXT, u"BtnNext", StoreNextBtnProc}, 1 << PAGE_ADDRESS, ActWizardChild::NEEDS_NEXT_PAGE},
//     };
//
// A child is created when its first page is shown, and is only hidden afterwards, so that it keeps the player's
// input.
#pragma once
#include "qv/ui/shared/uiinterfacestate.h"
#include "qv/ui/shared/uirequestwindow.h"
#include <span>

struct ActWizardChild {
    enum Role : u32 {
        PLAIN,
        NEEDS_NEXT_PAGE,  // enabled while there is a next page
        INPUT_FORM,       // with a window frame and the keyboard focus
    };
    UiChild child;
    u32 pageBits;  // bit n = page n
    Role role = PLAIN;
};
struct ActWizardPage {
    TextId title;
    const char16_t * layoutForm;
};

class ActWizard : public UiRequestWindow {
protected:
    // Both tables must exist as long as the window.
    void ShowFirstPage(std::span<const ActWizardChild> children, std::span<const ActWizardPage> pages,
                       u32 firstPage);
    void ShowCurrentPage();
    void FadeOutAndClose();  // fades out, destroys the screen, and notifies with AccountScreenDone
    void GoToNextPage() {
        if (m_navigation.GetNext() == UiInterfaceState::NONE) return;
        m_navigation.Next();
        ShowCurrentPage();
    }
    void SetNextPage(u32 page, u32 next) {  // UiInterfaceState::NONE: the page is incomplete
        m_navigation.SetNextOf(page, next);
        UpdateNextButtons();
    }

    void OnResume() override { ShowCurrentPage(); }
    void OnLanguage(const FrameMsgLanguage &) override { ShowCurrentPage(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    UiInterfaceState m_navigation{0};

private:
    void UpdateNextButtons();

    std::span<const ActWizardChild> m_children;
    std::span<const ActWizardPage> m_pages;
};

constexpr u32 ACT_WIZARD_TITLE = 0x20000;  // child code of the page's title
