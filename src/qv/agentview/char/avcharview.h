// avcharview.h - the view of a character: somebody who moves, fights, speaks and dies.
#pragma once
#include "qv/agentview/avchar.h"
#include "qv/agentview/avview.h"

class CAvChar : public CAvView {
public:
    static constexpr AvType TYPE = AV_TYPE_CHAR;

    bool IsOfParty() const { return false; }
    bool IsGlowing() const { return false; }
};
