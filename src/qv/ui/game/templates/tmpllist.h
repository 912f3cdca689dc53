// tmpllist.h - the templates of one type, a folder at a time. A double click opens a folder, or acts on a template.
//
// What does not fit the character that it is told is pale, and stands behind the others.
#pragma once
#include "engine/frame/frame.h"
#include "qv/account/acctclitemplate.h"

struct TmplListChanged {};  // something else is selected, or another folder is shown
// createParam: a TemplateType. Tells ListActivated of templates too.
void TmplListProc(const FrameMsg & msg);

struct TmplSelection {
    enum Kind : u32 {
        NOTHING,
        TEMPLATE,
        FOLDER,
        UP,  // to the folder around this one
    };
    Kind kind = NOTHING;
    u32 id = 0;
};
TmplSelection TmplListGetSelection(FrameId list);
void TmplListSelect(FrameId list, const TmplSelection & what);
void TmplListEnter(FrameId list);                // the selected folder
void TmplListRefresh(FrameId list);              // reads the disk again
void TmplListSetAgent(FrameId list, u32 agent);  // 0: every template fits
const char16_t * TmplListGetFolder(FrameId list);
