// What only the stand-in for the core library offers a caller. Link it with -lqor_core.
#pragma once
#include "qor/threading.h"

// The threading table to pass to the statistics and data-fitting entries. It uses as many threads as the machine has
// processors, and lasts as long as the process.
extern "C" const ThreaderServices* core_services();
