// A prompt for the leader: the party can follow to another location.
#include "engine/controls/ctltext.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/party/ptwindows.h"

namespace {

class CRedirect final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_FOLLOW,
        CHILD_TEXT,
    };
    static constexpr TextId TEXT_FOR_LEADER{1224}, TEXT_FOR_MEMBERS{1225}, TEXT_FOLLOW{1226};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_FOLLOW, u"BtnRedirect", UiCtlBtnProc, TEXT_FOLLOW, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
        {CHILD_TEXT, u"TxtRedirect", CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
    };

    void OnCreate(FrameParam) override {
        if (!CreateChildren(CHILDREN, u"PtRedirect")) return;
        HandleChild(CHILD_FOLLOW, &CRedirect::FollowRedirect);
        Listen<PartyLeaderChanged>(&CRedirect::Refresh);
        Refresh();
    }
    void Refresh() {
        const bool isLeader = PartyCliIsLeader();
        CtlTextSetCodedText(Child(CHILD_TEXT), TextEncode(isLeader ? TEXT_FOR_LEADER : TEXT_FOR_MEMBERS));
        FrameShow(Child(CHILD_FOLLOW), isLeader);
    }
    void FollowRedirect() { PartyCliFollowRedirect(); }
};

}  // namespace

void PtRedirectProc(const FrameMsg & msg) { UiCtlInstanceProc<CRedirect>(msg); }
