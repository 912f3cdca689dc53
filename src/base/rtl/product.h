// product.h - what the program is, for its maker to fill in.
//
// Every host here ends in .invalid until the maker sets a real one: players' passwords go there.
#pragma once
#include "host/types.h"

const char16_t * ProductGetName();       // shown to people
const char16_t * ProductGetShortName();  // begins the names of files
const char16_t * ProductGetCode();
u32              ProductGetProgramId();
u32              ProductGetBuild();

struct ProductMail {          // where crash reports go
    const char * relay;       // "host:port"
    const char * domain;      // the client's, as the relay is told
    const char * sender;      //
    const char * recipients;  // separated by ';'
};
const ProductMail & ProductGetMail();
