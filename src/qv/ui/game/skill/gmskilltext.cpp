#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/const/constskill.h"

const CodedChar * GmSkillGetDescriptionFullConcise(u32 skill, bool isConcise) {
    const ConstSkill & row = ConstSkillGet(skill);
    return TextEncode(isConcise ? row.conciseText : row.fullText);
}
