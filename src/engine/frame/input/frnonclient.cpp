#include "engine/frame/frameint.h"

void          FrameTitleOnDestroy(Frame *) {}
void          FrameTitlesOnLanguage() {}
FrameElements FrameGetElements(const Frame *) { return {}; }

void             FrameSetTitle(FrameId, const CodedChar *) {}
const char16_t * FrameGetTitle(FrameId) { return u""; }
void             FrameSetHotkey(FrameId, const CodedChar *) {}
const char16_t * FrameGetHotkey(FrameId) { return u""; }
