"""Shares or fetches one file on 127.0.0.1, and says so with one line of JSON. Ends with its input."""

import json
import os
import sys
import threading
import time

import libtorrent as lt

order = json.loads(sys.argv[1])
session = lt.session({
    "listen_interfaces": "127.0.0.1:0",
    "enable_dht": False,
    "enable_lsd": False,
    "enable_upnp": False,
    "enable_natpmp": False,
    "enable_outgoing_utp": False,
    "out_enc_policy": 2,
    "allow_multiple_connections_per_ip": True,
})


def tell(**facts):
    print(json.dumps(facts), flush=True)


def share(path, edition, pieceBytes, trackers):
    storage = lt.file_storage()
    lt.add_files(storage, path)
    flags = {"hybrid": 0, "v2": 32, "v1": 64}[edition]
    torrent = lt.create_torrent(storage, piece_size=pieceBytes, flags=flags)
    for tracker in trackers:
        torrent.add_tracker(tracker)
    folder = os.path.dirname(path)
    lt.set_piece_hashes(torrent, folder)
    with open(path + ".torrent", "wb") as file:
        file.write(lt.bencode(torrent.generate()))
    info = lt.torrent_info(path + ".torrent")
    handle = session.add_torrent({"ti": info, "save_path": folder})
    while not handle.status().is_seeding:
        time.sleep(0.02)
    tell(port=session.listen_port(), magnet=lt.make_magnet_uri(info), torrent=path + ".torrent")


def fetch(magnet, folder, port):
    parameters = lt.parse_magnet_uri(magnet)
    parameters.save_path = folder
    handle = session.add_torrent(parameters)
    handle.connect_peer(("127.0.0.1", port))
    while not handle.status().is_seeding:
        time.sleep(0.02)
    session.pause()
    tell(name=handle.status().name)


threading.Thread(target={"share": share, "fetch": fetch}[order.pop("do")], kwargs=order, daemon=True).start()
sys.stdin.read()
os._exit(0)
