"""Stands in for Dropbox, as `servers.py dropbox FOLDER`. The official library judges the arguments of each request.

The application's key is "key". The authorization page answers with the code. Folders come in pages of two entries, and
an access token lasts for three requests.
"""
import base64, hashlib, http.server, itertools, json, os, urllib.parse

from dropbox import files, stone_serializers, users

ROUTES = {"/2/files/list_folder": files.list_folder, "/2/files/list_folder/continue": files.list_folder_continue,
          "/2/files/download": files.download, "/2/users/get_current_account": users.get_current_account}
MODIFIED = "2020-03-21T14:05:00Z"
challenges, uses_left, numbers = {}, {}, itertools.count()


class Handler(http.server.BaseHTTPRequestHandler):
    folder = None

    def log_message(self, *_):
        pass

    def send(self, status, body, headers={}):
        body = body if isinstance(body, bytes) else json.dumps(body).encode()
        self.send_response(status)
        for name, value in headers.items():
            self.send_header(name, value)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def do_GET(self):
        query = dict(urllib.parse.parse_qsl(self.path.removeprefix("/oauth2/authorize?")))
        code = f"code+{next(numbers)}"
        challenges[code] = query.pop("code_challenge")
        assert query == {"client_id": "key", "response_type": "code", "token_access_type": "offline",
                         "code_challenge_method": "S256"}
        self.send(200, code.encode())

    def token(self, form):
        assert form["client_id"] == "key"
        if form["grant_type"] == "authorization_code":
            digest = hashlib.sha256(form["code_verifier"].encode()).digest()
            is_good = challenges.pop(form["code"], None) == base64.urlsafe_b64encode(digest).decode().rstrip("=")
        else:
            is_good = form["refresh_token"] == "geheim"
        if not is_good:
            return self.send(400, {"error": "invalid_grant"})
        token = f"access{next(numbers)}"
        uses_left[token] = 3
        self.send(200, {"access_token": token, "refresh_token": "geheim", "uid": "4711", "account_id": "dbid:A"})

    def page(self, path, start):
        found = sorted(os.scandir(self.folder + path), key=lambda entry: entry.name)
        entries = [{".tag": "folder", "name": entry.name} if entry.is_dir() else
                   {".tag": "file", "name": entry.name, "size": entry.stat().st_size,
                    "server_modified": MODIFIED} for entry in found[start:start + 2]]
        self.send(200, {"entries": entries, "cursor": json.dumps([path, start + 2]), "has_more": start + 2 < len(found)})

    def send_file(self, content):
        start = int(self.headers.get("Range", "bytes=0-").removeprefix("bytes=").removesuffix("-"))
        if start and start >= len(content):
            return self.send(416, b"")
        self.send(206 if start else 200, content[start:], {"Dropbox-API-Result": json.dumps({"server_modified": MODIFIED})})

    def do_POST(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0))).decode()
        if self.path == "/oauth2/token":
            return self.token(dict(urllib.parse.parse_qsl(body)))
        token = self.headers["Authorization"].removeprefix("Bearer ")
        if not uses_left.get(token):
            return self.send(401, {"error": {".tag": "expired_access_token"}})
        uses_left[token] -= 1
        route = ROUTES[self.path]
        if route is files.download:
            body = self.headers["Dropbox-API-Arg"]
            assert all(ord(character) < 0x7F for character in body)
        else:
            assert self.headers["Content-Type"] == "application/json"
        arguments = stone_serializers.json_decode(route.arg_type, body, strict=True)
        try:
            if route is users.get_current_account:
                self.send(200, {"name": {"display_name": "Anna Berg"}})
            elif route is files.list_folder:
                assert not arguments.path.endswith("/")
                self.page(arguments.path, 0)
            elif route is files.list_folder_continue:
                self.page(*json.loads(arguments.cursor))
            else:
                with open(self.folder + arguments.path, "rb") as file:
                    self.send_file(file.read())
        except FileNotFoundError:
            self.send(409, {"error_summary": "path/not_found/"})
