// The two wires of a push channel. Each call takes over the socket, which is closed when there is
// no such channel, and deleted when it has been closed.
#pragma once

#include <string>

class QTcpSocket;
class QWebSocket;

namespace server {

class Channels;

// Answers "ok", and then sends a message a line.
void ServeLines(QTcpSocket* socket, const std::string& channel, Channels& channels);
void ServeWebSocket(QWebSocket* socket, Channels& channels);

// As Channels::Exists; a failure of the store is logged and counts as no.
bool MayListen(const std::string& channel, Channels& channels);

}  // namespace server
