#pragma once

namespace zorv {

// Warns when the configuration lets any KDC that DNS names log users on.
void startLogon();

}  // namespace zorv
