#pragma once

namespace Kiv {

/// What a process may do with a tree that another one owns.
enum class MountAccess { readOnly, writable };

}  // namespace Kiv
