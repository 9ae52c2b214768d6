#!/usr/bin/python3
"""A mail provider on this machine: IMAP and POP3 by dovecot, SMTP with login, all on free ports of 127.0.0.1.

    tests/mail_provider.py FOLDER     prints what an account needs, and runs until its standard input ends (Ctrl+D)

anna and ben have a mailbox and the password "secret"; every domain leads there (anna@example.org). The certificate is
for "localhost": programs trust it with SSL_CERT_FILE=FOLDER/authority.pem. A file put into FOLDER/mail/anna/new is a
new mail, byte for byte.
"""
import asyncio
import contextlib
import grp
import itertools
import logging
import os
import pwd
import re
import signal
import socket
import ssl
import subprocess
import sys
import warnings

from aiosmtpd.smtp import SMTP, AuthResult, LoginPassword

warnings.simplefilter("ignore")  # a login without encryption is what some tests are about
logging.disable()
PEOPLE = ["anna", "ben"]


def prepare(folder):
    os.makedirs(folder, exist_ok=True)
    if os.getuid() == 0:  # dovecot serves nobody as root
        user = pwd.getpwnam("mail")
        os.chown(folder, user.pw_uid, user.pw_gid)
        os.setgroups([])
        os.setgid(user.pw_gid)
        os.setuid(user.pw_uid)
    os.chmod(folder, 0o755)
    os.chdir(folder)
    os.makedirs("run", exist_ok=True)
    for person in PEOPLE:
        for box in ["new", "cur", "tmp"]:
            os.makedirs(f"mail/{person}/{box}", exist_ok=True)
    with open("users", "w") as users:
        users.writelines(person + ":{PLAIN}secret\n" for person in PEOPLE)


def make_certificate():
    with open("names", "w") as names:
        names.write("subjectAltName=DNS:localhost\nextendedKeyUsage=serverAuth\n")
    key = "-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes"
    for command in [
        f"req -x509 {key} -days 30 -subj /CN=TestAuthority -keyout authority.key -out authority.pem",
        f"req {key} -subj /CN=localhost -keyout server.key -out server.request",
        "x509 -req -in server.request -CA authority.pem -CAkey authority.key -CAcreateserial -days 30"
        " -extfile names -out server.pem",
    ]:
        subprocess.run(["openssl", *command.split()], check=True, stdin=subprocess.DEVNULL, stderr=subprocess.PIPE)


def free_ports():
    """Below those that the system hands out: a test beside this one would take them before dovecot does"""
    for port in itertools.count(10000 + os.getpid() * 4 % 20000):
        with contextlib.suppress(OSError):
            socket.create_server(("127.0.0.1", port)).close()
            yield port


def start_dovecot(folder):
    ports = dict(zip(["imap", "imaps", "pop3", "pop3s"], free_ports()))
    user, group = pwd.getpwuid(os.getuid()).pw_name, grp.getgrgid(os.getgid()).gr_name
    with open("dovecot.conf", "w") as conf:
        conf.write(f"""
base_dir = {folder}/run
state_dir = {folder}/run
log_path = {folder}/dovecot.log
protocols = imap pop3
listen = 127.0.0.1
ssl_cert = <{folder}/server.pem
ssl_key = <{folder}/server.key
disable_plaintext_auth = no
auth_mechanisms = plain login cram-md5
auth_failure_delay = 0
auth_username_format = %Ln
default_internal_user = {user}
default_internal_group = {group}
default_login_user = {user}
first_valid_uid = 1
mail_location = maildir:{folder}/mail/%n
mail_fsync = never
mail_max_userip_connections = 100
passdb {{
  driver = passwd-file
  args = {folder}/users
}}
userdb {{
  driver = static
  args = uid={user} gid={group} home={folder}/mail/%n
}}
namespace inbox {{
  inbox = yes
}}
service anvil {{
  chroot =
  unix_listener anvil-auth-penalty {{
    mode = 0
  }}
}}
service stats {{
  chroot =
}}
""")
        for protocol in ["imap", "pop3"]:
            conf.write(f"""
service {protocol}-login {{
  chroot =
  inet_listener {protocol} {{
    port = {ports[protocol]}
  }}
  inet_listener {protocol}s {{
    port = {ports[protocol + "s"]}
    ssl = yes
  }}
}}
""")
    with open("dovecot.out", "w") as out:
        server = subprocess.Popen(["dovecot", "-F", "-c", "dovecot.conf"], stdin=subprocess.DEVNULL, stdout=out,
                                  stderr=out)
    return server, ports


def login(server, session, envelope, mechanism, data):
    good = isinstance(data, LoginPassword) and data.login.split(b"@")[0].decode() in PEOPLE and data.password == b"secret"
    return AuthResult(success=good, handled=False)


class Mailboxes:
    """Takes mail as strictly as today's providers do."""
    count = 0

    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.split("@")[0] not in PEOPLE:
            return "550 5.1.1 No such mailbox: " + address
        envelope.rcpt_tos.append(address)
        return "250 OK"

    async def handle_DATA(self, server, session, envelope):
        mail = envelope.original_content
        if re.search(rb"(?<!\r)\n|\r(?!\n)", mail):
            return "550 5.6.11 Bare CR or LF in the message"
        if re.search(rb"[\x80-\xff]", mail.split(b"\r\n\r\n", 1)[0]):
            return "550 5.6.7 8-bit character in a header"
        for person in {address.split("@")[0] for address in envelope.rcpt_tos}:
            Mailboxes.count += 1
            name = f"1{Mailboxes.count:09}.P{os.getpid()}.localhost"
            with open(f"mail/{person}/tmp/{name}", "wb") as file:
                file.write(b"Return-Path: <%s>\r\n" % envelope.mail_from.encode() + mail)
            os.rename(f"mail/{person}/tmp/{name}", f"mail/{person}/new/{name}")
        return "250 2.0.0 Stored"


async def serve(folder):
    dovecot, ports = start_dovecot(folder)
    try:
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain("server.pem", "server.key")
        common = dict(hostname="localhost", authenticator=login, auth_required=True, auth_require_tls=False,
                      data_size_limit=60 << 20)
        loop = asyncio.get_running_loop()
        plain = await loop.create_server(lambda: SMTP(Mailboxes(), tls_context=tls, **common), "127.0.0.1", 0)
        secure = await loop.create_server(lambda: SMTP(Mailboxes(), **common), "127.0.0.1", 0, ssl=tls)
        ports["smtp"], ports["smtps"] = (s.sockets[0].getsockname()[1] for s in [plain, secure])
        for port in ports.values():
            for attempt in range(200):
                try:
                    socket.create_connection(("127.0.0.1", port)).close()
                    break
                except ConnectionRefusedError:
                    await asyncio.sleep(0.05)
            else:
                sys.exit(f"Nothing listens on port {port}, see {folder}/dovecot.log")
        print(*(f"{name}={port}" for name, port in ports.items()), flush=True)
        ended = asyncio.Event()
        for end in [signal.SIGTERM, signal.SIGINT]:
            loop.add_signal_handler(end, ended.set)
        loop.add_reader(0, lambda: os.read(0, 4096) or ended.set())
        await ended.wait()
    finally:
        dovecot.terminate()
        dovecot.wait()


place = os.path.realpath(sys.argv[1])
prepare(place)
make_certificate()
asyncio.run(serve(place))
