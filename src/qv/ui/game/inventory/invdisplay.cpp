// Where a piece of what the player wears is seen: a picture that opens a menu of all four ways.
#include "qv/char/chclidisplay.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/uitip.h"

namespace {

constexpr u32 WHERE[] = {DISPLAY_OUTSIDE | DISPLAY_IN_TOWNS, DISPLAY_OUTSIDE, DISPLAY_IN_TOWNS, 0};
constexpr TextId TEXTS[DISPLAY_PIECES][4] = {{TextId{812}, TextId{813}, TextId{815}, TextId{817}},
                                             {TextId{812}, TextId{813}, TextId{814}, TextId{816}},
                                             {TextId{89054}, TextId{813}, TextId{814}, TextId{816}},
                                             {TextId{89054}, TextId{813}, TextId{814}, TextId{816}}};
constexpr TextId TIPS[DISPLAY_PIECES] = {TextId{810}, TextId{811}, TextId{89052}, TextId{89053}};

class CWhereIcon final : public GmMenuIcon<INV_ART_VISIBILITY> {
    u32 Cell(uptr way, bool isOpen) override { return 2 * static_cast<u32>(way) + isOpen; }
};

class CInvDisplay final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_MENU
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_piece = *param.As<u32>();
        const UiDropMenuIcon icon = {UiCtlInstanceProc<CWhereIcon>, Way()};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT, CHILD_MENU, UiCtlDropMenuProc,
                    &icon);
        HandleChild<MenuOpened>(CHILD_MENU, &CInvDisplay::Fill);
        HandleChild(CHILD_MENU, &CInvDisplay::OnChosen);
        Listen<DisplayFlagsChanged>(&CInvDisplay::OnChanged);
        ShowTip();
    }
    u32 Way() const {
        const u32 where = CharCliGetDisplayFlags() >> 2 * m_piece & 3;
        u32 way = 0;
        while (WHERE[way] != where) ++way;
        return way;
    }
    void ShowTip() {
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_MENU)),
                 TextEncode(TIPS[m_piece], {{TEXT_CODED1, TextEncode(TEXTS[m_piece][Way()])}}));
    }
    void Fill() {
        for (u32 way = 0; way < 4; ++way)
            UiCtlDropMenuAddEntry(
                Child(CHILD_MENU),
                {way, {UiCtlInstanceProc<CWhereIcon>, way}, TextEncode(TEXTS[m_piece][way])});
    }
    void OnChosen(const MenuChosen & chosen) {
        const u32 way = static_cast<u32>(chosen.value);
        if (way != Way())
            CharCliSetDisplayFlags(DisplayBits(m_piece, WHERE[way]), DisplayBits(m_piece, WHERE[0]));
    }
    void OnChanged(const DisplayFlagsChanged & changed) {
        if (!(changed.changed & DisplayBits(m_piece, WHERE[0]))) return;
        UiCtlDropMenuSetValue(Child(CHILD_MENU), Way());
        ShowTip();
    }

    u32 m_piece = DISPLAY_CAPE;
};

}  // namespace

void InvDisplayProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvDisplay>(msg); }
