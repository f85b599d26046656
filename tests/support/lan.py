"""Fills the empty network and mount namespaces that it is started in with a small local network.

lan.py    prints "ready", and keeps it up until standard input closes; each line there starts Avahi again

We are 10.7.0.2 on the interface v0, with a system bus at $DBUS_SYSTEM_BUS_ADDRESS and Avahi. NetBIOS knows this address
as CELLAR; Bonjour knows it as "Cellar too", and 10.7.0.9 as "Attic".
"""
import os, socket, subprocess, sys, time

from zeroconf import ServiceInfo, Zeroconf

subprocess.run("""mount --make-rprivate / && mount -t tmpfs lan /run && ip link set lo up &&
    ip link add v0 type veth peer name v1 && ip address add 10.7.0.2/24 broadcast + dev v0 &&
    ip link set v0 up && ip link set v1 up && mkdir /run/lan /run/samba""", shell=True, check=True)
daemons = []


def start(*command, ready):
    daemons.append(subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL))
    while subprocess.run(ready, shell=True, capture_output=True).returncode != 0:
        if daemons[-1].poll() is not None:
            sys.exit(command[0] + " doesn't start.")
        time.sleep(0.05)


with open("/run/lan/bus.conf", "w") as file:
    file.write(f"""<busconfig><listen>{os.environ["DBUS_SYSTEM_BUS_ADDRESS"]}</listen><policy context="default">
        <allow user="*"/><allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy></busconfig>""")
with open("/run/lan/smb.conf", "w") as file:
    own = "".join(f"{name} directory = /run/lan\n" for name in ("lock", "state", "cache", "pid"))
    file.write(f"[global]\n{own}private dir = /run/lan\nnetbios name = CELLAR\ninterfaces = v0\n")
ask = "dbus-send --system --print-reply --dest=org.freedesktop."
try:
    start("dbus-daemon", "--config-file=/run/lan/bus.conf", ready=ask + "DBus / org.freedesktop.DBus.GetId")
    avahi = ("avahi-daemon", "--no-drop-root", "--no-chroot", "--no-rlimits")
    avahi_is_ready = ask + "Avahi / org.freedesktop.Avahi.Server.GetState"
    start(*avahi, ready=avahi_is_ready)
    start("nmbd", "-F", "--no-process-group", "-s", "/run/lan/smb.conf", "-l", "/run/lan",
          ready="nmblookup -s /run/lan/smb.conf -B 10.7.0.255 CELLAR#20")
    bonjour = Zeroconf(interfaces=["10.7.0.2"])
    for name, address in (("Cellar too", "10.7.0.2"), ("Attic", "10.7.0.9")):
        bonjour.register_service(ServiceInfo("_smb._tcp.local.", name + "._smb._tcp.local.", port=445,
                                             addresses=[socket.inet_aton(address)], server=f"host{address[-1]}.local."),
                                 cooperating_responders=True)
    print("ready", flush=True)
    for _ in sys.stdin:
        daemons[1].terminate()
        daemons.pop(1).wait()
        start(*avahi, ready=avahi_is_ready)
        daemons.insert(1, daemons.pop())
finally:
    for daemon in daemons:
        daemon.kill()
os._exit(0)
