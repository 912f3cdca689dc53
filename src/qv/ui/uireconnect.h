// uireconnect.h - asks somebody who was cut off whether he wants to go back into the game; and the countdown in it.
#pragma once
#include "engine/controls/view/dlgmsg.h"

// Counts seconds upwards: from a moment before zero, that is down to it.
class UiCountdown {
public:
    void Set(i32 seconds) { m_seconds = static_cast<f32>(seconds); }
    bool Advance(f32 seconds);  // true: the clock shows something else now
    i32 Seconds() const;
    const CodedChar * Text() const;  // "00:03"

private:
    f32 m_seconds = 0;
};

struct UiReconnectParam {
    bool isTimed;  // the server needs a moment first
    const CodedChar * text;
};
void UiReconnectProc(const FrameMsg & msg);  // createParam: a UiReconnectParam. Tells DlgYes or DlgNo
