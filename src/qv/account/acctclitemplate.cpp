#include "qv/account/acctclitemplate.h"
#include "qv/state/topic.h"

const TopicMessages ACCTCLITEMPLATE_MESSAGES = {};

TemplateType AcctCliTemplateCodeGetType(const char16_t *) { return TEMPLATE_NONE; }
