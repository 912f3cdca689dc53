#include "testlib/devicerecord.h"
#include "testlib/test.h"
#include <cstring>

namespace {

struct DeviceRecordTest : testing::Test {
    IDirect3D9 * object = nullptr;
    IDirect3DDevice9 * device = nullptr;
    D3DPRESENT_PARAMETERS parameters = {};

    void SetUp() override {
        DeviceRecordStart();
        object = Direct3DCreate9(D3D_SDK_VERSION);
        parameters.BackBufferWidth = 64;
        parameters.BackBufferHeight = 32;
        parameters.Windowed = true;
        parameters.EnableAutoDepthStencil = true;
        parameters.AutoDepthStencilFormat = D3DFMT_D24S8;
        ASSERT_EQ(object->CreateDevice(0, D3DDEVTYPE_HAL, nullptr, 0, &parameters, &device), D3D_OK);
    }
    void TearDown() override {
        device->Release();
        object->Release();
        EXPECT_EQ(DeviceRecordObjects(), 0u);
        DeviceRecordStop();
    }
    IDirect3DVertexBuffer9 * Triangle(f32 x) {
        IDirect3DVertexBuffer9 * buffer = nullptr;
        void * data = nullptr;
        device->CreateVertexBuffer(36, D3DUSAGE_WRITEONLY, D3DPOOL_DEFAULT, &buffer);
        buffer->Lock(0, 0, &data, 0);
        const f32 corners[9] = {x, 0, 0, 1, 0, 0, 0, 1, 0};
        std::memcpy(data, corners, sizeof corners);
        buffer->Unlock();
        return buffer;
    }
    u64 Frame(f32 x) {  // draws one triangle, and returns the frame's hash
        IDirect3DVertexBuffer9 * buffer = Triangle(x);
        device->Clear(D3DCLEAR_TARGET, 0xFF102030, 1, 0);
        device->SetFVF(D3DFVF_XYZ);
        device->SetStreamSource(buffer, 0, 12);
        device->BeginScene();
        device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1);
        device->EndScene();
        device->SetStreamSource(nullptr, 0, 0);
        buffer->Release();
        device->Present();
        return DeviceRecordCalls().back().stateHash;
    }
};

TEST_F(DeviceRecordTest, EqualFramesHaveEqualIds) {
    const u64 first = Frame(0.5f);
    IDirect3DVertexBuffer9 * other = Triangle(7);
    EXPECT_EQ(Frame(0.5f), first);
    EXPECT_NE(Frame(0.25f), first);
    other->Release();
}

TEST_F(DeviceRecordTest, ResetRequiresReleasedDefaultPool) {
    IDirect3DSurface9 * back = nullptr;
    device->SetRenderState(D3DRS_FOGENABLE, 1);
    ASSERT_EQ(device->GetBackBuffer(&back), D3D_OK);
    EXPECT_EQ(device->Reset(&parameters), D3DERR_INVALIDCALL);
    back->Release();
    IDirect3DVertexBuffer9 * bound = Triangle(1);
    device->SetStreamSource(bound, 0, 12);
    bound->Release();  // Reset only fails for objects with references of the caller
    EXPECT_EQ(device->Reset(&parameters), D3D_OK);
    EXPECT_EQ(DeviceRecordGetState().renderStates[D3DRS_FOGENABLE], 0u);
    EXPECT_EQ(DeviceRecordGetBound().vertices, nullptr);
}

TEST_F(DeviceRecordTest, SelectedCallFailsWithoutEffect) {
    DeviceRecordFail(2, D3DERR_DEVICELOST);
    EXPECT_EQ(device->SetRenderState(D3DRS_ALPHAREF, 1), D3D_OK);
    EXPECT_EQ(device->SetRenderState(D3DRS_ALPHAREF, 2), D3DERR_DEVICELOST);
    EXPECT_EQ(DeviceRecordGetState().renderStates[D3DRS_ALPHAREF], 1u);
    EXPECT_EQ(device->Present(), D3DERR_DEVICELOST);
    EXPECT_EQ(device->TestCooperativeLevel(), D3DERR_DEVICENOTRESET);
    EXPECT_EQ(device->Reset(&parameters), D3D_OK);
    EXPECT_EQ(device->Present(), D3D_OK);
}

}  // namespace
