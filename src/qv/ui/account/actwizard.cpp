/*
 * Runs a screen with several pages from two tables that the derived class supplies. ShowFirstPage
 * stores the tables and creates the title, then ShowCurrentPage brings the children into line with
 * the page held in m_navigation. ShowCurrentPage also runs after a page change, a resume and a
 * language change, so it must be repeatable: it creates only what is missing and refreshes the
 * rest.
 */
#include "qv/ui/account/actwizard.h"
#include "qv/ui/account/account.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/uiart.h"

void ActWizard::ShowFirstPage(std::span<const ActWizardChild> children, std::span<const ActWizardPage> pages,
                              u32 firstPage) {
    m_children = children;
    m_pages = pages;
    m_navigation = UiInterfaceState(static_cast<u32>(pages.size()), firstPage);
    FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, ACT_WIZARD_TITLE, UiCtlTitleProc, nullptr,
                u"TopBarText");
    FrameSubscribe<FrameMsgLanguage>(Id());
    ShowCurrentPage();
}

void ActWizard::ShowCurrentPage() {
    const u32 page = m_navigation.Get();
    const ActWizardChild * activeForm = nullptr;
    for (const ActWizardChild & entry : m_children) {
        const auto & [code, name, proc, text, styles, classFlags, param] = entry.child;
        // The shift binds tighter than the mask: pageBits = 5 puts the child on pages 0 and 2.
        const bool isShown = entry.pageBits >> page & 1;
        if (isShown && !Child(code)) {
            const FrameId newChild =
                FrameCreate(Id(), styles, code, proc, text == TEXT_EMPTY ? param : TextEncode(text), name);
            // Stops if the screen's frame is gone after the creation, since the remaining steps
            // work on it.
            if (!FrameIsValid(Id())) return;
            if (entry.role == ActWizardChild::INPUT_FORM) FrameSubclass(newChild, UiCtlDlgProc);
        }
        if (Child(code)) FrameShow(Child(code), isShown);
        if (isShown && entry.role == ActWizardChild::INPUT_FORM) activeForm = &entry;
    }
    CtlTextSetCodedText(Child(ACT_WIZARD_TITLE), TextEncode(m_pages[page].title));
    UpdateNextButtons();
    FrameSetForm(Id(), m_pages[page].layoutForm);
    if (!activeForm) return;
    const FrameId formFrame = Child(activeForm->child.code);
    // Leaves the focus alone if it is already inside the form, so that a refresh does not move the
    // player to another field.
    if (!FrameIsDescendant(formFrame, FrameGetFocus())) FrameSetFocus(formFrame);
}

// SetNextPage may call this before the buttons exist, hence the test for each child.
void ActWizard::UpdateNextButtons() {
    const bool hasNext = m_navigation.GetNext() != UiInterfaceState::NONE;
    for (const ActWizardChild & entry : m_children)
        if (entry.role == ActWizardChild::NEEDS_NEXT_PAGE && Child(entry.child.code))
            FrameEnable(Child(entry.child.code), hasNext);
}

void ActWizard::FadeOutAndClose() {
    constexpr f32 FADE_SECONDS = 0.25f;
    const FrameId frame = Id();
    // Blocks input during the fade. The notification below goes out at once, not when the fade has
    // ended.
    FrameEnable(frame, false);
    FrameFadeOpacity(frame, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    Notify(AccountScreenDone{});
}

void ActWizard::OnDraw(const FrameMsgDraw & draw) {
    if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDrawBottomBar(Id(), draw.size.x, FRAME_LAYER_BACKGROUND);
}
