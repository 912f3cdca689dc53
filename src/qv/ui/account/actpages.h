// actpages.h - the pages of the account wizards. Notify: FormChanged, EditEnter
#pragma once
#include "engine/frame/frame.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/account/actform.h"

// The e-mail address and the password of a new account, each typed twice.
void ActEmailProc(const FrameMsg & msg);  // no createParam
void ActEmailReadCredentials(FrameId page, ActCredentials * credentials);

// The owner's postal address.
void ActAddressProc(const FrameMsg & msg);  // no createParam
void ActAddressRead(FrameId page, GcAddress * address);
void ActAddressShow(FrameId page, const GcAddress & address);

// Everything that the account owns.
void ActContentProc(const FrameMsg & msg);    // no createParam. Notifies: StoreOpenRequested
void ActCampaignsProc(const FrameMsg & msg);  // its campaigns with their emblems; hidden if there are none

// Subclasses a page: draws an ornament in its background. Class flags:
constexpr u32 ACT_DECOR_SECOND_IMAGE = 0x1;  // the second image instead of the first
constexpr u32 ACT_DECOR_WARM_TINT = 0x4;
constexpr u32 ACT_DECOR_COLD_TINT = 0x8;
void ActDecorProc(const FrameMsg & msg);
