"""The server of the tests: answers as a test tells it, and keeps every byte that it is sent.

    loopbackserver.py FOLDER ADDRESS [CERTIFICATE]

FOLDER/answers.json says what to answer, path by path; it is read anew with every request. "PATH FORM" counts before
"PATH", for one form alone. The answers of a path are given in their order, the last one again and again. An answer is
an object with any of

    status, headers, body, file   what is sent; "file" is the path of a body
    delay                         seconds before the first byte
    cut                           so many bytes of the body are sent, then the connection is cut; -1: no byte at all
    stall                         so many bytes of the body are sent, then nothing more
    endless                       the body is sent over and over

FOLDER/port gets the port, FOLDER/received all bytes, FOLDER/requests a line of JSON for each request. It ends with
its input, and so with the test that started it.
"""
import collections
import http.server
import json
import os
import socket
import socketserver
import ssl
import struct
import sys
import threading
import time

folder = sys.argv[1]
lock = threading.Lock()
counts = collections.Counter()


def keep(name, data):
    with lock, open(os.path.join(folder, name), "ab") as file:
        file.write(data)


def put(name, text):
    """Writes a file that others may just be reading."""
    with open(os.path.join(folder, name + ".new"), "w", encoding="utf-8") as file:
        file.write(text)
    os.rename(os.path.join(folder, name + ".new"), os.path.join(folder, name))


class Kept:
    """What a client sends, on its way to the one who reads it."""

    def __init__(self, stream):
        self.stream = stream

    def readline(self, *most):
        return self.kept(self.stream.readline(*most))

    def read(self, *most):
        return self.kept(self.stream.read(*most))

    def kept(self, data):
        keep("received", data)
        return data

    def __getattr__(self, name):
        return getattr(self.stream, name)


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def setup(self):
        super().setup()
        self.rfile = Kept(self.rfile)

    def log_message(self, *_):
        pass

    def answer_of(self, path, form):
        with open(os.path.join(folder, "answers.json"), encoding="utf-8") as file:
            known = json.load(file)
        path = f"{path} {form}" if f"{path} {form}" in known else path
        answers = known.get(path)
        if not answers:
            return {"status": 404, "body": "<html>Not found</html>"}
        with lock:
            counts[path] += 1
            return answers[min(counts[path], len(answers)) - 1]

    def do_GET(self):
        form = self.rfile.read(int(self.headers.get("Content-Length", 0))).decode()
        path, _, query = self.path.partition("?")
        line = {"host": self.server.server_address[0], "method": self.command, "path": path, "query": query,
                "form": form, "headers": dict(self.headers)}
        keep("requests", (json.dumps(line) + "\n").encode())
        self.send(self.answer_of(path, form))

    do_POST = do_GET

    def send(self, answer):
        time.sleep(answer.get("delay", 0))
        if answer.get("cut") == -1:
            return self.cut()
        body = answer.get("body", "").encode()
        if "file" in answer:
            with open(answer["file"], "rb") as file:
                body = file.read()
        self.send_response(answer.get("status", 200))
        headers = {"Content-Type": "application/json"} | answer.get("headers", {})
        if not answer.get("endless"):
            headers.setdefault("Content-Length", str(len(body)))
        for name, value in headers.items():
            self.send_header(name, value)
        self.end_headers()
        if answer.get("endless"):
            while True:
                self.wfile.write(body)
        self.wfile.write(body[: answer.get("cut", answer.get("stall", len(body)))])
        if "cut" in answer:
            self.cut()
        if "stall" in answer:
            self.wfile.flush()
            self.connection.recv(1)  # until the client gives up
            self.close_connection = True

    def cut(self):
        self.wfile.flush()
        self.connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.connection.close()
        self.close_connection = True


class Server(http.server.ThreadingHTTPServer):
    daemon_threads = True
    request_queue_size = 128

    def server_bind(self):  # without asking the network for the address's name
        socketserver.TCPServer.server_bind(self)
        self.server_port = self.server_address[1]

    def handle_error(self, *_):
        pass  # clients may leave


def serve(address, handler, certificate=None):
    """Begins to answer on a free port, which it returns."""
    server = Server((address, 0), handler)
    if certificate:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate)
        server.socket = context.wrap_socket(server.socket, server_side=True)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


if __name__ == "__main__":
    put("port", str(serve(sys.argv[2], Handler, *sys.argv[3:])))
    sys.stdin.read()
