#pragma once

namespace Vxlan {

/// Makes the details of tunnel interfaces known to the interface library.
void registerVxlanIntfDetails();

}  // namespace Vxlan
