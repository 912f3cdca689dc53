// chclivendor.h - merchants: what they offer, what they ask, and deals with them.
#pragma once
#include "qv/state/gameevents.h"

struct ServiceOffer {
    u32  service;
    u32  agent;  // the merchant
    u32  price;
    bool isNew;  // the first one of another merchant
};
