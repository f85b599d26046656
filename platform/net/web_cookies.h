#pragma once

#include <QNetworkCookie>
#include <QUrl>

// What sites have given the pages of the web browser to show again, such as the proof of a login. Whoever fetches a
// file that a page leads to shows it too. Any thread.
namespace WebCookies {

void keep(const QNetworkCookie& cookie);  // in place of its older value
void forget(const QNetworkCookie& cookie);

// In the background: for the next run, in which files may be fetched before there is a page. Those that a site gives
// until the browser ends aren't among them.
void store();

// "name=value" of each that this address may see from a page of its own site.
QByteArrayList shownTo(const QUrl& address, const QUrl& page);

// For somebody who looks himself who may see them: a site may send on to another of its servers.
QList<QNetworkCookie> all();

}  // namespace WebCookies
