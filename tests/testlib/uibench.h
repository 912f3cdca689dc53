// uibench.h - the interface's frames with the game's own skin, letters and texts, for pictures of controls and windows.
//
//     UiHarness bench;
//     FrameCreate(FRAME_ROOT, 0, 1, UiCtlTipProc);
//     bench.Settle();          // texts, letters and pictures are there
//     bench.Picture("tip");
#pragma once
#include "base/archive/file.h"
#include "engine/text/text.h"
#include "testlib/framebench.h"

class UiHarnessContent {  // a copy of the archive, which serves one program at a time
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

    void Settle();
    void Run(u32 milliseconds);  // for what never comes to rest

private:
    Coord2u m_screen;
};
