// uitip.h - tips with a text, which may have markup.
//
//     UiTipSet(button, TextEncode(TEXT_BUY));
//
// A text that changes while it is read comes from an object, made with the tip and gone with it:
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

constexpr u32 UI_TIP_NARROW = FRAME_STYLE_EX;     // styles: at most 200 wide, in place of 400,
constexpr u32 UI_TIP_WIDE = FRAME_STYLE_EX << 1;  // or 600

void UiTipSet(FrameId frame, const CodedChar * text, u32 styles = 0);  // null: it has none
void UiTipTextProc(const FrameMsg & msg);                              // createParam: coded text

class UiTipContent {
public:
    virtual ~UiTipContent() = default;
    virtual const CodedChar * GetCodedText() = 0;
    virtual void Subscribe(FrameId /*tip*/) {}              // to what it depends on
    virtual bool OnMsg(const FrameMsg &) { return false; }  // true: the text is another one now
};
struct UiTipSource {
    std::unique_ptr<UiTipContent> (*make)(uptr value);
    uptr value;
};
void UiTipFactoryProc(const FrameMsg & msg);  // createParam: a UiTipSource
