// dx9fixture.h - fixture with a back end on the recording device (devicerecord.h).
#pragma once
#include "engine/gr/dx9/dx9context.h"
#include "fakecore.h"
#include "testlib/devicerecord.h"
#include "testlib/test.h"

// Runs a 64x64 core within one recording: the recorder starts before it and stops after it. The
// window command fills in the handle during Execute, and the window's data then gives tests the
// context.
class Dx9Device : public ::testing::Test {
protected:
    void SetUp() override {
        DeviceRecordStart();
        ASSERT_TRUE(core.Start(64, 64));
        HWindow window = nullptr;
        commands.Add<DdiCmdGetWindow>()->window = &window;
        core.Execute(&commands);
        context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
    }
    void TearDown() override {
        core.Stop();
        DeviceRecordStop();
    }

    FakeCore core;
    Commands commands;
    DxDeviceContext * context = nullptr;
};
