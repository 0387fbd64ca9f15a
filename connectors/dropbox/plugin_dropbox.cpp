#include "connectors/common/plugin.h"
#include "connectors/dropbox/dropbox.h"

TESSARA_PLUGIN(DROPBOX::Dropbox)
