#include "connectors/common/plugin.h"

#include "connectors/sftp/sftp.h"

TESSARA_PLUGIN(_SFTP::SFTP)
