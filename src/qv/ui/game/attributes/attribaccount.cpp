// The account page: account name, unlocks and reward points.
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chclihero.h"
#include "qv/char/chcliservice.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/uitip.h"

namespace {

// Creates its four children once in OnCreate and afterwards changes only their contents. Name and
// reward points come from RefreshAccount, the unlocks text from RefreshUnlocks, and each has its
// own set of events.
class CAccountPage final : public GmDockPanel {
    enum : u32 {
        CHILD_NAME,
        CHILD_UNLOCKS,
        CHILD_HEADING,
        CHILD_POINTS,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZE_PARENT; }

private:
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_HEADING{68600}, TEXT_POINTS{68598}, TEXT_POINTS_TIP{68599};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextMlProc);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_UNLOCKS, CtlTextMlProc);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE, CHILD_HEADING, UiCtlLabelProc,
                    TextEncode(TEXT_HEADING));
        const FrameId points = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_POINTS, UiCtlStatProc);
        const CodedChar * tip = TextEncode(TEXT_POINTS_TIP);
        UiCtlStatSetName(points, TextEncode(TEXT_POINTS));
        // Hovering is switched on for the points because they carry a tip.
        FrameSetMouseFlags(points, FRAME_MOUSE_HOVER);
        UiTipSet(points, tip, UI_TIP_NARROW);
        Listen<AccountNameCreated>(&CAccountPage::RefreshAccount);
        Listen<AccountNameChanged>(&CAccountPage::RefreshAccount);
        Listen<AccountValuesChanged>(&CAccountPage::RefreshAccount);
        Listen<HeroAddedToPool>(&CAccountPage::RefreshUnlocks);
        Listen<UnlocksReplaced>(&CAccountPage::RefreshUnlocks);
        Listen<MissionUnlocked>(&CAccountPage::RefreshUnlocks);
        // The events report later changes only, so both refreshes run once here to show the
        // present state.
        RefreshAccount();
        RefreshUnlocks();
    }
    void RefreshAccount() {
        constexpr TextId TEXT_NAME{59947};
        const AccountData * account = CharCliGetAccountNameData();
        // A missing account record and an empty name are treated alike: the name is hidden and its
        // old text left untouched.
        const bool hasName = account && account->name[0];
        FrameShow(Child(CHILD_NAME), hasName);
        if (hasName)
            CtlTextMlSetCodedText(Child(CHILD_NAME), TextEncode(TEXT_NAME, {{TEXT_STR1, account->name}}));
        // The points child stays visible without an account and then shows 0.
        UiCtlStatSetNumber(Child(CHILD_POINTS),
                           account ? static_cast<i32>(account->values[ACCOUNT_REWARD_POINTS]) : 0);
    }
    void RefreshUnlocks() {
        constexpr TextId TEXT_UNLOCKS{59946};
        CtlTextMlSetCodedText(Child(CHILD_UNLOCKS), TextEncode(TEXT_UNLOCKS));
    }

    void OnLayout(GmDockLayout & layout) override {
        const f32 lineHeight = FrameGetFontHeight(Id());
        // A hidden name gets neither a row nor the space below it, so the unlocks move up to the
        // top of the page instead of leaving a gap.
        if (FrameIsShown(Child(CHILD_NAME))) {
            layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
            layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
        }
        layout.Add(Child(CHILD_UNLOCKS), GM_DOCK_TOP_ROW);
        layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
        // No space is added before this row, which keeps the points directly under their heading.
        layout.Add(Child(CHILD_POINTS), GM_DOCK_TOP_ROW);
    }
};

}  // namespace

void AttribAccountPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CAccountPage>(msg); }
