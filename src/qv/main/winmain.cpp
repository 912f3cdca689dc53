#include "host/types.h"

int main() { return 0; }
