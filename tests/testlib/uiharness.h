// uiharness.h - a frame harness with the game's skin, fonts and texts, for screenshots of controls and windows.
//
//     UiHarness harness;
//     FrameCreate(FRAME_ROOT, 0, 1, UiCtlTipProc);
//     harness.WaitUntilStill();  // texts, fonts and images are loaded
//     harness.TakeScreenshot("tip");
#pragma once
#include "base/archive/file.h"
#include "engine/text/text.h"
#include "testlib/frameharness.h"

class UiHarnessContent {  // a copy of the data archive, because only one program at a time can open it
protected:
    UiHarnessContent();
    ~UiHarnessContent();

private:
    TestFolder m_folder;
    HArchive m_archive;
};

class UiHarness : UiHarnessContent, public FrameHarness {
public:
    explicit UiHarness(Coord2u screen = {1024, 768}, TextLanguage language = TEXT_ENGLISH);
    ~UiHarness();

    void WaitUntilStill();           // until the frame no longer changes
    void Advance(u32 milliseconds);  // for endless animations

private:
    Coord2u m_screen;
};
