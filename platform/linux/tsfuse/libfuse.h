// libfuse's low-level interface, and the kernel's own records for what libfuse 2.9 doesn't know.
#pragma once

#define FUSE_USE_VERSION 26
#include <fuse_lowlevel.h>
#include <linux/fuse.h>
