// The buttons of the creation steps. The current one shows its name, completed ones have a tick.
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

constexpr f32 BUTTON_SIZE = 32;  // size of the buttons that show no text

UiArtList s_tickArt(SKIN_MARK);

// A light button. Its user data is true if the step is completed.
void StepBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID:
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlBtnProc;
        msg.Data<FrameMsgClassQuery>().baseFlags = UI_BTN_LIGHT;
        return;
    case FrameMsgClassInit::ID: s_tickArt.Open(); return;
    case FrameMsgClassShutdown::ID: s_tickArt.Close(); return;
    case FrameMsgDraw::ID:
        // The user data tells whether the step has been completed.
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE) && FrameGetUserData(msg.frame))
            s_tickArt.Draw(msg.frame, msg.Data<FrameMsgDraw>().outerRect, SKIN_MARK_TICK, FRAME_LAYER_FACE);
        break;
    }
    FrameCallBaseProc(msg);
}

class CStepBar final : public UiCtlInstance {
    static constexpr struct {
        const char16_t * frameName;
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
                        step, StepBtnProc, nullptr, STEPS[step].frameName);
            FrameSetTextStyle(Child(step), CONST_STYLE_HEADER_1);
            HandleChild(step, &CStepBar::OnStepClicked);
        }
        Listen<CrStepChanged>(&CStepBar::Refresh);
        Refresh();
    }
    void OnStepClicked(u32 step, const BtnClicked &) {
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        m_context->SetStep(static_cast<CrStep>(step));
    }
    void OnEnable(const FrameMsgEnable & msg) override {
        for (u32 step = 0; step < CR_STEPS; ++step) FrameEnable(Child(step), msg.isEnabled);
    }
    void Refresh() {
        for (u32 step = 0; step < CR_STEPS; ++step) {
            const bool isCurrent = step == m_context->Step();
            const CodedChar * name = TextEncode(STEPS[step].text);
            CtlBtnSetCodedText(Child(step), isCurrent ? name : nullptr);
            UiTipSet(Child(step), isCurrent ? nullptr : name);
            CtlBtnSetChecked(Child(step), isCurrent);
            FrameSetUserData(Child(step), step < m_context->Step());  // completed steps show a tick
            FrameContentClear(Child(step));
        }
        FrameInvalidateLayout(Id());
    }
    // A row in the bottom bar, between the buttons at both ends.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 BAR_HEIGHT = 64, GAP = 4, OFFSET_Y = -5;
        const u32 currentStep = m_context->Step();
        const f32 currentWidth = currentStep < CR_STEPS ? FrameCalcSize(Child(currentStep)).x : BUTTON_SIZE;
        f32 x = (msg.size.x - currentWidth - (CR_STEPS - 1) * (BUTTON_SIZE + GAP)) / 2;
        for (u32 step = 0; step < CR_STEPS; ++step) {
            const f32 width = step == currentStep ? currentWidth : BUTTON_SIZE;
            FrameSetRect(Child(step), {x, (BAR_HEIGHT - BUTTON_SIZE) / 2 + OFFSET_Y}, {width, BUTTON_SIZE});
            x += width + GAP;
        }
    }

    CrContext * m_context = nullptr;
};

}  // namespace

void CrStepsProc(const FrameMsg & msg) { UiCtlInstanceProc<CStepBar>(msg); }
