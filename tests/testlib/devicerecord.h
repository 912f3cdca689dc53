// devicerecord.h - a device that draws nothing: it records what is asked of it.
//
// Tests and benchmarks of the graphics back end put it in place of the real device:
//
//     DeviceRecordStart();                               // forgets everything, installs the recorder
//     DeviceRecordFail(17, D3DERR_DRIVERINTERNALERROR);  // the 17th call from now fails
//     ... run the back end ...
//     EXPECT_EQ(DeviceRecordObjects(), 0u);
//
// It keeps true state: what is set can be read, locked memory holds what was written, a Reset fails
// while objects of the default pool are held. Only calls that can fail are counted and can be made
// to fail; a failed call has no effect. DEVICELOST loses the device until a Reset succeeds.
#pragma once
#include "host/device/devicestate.h"
#include <functional>
#include <vector>

struct DeviceCall {
    const char * name;  // of the method
    i64 arguments[6];   // numbers; of objects the number by which they were made; -1: null
    HRESULT result;
    u64 picture;  // draws: a number for all that decides on the pixels, the objects' contents too
};

struct DeviceRecordAdapter {  // what the recorder says that it is; change it before the back end asks
    D3DADAPTER_IDENTIFIER9 identifier;
    D3DCAPS9 caps;
    D3DDISPLAYMODE desktop;
    std::vector<D3DDISPLAYMODE> modes;
    std::vector<D3DFORMAT> unsupportedTextureFormats;  // formats that it refuses
    std::vector<D3DFORMAT> unsupportedTargetFormats;
    u32 qualityLevels;          // of non-maskable multisampling
    u32 maxVertexInstructions;  // longer vertex programs are refused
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
void DeviceRecordStop();  // the real device again

void DeviceRecordFail(u32 nth, HRESULT code);  // 1 is the next call; 0: none fails
bool DeviceRecordFailed();                     // the call that had to fail has come
u32 DeviceRecordCount();                       // calls since the start, or since the last clear
u32 DeviceRecordObjects();                     // alive, the device among them

// The calls, while they are kept (they are from the start; benchmarks turn it off).
void DeviceRecordKeep(bool calls, bool pictures);
void DeviceRecordClear();
const std::vector<DeviceCall> & DeviceRecordCalls();
void DeviceRecordOnDraw(std::function<void(const DeviceCall &)> proc);  // before each draw

// The device made last.
DeviceRecordAdapter & DeviceRecordGetAdapter();
const DeviceState & DeviceRecordGetState();
DeviceRecordBound DeviceRecordGetBound();
const D3DPRESENT_PARAMETERS & DeviceRecordGetPresentation();
u32 DeviceRecordPresents();

// What an object of the recorder holds.
const u8 * DeviceRecordBytes(IDirect3DVertexBuffer9 * buffer);
const u8 * DeviceRecordBytes(IDirect3DIndexBuffer9 * buffer);
