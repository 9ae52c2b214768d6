"""Each room of the code knows only those before it, in the order of the list in CMakeLists.txt: neither by an include
nor by calling a method of the window whose body lies in a later one. Only kavettam.h, which declares them all, may."""
import pathlib, re, sys

top = pathlib.Path(__file__).resolve().parent.parent
order = re.search(r"foreach\(room (.*)\)", (top / "CMakeLists.txt").read_text()).group(1).split()
texts = {path: path.read_text() for room in order for path in (top / room).rglob("*") if path.suffix in (".cpp", ".h", ".ui")}
room_of = lambda path: path.relative_to(top).parts[0]

bodies = {}
for path, text in texts.items():
    for name in re.findall(r"^\S.*\bKavettaM::(?![a-zA-Z]*[eE]vent\()(\w+)\(", text, re.M):  # Qt's own are everybody's
        bodies[name] = room_of(path)

wrong = []
for path, text in texts.items():
    room = order.index(room_of(path))
    used = [(other, other + "/") for other in re.findall(r'(?:#include "|<header>)(\w+)/', text) if other in order]
    used += [(bodies[name], name) for name in re.findall(r"\w+", text) if name in bodies]
    if path.name != "kavettam.h":
        wrong += sorted({f"{path.relative_to(top)} knows {name}" for other, name in used if order.index(other) > room})
sys.exit("\n".join(wrong) or 0)
