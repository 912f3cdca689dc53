// The way through the pages: a button for each. The present one says its name, those before it are ticked.
#include "engine/controls/ctlbtn.h"
#include "engine/text/text.h"
#include "qv/const/constskin.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

namespace {

constexpr f32 SIDE = 32;  // of a button without a name

UiArtList s_marks(SKIN_MARK);

// A light button; its user data says whether its step is done.
void StepBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID:
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlBtnProc;
        msg.Data<FrameMsgClassQuery>().baseFlags = UI_BTN_LIGHT;
        return;
    case FrameMsgClassInit::ID: s_marks.Open(); return;
    case FrameMsgClassShutdown::ID: s_marks.Close(); return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE) && FrameGetUserData(msg.frame))
            s_marks.Draw(msg.frame, msg.Data<FrameMsgDraw>().outer, SKIN_MARK_TICK, FRAME_LAYER_FACE);
        break;
    }
    FrameCallBaseProc(msg);
}

class CSteps final : public UiCtlInstance {
    static constexpr struct {
        const char16_t * name;
        TextId text;
    } STEPS[CR_STEPS] = {{u"StepChapter", TextId{348}}, {u"StepProfession", TextId{349}},
                         {u"StepSex", TextId{351}},     {u"StepLook", TextId{346}},
                         {u"StepBody", TextId{347}},    {u"StepName", TextId{350}}};

    void OnCreate(FrameParam createParam) override {
        if (!VERIFY(createParam)) return;
        m_context = const_cast<CrContext *>(createParam.As<CrContext>());
        FrameIgnoreMouse(Id());
        for (u32 step = 0; step < CR_STEPS; ++step) {
            FrameCreate(Id(),
                        FRAME_STYLE_RELAYOUT_PARENT | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_RADIO |
                            (step ? 0 : CTLBTN_STYLE_GROUP),
                        step, StepBtnProc, nullptr, STEPS[step].name);
            FrameSetTextStyle(Child(step), CONST_STYLE_HEADER_1);
            HandleChild(step, &CSteps::OnStep);
        }
        Listen<CrStepChanged>(&CSteps::Refresh);
        Refresh();
    }
    void OnStep(u32 step, const BtnClicked &) {
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        m_context->SetStep(static_cast<CrStep>(step));
    }
    void OnEnable(const FrameMsgEnable & msg) override {
        for (u32 step = 0; step < CR_STEPS; ++step) FrameEnable(Child(step), msg.isEnabled);
    }
    void Refresh() {
        for (u32 step = 0; step < CR_STEPS; ++step) {
            const bool isPresent = step == m_context->Step();
            const CodedChar * name = TextEncode(STEPS[step].text);
            CtlBtnSetCodedText(Child(step), isPresent ? name : nullptr);
            UiTipSet(Child(step), isPresent ? nullptr : name);
            CtlBtnSetChecked(Child(step), isPresent);
            FrameSetUserData(Child(step), step < m_context->Step());
            FrameContentClear(Child(step));
        }
        FrameInvalidateLayout(Id());
    }
    // In a row between the buttons at both ends of the lower bar.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 BAR = 64, GAP = 4;
        const u32 present = m_context->Step();
        const f32 named = present < CR_STEPS ? FrameCalcSize(Child(present), {0, 0}).x : SIDE;
        f32 x = (msg.size.x - named - (CR_STEPS - 1) * (SIDE + GAP)) / 2;
        for (u32 step = 0; step < CR_STEPS; ++step) {
            const f32 width = step == present ? named : SIDE;
            FrameSetRect(Child(step), {x, (BAR - SIDE) / 2 - 5}, {width, SIDE});
            x += width + GAP;
        }
    }

    CrContext * m_context = nullptr;
};

}  // namespace

void CrStepsProc(const FrameMsg & msg) { UiCtlInstanceProc<CSteps>(msg); }
