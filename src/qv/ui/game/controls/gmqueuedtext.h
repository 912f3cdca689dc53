// gmqueuedtext.h - a text on the screen that is shown as long as it takes to read, one after the other. It is an item
// of a queue (uiframequeue.h), and appears when its turn has come and its text is decoded.
//
//     class CNotice final : public GmQueuedText {
//         void OnCreate(FrameParam param) override {
//             GmQueuedText::OnCreate(param);
//             ...
//             m_hasText = true;
//         }
//         void OnTextDecoded() { OnDecoded(CtlTextGetDecodedText(Child(CHILD_TEXT))); }
//         f32  OnShown(f32 seconds) override { return seconds; }
//     };
#pragma once
#include "qv/ui/controls/uictlinstance.h"

class GmQueuedText : public UiCtlInstance {
protected:
    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer &) override;
    virtual f32 OnShown(f32 seconds) = 0;  // returns the display time

    void SetSeconds(f32 seconds) { m_displaySeconds = seconds; }  // 0: reading time of the text
    void OnDecoded(const char16_t * text);

    f32 m_minSeconds = 0;
    bool m_hasText = false;  // An item with neither text nor duration is removed when its turn comes.

private:
    void OnStart();
    void OnDismiss(struct UiFrameQueueMsgDismiss & msg);
    void StartDisplay();
    void FadeOut();

    f32 m_displaySeconds = 0;  // 0: not known yet
};
