// uictllink.h - texts that open a page of the web.
#pragma once
#include "engine/controls/ctltextbtn.h"

// One of the program's own links, with its own text. createParam: its row among them, a u32.
constexpr u32 UI_LINKS = 26;
void UiCtlUrlProc(const FrameMsg & msg);
void UiCtlUrlSetLink(FrameId btn, u32 link);

// A text of the window's, to a page about something in the game. Its tip says where it leads.
constexpr u32 UI_WEB_LINK_PADDED = FRAME_STYLE_EX;  // a little higher than its text

void UiCtlWebLinkProc(const FrameMsg & msg);
void UiCtlWebLinkSetUrl(FrameId link, u32 urlId);
void UiCtlWebLinkSetQuest(FrameId link, u32 quest);
void UiCtlWebLinkSetGuild(FrameId link, const char16_t * name);
void UiCtlWebLinkSetMission(FrameId link, u32 mission, bool isOutpost);  // or what lies behind it
void UiCtlWebLinkSetSkill(FrameId link, u32 skill);
void UiCtlWebLinkSetProfession(FrameId link, u32 profession);
void UiCtlWebLinkSetText(FrameId link, const CodedChar * text);
const char16_t * UiCtlWebLinkGetText(FrameId link);  // empty while it is not there
