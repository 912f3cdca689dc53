// Decoding of text for frames. Requests are cancelled when their frame is destroyed.
#include "engine/frame/frameint.h"
#include "engine/text/text.h"
#include <utility>

static void DeleteRequest(FrameDecode * request) {
    request->link.Unlink();
    delete request;
}

static const FrameDecode * s_currentRequest;  // inside of TextDecode, which may return the text immediately

// Updates the layout up to the window: it may have been laid out without this text.
static void InvalidateLayoutUpToWindow(const Frame * frame) {
    const Frame * window = frame;
    while (window && !window->IsPopupOrOverlay()) window = window->parent;
    if (!window) return;
    for (; frame != window; frame = frame->parent) FrameInvalidateLayout(frame->parent->id);
}

static void OnTextDecoded(void * param, const char16_t * text) {
    auto * request = static_cast<FrameDecode *>(param);
    Frame * frame = request->frame;
    const bool isDelayed = request != s_currentRequest;  // false if TextDecode calls this directly
    const uptr frameParam = request->param;
    DeleteRequest(request);
    FrameSend<FrameMsgDecodedText>(frame, {frameParam, text});
    if (isDelayed && !frame->IsDestroyed()) InvalidateLayoutUpToWindow(frame);
}

static void CancelRequest(FrameDecode * request) {
    TextDecodeCancel(OnTextDecoded, request);
    DeleteRequest(request);
}

void FrameCancelDecode(FrameId id, uptr param) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    for (FrameDecode * request : frame->text.decodes) {
        if (request->param == param) return CancelRequest(request);
    }
}

void FrameDecodeText(FrameId id, const CodedChar * codedText, uptr param) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    FrameCancelDecode(id, param);
    auto * request = new FrameDecode{.frame = frame, .param = param, .link = {}};
    frame->text.decodes.LinkTail(request);
    const FrameDecode * const previousRequest = std::exchange(s_currentRequest, request);
    TextDecode(codedText, OnTextDecoded, request);
    s_currentRequest = previousRequest;
}

void FrameTextOnDestroy(Frame * frame) {
    while (FrameDecode * request = frame->text.decodes.Head()) CancelRequest(request);
}
