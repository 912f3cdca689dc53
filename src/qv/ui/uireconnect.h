// uireconnect.h - a dialog that offers to reconnect to the game after the connection was lost, and its countdown.
#pragma once
#include "engine/controls/view/dlgmsg.h"

// Counts seconds upwards from a negative start: the text shows the time until zero, then the time since zero.
class UiCountdown {
public:
    void SetSeconds(i32 seconds) { m_seconds = static_cast<f32>(seconds); }
    bool Advance(f32 seconds);  // returns whether the text has changed
    i32 Seconds() const;
    const CodedChar * Text() const;  // "00:03"

private:
    f32 m_seconds = 0;
};

struct UiReconnectParam {
    bool hasCountdown;  // "Yes" is disabled for the first seconds, which the server needs
    const CodedChar * text;
};
void UiReconnectProc(const FrameMsg & msg);  // createParam: UiReconnectParam. Notifies: DlgYes, DlgNo
