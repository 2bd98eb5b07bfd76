#!/usr/bin/env bash
# Installs a build, and tries it as a stranger would: with the installed files alone.
#   install_test.sh BUILD_FOLDER COMPILER LIBDIR
set -euo pipefail
build=$1 compiler=$2 libdir=$3
readme=$(dirname "$(realpath "$0")")/../README.md
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
prefix=$work/prefix
library=$prefix/$libdir/libqor_pux_avx2.so.2

fail() {
  echo "$1" >&2
  exit 1
}
compile() { "${1:-$compiler}" -std=c++20 -Wall -Wextra -Werror -fsyntax-only -I"$prefix/include" -x c++ -; }

echo "The library is installed without the stand-in, and without the build folder in its run path"
cmake --install "$build" --prefix "$prefix" --component library >/dev/null
[[ -z $(find "$prefix" -name '*qor_core*' -o -name stand_in.h) ]] || fail "the stand-in came with it"
[[ $(readelf -d "$library") != *"$build"* ]] || fail "the library still looks into the build folder"
cmake --install "$build" --prefix "$prefix" --component stand_in >/dev/null

echo "Each header compiles alone"
includes=$(cd "$prefix/include" && printf '#include <%s>\n' qor/*.h)
while read -r include; do compile <<<"$include"; done <<<"$includes"

echo "A program may have short integer names of its own"
compile <<<$'typedef long long i32, i64;\ntypedef unsigned long long u32, u64;\n'"$includes"

if command -v clang++ >/dev/null; then
  echo "Clang takes the headers, too"
  compile clang++ <<<"$includes"
fi

echo "Every exported name is declared"
uses=$(nm -D --defined-only "$library" | awk '{ print "using ::" $3 ";" }')
compile <<<"$includes"$'\n'"namespace declared { $uses }"

echo "The README's program builds by the README's line, and prints what the README says"
block() { sed -n "/^\`\`\`$1\$/,/^\`\`\`\$/{/^\`\`\`/!p}" "$readme"; }
block cpp >example.cpp
line=$(grep -E '^ +g\+\+ .*example\.cpp' "$readme")
line=${line/g++/\"\$compiler\" -Wall -Wextra -Werror}
eval "${line//\$prefix\/lib/\$prefix\/\$libdir}"
diff <(block text) <(./example)
