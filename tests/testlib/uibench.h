// uibench.h - the interface's frames with the game's own skin, letters and texts, for pictures of controls and windows.
//
//     UiBench bench;
//     FrameCreate(FRAME_ROOT, 0, 1, UiCtlTipProc);
//     bench.Settle();          // texts, letters and pictures are there
//     bench.Picture("tip");
#pragma once
#include "base/archive/file.h"
#include "engine/text/text.h"
#include "testlib/framebench.h"

class UiBenchContent {  // a copy of the archive, which serves one program at a time
protected:
    UiBenchContent();
    ~UiBenchContent();

private:
    TestFolder m_folder;
    HArchive m_archive;
};

class UiBench : UiBenchContent, public FrameBench {
public:
    explicit UiBench(Coord2u screen = {1024, 768}, TextLanguage language = TEXT_ENGLISH);
    ~UiBench();

    void Settle();
    void Run(u32 milliseconds);  // for what never comes to rest

private:
    Coord2u m_screen;
};
