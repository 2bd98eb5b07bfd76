// A function's dispatch records. One line,
//
//   PUX_RECORD(d, Exp, L9LAynn, L9HAynn, L9EPnnn, 3.444, 4.628, 3.237)
//
// names the kernels of the slots LA, HA and EP, dense and strided, with their cost figures, and brings the entry points
// that jump through them. All these names are declared in qor/pux_functions.h.
#pragma once
#include "qor/pux_functions.h"

// clang-format off
#define PUX_RECORD(p, function, la, ha, ep, figure_la, figure_ha, figure_ep)                                        \
  PUX_RECORD_OF(p, p##function, la, ha, ep, figure_la, figure_ha, figure_ep)                                        \
  PUX_RECORD_OF(p, p##function##I, la, ha, ep, figure_la, figure_ha, figure_ep)

#define PUX_RECORD_OF(p, form, la, ha, ep, figure_la, figure_ha, figure_ep)                                         \
  PuxTTable<decltype(qor_pux_kernel_##form##_##ha)> qor_pux_kernel_##form##_ttab = {                                \
      {qor_pux_kernel_##form##_##la, qor_pux_kernel_##form##_##ha, qor_pux_kernel_##form##_##ep}};                  \
  PuxCTable qor_pux_kernel_##form##_ctab = {{figure_la##f, figure_ha##f, figure_ep##f}};                            \
  PUX_ENTRY(form, PUX_LA_##p, 0) PUX_ENTRY(form, "_HA", 1) PUX_ENTRY(form, "", 1) PUX_ENTRY(form, PUX_EP_##p, 2)

// An entry point passes every argument on as it came, whatever the function's signature: a load and a jump.
#define PUX_ENTRY(form, suffix, slot) PUX_ENTRY_CODE("_pux" #form suffix, "qor_pux_kernel_" #form "_ttab", #slot)
#define PUX_ENTRY_CODE(name, record, slot)                                                                          \
  asm(".pushsection .text\n.p2align 4\n.globl " name "\n.type " name ", @function\n" name ":\n"                     \
      "mov " record "@GOTPCREL(%rip), %rax\n jmp *8*" slot "(%rax)\n.size " name ", .-" name "\n.popsection");
#define PUX_LA_s "_21"
#define PUX_LA_c "_21"
#define PUX_LA_d "_50"
#define PUX_LA_z "_50"
#define PUX_EP_s "_11"
#define PUX_EP_c "_11"
#define PUX_EP_d "_26"
#define PUX_EP_z "_26"
// clang-format on
