#include "connectors/common/plugin.h"

#include "connectors/webdav/webdav.h"

TESSARA_PLUGIN(WEBDAV::WebDAV)
