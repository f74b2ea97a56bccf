#include "base/foundation/logger.h"

namespace zorv {}
