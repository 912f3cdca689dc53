#include "qv/gadget/gdcli.h"
#include "qv/state/topic.h"

const TopicMessages GDCLI_MESSAGES = {};

const GadgetData * GadgetCliGetData(u32) { return nullptr; }
const CodedChar *  GadgetCliGetName(u32) { return nullptr; }
