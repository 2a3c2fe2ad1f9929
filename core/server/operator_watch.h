// What an operator should learn before anybody is kept out, or as soon as that happens.
#pragma once

class QObject;

// The metrics show whether the web application answers, and for how many days the server's
// certificates are good. The log names a web application that has been away for a minute, once a
// day each certificate that has expired or will within a month, and a web application which is
// trusted for showing the server's own certificate, and doesn't show the new one after that was
// replaced.
void watchForOperator(QObject* parent);
