// uitip.h - tooltips with a text, which may contain markup.
//
//     UiTipSet(button, TextEncode(TEXT_BUY));
//
// A text that can change while the tip is open is provided by an object, which exists as long as the tip:
//
//     class EffectTip final : public UiTipContent { ... };
//     static std::unique_ptr<UiTipContent> MakeEffectTip(uptr effect) { return std::make_unique<EffectTip>(effect); }
//
//     const UiTipSource source = {MakeEffectTip, effect};
//     FrameSetTip(icon, 0, UiTipFactoryProc, &source, sizeof source);
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include <memory>

// Styles: maximum width. Default: 400
constexpr u32 UI_TIP_NARROW = FRAME_STYLE_EX;     // 200
constexpr u32 UI_TIP_WIDE = FRAME_STYLE_EX << 1;  // 600

void UiTipSet(FrameId frame, const CodedChar * text, u32 styles = 0);  // text = null: removes the tip
void UiTipTextProc(const FrameMsg & msg);                              // createParam: coded text

class UiTipContent {
public:
    virtual ~UiTipContent() = default;
    virtual const CodedChar * GetCodedText() = 0;
    virtual void Subscribe(FrameId /*tip*/) {}  // subscribes the tip to the events that change the text
    virtual bool OnMsg(const FrameMsg &) { return false; }  // returns whether the text has changed
};
struct UiTipSource {
    std::unique_ptr<UiTipContent> (*createContent)(uptr value);
    uptr value;
};
void UiTipFactoryProc(const FrameMsg & msg);  // createParam: a UiTipSource
