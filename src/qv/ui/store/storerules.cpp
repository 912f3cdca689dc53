#include "qv/ui/store/storerules.h"
#include <algorithm>
#include <bit>

static constexpr u64 EXTRAS_ONCE = 0x3'0003'3F80;  // nobody buys what he has of these

// --- products that lie in packs

struct Part {
    u8 feature;
    u8 product;
};
struct Pack {
    Part pack;
    u8 leastMissing;  // parts, or it is not worth its price
    bool isInBundle;
    Part parts[3];
};
static constexpr Pack PACKS[] = {
    {{101, 70}, 1, true, {{98, 68}, {99, 69}}},    {{110, 79}, 1, true, {{108, 77}, {109, 78}}},
    {{131, 98}, 1, true, {{129, 96}, {130, 97}}},  {{104, 73}, 2, false, {{102, 71}, {103, 72}}},
    {{107, 76}, 2, false, {{105, 74}, {106, 75}}}, {{123, 92}, 2, false, {{121, 90}, {122, 91}}},
    {{126, 95}, 2, false, {{124, 93}, {125, 94}}}, {{117, 83}, 2, false, {{112, 80}, {114, 81}, {115, 82}}},
};
static constexpr Part BUNDLE = {132, 99};  // of packs

// Skills lay in other packs before. Who has one of those has them.
static constexpr struct {
    u8 feature;
    u8 older[3];
} REPRINTS[] = {{28, {15, 17, 18}}, {29, {15}}, {30, {17}}, {31, {18}}};
static constexpr u32 ALL_SKILLS = 88, SKILLS_OF[] = {29, 30, 31, 32};

static bool HasByOther(const StoreAccount & account, u32 feature) {
    const auto has = [&](u32 other) { return other && account.featureCount(other); };
    const auto isThere = [&](u32 skills) { return has(skills) || HasByOther(account, skills); };
    if (feature == ALL_SKILLS) return std::ranges::all_of(SKILLS_OF, isThere);
    for (const auto & row : REPRINTS)
        if (row.feature == feature) return std::ranges::any_of(row.older, has);
    for (const Pack & pack : PACKS) {
        const bool isBundled = pack.isInBundle && has(BUNDLE.feature);
        const auto isThereToo = [&](const Part & part) { return !part.feature || has(part.feature); };
        if (feature == pack.pack.feature) return isBundled || std::ranges::all_of(pack.parts, isThereToo);
        if (std::ranges::find(pack.parts, feature, &Part::feature) != std::end(pack.parts))
            return isBundled || has(pack.pack.feature);
    }
    return false;
}

enum Product : u32 {
    PRODUCT_ADDITION = 17,
    PRODUCT_FIRST_WITH_ADDITION = 18,
    PRODUCT_ALL_SKILLS = 54,
    PRODUCT_STARTER = 57,
    PRODUCT_ALL_CHAPTERS = 63,
    PRODUCT_ALL_WITH_ADDITION = 67,
    PRODUCT_PANE = 87,
    PRODUCT_PANES = 88,  // three of them
    PRODUCT_ALL_PANES = 89,
};
enum Feature : u32 {
    FEATURE_ROOM = 1,  // for another character
    FEATURE_PANE = 118,
    FEATURE_PANES = 119,
    FEATURE_ALL_PANES = 120,
};

static bool IsIn(u32 product, u32 first, u32 last) { return first <= product && product <= last; }
static u32 Left(u32 maximum, u32 taken) { return maximum > taken ? maximum - taken : 0; }

// --- one judgement

namespace {

class Judge {
public:
    Judge(const StoreAccount & account, const StoreCart & cart, u32 product, u32 without)
        : m_account(account), m_cart(cart), m_product(product), m_without(without),
          m_rule(StoreRuleGet(product)), m_owned(static_cast<u32>(account.accessMask(0)) & 0x3F),
          m_extras(account.accessMask2(0)), m_count(Count(product)), m_feature(Feature(m_rule.feature)),
          m_maximum(ConstStoreGet(product).maximum) {}

    u32 Units() const;
    StoreRefusal Refusal() const;

private:
    u32 Count(u32 product) const { return product == m_without ? 0 : m_cart.GetCount(product); }
    bool Has(u32 product) const { return Count(product) != 0; }
    bool HasGroup(u32 groups) const;
    u32 Feature(u32 feature) const { return feature ? m_account.featureCount(feature) : 0; }
    bool HasPart(const Part & part) const { return Feature(part.feature) || Has(part.product); }
    bool HasAnyChapter() const { return m_owned || HasGroup(STORE_GROUP_ANY); }
    bool OpensWhatIsThere() const;

    u32 OnceUnits() const { return m_feature || m_count ? 0 : 1; }
    u32 RestUnits() const { return Left(m_maximum, m_count); }
    u32 AdditionUnits() const;
    u32 GoodsUnits() const;
    u32 FeatureUnits() const;
    u32 RoomUnits() const;
    u32 ChapterSkillsUnits(u32 ownedBit, u32 group) const;
    u32 PaneUnits() const;
    u32 PackUnits(const Pack & pack) const;
    u32 PartUnits(const Pack & pack) const;
    u32 BundleUnits() const;

    const StoreAccount & m_account;
    const StoreCart & m_cart;
    u32 m_product;
    u32 m_without;
    const StoreRule & m_rule;
    u32 m_owned;
    u64 m_extras;
    u32 m_count;
    u32 m_feature;
    u32 m_maximum;
};

}  // namespace

static constexpr struct {
    StoreGroup group;
    u8 products[8];
    u32 count;
} GROUPS[] = {
    {STORE_GROUP_FIRST, {18, 31, 32, 33, 34, 35, 36, 63}, 8},
    {STORE_GROUP_FIRST, {64, 67}, 2},
    {STORE_GROUP_SECOND, {7, 8, 9, 10, 11, 12, 63, 65}, 8},
    {STORE_GROUP_SECOND, {67}, 1},
    {STORE_GROUP_THIRD, {14, 63, 66, 67}, 4},
    {STORE_GROUP_ADDITION, {17, 18, 64, 65, 66, 67}, 6},
};

bool Judge::HasGroup(u32 groups) const {
    for (const auto & row : GROUPS)
        for (u32 i = 0; i < row.count && (groups & row.group); ++i)
            if (Has(row.products[i])) return true;
    return false;
}

bool Judge::OpensWhatIsThere() const {
    return ((m_rule.chapters & 1) && HasGroup(STORE_GROUP_FIRST)) ||
           ((m_rule.chapters & 2) && HasGroup(STORE_GROUP_SECOND)) ||
           ((m_rule.chapters & 4) && HasGroup(STORE_GROUP_THIRD)) || (m_rule.chapters & m_owned);
}

u32 Judge::Units() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    if (!m_rule.isSold) return 0;
    if (m_product == PRODUCT_ALL_CHAPTERS || m_product == PRODUCT_ALL_WITH_ADDITION)
        return std::popcount(m_owned & 7) > 1 || HasGroup(CHAPTERS) ? 0 : RestUnits();
    if (OpensWhatIsThere()) return 0;
    if (IsIn(m_product, 31, 36)) return RestUnits();
    if (m_product == PRODUCT_STARTER)
        return m_owned && !HasGroup(STORE_GROUP_ANY) && !m_feature ? RestUnits() : 0;
    if (IsIn(m_product, 64, 66)) {  // a chapter with the addition
        constexpr StoreGroup GROUP[] = {STORE_GROUP_FIRST, STORE_GROUP_SECOND, STORE_GROUP_THIRD};
        return Has(PRODUCT_ADDITION) || HasGroup(GROUP[m_product - 64]) || m_feature ? 0 : RestUnits();
    }
    if (m_rule.extras & m_extras & EXTRAS_ONCE) return 0;
    if (m_rule.extras == STORE_ADDITION && !AdditionUnits()) return 0;
    if (m_rule.extras == STORE_TALES && !(m_owned & 7) && !HasGroup(CHAPTERS)) return 0;
    if (m_rule.extras == STORE_GOODS) return GoodsUnits();
    return FeatureUnits();
}

u32 Judge::AdditionUnits() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    if (m_rule.chapters) return !Has(PRODUCT_ADDITION) && !HasGroup(STORE_GROUP_FIRST);
    for (const u32 product : {18u, 64u, 65u, 66u, 67u})
        if (Has(product)) return 0;
    return (m_owned & 7) || HasGroup(CHAPTERS);
}

u32 Judge::GoodsUnits() const {
    const bool isAllowed = m_rule.chapters ? !Has(PRODUCT_FIRST_WITH_ADDITION) : m_owned & 1;
    return isAllowed ? RestUnits() : 0;
}

u32 Judge::FeatureUnits() const {
    for (const Pack & pack : PACKS) {
        if (m_rule.feature == pack.pack.feature) return PackUnits(pack);
        for (const Part & part : pack.parts)
            if (part.feature && m_rule.feature == part.feature) return PartUnits(pack);
    }
    switch (m_rule.feature) {
    case FEATURE_ROOM: return RoomUnits();
    case 15:
    case 17:
    case 18: return OnceUnits();
    case 28:
    case 33: return ChapterSkillsUnits(0, STORE_GROUP_ANY);
    case 29: return ChapterSkillsUnits(0x8, STORE_GROUP_FIRST);
    case 30: return ChapterSkillsUnits(0x10, STORE_GROUP_SECOND);
    case 31: return ChapterSkillsUnits(0x20, STORE_GROUP_THIRD);
    case 32: return ChapterSkillsUnits(0, STORE_GROUP_ADDITION);
    case ALL_SKILLS: return HasByOther(m_account, ALL_SKILLS) ? 0 : OnceUnits();
    case 89:
    case 90:
    case 91:
    case 92:
    case 93: return HasAnyChapter() && m_feature + m_count < m_maximum ? Left(m_maximum, m_feature) : 0;
    case FEATURE_PANE:
    case FEATURE_PANES:
    case FEATURE_ALL_PANES: return PaneUnits();
    case BUNDLE.feature: return BundleUnits();
    default: return RestUnits();
    }
}

// Chapters bring room of their own, which does not count.
u32 Judge::RoomUnits() const {
    if (!HasAnyChapter()) return 0;
    const u32 chapters = static_cast<u32>(std::popcount(m_owned & 7)) + ((m_extras & STORE_ADDITION) != 0);
    const u32 bought = Left(m_feature, 2 * Left(chapters, 1));
    return bought + m_count < m_maximum ? m_maximum - bought : 0;
}

// A chapter's skills need the chapter, or the pack of all skills on its way.
u32 Judge::ChapterSkillsUnits(u32 ownedBit, u32 group) const {
    if (HasByOther(m_account, m_rule.feature)) return 0;
    const bool isOwned = group == STORE_GROUP_ANY        ? m_owned != 0
                         : group == STORE_GROUP_ADDITION ? (m_extras >> 32 & 1) != 0
                                                         : (m_owned & ownedBit) != 0;
    return isOwned || HasGroup(group) || Has(PRODUCT_ALL_SKILLS) ? OnceUnits() : 0;
}

u32 Judge::PaneUnits() const {
    constexpr u32 IN_PACK = 3;
    if (!HasAnyChapter()) return 0;
    const u32 panes = Feature(FEATURE_PANE) + Count(PRODUCT_PANE) +
                      IN_PACK * (Feature(FEATURE_PANES) + Count(PRODUCT_PANES));
    const bool hasAll = Feature(FEATURE_ALL_PANES) || Has(PRODUCT_ALL_PANES);
    if (m_rule.feature == FEATURE_ALL_PANES) return panes || hasAll ? 0 : 1;
    if (hasAll) return 0;
    if (m_rule.feature == FEATURE_PANE) return Left(m_maximum, panes);
    return panes < IN_PACK ? 2 : panes < 2 * IN_PACK ? 1 : 0;
}

u32 Judge::PartUnits(const Pack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && HasPart(BUNDLE)) || HasPart(pack.pack)) return 0;
    return OnceUnits();
}

u32 Judge::PackUnits(const Pack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && HasPart(BUNDLE))) return 0;
    u32 missing = 0;
    for (const Part & part : pack.parts) missing += part.feature && !HasPart(part);
    return missing >= pack.leastMissing ? OnceUnits() : 0;
}

u32 Judge::BundleUnits() const {
    constexpr u32 MOST_OWNED = 5;  // of its six parts
    if (!HasAnyChapter()) return 0;
    u32 owned = 0;
    for (const Pack & pack : PACKS) {
        if (!pack.isInBundle) continue;
        if (Has(pack.pack.product)) return 0;
        owned += 2 * (Feature(pack.pack.feature) != 0);
        for (const Part & part : pack.parts) {
            if (!part.feature) continue;
            if (Has(part.product)) return 0;
            owned += Feature(part.feature) != 0;
        }
    }
    return owned <= MOST_OWNED ? OnceUnits() : 0;
}

StoreRefusal Judge::Refusal() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    const auto unless = [](bool isMet, StoreRefusal refusal) {
        return isMet ? STORE_NOT_AVAILABLE : refusal;
    };
    const auto withItsChapter = [&](bool isOwned, u32 group) {
        return unless(isOwned || HasGroup(group) || Has(PRODUCT_ALL_SKILLS), STORE_NEEDS_ITS_CHAPTER);
    };
    const u32 p = m_product;
    if (p == 19 || IsIn(p, 58, 62) || IsIn(p, 68, 83) || p == 87 || IsIn(p, 90, 99))
        return unless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER);
    if (p == 17 || p == 56) return unless((m_owned & 7) || HasGroup(CHAPTERS), STORE_NEEDS_ANY_CHAPTER);
    if (p == PRODUCT_STARTER)
        return unless((m_owned & 7) || HasGroup(STORE_GROUP_ANY), STORE_NEEDS_ANY_CHAPTER);
    if (IsIn(p, 37, 42)) return unless(m_owned & 1, STORE_NEEDS_FIRST_CHAPTER);
    switch (p) {
    case 49:
    case 55: return withItsChapter(m_owned != 0, STORE_GROUP_ANY);
    case 50: return withItsChapter(m_owned & 0x8, STORE_GROUP_FIRST);
    case 51: return withItsChapter(m_owned & 0x10, STORE_GROUP_SECOND);
    case 52: return withItsChapter(m_owned & 0x20, STORE_GROUP_THIRD);
    case 53: return withItsChapter(m_extras >> 32 & 1, STORE_GROUP_ADDITION);
    default: return STORE_NOT_AVAILABLE;
    }
}

u32 StoreRuleUnits(const StoreAccount & account, const StoreCart & cart, u32 product, u32 without) {
    return product < STORE_ENTRIES ? Judge(account, cart, product, without).Units() : 0;
}

bool StoreRuleOwns(const StoreAccount & account, u32 product) {
    if (product >= STORE_ENTRIES) return false;
    const StoreRule & rule = StoreRuleGet(product);
    if (!rule.chapters && !rule.extras && !rule.feature) return false;
    return !(rule.chapters & ~account.accessMask(0)) &&
           (!rule.extras || rule.extras & account.accessMask2(0)) &&
           (!rule.feature || account.featureCount(rule.feature) >= ConstStoreGet(product).maximum ||
            HasByOther(account, rule.feature));
}

StoreRefusal StoreRuleCanAdd(const StoreAccount & account, const StoreCart & cart, u32 product) {
    constexpr u32 MOST_UNITS = 128;
    u32 units = 0;
    for (const StoreCart::Entry & entry : cart.Entries()) units += entry.count;
    if (units >= MOST_UNITS) return STORE_CART_FULL;
    if (product >= STORE_ENTRIES) return STORE_NOT_AVAILABLE;
    const Judge judge(account, cart, product, STORE_PRODUCT_NONE);
    return judge.Units() ? STORE_MAY_ADD : judge.Refusal();
}
