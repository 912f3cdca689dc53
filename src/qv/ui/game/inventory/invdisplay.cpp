// A menu to select where a piece of the player's equipment is visible.
#include "qv/char/chclidisplay.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/uitip.h"

namespace {

constexpr u32 VISIBILITY_FLAGS[] = {DISPLAY_OUTSIDE | DISPLAY_IN_OUTPOSTS, DISPLAY_OUTSIDE,
                                    DISPLAY_IN_OUTPOSTS, 0},
              VISIBLE_EVERYWHERE = VISIBILITY_FLAGS[0];
constexpr TextId OPTION_TEXTS[DISPLAY_PIECES][4] = {{TextId{812}, TextId{813}, TextId{815}, TextId{817}},
                                                    {TextId{812}, TextId{813}, TextId{814}, TextId{816}},
                                                    {TextId{89054}, TextId{813}, TextId{814}, TextId{816}},
                                                    {TextId{89054}, TextId{813}, TextId{814}, TextId{816}}};
constexpr TextId TIP_TEXTS[DISPLAY_PIECES] = {TextId{810}, TextId{811}, TextId{89052}, TextId{89053}};

class CVisibilityIcon final : public GmMenuIcon<INV_ART_VISIBILITY> {
    u32 GetCell(uptr option, bool isOpen) override { return 2 * static_cast<u32>(option) + isOpen; }
};

class CInvDisplay final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_MENU
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_piece = *param.As<u32>();
        const UiDropMenuIcon icon = {UiCtlInstanceProc<CVisibilityIcon>, GetCurrentOption()};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT, CHILD_MENU, UiCtlDropMenuProc,
                    &icon);
        HandleChild<MenuOpened>(CHILD_MENU, &CInvDisplay::FillMenu);
        HandleChild(CHILD_MENU, &CInvDisplay::OnMenuChosen);
        Listen<DisplayFlagsChanged>(&CInvDisplay::OnFlagsChanged);
        ShowTip();
    }
    u32 GetCurrentOption() const {
        constexpr u32 BITS_PER_PIECE = 2, PIECE_MASK = 3;
        const u32 flags = CharCliGetDisplayFlags() >> BITS_PER_PIECE * m_piece & PIECE_MASK;
        u32 option = 0;
        while (VISIBILITY_FLAGS[option] != flags) ++option;
        return option;
    }
    void ShowTip() {
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_MENU)),
                 TextEncode(TIP_TEXTS[m_piece],
                            {{TEXT_CODED1, TextEncode(OPTION_TEXTS[m_piece][GetCurrentOption()])}}));
    }
    void FillMenu() {
        for (u32 option = 0; option < ArrayLength(VISIBILITY_FLAGS); ++option)
            UiCtlDropMenuAddEntry(Child(CHILD_MENU), {option,
                                                      {UiCtlInstanceProc<CVisibilityIcon>, option},
                                                      TextEncode(OPTION_TEXTS[m_piece][option])});
    }
    void OnMenuChosen(const MenuChosen & chosen) {
        const u32 option = static_cast<u32>(chosen.value);
        if (option != GetCurrentOption())
            CharCliSetDisplayFlags(DisplayBits(m_piece, VISIBILITY_FLAGS[option]),
                                   DisplayBits(m_piece, VISIBLE_EVERYWHERE));
    }
    void OnFlagsChanged(const DisplayFlagsChanged & changed) {
        if (!(changed.changedFlags & DisplayBits(m_piece, VISIBLE_EVERYWHERE))) return;
        UiCtlDropMenuSetValue(Child(CHILD_MENU), GetCurrentOption());
        ShowTip();
    }

    u32 m_piece = DISPLAY_CAPE;
};

}  // namespace

void InvDisplayProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvDisplay>(msg); }
