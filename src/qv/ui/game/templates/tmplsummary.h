// tmplsummary.h - the contents of a template: professions, attributes and skills, or equipment with its upgrades.
//
// Professions that do not fit the character are highlighted.
#pragma once
#include "engine/frame/frame.h"
#include "qv/account/acctclitemplate.h"

constexpr u32 TMPL_SUMMARY_CODE = FRAME_STYLE_EX;  // styles: with a button that opens the template's code
constexpr u32 TMPL_SUMMARY_READ_ONLY = FRAME_STYLE_EX << 1;  // ignores the mouse

void TmplSummaryProc(const FrameMsg & msg);  // no createParam

void TmplSummarySetAgent(FrameId summary, u32 agent);
void TmplSummarySetTitle(FrameId summary, const CodedChar * title);      // null: the template's name
void TmplSummarySetBuild(FrameId summary, const TemplateBuild & build);  // type NONE: empty
void TmplSummarySetTemplate(FrameId summary, u32 id);  // follows later changes of the template; 0: empty

struct TmplTip {
    u32 id;
    u32 agent;
};
void TmplTipProc(const FrameMsg & msg);  // createParam: a TmplTip
