"""File servers on the loopback address for tests, with the faults that real ones have.

servers.py http|https|ftp|full|crowded|encrypted|smb|smb1|smb-sealed|dropbox FOLDER    prints its port, then serves FOLDER until standard input closes

HTTP paths say how the server behaves: /plain/FILE (no ranges), /stall/FILE (half of it, then silence),
/half/FILE (the same, and the other half never comes),
/silent/FILE (no answer), /drop/FILE (at most 300,000 bytes a connection), /auth/FILE (anna:geheim),
/circle/ANYTHING (leads to itself), /astray/FILE (leads to one of this computer),
/unsized/FILE (neither length nor ranges), /channel/FILE (the same, and it has gone on whenever somebody comes),
/misled/FILE (another range than the one asked for),
/starred/FILE (with ranges, but the whole length isn't told), /unranged/FILE (refuses them),
/part/FILE (tells the length of a range for that of the whole),
/promised/FILE (says that it has them, and sends everything),
/alone/FILE (refuses everybody until the visitor before has hung up), /hasty/FILE (refuses the first visitor),
/once/FILE (at most 300,000 bytes, and nothing for those who come again),
/trouble/CODE/FILE, /trouble/page/FILE and /trouble/nameless/FILE (300,000 bytes; then three times that status, or a
login page, which need not be called one; then the rest),
/named/FILE (suggests a hidden name in another folder),
/script/FILE (called a web page), /tape/FILE (called a DV film),
/packed/FILE (with gzip, though nobody asks; ranges count the bytes of the pack),
/new/FILE (ten seconds old), /page/ANYTHING (a real one), /member/FILE (one too, without the cookie member=anna),
/guarded/FILE (for those whom a page of this server has sent, or the site of its mirror),
/redirect/FILE (sets that cookie), /on/FILE (doesn't), /full/FILE and /away/FILE (lead to full addresses, the second one
to another name of this server), /moving/FILE (leads to /drop/FILE, every third time to where nobody is),
/mirror/FILE (at another server of the same site), /error/CODE. Any other path is a file, with ranges. /log tells what
was asked.
FTP: anonymous, guest (no password), anna:geheim, or "old@home" with "a@b:c/d%41", who can't resume; names need not be UTF-8.
Every second login of shy:geheim finds too many others, and the first files are refused for reasons that pass.
"full" is an FTP server that has too many visitors already, "crowded" one that says so later, "encrypted" one that
insists on TLS.
SMB, which needs the rights of root: the shares "open", "closed" (root:geheim) and "asleep" (wakes up in 11 seconds),
at $SMB_PORT on $SMB_INTERFACE where these are set. "smb1" knows only the protocol's first version,
"smb-sealed" speaks only encrypted.
"""
import base64, glob, gzip, http.server, io, os, re, signal, socket, ssl, subprocess, sys, tempfile, threading, time
import urllib.parse

kind, folder = sys.argv[1:3]
log = []
visitor = threading.Lock()


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def do_HEAD(self):
        self.send(200 if os.path.exists(folder + self.path) else 404, b"")

    def do_GET(self):
        log.append(f"{self.path} {self.headers.get('Range', '-')} {self.headers.get('User-Agent', '-')}\n")
        way, _, name = self.path[1:].partition("/")
        self.close_connection = True
        if way == "log":
            return self.send(200, "".join(log).encode())
        if way == "error":
            return self.send(int(name), b"No.")
        if way == "page" or (way == "member" and "member=anna" not in self.headers.get("Cookie", "").split("; ")):
            return self.send(200, b"<html>Who are you?</html>", **{"Content-Type": "text/html; charset=utf-8"})
        host = self.headers.get("Host", "")
        welcome = [f"http://{host.replace('mirror.', 'www.')}/", f"http://{host}/page.html"]
        if way == "guarded" and self.headers.get("Referer") not in welcome:
            return self.send(403, b"Where from?")
        if way == "once" and sum("/once/" in line for line in log) > 1:
            return self.send(503, b"No more.")
        if way == "alone" and not visitor.acquire(blocking=False):
            return self.send(503, b"Later.")
        if way == "hasty" and sum("/hasty/" in line for line in log) == 1:
            return self.send(429, b"Later.")
        if way == "trouble":
            trouble, _, name = name.partition("/")
            asked = sum(self.path in line for line in log)
            if trouble.isdigit() and 1 < asked < 5:
                return self.send(int(trouble), b"No.")
            if 1 < asked < 5:
                return self.send(200, b"\n<html>Who are you?</html>" + b" " * 2000,
                                 **{"Content-Type": "text/html"} if trouble == "page" else {})
            way = "drop" if asked == 1 else "plenty"
        if way == "silent":
            return time.sleep(60)
        if way == "redirect":
            return self.send(302, b"", Location="/" + name, **{"Set-Cookie": "member=anna; path=/"})
        if way == "on":
            return self.send(302, b"", Location="/" + name)
        if way in ("full", "away"):
            there = host if way == "full" else "localhost:" + host.partition(":")[2]
            return self.send(302, b"", Location=f"http://{there}/{name}")
        if way == "moving":
            is_gone = sum("/moving/" in line for line in log) % 3 == 2
            return self.send(302, b"", Location="http://127.0.0.1:1/" if is_gone else "/drop/" + name)
        if way == "mirror":
            return self.send(302, b"", Location=f"http://mirror.{self.headers['Host'].partition('.')[2]}/{name}")
        if way == "circle":
            self.close_connection = False  # or it may be gone when it is asked again
            return self.send(302, b"", Location=self.path)
        if way == "astray":
            return self.send(302, b"", Location=f"file://{folder}/{name}")
        if way == "auth" and self.headers.get("Authorization") != "Basic " + base64.b64encode(b"anna:geheim").decode():
            return self.send(401, b"Who?", **{"WWW-Authenticate": 'Basic realm="test"'})
        if way not in ("plain", "stall", "half", "drop", "auth", "unsized", "channel", "named", "script", "tape",
                       "member", "alone", "starred", "part", "unranged", "promised", "hasty", "new", "misled", "once",
                       "plenty", "guarded", "packed"):
            way, name = "", self.path[1:]
        try:
            file = open(os.path.join(folder, urllib.parse.unquote(name)), "rb")
        except OSError:
            return self.send(404, b"Not found.")
        if way == "packed":
            file = io.BytesIO(gzip.compress(file.read(), 1))
        size = file.seek(0, os.SEEK_END)
        asked = re.match(r"bytes=(\d+)-(\d*)", self.headers.get("Range", ""))
        start, status, headers = 0, 200, {}
        if way == "channel":
            start = 188 * 100 * sum(self.path in line for line in log)
        elif asked and way == "unranged":
            return self.send(416, b"")
        elif asked and way not in ("plain", "unsized", "promised"):
            start = 0 if way == "misled" else int(asked[1])
            if start >= size:
                return self.send(416, b"")
            whole = {"starred": "*", "part": size - start}.get(way, size)
            status, headers["Content-Range"] = 206, f"bytes {start}-{size - 1}/{whole}"
        if way not in ("plain", "unsized", "channel"):
            headers["Accept-Ranges"] = "bytes"
        if way == "named":
            headers["Content-Disposition"] = "attachment; filename=x; filename*=UTF-8''..%2F.%D0%AF%20b.avi"
        if way == "new":
            headers["Last-Modified"] = self.date_time_string(time.time() - 10)
        if way == "script":
            headers["Content-Type"] = "text/html"
        if way == "packed":
            headers["Content-Encoding"] = "gzip"
        if way == "tape":
            headers["Content-Type"] = "video/dv"
        file.seek(start)
        self.send(status, b"", -1 if way in ("unsized", "channel") else size - start, **headers)
        left = {"stall": size // 2, "half": size // 2 - start, "drop": 300_000, "once": 300_000}.get(way, size)
        while left > 0 and (piece := file.read(min(left, 65536))):
            left -= len(piece)
            try:
                self.wfile.write(piece)
            except OSError:
                break
        if way == "alone":
            try:
                self.connection.recv(1)
            except OSError:
                pass
            visitor.release()
        if way in ("stall", "half"):
            self.wfile.flush()
            time.sleep(60)

    def send(self, status, body, length=None, **headers):
        self.send_response(status)
        if length != -1:
            self.send_header("Content-Length", str(len(body) if length is None else length))
        for name, value in headers.items():
            self.send_header(name, value)
        self.end_headers()
        try:
            self.wfile.write(body)
        except OSError:
            pass


def serve_http():
    http.server.ThreadingHTTPServer.daemon_threads = True
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
    if kind == "https":
        key, certificate = folder + "/.key.pem", folder + "/certificate.pem"
        subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=test",
                        "-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", certificate],
                       check=True, stderr=subprocess.DEVNULL)
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate, key)
        server.socket = context.wrap_socket(server.socket, server_side=True)
    return server.server_port, server.serve_forever


def serve_ftp():
    import itertools, logging
    from pyftpdlib.authorizers import DummyAuthorizer
    from pyftpdlib.handlers import DTPHandler, FTPHandler
    from pyftpdlib.servers import FTPServer

    logins = itertools.count()
    refusals = ["450 Busy.", "451 Local error.", "425 Can't open data connection."]

    class RawHandler(FTPHandler):
        unicode_errors = "surrogateescape"

        def push(self, text):
            super(FTPHandler, self).push(text.encode("utf8", self.unicode_errors))

        def ftp_REST(self, line):
            self.respond("502 No.") if self.username == "old@home" else super().ftp_REST(line)

        def ftp_PASS(self, line):
            if self.username == "shy" and next(logins) % 2:
                return self.respond("530 Sorry, the maximum number of clients are already connected.")
            super().ftp_PASS(line)

        def ftp_RETR(self, file):
            if self.username == "shy" and refusals:
                return self.respond(refusals.pop())
            return super().ftp_RETR(file)

    # Some servers only say that all was sent once the client has closed the connection.
    class PoliteTransfer(DTPHandler):
        def close(self):
            if not self._closed and self.cmd_channel.username == "polite":
                try:
                    self.socket.shutdown(socket.SHUT_WR)
                    self.socket.settimeout(30)
                    self.socket.recv(1)
                except OSError:
                    pass
            super().close()

    logging.disable()
    RawHandler.dtp_handler = PoliteTransfer
    FTPHandler.authorizer = DummyAuthorizer()
    FTPHandler.authorizer.add_anonymous(folder)
    FTPHandler.authorizer.add_user("anna", "geheim", folder)
    FTPHandler.authorizer.add_user("shy", "geheim", folder)
    FTPHandler.authorizer.add_user("guest", "", folder)
    FTPHandler.authorizer.add_user("polite", "geheim", folder)
    FTPHandler.authorizer.add_user("old@home", "a@b:c/d%41", folder)
    FTPHandler.auth_failed_timeout = 0
    server = FTPServer(("127.0.0.1", 0), RawHandler)
    return server.address[1], server.serve_forever


def serve_refusals():
    import socketserver

    class Refusal(socketserver.BaseRequestHandler):
        def handle(self):
            if kind == "full":
                return self.request.sendall(b"421 There are too many connections from your address.\r\n")
            self.request.sendall(b"220-Welcome.\r\n220 Who are you?\r\n")
            while command := self.request.recv(1000):
                if kind == "encrypted":
                    self.request.sendall(b"530 Anonymous sessions must use encryption.\r\n")
                elif command.startswith(b"USER"):
                    self.request.sendall(b"331 And your password?\r\n")
                else:
                    self.request.sendall(b"530 Sorry, the maximum number of clients are already connected.\r\n")

    server = socketserver.ThreadingTCPServer(("127.0.0.1", 0), Refusal)
    return server.server_address[1], server.serve_forever


def serve_dropbox():
    sys.dont_write_bytecode = True
    from dropbox_server import Handler

    Handler.folder = folder
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
    return server.server_port, server.serve_forever


def serve_smb(home):
    # Below the ports that the system gives out: nobody else gets this one before smbd has started.
    port = int(os.environ.get("SMB_PORT", 10000 + os.getpid() % 20000))
    own = "\n".join(f"{name} = {home}" for name in (
        "lock directory", "state directory", "cache directory", "private dir", "pid directory", "ncalrpc dir"))
    config = home + "/smb.conf"
    with open(config, "w") as file:
        file.write(f"""[global]
            {own}
            smb ports = {port}
            smb2 max read = 65536
            interfaces = {os.environ.get("SMB_INTERFACE", "lo")}
            bind interfaces only = yes
            server role = standalone
            map to guest = Bad User
            guest account = root
            passdb backend = tdbsam:{home}/passdb.tdb
            load printers = no
            disable spoolss = yes
            {"server min protocol = NT1" if kind == "smb1" else ""}
            {"server max protocol = NT1" if kind == "smb1" else ""}
            {"smb encrypt = required" if kind == "smb-sealed" else ""}
            [open]
            path = {folder}
            guest ok = yes
            [closed]
            path = {folder}
            [asleep]
            path = {folder}
            browseable = no
            guest ok = yes
            root preexec = /bin/sleep 11
            """)
    quiet = dict(stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    subprocess.run(["pdbedit", "-s", config, "-a", "-t", "-u", "root"], input=b"geheim\ngeheim\n", check=True, **quiet)
    server = subprocess.Popen(["smbd", "-s", config, "-F", "--no-process-group", "-l", home],
                              start_new_session=True, stdin=subprocess.DEVNULL, **quiet)

    def stop():
        os.killpg(server.pid, signal.SIGKILL)
        for process in glob.glob("/proc/[0-9]*/cmdline"):  # its helpers have sessions of their own
            try:
                if config.encode() in open(process, "rb").read():
                    os.kill(int(process.split("/")[2]), signal.SIGKILL)
            except (FileNotFoundError, ProcessLookupError):
                pass

    while server.poll() is None:
        try:
            socket.create_connection(("127.0.0.1", port)).close()
            return port, stop
        except OSError:
            time.sleep(0.02)
    sys.exit("smbd doesn't start.")


if kind.startswith("smb"):
    with tempfile.TemporaryDirectory() as home:
        signal.signal(signal.SIGTERM, lambda *_: sys.exit())
        port, stop = serve_smb(home)
        try:
            print(port, flush=True)
            sys.stdin.read()
        finally:
            stop()
    sys.exit()
port, run = {"ftp": serve_ftp, "full": serve_refusals, "crowded": serve_refusals, "encrypted": serve_refusals, "dropbox": serve_dropbox}.get(kind, serve_http)()
threading.Thread(target=run, daemon=True).start()
print(port, flush=True)
sys.stdin.read()
os._exit(0)
