// A window with an announcement from the server.
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/panels/gmpanels.h"

namespace {

class CAnnouncement final : public UiCtlInstance {
    void OnCreate(FrameParam text) override {
        constexpr u32 CHILD_VIEW = 0;
        if (!VERIFY(text)) return;
        const CtlViewPage page = {FRAME_STYLE_NONE, CtlTextMlProc, text};
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_VIEW, UiCtlViewProc,
                    &page);
    }
};

}  // namespace

void AnnouncementProc(const FrameMsg & msg) { UiCtlInstanceProc<CAnnouncement>(msg); }
