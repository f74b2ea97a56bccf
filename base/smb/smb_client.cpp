// What the client does with the data of files and pipes.

#include "base/smb/smb_client.h"

#include <algorithm>

#include "base/foundation/text.h"
#include "base/smb/smb_errors.h"

namespace zorv {

namespace {

// Far more than a DCE/RPC fragment, which is what pipes carry.
constexpr size_t MAX_PIPE_MESSAGE = 1 << 20;

}  // namespace

SmbTree& SMBClient::getTree() {
    connect();
    return *m_tree;
}

SmbFH SMBClient::openFile(std::string name, const SmbOpenParams& params) {
    return SmbFH(m_tree, std::move(name), params);
}

SmbFH SMBClient::openPipe(std::string name) {
    return openFile(std::move(name),
                    {.desiredAccess = smb::FILE_READ_WRITE,
                     .createOptions = smb::FILE_NON_DIRECTORY_FILE | smb::FILE_OPEN_NO_RECALL});
}

// FILE_CREATE refuses a name that exists already, and a share access of 0 keeps others from
// opening the file meanwhile.
SmbFH SMBClient::openPrintFile(std::string name) {
    return openFile(std::move(name), {.disposition = smb::FILE_CREATE,
                                      .desiredAccess = smb::FILE_GENERIC_WRITE,
                                      .shareAccess = 0,
                                      .doPrint = true});
}

bool SMBClient::readOnce(const SmbFH& file, uint64_t offset, size_t size, std::string& data) {
    const SmbPacket& packet = m_tree->packet();
    SmbResponse response = m_tree->pktExchange(packet.buildRead(file.id(), offset, size),
                                               {ntstatus::BUFFER_OVERFLOW, ntstatus::END_OF_FILE});
    // The end of the file is an ordinary result: `data` stays as it was, and there is nothing to
    // parse. BUFFER_OVERFLOW, in contrast, comes with data and means that the message in the pipe
    // goes on.
    if (response.header.status == ntstatus::END_OF_FILE) return false;
    const std::string_view received = packet.processRead(response.message);
    // Surplus bytes would upset `read`, which compares the size of `data` with what it has asked
    // for.
    if (received.size() > size)
        throw SMBClientException("Data length is not correct", SMB_BAD_LENGTH);
    data += received;
    return response.header.status == ntstatus::BUFFER_OVERFLOW;
}

std::string SMBClient::read(const SmbFH& file, uint64_t offset, size_t size) {
    std::string data;
    // Goes on only while each chunk has come in full. With a size of 150000 and a limit of 65536,
    // the chunks are 65536, 65536 and 18928. If the second brings only 1000 bytes, data.size() is
    // 66536 but `asked` is 131072, and the loop ends.
    for (size_t asked = 0; asked < size && data.size() == asked;) {
        const size_t chunk = std::min(size - asked, m_tree->packet().getMaxReadSize());
        readOnce(file, offset + asked, chunk, data);
        asked += chunk;
    }
    return data;
}

// `message` may already hold the beginning, as it does after a transaction. The offset is 0 in
// each request, because a pipe is read in sequence.
void SMBClient::readRestOfMessage(const SmbFH& pipe, std::string& message) {
    for (size_t before = message.size();
         readOnce(pipe, 0, m_tree->packet().getMaxReadSize(), message); before = message.size()) {
        // Each part that announces another must add bytes, or the loop could run forever, and must
        // keep the total within 1 MiB.
        if (message.size() > before && message.size() <= MAX_PIPE_MESSAGE) continue;
        // The rest of this message would be taken for the next one.
        m_tree->getServer().abortConnect();
        throw SMBClientException("A message in a named pipe does not end.", SMB_BAD_LENGTH);
    }
}

std::string SMBClient::readMessage(const SmbFH& pipe) {
    std::string message;
    readRestOfMessage(pipe, message);
    return message;
}

// The server may accept less than a chunk, and the next request then starts where it stopped. Of
// 100000 bytes with a limit of 65536, an answer of 60000 leaves 40000 for the next request. Empty
// data sends nothing.
void SMBClient::write(const SmbFH& file, uint64_t offset, std::string_view data) {
    while (!data.empty()) {
        const SmbPacket& packet = m_tree->packet();
        const std::string_view chunk = data.substr(0, packet.getMaxWriteSize());
        SmbResponse response = m_tree->pktExchange(packet.buildWrite(file.id(), offset, chunk));
        const size_t written = packet.processWrite(response.message);
        // A count of 0 would repeat the same request forever, and one above the chunk's size could
        // take remove_prefix past the end of the data.
        if (written == 0 || written > chunk.size())
            throw SMBClientException(
                VS("The server has written %zu of %zu bytes.", written, chunk.size()),
                SMB_BAD_LENGTH);
        offset += written;
        data.remove_prefix(written);
    }
}

std::string SMBClient::transaction(const SmbFH& pipe, std::string_view request,
                                   size_t maxResponse) {
    const SmbPacket& packet = m_tree->packet();
    // Caps both the request and the answer of a single exchange at 65535 bytes, even if the server
    // allows more.
    const size_t limit = std::min<size_t>(packet.getMaxTransactSize(), UINT16_MAX);
    // A request too large for one exchange is written in pieces, and its answer is read
    // separately. `maxResponse` has no effect on this path.
    if (request.size() > limit) {
        write(pipe, 0, request);
        return readMessage(pipe);
    }
    if (maxResponse == 0 || maxResponse > limit) maxResponse = limit;
    SmbResponse response = m_tree->pktExchange(
        packet.buildTransact(pipe.id(), request, maxResponse), {ntstatus::BUFFER_OVERFLOW});
    std::string answer(packet.processTransact(response.message));
    // The first exchange brought only the beginning of the answer. With a `maxResponse` of 1024
    // and an answer of 3000 bytes, the other 1976 are read here and appended.
    if (response.header.status == ntstatus::BUFFER_OVERFLOW) readRestOfMessage(pipe, answer);
    return answer;
}

}  // namespace zorv
