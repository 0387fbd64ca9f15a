#include "connectors/common/plugin.h"

#include "connectors/ftp/ftp.h"

TESSARA_PLUGIN(_FTP::FTP)
