#include "host/timing/rtm.h"
