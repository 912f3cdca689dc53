// gmqueuedtext.h - what comes up on the screen for as long as one needs to read it, one after the other: an item of a queue
// (uiframequeue.h) that waits for its turn and for its text, whichever comes later.
//
//     class CNotice final : public GmQueuedText {
//         void OnCreate(FrameParam param) override {
//             GmQueuedText::OnCreate(param);
//             ...
//             m_hasText = true;
//         }
//         void OnTextThere() { OnDecoded(CtlTextGetDecodedText(Child(CHILD_TEXT))); }
//         f32  OnShown(f32 seconds) override { return seconds; }
//     };
#pragma once
#include "qv/ui/controls/uictlinstance.h"

class GmQueuedText : public UiCtlInstance {
protected:
    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer &) override;
    virtual f32 OnShown(f32 seconds) = 0;  // gives how long it stays

    void SetSeconds(f32 seconds) { m_seconds = seconds; }  // 0: as long as one reads
    void OnDecoded(const char16_t * text);

    f32 m_minSeconds = 0;
    bool m_hasText = false;  // without one, and without seconds, it goes when its turn comes

private:
    void OnStart();
    void OnDismiss(struct UiFrameQueueMsgDismiss & msg);
    void Show();
    void FadeAway();

    f32 m_seconds = 0;  // 0: not known yet
};
