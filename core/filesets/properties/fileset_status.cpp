/*
 * Turns a client's numeric status code into three answers: whether it is an error, which category
 * it has, and what text to show. Category and text come from one sorted table, with a shared
 * fallback row for codes that aren't in it. The error test has its own sorted list of good codes,
 * so a new code has to be considered in both places. The text functions override the table in a
 * few cases: a download with a percentage, and an active fileset whose install type says how it
 * arrived.
 */
#include "filesets/properties/fileset_status.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QObject>

#include <algorithm>

namespace {

// Must stay in ascending order, because isFilesetErrorStatus does a binary search and no assertion
// guards this list. It doesn't follow the categories below: 3500 is listed here though its row
// says Error, and -51 is not, though its row says InProgress.
constexpr qint32 kGoodStatuses[] = {-52, -5,   1,    2,    3,    4,    5,    6,    7,   10,
                                    14,  18,   21,   25,   102,  109,  110,  114,  210, 299,
                                    666, 1024, 2048, 2049, 3500, 3600, 3700, 3701, 3703};

constexpr qint32 kDownloading = 2;
constexpr qint32 kActive = 4;
// This and the next are values of the install type, not status codes, so the 2 here has nothing to
// do with the 2 of a download.
constexpr qint32 kInstalledViaKiosk = 1;
constexpr qint32 kInstalledAsDependency = 2;

struct StatusRow {
    qint32 code;
    FilesetStatusCategory category;
    const char* text;
};

using enum FilesetStatusCategory;
// Stands for each code without a row, 0 among them; its own code is never compared.
constexpr StatusRow kUnknownStatus{0, Unknown, "Fileset Error"};
constexpr StatusRow kStatuses[] = {
    {-149, Error, "Failed CRC Validation"},
    {-52, InProgress, "Waiting for user to log out..."},
    {-51, InProgress, "Waiting for user to log out..."},
    {-50, InProgress, "Waiting for user to log in..."},
    {-32, Error, "Network error"},
    {-7, Error, "Network error"},
    {-5, InProgress, "Waiting for booster..."},
    {1, Done, "Idle"},
    {2, InProgress, "Downloading"},
    {3, Done, "Downloaded"},
    {4, Done, "Active"},
    {5, Done, "Passive"},
    {6, Inactive, "Deleted"},
    {7, Done, "Installed Successfully"},
    {8, Error, "Install failed"},
    {9, Error, "Disk Full!"},
    {10, InProgress, "Installer running now"},
    {11, Error, "Error"},
    {12, Warning, "Files were not found on the server"},
    {13, Warning, "Error while downloading from server"},
    {14, Inactive, "Associated"},
    {15, Error, "Booster/Server Disk Full"},
    {16, Error, "Installation cancelled by the user"},
    {17, Error, "Fileset install failed, a more recent version is installed"},
    {18, InProgress, "Uninstaller running now"},
    {19, Warning, "Uninstall failed"},
    {21, InProgress, "Activating..."},
    {22, Error, "Script execution failure"},
    {23, Inactive, "Not installed: client is inventory only."},
    {24, Inactive, "In Conflict(s)"},
    {25, Done, "Available in Kiosk"},
    {26, Done, "Not available in Kiosk because a non Kiosk revision is installed"},
    {30, Warning, "Zephtor client is about to close."},
    {94, Done, "Requirements Not Met: Winget"},
    {95, Done, "Requirements Not Met: Script"},
    {96, Inactive, "Requirements Not Met: Insufficient Memory"},
    {97, Done, "Requirements Not Met: System Version"},
    {98, Done, "Requirements Not Met: Architecture"},
    {99, InProgress, "Waiting for higher priority Filesets..."},
    {101, Error, "Mac App Store license fatal error"},
    {102, Inactive, "Mac App Store license associated"},
    {103, Warning, "Not Enough App Store VPP license"},
    {104, Warning,
     "User needs to accept the invite to the organization with a valid iTunes account."},
    {105, Warning, "No VPP license associated to this fileset"},
    {106, Warning, "No VPP user for this application's VPP token associated to the device."},
    {107, Warning, "VPP user is retired."},
    {108, Warning, "No VPP token associated to this fileset"},
    {109, Done, "Installed via Mac App Store"},
    {110, InProgress, "Installing via Mac App Store (can take some time)"},
    {111, Warning, "VPP License for asset can not be assigned to a device"},
    {112, Warning, "Application is not a VPP application."},
    {113, Error, "Apple MDM OS Update is not supported"},
    {114, Done, "Preparing MDM OS Update scheduling"},
    {130, Error, "Download of dependency fileset failure"},
    {131, Error, "Activation of dependency fileset failure"},
    {132, Warning, "Failed to make dependencies passive."},
    {133, Warning, "Failed to delete dependencies."},
    {134, Error, "Update of dependency fileset failure"},
    {135, InProgress, "Waiting for user to log out to install dependency..."},
    {136, Warning, "Dependency fileset failed"},
    {137, Warning, "Dependency fileset has conflict(s)"},
    {138, Warning, "Superseded by another DDM Configuration of the same type"},
    {210, Done, "Skipped"},
    {220, Done, "Requirements Not Met: Will Not Retry"},
    {299, Excluded, "Excluded"},
    {666, InProgress, "Remote Wipe Executed"},
    {1024, InProgress, "Requirements Met"},
    {2048, Done, "Installed"},
    {2049, Done, "Handled via MDM"},
    {2050, Error, "Profile installation failure"},
    {2051, Error, "Profiles cannot be managed via the profiles command since macOS 11"},
    {3000, Warning, "Profile is partially installed."},
    {3001, Error, "Windows Profile requires an MDM device."},
    {3500, Error, "Application missing on the client."},
    {3501, Warning, "Installed application is outdated."},
    {3600, Error, "Software Update missing on the client."},
    {3601, Warning, "Software Update is outdated."},
    {3700, Done, "Policy applied: Application blocked"},
    {3701, Done, "Policy applied at Google"},
    {3702, Warning, "Removal blocked at Google"},
    {3703, Done, "Policy removed at Google"},
};
// Guards the binary search in statusRow: a row in the wrong place stops the build. Two rows with
// the same code would pass, and the search would find the first.
static_assert(std::ranges::is_sorted(kStatuses, {}, &StatusRow::code));

const StatusRow& statusRow(qint32 status)
{
    // The search gives the first row whose code is not below the status, which need not be the one
    // asked for. 20 lands on the row of 21, so the codes are compared again; 4000 lands past the
    // end.
    const auto row = std::ranges::lower_bound(kStatuses, status, {}, &StatusRow::code);
    return row != std::end(kStatuses) && row->code == status ? *row : kUnknownStatus;
}

} // namespace

bool isFilesetErrorStatus(qint32 status)
{
    // A code in neither list, such as 20, is an error here, while its category is Unknown.
    return !std::binary_search(std::begin(kGoodStatuses), std::end(kGoodStatuses), status);
}

FilesetStatusCategory filesetStatusCategory(qint32 status)
{
    return statusRow(status).category;
}

QString filesetStatusText(qint32 status, qint32 installType, bool withPercentage)
{
    // Comes before the table lookup, because the table's text for a download has no placeholder.
    if (status == kDownloading && withPercentage)
        return QObject::tr("Downloading: %1%");
    // The install type counts for code 4 alone; with a value other than these two, the table's
    // "Active" is used.
    if (status == kActive && installType == kInstalledViaKiosk)
        return QObject::tr("Installed via Kiosk");
    if (status == kActive && installType == kInstalledAsDependency)
        return QObject::tr("Installed as dependency");
    return QObject::tr(statusRow(status).text);
}

QString filesetStatusDisplayText(const gpb_client::FilesetStatus& status)
{
    // One flag decides both whether the text has a placeholder and whether it is filled, so the
    // two can't disagree.
    const bool withPercentage = status.status() == kDownloading && status.has_percentage();
    const QString text = filesetStatusText(status.status(), status.installtype(), withPercentage);
    // Pads to two digits with a zero: 7 gives "Downloading: 07%" and 100 gives "Downloading:
    // 100%", before translation.
    return withPercentage ? text.arg(status.percentage(), 2, 10, QLatin1Char('0')) : text;
}
