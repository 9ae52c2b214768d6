"""A web server with the faults of real ones: web_server.py FOLDER. Prints its port; ends with its standard input.

/NAME serves a file of the folder. In front of the name may stand what goes wrong: /cut/NAME ends half-way, /silent/NAME
goes on for ever after half of it, /drip/NAME sends a byte now and then, /slow/NAME rests a second half-way,
/nolength/NAME doesn't tell its length, /to/ADDRESS leads elsewhere, /closed/NAME wants anna's password "open",
/member/NAME what the page member.html has given as a cookie, and calls the file "Year's account.pdf", /form/NAME answers
forms only, /upload/NAME allows no scripts. It answers for all hosts when a proxy asks it."""
import base64, http.server, mimetypes, os, sys, threading, time, urllib.parse


class Answer(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        self.rfile.read(int(self.headers["Content-Length"]))
        self.do_GET()

    def do_GET(self):
        path = urllib.parse.unquote(urllib.parse.urlsplit(self.path).path)
        fault, _, name = path[1:].rpartition("/")
        if path.startswith("/to/"):
            self.send_response(302)
            self.send_header("Location", path[4:])
            self.send_header("Content-Length", "0")
            return self.end_headers()
        login = "Basic " + base64.b64encode(b"anna:open").decode()
        if fault == "closed" and self.headers["Authorization"] != login:
            self.send_response(401)
            self.send_header("WWW-Authenticate", 'Basic realm="router"')
            self.send_header("Content-Length", "0")
            return self.end_headers()
        if fault == "form" and self.command != "POST":
            return self.send_error(405)
        if fault == "member" and "card=anna" not in self.headers.get("Cookie", ""):
            name = "index.html"
        if "card=" in self.headers.get("Cookie", "") and "other.example" in self.headers.get("Host", ""):
            name = "not for you"
        try:
            file = open(os.path.join(sys.argv[1], name or "index.html"), "rb")
        except OSError:
            return self.send_error(404)
        with file:
            size = os.fstat(file.fileno()).st_size
            self.send_response(200)
            self.send_header("Content-Type", mimetypes.guess_type(name or "index.html")[0] or "application/octet-stream")
            if fault == "member" and name != "index.html":
                self.send_header("Content-Disposition", "attachment; filename=\"Year's account.pdf\"")
            if fault == "upload":
                self.send_header("Content-Security-Policy", "sandbox allow-downloads")
            if fault != "nolength":
                self.send_header("Content-Length", str(size))
            self.end_headers()
            left = size // 2 if fault in ("cut", "silent") else size
            while left:
                block = file.read(1 if fault == "drip" and left < size else min(left, 1 << 16, size // 2 + 1))
                self.wfile.write(block)
                left -= len(block)
                time.sleep(fault == "drip" or fault == "slow" and left <= size / 2 < left + len(block))
            if fault == "silent":
                time.sleep(3600)

    def log_message(self, *_):
        pass


mimetypes.add_type("application/octet-stream", ".bin")
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Answer)
server.daemon_threads = True
threading.Thread(target=server.serve_forever, daemon=True).start()
print(server.server_port, flush=True)
sys.stdin.read()
