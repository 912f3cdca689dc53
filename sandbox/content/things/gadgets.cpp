/*
 * Defines GadgetsWrite with an empty body: calling it writes nothing.
 */
#include "sandbox/content/things/things.h"
void GadgetsWrite() {}
