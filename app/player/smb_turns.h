#pragma once

// One thing at a time over SMB. Each of these answers whether something may begin now, and else tells the user why not.
namespace SmbTurns {

bool mayOpenSavedServer();
bool mayOpenDiscoveredHost();
bool mayDiscover();
bool mayPlayFromBrowser();
bool mayPlayFromList();

// The same without a word, for what the user hasn't asked for.
bool canDiscover();

}  // namespace SmbTurns
