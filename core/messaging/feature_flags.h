// Features that the environment of the server processes switches on and off. Read anew by each
// call.
#pragma once

namespace gpb_server {
class FeatureFlags;
}

bool isFilesetStorageServiceEnabled();

// Sets every field.
void readFeatureFlags(gpb_server::FeatureFlags* flags);
