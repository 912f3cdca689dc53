#include "qv/ui/uitip.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/ui/controls/uictltip.h"
#include <algorithm>

static constexpr u32 CHILD_TEXT = 0;

static void ShowTipText(FrameId tip, const CodedChar * text) {
    FrameId child = FrameGetChild(tip, CHILD_TEXT);
    if (!child) {
        child =
            FrameCreate(tip, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT, CHILD_TEXT, CtlTextMlProc);
        FrameIgnoreMouse(child);
    }
    CtlTextMlSetCodedText(child, text);
}

static void MeasureTip(const FrameMsg & msg, FrameMsgMeasure * measure) {
    constexpr f32 NARROW_WIDTH = 200, DEFAULT_WIDTH = 400, WIDE_WIDTH = 600;
    const f32 maxWidth = msg.styles & UI_TIP_NARROW ? NARROW_WIDTH
                         : msg.styles & UI_TIP_WIDE ? WIDE_WIDTH
                                                    : DEFAULT_WIDTH;
    const Coord2f maxSize = {measure->limit.x ? std::min(maxWidth, measure->limit.x) : maxWidth,
                             measure->limit.y};
    if (const FrameId text = FrameGetChild(msg.frame, CHILD_TEXT))
        measure->size = FrameCalcSize(text, maxSize);
}

void UiTipSet(FrameId frame, const CodedChar * text, u32 styles) {
    if (!text) return FrameClearTip(frame);
    FrameSetTip(frame, styles, UiTipTextProc, text, (TextCodedLen(text) + 1) * sizeof(CodedChar));
}

void UiTipTextProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlTipProc; return;
    case FrameMsgCreate::ID: {
        const auto * text = msg.Data<FrameMsgCreate>().param.As<CodedChar>();
        if (VERIFY(text)) ShowTipText(msg.frame, text);
        return;
    }
    case FrameMsgMeasure::ID: MeasureTip(msg, &msg.Data<FrameMsgMeasure>()); break;
    }
    FrameCallBaseProc(msg);
}

// --- changing tips ------------------------------------------------------------------------------------

namespace {

class TipWithContent final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

    void OnMessage(const FrameMsg & msg) {
        switch (msg.id) {
        case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
        case FrameMsgDestroy::ID: m_content.reset(); break;
        case FrameMsgMeasure::ID: MeasureTip(msg, &msg.Data<FrameMsgMeasure>()); break;
        default:
            if (m_content && m_content->OnMsg(msg)) ShowTipText(Id(), m_content->GetCodedText());
        }
        FrameCallBaseProc(msg);
    }

private:
    void OnCreate(FrameParam param) {
        const auto * source = param.As<UiTipSource>();
        if (!VERIFY(source) || !VERIFY(source->createContent)) return;
        m_content = source->createContent(source->value);
        if (!VERIFY(m_content)) return;
        ShowTipText(Id(), m_content->GetCodedText());
        m_content->Subscribe(Id());
    }

    std::unique_ptr<UiTipContent> m_content;
};

}  // namespace

void UiTipFactoryProc(const FrameMsg & msg) { CtlInstanceProc<TipWithContent>(msg); }
