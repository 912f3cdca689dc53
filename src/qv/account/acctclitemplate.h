// acctclitemplate.h - templates: skill bars and equipment that the player has saved, as files and as codes
// that he can pass on.
//
// A template is a text file with one code, anywhere below the folder of its type. Its name is the file's without ".txt".
// Folders are told by their path below that folder, with a backslash at both ends; the first one is "\". Each template and
// each folder has a number that nothing else gets as long as the program runs.
//
// A code is letters, digits, '-' and '_', six bits each. The first one has the version and the type; the fields behind it
// stand in acctclitemplate.cpp. Codes come from other players: what is out of range is no code.
#pragma once
#include "qv/state/topictypes.h"
#include <string>

enum TemplateType : u32 {
    TEMPLATE_SKILLS,
    TEMPLATE_EQUIPMENT,
    TEMPLATE_NONE,
};

constexpr u32 TEMPLATE_ATTRIBS = 12;
constexpr u32 TEMPLATE_SKILL_SLOTS = 8;
struct TemplateAttrib {
    u32 attribute;
    u32 points;
    bool operator==(const TemplateAttrib &) const = default;
};
struct TemplateSkills {
    u32 primary = 0;  // professions
    u32 secondary = 0;
    u32 attribCount = 0;
    TemplateAttrib attribs[TEMPLATE_ATTRIBS] = {};
    u32 skills[TEMPLATE_SKILL_SLOTS] = {};  // 0: the slot is empty
    bool operator==(const TemplateSkills &) const = default;
};

constexpr u32 TEMPLATE_PIECES = 7;
constexpr u32 TEMPLATE_UNLOCKS = 3;
struct TemplatePiece {
    u32 slot = 0;  // that it is worn in
    u32 item = 0;  // a PvP item; 0: what is worn there, with other upgrades
    u32 unlockCount = 0;
    u32 unlocks[TEMPLATE_UNLOCKS] = {};
    u32 dye = 0;
    bool operator==(const TemplatePiece &) const = default;
};
struct TemplateEquipment {
    u32 count = 0;
    TemplatePiece pieces[TEMPLATE_PIECES] = {};
    bool operator==(const TemplateEquipment &) const = default;
};

struct TemplateBuild {  // either of them
    TemplateType type = TEMPLATE_NONE;
    TemplateSkills skills;
    TemplateEquipment equipment;
    bool operator==(const TemplateBuild &) const = default;
};

// --- codes

TemplateType AcctCliTemplateCodeGetType(const char16_t * code);  // NONE: it is no code
bool AcctCliTemplateDecode(const char16_t * code, TemplateBuild * build);
std::u16string AcctCliTemplateEncode(const TemplateBuild & build);

// An attribute or skill is of that profession.
bool AcctCliTemplateUsesSecondary(const TemplateSkills & skills);

// --- files

enum TemplateResult : u32 {
    TEMPLATE_BAD_CODE,
    TEMPLATE_BAD_NAME,  // nothing is left of it without the characters that no file can have
    TEMPLATE_BAD_FILE,  // it cannot be read, written or deleted
    TEMPLATE_DONE,
    TEMPLATE_EXISTS,  // another one has that name
};

// Once, until they are cleared. Says what has gone, and TemplatesReady.
void AcctCliTemplateLoad(TemplateType type);
// The next Load looks at the disk again; until then all stays known.
void AcctCliTemplateClear(TemplateType type);
bool AcctCliTemplateIsReady(TemplateType type);

std::u16string AcctCliTemplateGetRoot(TemplateType type);  // the folder of its type

// What lies in a folder itself, in the order of their numbers. A walk begins with 0; false ends it.
bool AcctCliTemplateNextFolder(TemplateType type, const char16_t * folder, u32 * id);
bool AcctCliTemplateNext(TemplateType type, const char16_t * folder, u32 * id);
const char16_t * AcctCliTemplateFolderGetPath(u32 id);
TemplateType AcctCliTemplateGetType(u32 id);  // NONE: it is gone
const char16_t * AcctCliTemplateGetName(u32 id);
TemplateResult AcctCliTemplateGet(u32 id, TemplateBuild * build);

// `name` is as the player typed it, and may lead into folders below `folder`.
TemplateResult AcctCliTemplateSave(const char16_t * folder, const char16_t * name,
                                   const TemplateBuild & build);
// Which one a save under that name replaces; 0: none.
u32 AcctCliTemplateFind(TemplateType type, const char16_t * folder, const char16_t * name);
TemplateResult AcctCliTemplateRename(u32 id, const char16_t * folder, const char16_t * name);
TemplateResult AcctCliTemplateDelete(u32 id);

// --- Events

struct TemplateAdded {
    u32 templateId;
};
struct TemplateRemoved {
    u32 templateId;
};
struct TemplatesReady {
    u32 type;
};
struct TemplateChanged {
    u32 templateId;
};
