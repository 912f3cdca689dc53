// product.h - what the program is and whom it calls, for its maker to fill in, here and in product.cpp.
//
// Every host here ends in .invalid until the maker sets a real one: players' passwords go there.
#pragma once
#include "host/types.h"

// Of these whole sentences are made.
#define PRODUCT_NAME "Thalvenar"
#define PRODUCT_DEVELOPER "Velloran"
#define PRODUCT_HOME_URL "https://www.thalvenar.invalid"

constexpr u32 PRODUCT_INSTALL_MEGABYTES = 3600;  // so much room the installer asks for

const char16_t * ProductGetName();       // shown to people
const char16_t * ProductGetShortName();  // begins the names of files
const char16_t * ProductGetCode();
u32 ProductGetProgramId();
// Goes up with each release and each changed message: servers refuse a previous one, and clients take a program only when
// its build is higher.
u32 ProductGetBuild();

enum ProductSite : u8 {  // web sites: addresses without a path
    PRODUCT_SITE_GAME,
    PRODUCT_SITE_SEQUEL,
    PRODUCT_SITE_ACCOUNT,
    PRODUCT_SITE_HELP,
    PRODUCT_SITE_WIKI,
    PRODUCT_SITE_STORE,
    PRODUCT_SITE_PUBLISHER,
    PRODUCT_SITE_PUBLISHER_LOGIN,
    PRODUCT_SITE_PUBLISHER_JAPAN,
    PRODUCT_SITE_PUBLISHER_HELP,
    PRODUCT_SITE_PUBLISHER_HELP_EUROPE,
    PRODUCT_SITE_PHONE_PAYMENT,  // of whoever collects what is paid by phone
    PRODUCT_SITES,
};
const char * ProductGetSite(ProductSite site);

enum ProductDomain : u8 {     // below them lie the servers that players log in to
    PRODUCT_DOMAIN_SERVICE,   // the maker's
    PRODUCT_DOMAIN_PLATFORM,  // the publisher's
    PRODUCT_DOMAINS,
};
const char * ProductGetDomain(ProductDomain domain);

// What an account's name ends in when the player types no domain: each part of the world has its own.
enum ProductAccounts : u8 {
    PRODUCT_ACCOUNTS_KOREA,
    PRODUCT_ACCOUNTS_TAIWAN,
    PRODUCT_ACCOUNTS_JAPAN,
    PRODUCT_ACCOUNTS_CHINA,
    PRODUCT_ACCOUNTS_CHINA_2,
    PRODUCT_ACCOUNTS,
};
const char16_t * ProductGetAccountSuffix(ProductAccounts accounts);

struct ProductMail {          // where crash reports go
    const char * relay;       // "host:port"
    const char * domain;      // the client's, as the relay is told
    const char * sender;      //
    const char * recipients;  // separated by ';'
};
const ProductMail & ProductGetMail();

// What proves a server and a download to be the maker's: the keys of net/services/seal.h, empty until he sets
// them. Without the first nobody can log in, without the second nothing is downloaded.
const char16_t * ProductGetServerKey();
const char16_t * ProductGetReleaseKey();
