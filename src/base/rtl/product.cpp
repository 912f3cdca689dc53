#include "base/rtl/product.h"

const char16_t * ProductGetName() { return u"Thalvenar"; }
const char16_t * ProductGetShortName() { return u"Qv"; }
const char16_t * ProductGetCode() { return u"qv1"; }
u32              ProductGetProgramId() { return 1; }
u32              ProductGetBuild() { return 37007; }

const ProductMail & ProductGetMail() {
    static constexpr ProductMail MAIL = {"crash.thalvenar.invalid:2525", "client.thalvenar.invalid",
                                         "client@thalvenar.invalid", "crash@thalvenar.invalid"};
    return MAIL;
}
