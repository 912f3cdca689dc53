// tmpllist.h - a list of the templates of one type, one folder at a time. A double click opens a folder or activates
// a template.
//
// Templates that do not fit the list's character are dimmed and sorted to the end.
#pragma once
#include "engine/frame/frame.h"
#include "qv/account/acctclitemplate.h"

struct TmplListChanged {};  // The selection or the folder has changed.
// createParam: a TemplateType. Also notifies its parent with ListActivated when a template is activated.
void TmplListProc(const FrameMsg & msg);

struct TmplSelection {
    enum Kind : u32 {
        NOTHING,
        TEMPLATE,
        FOLDER,
        PARENT_FOLDER,
    };
    Kind kind = NOTHING;
    u32 id = 0;

    bool IsFolder() const { return kind == FOLDER || kind == PARENT_FOLDER; }
};
TmplSelection TmplListGetSelection(FrameId list);
void TmplListSelect(FrameId list, const TmplSelection & selection);
void TmplListOpenFolder(FrameId list);           // opens the selected folder
void TmplListRefresh(FrameId list);              // reads the files again
void TmplListSetAgent(FrameId list, u32 agent);  // 0: no template is dimmed
const char16_t * TmplListGetFolder(FrameId list);
