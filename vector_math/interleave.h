// For functions whose long chains of steps limit their speed: the compiler may mix the steps of the registers that a
// block has in flight. Short functions gain nothing by it.
#pragma once
#pragma GCC optimize("schedule-insns", "sched-pressure")
