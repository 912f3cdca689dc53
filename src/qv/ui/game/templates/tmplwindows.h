// tmplwindows.h - the windows of templates: to save one, load one, see its code, and manage all of them.
#pragma once
#include "engine/frame/frame.h"

void TmplSaveProc(
    const FrameMsg & msg);  // createParam: const TemplateSave *; its build is a TemplateBuild, or null
void TmplLoadProc(const FrameMsg & msg);    // createParam: const TemplateLoad *
void TmplManageProc(const FrameMsg & msg);  // createParam: const TemplateManage *
void TmplCodeProc(const FrameMsg & msg);    // createParam: const TemplateCode *
