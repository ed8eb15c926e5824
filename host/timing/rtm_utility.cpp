#include "host/timing/rtm.h"

void RTM_UTILITY::prepare() {}
void RTM_UTILITY::compute_skews() {}
void RTM_UTILITY::finish(bool, int) {}
