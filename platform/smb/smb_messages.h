// What an SmbConnection and its process say to each other. Requests and replies are single packets on a socket; file
// contents and listings lie in memory that both share. Each request gets one reply, in order.
#pragma once

#include <cstdint>

namespace SmbMessages {

// The descriptors that the process starts with.
inline constexpr int socketDescriptor = 3, memoryDescriptor = 4;

// Two halves, so that one is filled while the other is used.
inline constexpr int64_t halfSize = 8 << 20, memorySize = 2 * halfSize;
inline constexpr int longestText = 32 << 10;

enum class Operation : int64_t {
    logIn,       // text: user, a zero byte, password. `count`: whether a refused login may go on as nobody
    openFolder,  // text: the address. `count`: whether it is a server, whose entries are shares
    readFolder,  // gives the bytes of the next entries, in the first half; 0 at the end
    openFile,    // text: the address. Gives the size
    readFile,    // `count` bytes from `position` into `half`; gives how many there were
};

struct Request {  // its text follows
    Operation operation;
    int64_t position = 0, count = 0, half = 0;
};

using Reply = int64_t;  // below 0: an errno value, negated

struct Entry {  // its name follows
    int64_t size, date, isFolder, nameLength;
};

}  // namespace SmbMessages
