// product.h - the product's identity and addresses. The publisher sets them here and in product.cpp.
//
// All hosts end in .invalid until the publisher sets real ones, because players' passwords are sent there.
#pragma once
#include "host/types.h"

// Macros, so that they can be part of string literals.
#define PRODUCT_NAME "Thalvenar"
#define PRODUCT_DEVELOPER "Velloran"
#define PRODUCT_HOME_URL "https://www.thalvenar.invalid"

constexpr u32 PRODUCT_INSTALL_MEGABYTES = 3600;  // disk space that the installer requires

const char16_t * ProductGetName();       // shown to players
const char16_t * ProductGetShortName();  // prefix of file names
const char16_t * ProductGetCode();
u32 ProductGetProgramId();
// Increase it with each release and each changed message: servers reject clients with an older build, and clients
// install an update only if its build is higher.
u32 ProductGetBuild();

enum ProductSite : u8 {  // addresses of web sites, without a path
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
    PRODUCT_SITE_PHONE_PAYMENT,  // the payment provider's site for paying by phone
    PRODUCT_SITES,
};
const char * ProductGetSite(ProductSite site);

enum ProductDomain : u8 {     // parent domains of the login servers
    PRODUCT_DOMAIN_SERVICE,   // domain of the developer
    PRODUCT_DOMAIN_PLATFORM,  // domain of the publisher
    PRODUCT_DOMAINS,
};
const char * ProductGetDomain(ProductDomain domain);

// The suffix that is added to an account name if the player enters no domain; each region has its own.
enum ProductRegion : u8 {
    PRODUCT_REGION_KOREA,
    PRODUCT_REGION_TAIWAN,
    PRODUCT_REGION_JAPAN,
    PRODUCT_REGION_CHINA,
    PRODUCT_REGION_CHINA_2,
    PRODUCT_REGIONS,
};
const char16_t * ProductGetAccountSuffix(ProductRegion region);

struct ProductMail {      // how crash reports are sent
    const char * relay;   // "host:port"
    const char * domain;  // the client's name in the SMTP greeting
    const char * sender;
    const char * recipients;  // separated by ';'
};
const ProductMail & ProductGetMail();

// Public keys that authenticate the servers and the downloads (see net/services/seal.h). They are empty until the
// publisher sets them. Without the server key players cannot log in, without the release key the client downloads
// nothing.
const char16_t * ProductGetServerKey();
const char16_t * ProductGetReleaseKey();
