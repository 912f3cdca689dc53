#include "qv/ui/game/merchant/vnremoval.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include <algorithm>

namespace {

class CRemoval final : public GmDockPanel {
    enum : u32 {
        CHILD_YES,
        CHILD_NO,
        CHILD_TEXT,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDlgProc; }

    u32 GetItem() const { return m_item; }
    VnRemovalContext GetContext() const { return m_context; }
    void SetContext(const VnRemovalContext & context) { m_context = context; }

private:
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_CONTINUE_ANYWAY{78779}, TEXT_CONTINUE{32};
        constexpr TextId REASON_TEXTS[VN_REMOVAL_REASONS] = {
            TextId{78775},        TEXT_CONTINUE_ANYWAY, TextId{79421},        TextId{78776},
            TextId{78777},        TextId{78778},        TEXT_CONTINUE_ANYWAY, TEXT_CONTINUE_ANYWAY,
            TEXT_CONTINUE_ANYWAY, TEXT_CONTINUE_ANYWAY};
        if (!VERIFY(param.Is<VnMarketRemoval>())) return;
        const VnMarketRemoval & removal = *param.As<VnMarketRemoval>();
        if (!VERIFY(removal.item && removal.reason < VN_REMOVAL_REASONS)) return;
        m_item = removal.item;
        const CodedChar * name = ItemCliGetName(removal.shownItem ? removal.shownItem : m_item);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT, CHILD_YES,
                    UiCtlBtnProc, TextEncode(TEXT_CONTINUE));
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL, CHILD_NO,
                    UiCtlBtnProc, TextEncode(TEXT_CANCEL));
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc,
                    TextEncode(REASON_TEXTS[removal.reason], {{TEXT_CODED1, name}}));
        HandleChild(CHILD_YES, &CRemoval::OnYes);
        HandleChild(CHILD_NO, &CRemoval::OnNo);
    }

    void OnYes() { NotifyAndClose(DlgYes{}); }
    void OnNo() { NotifyAndClose(DlgNo{}); }
    void OnClose(FrameMsgClose & msg) override {
        msg.isRefused = true;
        Notify(DlgNo{});
    }
    template <class Answer>
    void NotifyAndClose(const Answer & answer) {
        Notify(answer);
        if (!IsDestroyed()) FrameDestroy(Id());
    }

    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_NO), GM_DOCK_RIGHT_TOP);
        layout.Add(Child(CHILD_YES), GM_DOCK_RIGHT_TOP);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f yesSize = FrameCalcSize(Child(CHILD_YES)), noSize = FrameCalcSize(Child(CHILD_NO));
        const f32 width = yesSize.x + noSize.x;
        msg.size = {width, FrameCalcSize(Child(CHILD_TEXT), {width, 0}).y + FrameGetFontHeight(Id()) +
                               std::max(yesSize.y, noSize.y)};
    }

    u32 m_item = 0;
    VnRemovalContext m_context;
};

}  // namespace

void VnRemovalProc(const FrameMsg & msg) { UiCtlInstanceProc<CRemoval>(msg); }

u32 VnRemovalGetItem(FrameId dialog) { return CtlCall(dialog, &CRemoval::GetItem); }
VnRemovalContext VnRemovalGetContext(FrameId dialog) { return CtlCall(dialog, &CRemoval::GetContext); }
void VnRemovalSetContext(FrameId dialog, const VnRemovalContext & context) {
    CtlCall(dialog, &CRemoval::SetContext, context);
}
