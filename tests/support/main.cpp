#include <QCoreApplication>

#include <gtest/gtest.h>

// Qt's library isn't instrumented, so the thread sanitizer misses how it orders the end of a
// QThread before its destructor.
extern "C" const char* __tsan_default_suppressions()
{
    return "race:QWaitCondition::~QWaitCondition\n";
}

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
