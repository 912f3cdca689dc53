#include "qv/ui/uitip.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/controls/uictltip.h"
#include <algorithm>

static constexpr u32 CHILD_TEXT = 0;

static void Measure(const FrameMsg & msg, FrameMsgMeasure * measure) {
    const f32     width = msg.styles & UI_TIP_NARROW ? 200 : msg.styles & UI_TIP_WIDE ? 600 : 400;
    const Coord2f limit = {measure->limit.x ? std::min(width, measure->limit.x) : width, measure->limit.y};
    if (const FrameId text = FrameGetChild(msg.frame, CHILD_TEXT)) measure->size = FrameCalcSize(text, limit);
}

void UiTipTextProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlTipProc; return;
    case FrameMsgCreate::ID: {
        const void * text = msg.Data<FrameMsgCreate>().param;
        if (!VERIFY(text)) return;
        const FrameId child = FrameCreate(msg.frame, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT,
                                          CHILD_TEXT, CtlTextMlProc, text);
        FrameSetMouseFlags(child, FRAME_MOUSE_NONE, FRAME_MOUSE_ALL);
        return;
    }
    case FrameMsgMeasure::ID: Measure(msg, &msg.Data<FrameMsgMeasure>()); break;
    }
    FrameCallBaseProc(msg);
}
