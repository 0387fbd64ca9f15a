#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"
#include "connectors/dropbox/dropbox.h"

TESSARA_PLUGIN(SizedFiles<DROPBOX::Dropbox>)
