// Coded text for frames. What a frame asked for dies with it, so that no text arrives late.
#include "engine/frame/frameint.h"
#include "engine/text/text.h"
#include <utility>

static void Forget(FrameDecode * decode) {
    decode->link.Unlink();
    delete decode;
}

static const FrameDecode * s_asked;  // just now: its text is at hand, or comes later

// A window may have been placed, and seen, while this text of it was still missing.
static void PlaceWindowOf(const Frame * frame) {
    const Frame * window = frame;
    while (window && !window->IsOnTop()) window = window->parent;
    if (!window) return;
    for (; frame != window; frame = frame->parent) FrameInvalidateLayout(frame->parent->id);
}

static void OnText(void * param, const char16_t * text) {
    auto * decode = static_cast<FrameDecode *>(param);
    Frame * frame = decode->frame;
    const bool isLate = decode != s_asked;
    const uptr frameParam = decode->param;
    Forget(decode);
    FrameSend<FrameMsgDecodedText>(frame, {frameParam, text});
    if (isLate && !frame->IsDead()) PlaceWindowOf(frame);
}

static void Cancel(FrameDecode * decode) {
    TextDecodeCancel(OnText, decode);
    Forget(decode);
}

void FrameCancelDecode(FrameId id, uptr param) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    for (FrameDecode * decode : frame->text.decodes) {
        if (decode->param == param) return Cancel(decode);
    }
}

void FrameDecodeText(FrameId id, const CodedChar * codedText, uptr param) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    FrameCancelDecode(id, param);
    auto * decode = new FrameDecode{frame, param, {}};
    frame->text.decodes.LinkTail(decode);
    const FrameDecode * const before = std::exchange(s_asked, decode);
    TextDecode(codedText, OnText, decode);
    s_asked = before;
}

void FrameTextOnDestroy(Frame * frame) {
    while (FrameDecode * decode = frame->text.decodes.Head()) Cancel(decode);
}
