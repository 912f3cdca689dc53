#include "base/rtl/product.h"

const char16_t * ProductGetName() { return u"" PRODUCT_NAME; }
const char16_t * ProductGetShortName() { return u"Qv"; }
const char16_t * ProductGetCode() { return u"qv1"; }
u32 ProductGetProgramId() { return 1; }
u32 ProductGetBuild() { return 37009; }

const char * ProductGetSite(ProductSite site) {
    static constexpr const char * SITES[] = {
        PRODUCT_HOME_URL,
        "https://next.thalvenar.invalid",
        "https://account.thalvenar.invalid",
        "https://help.thalvenar.invalid",
        "https://wiki.thalvenar.invalid",
        "https://store.thalvenar.invalid",
        "https://secure.publisher.invalid",
        "https://login.publisher.invalid",
        "https://secure.jp.publisher.invalid",
        "https://support.publisher.invalid",
        "https://support.eu.publisher.invalid",
        "https://phone.payment.invalid",
    };
    static_assert(ArrayLength(SITES) == PRODUCT_SITES);
    ASSERT(site < PRODUCT_SITES);
    return SITES[site];
}

const char * ProductGetDomain(ProductDomain domain) {
    static constexpr const char * DOMAINS[] = {"service.thalvenar.invalid", "platform.thalvenar.invalid"};
    static_assert(ArrayLength(DOMAINS) == PRODUCT_DOMAINS);
    ASSERT(domain < PRODUCT_DOMAINS);
    return DOMAINS[domain];
}

const char16_t * ProductGetAccountSuffix(ProductRegion region) {
    static constexpr const char16_t * SUFFIXES[] = {
        u"@kr.thalvenar.invalid",  u"@tw.thalvenar.invalid",  u"@jp.thalvenar.invalid",
        u"@cn1.thalvenar.invalid", u"@cn2.thalvenar.invalid",
    };
    static_assert(ArrayLength(SUFFIXES) == PRODUCT_REGIONS);
    ASSERT(region < PRODUCT_REGIONS);
    return SUFFIXES[region];
}

const ProductMail & ProductGetMail() {
    static constexpr ProductMail MAIL = {.relay = "crash.thalvenar.invalid:2525",
                                         .domain = "client.thalvenar.invalid",
                                         .sender = "client@thalvenar.invalid",
                                         .recipients = "crash@thalvenar.invalid"};
    return MAIL;
}

const char16_t * ProductGetServerKey() { return u""; }
const char16_t * ProductGetReleaseKey() { return u""; }
