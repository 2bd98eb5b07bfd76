#include "exported_tables.h"
