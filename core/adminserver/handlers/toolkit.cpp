#include "adminserver/handlers/toolkit.h"

#include "runtime/text/text_forms.h"

gpb_server::Preferences takeAutoAddSettings(gpb_server::Preferences target,
                                            const gpb_server::Preferences& source)
{
    target.clear_auto_add_new_desktop_clients();
    if (source.has_auto_add_new_desktop_clients())
        target.set_auto_add_new_desktop_clients(source.auto_add_new_desktop_clients());
    target.clear_auto_add_new_mobile_clients();
    if (source.has_auto_add_new_mobile_clients())
        target.set_auto_add_new_mobile_clients(source.auto_add_new_mobile_clients());
    target.set_auto_conflict_resolution_type(source.auto_conflict_resolution_type());
    target.set_default_license_assignment(source.default_license_assignment());
    return target;
}

QString modeTextOrDefault(quint32 mode)
{
    return unixModeString(mode == 0 ? 0775 : mode);
}
