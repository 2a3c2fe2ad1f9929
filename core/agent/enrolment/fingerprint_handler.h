// The fingerprint by which the server knows a device, kept in a settings store. How a new one is
// made is the agent's matter, which derives from this. One thread uses an object.
#pragma once

#include <QSettings>

namespace ZT {

class FingerprintHandler {
public:
    FingerprintHandler(QSettings::Scope scope, const QString& organisation,
                       const QString& application, const QString& key);
    virtual ~FingerprintHandler() = default;

    QString fingerprint(); // empty without one
    void setFingerprint(const QString& fingerprint);
    void clearFingerprint() { setFingerprint({}); }

    // Whoever makes an image of a machine leaves a file beside the program, so that each copy gets
    // a fingerprint of its own. It works once for each date that it bears, even where it can't be
    // deleted.
    void checkClearFingerprintMarker();

private:
    const QSettings::Scope m_scope;
    const QString m_organisation;
    const QString m_application;
    const QString m_key;
    QString m_fingerprint;
};

} // namespace ZT
