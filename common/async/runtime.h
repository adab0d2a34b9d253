#include "common/async/loops.h"
