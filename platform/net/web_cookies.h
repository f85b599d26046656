#pragma once

#include <QNetworkCookie>
#include <QUrl>

// What sites have given the pages of the web browser to show again, such as the proof of a login. Whoever fetches a
// file that a page leads to shows it too. It lasts as long as this program. Any thread.
namespace WebCookies {

void keep(const QNetworkCookie& cookie);  // in place of its older value
void forget(const QNetworkCookie& cookie);

// "name=value" of each that this address may see.
QByteArrayList shownTo(const QUrl& address);

}  // namespace WebCookies
