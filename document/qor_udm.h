#pragma once

// The document library: everything that its users call.

#include "document/qor_udm_core.h"
#include "document/qor_udm_data.h"
#include "document/qor_udm_files.h"
#include "document/qor_udm_page.h"
