// Nothing stands in for anything any more: this file goes as soon as no test includes it.
#pragma once

#include "fs/rpc/rpcserver.h"
