// The library exports every kernel, record and entry point of every elementwise function, and nothing that isn't
// its own. The names are listed here once more, so that a slip in the public header's list shows.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cctype>
#include <cstdio>
#include <set>
#include <sstream>
#include <string>

#include "qor/pux_service.h"

namespace {

// The kernels in the slots LA, HA and EP, and the functions that have them so.
struct {
  const char *tags[3], *functions;
} constexpr slots[] = {
    {{"L9LAynn", "L9HAynn", "L9EPnnn"},
     "sInv sSqrt sCbrt sInvCbrt sExp sLn sLog10 sCos sSin sTan sAcos sAcosh sAsin sAsinh sAtan sAtanh "
     "sCosh sSinh sTanh sErf sErfc sErfInv sExpm1 sLog1p sPow3o2 sPow2o3 sErfcInv sCdfNorm sCdfNormInv "
     "sLGamma sSinpi sCospi sTanpi sAcospi sAsinpi sAtanpi sLog2 sSind sCosd sTand sDiv sPow sAtan2 sHypot "
     "sAtan2pi sPowr sPowx sSinCos dInv dSqrt dCbrt dInvCbrt dExp dLn dLog10 dCos dSin dTan dAcos dAcosh "
     "dAsin dAsinh dAtan dAtanh dSinh dErf dErfc dErfInv dExpm1 dLog1p dPow3o2 dPow2o3 dErfcInv dCdfNorm "
     "dCdfNormInv dSinpi dCospi dTanpi dAcospi dAsinpi dAtanpi dLog2 dSind dCosd dTand dPow dAtan2 dHypot "
     "dAtan2pi dPowr dPowx dSinCos cLn cCIS cAbs cArg cAdd cSub cMulByConj zLn zCIS zAbs zArg zDiv zAdd"},
    {{"L9HAynn", "L9HAynn", "L9HAynn"},
     "sCeil sFloor sFrac sNearbyInt sRound sTrunc sAbs sSqr sTGamma sExp2 sExp10 sLogb sJ0 sAdd sSub "
     "sCopySign sNextAfter sFdim sFmax sFmin sMaxMag sMinMag sRemainder sFmod sModf dFloor dFrac "
     "dNearbyInt dRint dAbs dSqr dExp2 dExp10 dLogb dSub dMul dCopySign dNextAfter dFdim dFmax dFmin "
     "dMaxMag dMinMag dRemainder dFmod cConj zConj"},
    {{"EXHAynn", "EXHAynn", "EXHAynn"},
     "sErfcx sI0 sI1 sJ1 sY0 sY1 sJn sYn sSinCospi sLinearFrac dLGamma dErfcx dI0 dI1 dJ0 dJ1 dY0 dY1 dJn "
     "dYn dSinCospi cCos cSin cTan cCosh cSinh cTanh cAcos cAsin cAtan cAcosh cAsinh cAtanh cLog10 cPow "
     "cPowx zCos zSin zTan zCosh zSinh zTanh zAcos zAsin zAtan zAcosh zAsinh zAtanh zLog10 zPow zPowx"},
    {{"EXHAynn", "EXHAynn", "EXHAynn"},
     "sPackI sPackM sPackV sUnpackI sUnpackM sUnpackV dPackI dPackM dPackV dUnpackI dUnpackM dUnpackV "
     "cPackI cPackM cPackV cUnpackI cUnpackM cUnpackV zPackI zPackM zPackV zUnpackI zUnpackM zUnpackV"},
    {{"H8HAynn", "H8HAynn", "H8HAynn"}, "dLinearFrac"},
    {{"L9LAynn", "L9HAynn", "L9LAynn"},
     "sRint sInvSqrt sMul dRound dTrunc dCosh dTanh dTGamma dAdd dModf cExp cSqrt zExp"},
    {{"L9LAynn", "EXHAynn", "L9LAynn"}, "zSqrt"},
    {{"L9HAynn", "L9HAynn", "L9EPnnn"}, "sExpInt1 dCeil dInvSqrt dDiv cDiv cMul zMul zMulByConj"},
    {{"EXHAynn", "EXHAynn", "L9EPnnn"}, "dExpInt1"},
    {{"H8HAynn", "H8HAynn", "L9EPnnn"}, "zSub"},
};

// What the library's other parts export, and what the address checker adds.
constexpr const char* other_prefixes[] = {"qor_pux_", "_pux",     "__kiv",         "_kiv",          "__RegBrngs",
                                          "qor_kiv_", "qor_zq_",  "qor_dft_avx2_", "qor_blas4pux_", "uSobol",
                                          "iSobol",   "uNiederr", "iNiederr",      "__odr_asan."};

std::set<std::string> exported() {
  Dl_info library;
  dladdr(reinterpret_cast<void*>(&qor_pux_kernel_GetMode), &library);
  std::FILE* names = popen(("nm -D --defined-only '" + std::string(library.dli_fname) + "'").c_str(), "r");
  std::set<std::string> all;
  char name[200];
  while (std::fscanf(names, "%*s %*s %199s", name) == 1) all.insert(name);
  pclose(names);
  return all;
}

void* address(const std::string& name) {
  void* found = dlsym(RTLD_DEFAULT, name.c_str());
  EXPECT_TRUE(found) << name;
  return found;
}

TEST(Exports, EveryFunctionHasItsRecordsKernelsAndEntryPoints) {
  int records = 0;
  for (const auto& [tags, functions] : slots) {
    std::istringstream each(functions);
    for (std::string function; each >> function;) {
      bool single = function[0] == 's' || function[0] == 'c', pack = function.find("ack") != function.npos;
      for (const std::string& form : {function, function + "I"}) {
        if (pack && form != function) continue;  // they have no strided form
        ++records;
        auto record = static_cast<PuxTTable<void()>*>(address("qor_pux_kernel_" + form + "_ttab"));
        auto figures = static_cast<PuxCTable*>(address("qor_pux_kernel_" + form + "_ctab"));
        if (!record || !figures) continue;
        for (int slot = 0; slot < 3; ++slot)
          EXPECT_EQ(reinterpret_cast<void*>(record->kernel[slot]),
                    address("qor_pux_kernel_" + form + "_" + tags[slot]));
        auto [la, ha, ep] = figures->figure;
        EXPECT_TRUE(ha >= la && la >= ep && ep > 0) << form;
        for (const char* suffix : {"", "_HA", single ? "_21" : "_50", single ? "_11" : "_26"})
          address("_pux" + form + suffix);
      }
    }
  }
  EXPECT_EQ(records, 480);
}

TEST(Exports, NothingElseIsVisible) {
  int kernels = 0, entry_points = 0;
  for (const std::string& name : exported()) {
    bool known = name == "dll_cpu_version" || name.ends_with("_4zql");
    for (const char* prefix : other_prefixes) known |= name.starts_with(prefix);
    EXPECT_TRUE(known) << name;
    kernels += name.ends_with("ynn") || name.ends_with("nnn");
    entry_points += name.starts_with("_pux") && std::islower(name[4]);  // a precision letter
  }
  EXPECT_EQ(kernels, 948);
  EXPECT_EQ(entry_points, 1920);
}

}  // namespace
