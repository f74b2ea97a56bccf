#pragma once

namespace zorv {

// Start-up of this library: warns when the configuration lets any KDC that DNS names log users on.
void startLogon();

}  // namespace zorv
