// The stand-in's switches, by which tests provoke failures and unusual schedules.
#pragma once
#include "qor/stand_in.h"
#include "support/qor_core.h"

extern "C" {
void core_fail_allocation(i64 k);          // the k-th allocation from now on fails, counted from 1; 0: none
i64 core_live_blocks(void);                // blocks allocated and not yet freed
void core_hide_routine(const char* name);  // qor_serv_load_thread_fun doesn't find it; null: finds all again
void core_set_threads(i64 threads);        // 0: as many as the machine has
void core_shuffle_items(int on);           // loops hand their items out in a shuffled order, to all threads at once
}
