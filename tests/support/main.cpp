/*
 * Runs the linked tests inside one Qt core application and returns googletest's result.
 */
#include "support/thread_sanitizer.h"

#include <QCoreApplication>

#include <gtest/gtest.h>

#include <openssl/crypto.h>

int main(int argc, char** argv)
{
    // Has to precede other uses of OpenSSL, which heeds this option only at its first
    // initialisation.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); // as the programs do
    QCoreApplication application(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
