#include "engine/controls/ctlcaption.h"
#include "base/rtl/str.h"
#include "engine/gr/model/grmodel.h"

void CtlCaption::CancelDecode(FrameId frame) {
    for (const u32 isTemporary : {0, 1})
        FrameCancelDecode(frame, m_captionId * PARAMS_PER_CAPTION + isTemporary);
}

bool CtlCaption::SetCoded(FrameId frame, const CodedChar * text) {
    CancelDecode(frame);
    m_text.Clear();
    m_hasText = false;
    TextBufferSet(&m_coded, text);
    // The parameter is returned with the decoded text, and tells which caption it is for.
    if (text) FrameDecodeText(frame, m_coded.Data(), m_captionId * PARAMS_PER_CAPTION);
    return !text;  // otherwise, the control is notified when the text is decoded
}

void CtlCaption::SetText(FrameId frame, const char16_t * text, u32 maxChars) {
    CancelDecode(frame);
    m_coded.Clear();
    m_hasText = text != nullptr;
    if (text) StoreText(text, maxChars);
}

void CtlCaption::StoreText(const char16_t * text, u32 maxChars) {
    const u32 chars = std::min(maxChars, StrLen(text));
    m_text.SetCount(chars + 1);
    MemCopy(m_text.Data(), text, chars * sizeof(*text));
    m_text[chars] = 0;
}

bool CtlCaption::OnDecodedText(const FrameMsgDecodedText & msg) {
    if (msg.param / PARAMS_PER_CAPTION != m_captionId) return false;  // text of another caption
    StoreText(msg.text, ALL_CHARS);
    return m_hasText = true;
}

// Keeps the old text until the new one is decoded.
void CtlCaption::OnLanguage(FrameId frame, const FrameMsgLanguage & msg) {
    if (m_coded.IsEmpty()) return;
    CancelDecode(frame);
    // The parameter is returned with the decoded text. An odd one marks a temporary language.
    FrameDecodeText(frame, m_coded.Data(), m_captionId * PARAMS_PER_CAPTION + msg.isTemporary);
}

void CtlTextModels::Draw(FrameId frame, const FrameText & text, bool keepModels) {
    Release();
    FrameContentAddText(frame, text, FRAME_LAYER_TEXT, keepModels ? &m_models : nullptr);
    SetColor(m_color);
}

void CtlTextModels::Release() {
    for (const HGrModel model : m_models) HandleClose(model);
    m_models.Clear();
}

void CtlTextModels::SetColor(u32 color) {
    m_color = color;
    for (const HGrModel model : m_models) GrModelSetColor(model, color);
}
