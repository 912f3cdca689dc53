// Coded text for frames. What a frame asked for dies with it, so that no text arrives late.
#include "engine/frame/frameint.h"
#include "engine/text/text.h"

static void Forget(FrameDecode * decode) {
    decode->link.Unlink();
    delete decode;
}

static void OnText(void * param, const char16_t * text) {
    auto * decode = static_cast<FrameDecode *>(param);
    Frame * frame = decode->frame;
    const uptr frameParam = decode->param;
    Forget(decode);
    FrameTell<FrameMsgText>(frame, {frameParam, text});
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
    TextDecode(codedText, OnText, decode);
}

void FrameTextOnDestroy(Frame * frame) {
    while (FrameDecode * decode = frame->text.decodes.Head()) Cancel(decode);
}
