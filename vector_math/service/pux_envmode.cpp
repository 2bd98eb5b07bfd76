// The environment variable that a thread's mode starts from: keywords such as "PUX_HA,PUX_ERRMODE_ERRNO".
#include <string_view>

#include "qor/pux_service.h"
#include "support/qor_core.h"

namespace {

// Turns the text of QOR_PUX_MODE into mode bits. The variable is copied to a local buffer under a
// lock, then cut at the commas, and the values of the keywords found in the table are joined by
// OR. One unknown keyword makes the whole result -1, as does an unset or empty variable.
struct PuxModeKeyword {
  std::string_view keyword;
  u32 value;
};
constexpr PuxModeKeyword keywords[] = {
    {"PUX_LA", PUX_LA},
    {"PUX_HA", PUX_HA},
    {"PUX_EP", PUX_EP},
    {"PUX_DEFAULT_PRECISION", PUX_DEFAULT_PRECISION},
    {"PUX_FLOAT_CONSISTENT", PUX_FLOAT_CONSISTENT},
    {"PUX_DOUBLE_CONSISTEN", PUX_DOUBLE_CONSISTEN},
    {"PUX_RESTORE", PUX_RESTORE},
    {"PUX_ERRMODE_IGNORE", PUX_ERRMODE_IGNORE},
    {"PUX_ERRMODE_ERRNO", PUX_ERRMODE_ERRNO},
    {"PUX_ERRMODE_STDERR", PUX_ERRMODE_STDERR},
    {"PUX_ERRMODE_EXCEPT", PUX_ERRMODE_EXCEPT},
    {"PUX_ERRMODE_CALLBACK", PUX_ERRMODE_CALLBACK},
    {"PUX_ERRMODE_NOERR", PUX_ERRMODE_NOERR},
    {"PUX_ERRMODE_DEFAULT", PUX_ERRMODE_DEFAULT},
    {"PUX_TRAP_INVALID", PUX_TRAP_INVALID},
    {"PUX_TRAP_DIVBYZERO", PUX_TRAP_DIVBYZERO},
    {"PUX_TRAP_OVERFLOW", PUX_TRAP_OVERFLOW},
    {"PUX_TRAP_UNDERFLOW", PUX_TRAP_UNDERFLOW},
};

// The match is exact: case counts, and a space beside a comma makes the keyword unknown.
const PuxModeKeyword* find(std::string_view token) {
  for (const PuxModeKeyword& known : keywords)
    if (token == known.keyword) return &known;
  return nullptr;
}

}  // namespace

i64 qor_pux_kernel_ReadEnvVarMode() {
  static i32 env_read_lock = 0;
  char buffer[256];
  qor_serv_lock(&env_read_lock);
  i32 length = qor_serv_getenv("QOR_PUX_MODE", buffer, sizeof buffer);
  qor_serv_unlock(&env_read_lock);
  if (length <= 0) return -1;

  std::string_view rest = buffer;
  // Values are unsigned 32-bit numbers in a 64-bit mode, so no combination can equal -1.
  for (i64 mode = 0;;) {
    auto comma = rest.find(',');
    // Without a further comma, substr takes the whole remainder. After a trailing comma the last
    // token is empty and matches nothing, which gives -1.
    const PuxModeKeyword* known = find(rest.substr(0, comma));
    if (!known) return -1;
    mode |= known->value;
    if (comma == rest.npos) return mode;
    rest.remove_prefix(comma + 1);
  }
}
