#include "engine/sound/device/snddevice.h"
#include "base/os/exe/error.h"
#include "base/rtl/str.h"
#include <utility>

SndDevice * SndNullDevice() {
    static SndDevice device;
    return &device;
}

void SndDeviceReport(SndDevice & device, u32 deviceCount, const char * description) {
    static constexpr const char * EAX_NAMES[] = {"None", "EAX 1", "EAX 2", "EAX 3", "EAX 4", "EAX 5"};
    static bool s_isReported;
    char text[512];
    if (std::exchange(s_isReported, true)) return;
    const u32 length = description ? StrPrintfA(text, sizeof(text), "Description  = %s\r\n", description) : 0;
    StrPrintfA(text + length, sizeof(text) - length,
               "3D channels  = %i\r\n2D channels  = %i\r\nEAX support  = %s\r\nDevice count = %i\r\n",
               device.Get3dChannelCount(), device.Get2dChannelCount(), EAX_NAMES[device.GetEaxVersion()],
               deviceCount);
    ErrorReportSection("DirectSound Device Info", text);
}
