// What only the stand-in for the core library offers a caller. Link it with -lqor_core.
#pragma once
#include "qor/threading.h"

// The threading table to pass to the statistics and data-fitting entries. It uses as many threads as the machine has
// processors, and lasts as long as the process. The threads start in a call that needs them, and stay bound to the
// processors that its thread is bound to. They leave the program's signals to its own threads.
//
// Under a limit on address space (ulimit -v), leave 128 MB of it, beside what malloc reserves, for each thread that
// multiplies matrices at the same time, in covariances for example. With less, threads take turns; without room for
// any, the program ends with a message.
extern "C" const ThreaderServices* core_services();
