#pragma once

// The shared threads and locks under the newer library's names.

#include "src/sdk_shared/OwnedLock.h"
#include "src/sdk_shared/Threads.h"

namespace RQ7IO_sdk {

using GQORLiteThread = sdk_shared::GLiteThread;
using GQORThread = sdk_shared::GThread;
using sdk_shared::EThreadPriority;
using sdk_shared::OwnedLock;
using sdk_shared::OwnedLockHold;

}  // namespace RQ7IO_sdk
