/*
 * Answers HTTP requests on the loopback interface from a fixed map of paths to texts. The
 * constructor opens the port, writes the address down in url and then starts a thread that takes
 * one client after another. The destructor ends that thread before it closes the listener.
 */
#pragma once

#include <map>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// A server on this machine with a few files, by their paths. It knows no others: 404.
class WebServer {
public:
    using Files = std::map<std::string, std::string>;
    explicit WebServer(Files files)
        : files(std::move(files))
    {
        // The port stays 0, so the system picks a free one, and getsockname tells which.
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        bind(listener, reinterpret_cast<sockaddr*>(&address), length);
        listen(listener, 8);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        thread = std::thread([this] { serve(); });
    }
    ~WebServer()
    {
        // Wakes the thread from accept with an error, which ends its loop. Without this, join
        // would wait forever.
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }
    WebServer(const WebServer&) = delete;

    std::string url; // without a slash at the end

private:
    void serve()
    {
        for (int client; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) {
            char request[4096];
            ssize_t length = read(client, request, sizeof request);
            if (length > 0)
                answer(client, {request, size_t(length)});
        }
    }

    void answer(int client, const std::string& request)
    {
        // The path stands between the first two spaces: "GET /a HTTP/1.1" gives a start of 4 and
        // "/a".
        size_t start = request.find(' ') + 1;
        auto file = files.find(request.substr(start, request.find(' ', start) - start));
        std::string text = file == files.end() ? "not here" : file->second;
        std::string reply = "HTTP/1.1 " + std::string(file == files.end() ? "404 Gone" : "200 OK")
            + "\r\nConnection: close\r\nContent-Length: " + std::to_string(text.size())
            + "\r\n\r\n";
        // A reply to HEAD tells the length of the text but leaves the text out.
        if (!request.starts_with("HEAD"))
            reply += text;
        for (size_t sent = 0; sent < reply.size();) {
            // One call may take a part of the reply. MSG_NOSIGNAL turns a client that has gone
            // into an error instead of a SIGPIPE that ends the process.
            ssize_t count = send(client, &reply[sent], reply.size() - sent, MSG_NOSIGNAL);
            if (count <= 0)
                return;
            sent += size_t(count);
        }
    }

    Files files;
    int listener = socket(AF_INET, SOCK_STREAM, 0);
    std::thread thread;
};
