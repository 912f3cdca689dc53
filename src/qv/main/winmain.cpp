#include "qv/main/maincli.h"

int main() { return MainRun(); }
