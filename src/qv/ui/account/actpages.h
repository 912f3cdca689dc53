// actpages.h - the pages of the account's wizards. Each tells FormChanged, and EditEnter.
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/account/actform.h"

// The address and the password of a new account, each typed twice.
void ActEmailProc(const FrameMsg & msg);  // no createParam
void ActEmailRead(FrameId page, ActCredentials * credentials);

// Where its owner lives.
void ActAddressProc(const FrameMsg & msg);  // no createParam
void ActAddressRead(FrameId page, GcAddress * address);
void ActAddressWrite(FrameId page, const GcAddress & address);

// What the account owns.
void ActContentProc(const FrameMsg & msg);    // no createParam. Tells StoreOpenRequested
void ActCampaignsProc(const FrameMsg & msg);  // its campaigns, as badges; hidden without any

// An ornament in the ground of a page; on top of its class.
constexpr u32 ACT_DECOR_SECOND = 0x1;  // class flags: the other picture,
constexpr u32 ACT_DECOR_WARM = 0x4;    // and another tint; of these two the first holds
constexpr u32 ACT_DECOR_COLD = 0x8;
void ActDecorProc(const FrameMsg & msg);
