// installstep.h - an installation as a list of steps, each of which can be taken back in two ways.
//
// Revert leaves what stood there before Apply; Remove, for uninstalling, leaves nothing. Steps belong to the
// scope of all users, to that of this user, or to neither. The first step of a scope that succeeds decides
// for its scope, one that fails for the other; steps of the other scope are then passed over.
#pragma once
#include "base/os/install/install.h"
#include "base/os/system/registry.h"
#include "base/rtl/array.h"
#include <memory>
#include <string>
#include <vector>

class CInStep {
public:
    CInStep(InScope scope, bool optional) : m_scope(scope), m_optional(optional) {}
    virtual ~CInStep() = default;
    virtual bool Apply() = 0;
    virtual void Revert() = 0;  // also after an Apply that failed
    virtual void Remove() = 0;

    const InScope m_scope;
    const bool m_optional;  // may fail
};

using InSteps = std::vector<std::unique_ptr<CInStep>>;

// The steps that install the program, or without an image those that remove it.
InSteps InBuildSteps(const char16_t * program, const char16_t * writePath, const void * image, u32 bytes);

bool InApplySteps(const InSteps & steps);  // false: everything was reverted
void InRemoveSteps(const InSteps & steps, InScope scope);

std::u16string InParentFolder(const std::u16string & folder);  // empty above the root

class CInFolder : public CInStep {
public:
    // Uninstalling takes it away, and what is above it up to the highest, as far as they are empty. Without a
    // highest it stays.
    explicit CInFolder(const char16_t * path, std::u16string highest = {}, InScope scope = IN_SCOPE_NONE,
                       bool optional = false)
        : CInStep(scope, optional), m_path(path), m_highest(std::move(highest)) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    std::u16string m_path;
    std::u16string m_highest;
    std::vector<std::u16string> m_made;  // the lowest first
};

class CInFile : public CInStep {  // a file that can be started
public:
    // The content is not copied.
    CInFile(const char16_t * path, const void * data, u32 bytes)
        : CInStep(IN_SCOPE_NONE, false), m_path(path), m_data(data), m_bytes(bytes) {}
    CInFile(const char16_t * path, std::string text, InScope scope, bool optional)
        : CInStep(scope, optional), m_path(path), m_text(std::move(text)), m_data(m_text.data()),
          m_bytes(static_cast<u32>(m_text.size())) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    std::u16string m_path;
    std::string m_text;
    const void * m_data;
    u32 m_bytes;
    TArray<u8> m_previous;
    bool m_applied = false;
    bool m_existed = false;
};

class CInRegistry : public CInStep {  // a key, or a text in it
public:
    CInRegistry(InScope scope, std::u16string key, std::u16string value = {}, std::u16string text = {})
        : CInStep(scope, false), m_key(std::move(key)), m_value(std::move(value)), m_text(std::move(text)) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    HRegKey Root() const { return m_scope == IN_SCOPE_ALL_USERS ? REG_LOCAL_MACHINE : REG_CURRENT_USER; }

    std::u16string m_key;
    std::u16string m_value;
    std::u16string m_text;
    std::u16string m_previous;
    bool m_applied = false;
    bool m_keyExisted = false;
};

class CInOldFile : public CInStep {  // nothing to install; goes with the rest
public:
    explicit CInOldFile(const char16_t * path, InScope scope = IN_SCOPE_NONE)
        : CInStep(scope, false), m_path(path) {}
    bool Apply() override { return true; }
    void Revert() override {}
    void Remove() override;

private:
    std::u16string m_path;
};
