// devicerecord.h - a device that records all calls and draws nothing, for tests and benchmarks of the graphics back end.
//
//     DeviceRecordStart();                               // clears everything and installs the recorder
//     DeviceRecordFail(17, D3DERR_DRIVERINTERNALERROR);  // the 17th call from now fails
//     ... run the back end ...
//     EXPECT_EQ(DeviceRecordObjects(), 0u);
//
// The recorder has the state of a real device: settings and locked memory can be read back, and Reset fails while objects of
// the default pool exist. It counts only calls that can fail. A failed call has no effect. After DEVICELOST the device is
// lost until a Reset succeeds.
#pragma once
#include "host/device/devicestate.h"
#include <functional>
#include <vector>

struct DeviceCall {
    const char * name;
    i64 arguments[6];  // objects: 0, or -1 for null
    HRESULT result;
    u64 stateHash;  // draws: of all state that affects the pixels, including the content of textures and buffers
};

struct
    DeviceRecordAdapter {  // properties that the recorder reports; a test can change them before the back end starts
    D3DADAPTER_IDENTIFIER9 identifier;
    D3DCAPS9 caps;
    D3DDISPLAYMODE desktop;
    std::vector<D3DDISPLAYMODE> modes;
    std::vector<D3DFORMAT> unsupportedTextureFormats;
    std::vector<D3DFORMAT> unsupportedTargetFormats;
    u32 qualityLevels;          // of non-maskable multisampling
    u32 maxVertexInstructions;  // longer vertex shaders are refused
};

struct DeviceRecordBound {
    IDirect3DBaseTexture9 * textures[DEVICE_SAMPLERS];
    IDirect3DVertexBuffer9 * vertices;
    u32 offset;
    u32 stride;
    IDirect3DIndexBuffer9 * indices;
    IDirect3DVertexDeclaration9 * declaration;
    u32 fvf;  // 0 while a declaration is bound
    IDirect3DVertexShader9 * vertexShader;
    IDirect3DPixelShader9 * pixelShader;
    IDirect3DSurface9 * target;
    IDirect3DSurface9 * depth;
};

void DeviceRecordStart();
void DeviceRecordStop();  // reinstalls the real device

void DeviceRecordFail(u32 nth, HRESULT code);  // 1: the next call; 0: no call fails
bool DeviceRecordFailed();                     // the call chosen by DeviceRecordFail has been made
u32 DeviceRecordCount();                       // calls since DeviceRecordStart or DeviceRecordClear
u32 DeviceRecordObjects();                     // existing objects, including devices

// Benchmarks turn off the list of calls and the hashes. Both are initially on.
void DeviceRecordKeep(bool calls, bool hashes);
void DeviceRecordClear();
const std::vector<DeviceCall> & DeviceRecordCalls();
void DeviceRecordOnDraw(std::function<void(const DeviceCall &)> proc);  // before each draw

// State of the last device created.
DeviceRecordAdapter & DeviceRecordGetAdapter();
const DeviceState & DeviceRecordGetState();
DeviceRecordBound DeviceRecordGetBound();
const D3DPRESENT_PARAMETERS & DeviceRecordGetPresentation();
u32 DeviceRecordPresents();

const u8 * DeviceRecordBytes(IDirect3DVertexBuffer9 * buffer);
const u8 * DeviceRecordBytes(IDirect3DIndexBuffer9 * buffer);
