"""A cast receiver that plays nothing, at 127.0.0.1 and 127.0.0.3. It reads and writes with another's message class.

cast_receiver.py MOOD    prints its port, then a line for everything that it hears or fetches

Moods: willing, refuses (to launch), picky (loads nothing), silent, garbled. Each line on standard input is a JSON
object that changes the player's status, as its own remote control would.
"""
import json, socket, ssl, struct, subprocess, sys, tempfile, threading, urllib.request

from pychromecast.cast_channel_pb2 import CastMessage

mood = sys.argv[1]
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
with tempfile.NamedTemporaryFile() as pem, tempfile.NamedTemporaryFile() as key:
    subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
                    "/CN=receiver", "-keyout", key.name, "-out", pem.name], check=True, capture_output=True)
    context.load_cert_chain(pem.name, key.name)
server = socket.create_server(("127.0.0.1", 0))
other_address = socket.create_server(("127.0.0.3", server.getsockname()[1]))
threading.Thread(target=lambda: context.wrap_socket(other_address.accept()[0], server_side=True), daemon=True).start()
print(server.getsockname()[1], flush=True)
line = context.wrap_socket(server.accept()[0], server_side=True)
status = {"mediaSessionId": 0}


def send(source, space, **payload):
    body = CastMessage(protocol_version=0, source_id=source, destination_id="sender-0", payload_type=0,
                       namespace="urn:x-cast:com.google.cast." + space, payload_utf8=json.dumps(payload)).SerializeToString()
    frame = struct.pack(">I", len(body)) + body
    line.sendall(frame[:7])  # a message may come in pieces
    line.sendall(frame[7:])


def report(request=0, **changes):
    status.update(changes)
    send("player-1", "media", type="MEDIA_STATUS", requestId=request, status=[status])


def fetch(url):
    opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))
    with opener.open(urllib.request.Request(url, headers={"Range": "bytes=4-7"})) as answer:
        print("fetched", answer.status, answer.headers["Content-Type"], answer.read().decode("latin-1"), flush=True)


def load(asked):
    media = asked["media"]
    print("loads", media["contentId"], media["contentType"], "at", round(asked["currentTime"]), flush=True)
    if mood == "picky":
        return send("player-1", "media", type="LOAD_FAILED", requestId=asked["requestId"])
    fetch(media["contentId"])
    report(playerState="IDLE", idleReason="INTERRUPTED")  # of the film before
    del status["idleReason"]
    report(asked["requestId"], mediaSessionId=status["mediaSessionId"] + 1, currentTime=asked["currentTime"],
           playerState="PLAYING" if asked["autoplay"] else "PAUSED", media={"duration": 40})


def answer(asked):
    kind, request = asked["type"], asked.get("requestId")
    if mood == "garbled":
        line.sendall(b"\0\0\0\3\x12\x7fa")
    elif kind == "PING":
        send("receiver-0", "tp.heartbeat", type="PONG")
    elif kind == "LAUNCH" and mood == "refuses":
        send("receiver-0", "receiver", type="LAUNCH_ERROR", requestId=request)
    elif kind == "LAUNCH":
        send("receiver-0", "tp.heartbeat", type="PING")
        send("receiver-0", "receiver", type="RECEIVER_STATUS", requestId=request,
             status={"applications": [{"appId": asked["appId"], "transportId": "player-1"}]})
    elif kind == "LOAD":
        load(asked)
    elif asked.get("mediaSessionId") == status["mediaSessionId"]:
        report(request, **{"PAUSE": {"playerState": "PAUSED"}, "PLAY": {"playerState": "PLAYING"},
                           "SEEK": {"currentTime": asked.get("currentTime")}}.get(kind, {}))


def remote_control():
    for order in sys.stdin:
        report(**json.loads(order))


threading.Thread(target=remote_control, daemon=True).start()
incoming = line.makefile("rb")
while header := incoming.read(4):
    message = CastMessage.FromString(incoming.read(struct.unpack(">I", header)[0]))
    assert message.IsInitialized()
    asked = json.loads(message.payload_utf8)
    if asked["type"] not in ("PING", "GET_STATUS"):
        print(asked["type"], message.destination_id, flush=True)
    if mood != "silent" and asked["type"] != "STOP":
        answer(asked)
