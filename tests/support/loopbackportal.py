"""A portal for tests, with the server that hosts its layers and a stranger's server beside it.

    loopbackportal.py FOLDER

The portal is 127.0.0.2, its hosting server 127.0.0.3 and, for those inside, 127.0.0.5; the stranger is 127.0.0.4.
FOLDER/portal.json says what there is; it is read anew with every request:

    psql          the command that reaches the organisation's database
    services      {"name", "host", "owner", "organisation", "isPrivate", "isHosted", "layers", "namesSchemas" (tables
                  are told as "public.roads", else as "roads")}; layers are {"id", "name", "table"} and may have
                  "fields" (those that are shown), "definitionQuery", "capabilities", "maxRecordCount", "sends" (so
                  many rows at most, whatever was promised), "sendsIn" (the system of its replies, whatever the
                  definition says), "wkid" (of a table that does not say its own), and all else that a definition may say
    dataItems     the data stores of the hosting server
    hostingServer  its host, when it is another one
    owner         whom the stranger's server names as its portal
    isInside      whether services have private addresses
    age           with another one the portal forgets what requests have made of it
    fault         {"id", "at", "after", "how"}: the request with this number, counted from 0 since the id was new, is
                  answered with "cut", "error", "nothing" or "page", before or after it has acted

Tokens: "user-token" is what "ada" has at the portal, "server-token" what the portal gives her for the hosting server,
"own-token" the hosting server's own. FOLDER/state.json shows the services after every request; the rest is as with
loopbackserver.py.
"""
import json
import os
import re
import sys
import threading
import urllib.parse

import loopbackserver
from loopbackserver import folder, put
from portalrows import Database, Refused, table_in_sql

PORTAL, SERVER, STRANGER, INNER = "127.0.0.2", "127.0.0.3", "127.0.0.4", "127.0.0.5"
USERS = {"user-token": "ada", "server-token": "ada", "own-token": None}  # None may do everything
ports = {}
requests = threading.Lock()  # one after the other


class World:
    """What portal.json says, and what requests have made of it."""

    def __init__(self):
        self.begin(None)
        self.fault, self.count = None, 0
        self.database = None

    def begin(self, age):
        self.age = age
        self.services = {}  # by name
        self.known = set()  # names that portal.json has told

    def read(self):
        with open(os.path.join(folder, "portal.json"), encoding="utf-8") as file:
            self.told = json.load(file)
        if not self.database:
            self.database = Database(self.told["psql"])
        if self.told.get("age") != self.age:
            self.begin(self.told["age"])
        for service in self.told.get("services", []):
            if service["name"] not in self.known:
                self.known.add(service["name"])
                self.add(f"item{len(self.known)}", service)

    def add(self, item_id, service):
        new = {"host": SERVER, "owner": "ada", "organisation": "org1", "isHosted": True, "data": None, "layers": [],
               "itemId": item_id} | service
        self.services[service["name"]] = new
        return new

    def fault_now(self):
        """How this request goes wrong; None for most."""
        fault = self.told.get("fault")
        if fault != self.fault:
            self.fault, self.count = fault, 0
        self.count += 1
        return fault if fault and self.count == fault["at"] + 1 else None

    def show(self):
        put("state.json", json.dumps({"services": self.services, "requests": self.count}))

    def has(self, name):
        return name.lower() in map(str.lower, self.services)

    def drop(self, layer):
        self.database.ask(f"DROP TABLE IF EXISTS {table_in_sql(layer['table'])}")


world = World()


def url(host, path=""):
    return f"http://{host}:{ports[host]}{path}"


def url_of(service):
    return url(service["host"], f"/server/rest/services/{urllib.parse.quote(service['name'])}/FeatureServer")


# The portal


def ask_portal(path, form, user):
    if user != "ada":
        raise Refused("The token is not valid.")
    if path == "/search":
        wanted = re.fullmatch(r"id:(\S+)(?: AND accountid:(\S+))?", form["q"])
        return {"results": [item(each) for each in world.services.values()
                            if each["itemId"] == wanted[1] and wanted[2] in (None, each["organisation"])]}
    if path == "/serverToken":
        if urllib.parse.urlsplit(form["serverUrl"]).hostname not in (SERVER, INNER):
            raise Refused("The portal does not know this server.")
        return {"token": "server-token", "referer": "http://portal"}
    if path == "/privateUrl":
        inner = form["url"].replace(url(SERVER), url(INNER))
        return {"privateUrl": inner if world.told.get("isInside") and inner != form["url"] else ""}
    if path == "/services/check":
        return {"exists": world.has(form["name"])}
    if path == "/services/create":
        wanted = json.loads(form["createParameters"])
        if world.has(wanted["name"]):
            raise Refused("The name is taken.")
        service = world.add(f"new{len(world.services)}", {"name": wanted["name"], "created": form})
        return {"success": True, "itemId": service["itemId"], "serviceurl": url_of(service)}
    if path.startswith("/items/"):
        return ask_item(*path.removeprefix("/items/").partition("/")[::2], form)
    raise Refused("The portal has no such operation.")


def item(service):
    keywords = ["Data", "Service"] + (["Hosted Service"] if service["isHosted"] else [])
    return {"id": service["itemId"], "title": service["name"], "type": "Feature Service", "typeKeywords": keywords,
            "url": service.get("url", url_of(service)), "owner": service["owner"]}


def ask_item(item_id, operation, form):
    service = next((each for each in world.services.values() if each["itemId"] == item_id), None)
    if not service:
        raise Refused("There is no such item.")
    if not operation:
        return item(service)
    if operation == "data":
        return {"data": service["data"]}
    if service["owner"] != "ada":
        raise Refused("The item belongs to somebody else.")
    if operation == "update":
        service["data"] = json.loads(form["text"])
    elif operation == "delete":
        for layer in service["layers"]:
            world.drop(layer)
        del world.services[service["name"]]
    return {"success": True}


# Servers


def ask_server(host, path, form, user):
    if path == "/server/rest/info":
        return {"owningSystemUrl": world.told.get("owner", url(PORTAL)) if host == STRANGER else url(PORTAL)}
    if path == "/server/rest/admin/data/items" and user is None:
        return {"items": [each for each in world.told.get("dataItems", []) if each["path"] == form.get("path") or
                          each["path"].startswith(form.get("parentPath", "\0") + "/")]}
    if path == "/server/rest/services":
        return {"services": []}
    if path == "/server/rest/admin/hostingServer":
        return {"url": url(world.told.get("hostingServer", SERVER), "/server")}
    found = re.fullmatch(r"/server/rest/(admin/)?services/(.+)/FeatureServer(?:/(\d+))?(?:/([a-z]\w+))?", path)
    service = world.services.get(urllib.parse.unquote(found[2])) if found else None
    if not service or (host != service["host"] and (host, service["host"]) != (INNER, SERVER)):
        raise Refused("There is no such service.")
    layer = next((each for each in service["layers"] if str(each["id"]) == found[3]), None)
    if found[3] and not layer:
        raise Refused("There is no such layer.")
    if found[1]:
        if user is not None and user != service["owner"]:
            raise Refused("The service belongs to somebody else.")
        return administer(service, layer, found[4], form)
    if service.get("isPrivate") and user == "":
        raise Refused("A token is required.")
    return ask_layer(service, layer, found[4], form)


def definition(service, layer):
    own = world.database.definition(layer)
    aliases = {field["name"]: field.get("alias") for field in layer.get("asSent", {}).get("fields", [])}
    for field in own["fields"]:
        field["alias"] = aliases.get(field["name"]) or field["name"]
    hidden = {"table", "sends", "sendsIn", "fields", "adminLayerInfo", "definitionQuery", "asSent", "extent", "wkid"}
    return {"type": "Feature Layer", "maxRecordCount": 1000, "capabilities": "Query", "useStandardizedQueries": True,
            "serviceItemId": service["itemId"]} | own | {
                name: value for name, value in layer.items() if name not in hidden}


def ask_layer(service, layer, operation, form):
    if not layer:
        return {"layers": [{"id": each["id"], "name": each["name"]} for each in service["layers"]]}
    if not operation:
        return definition(service, layer)
    if operation == "query":
        return world.database.query(layer, form)
    if operation == "generateRenderer":
        wanted = json.loads(form["classificationDef"])
        return {"type": "classBreaks", "field": wanted["classificationField"], "classBreakInfos": []}
    raise Refused("The layer has no such operation.")


def administer(service, layer, operation, form):
    if not operation:
        def told(table):
            schema, _, name = table.rpartition(".")
            return f"{schema or 'public'}.{name}" if service.get("namesSchemas") else name

        layers = [definition(service, each) | {"adminLayerInfo": {"tableName": told(each["table"])},
                                               "definitionQuery": each.get("definitionQuery", "")}
                  for each in service["layers"]]
        return {"layers": [each for each in layers if "geometryType" in each],
                "tables": [each for each in layers if "geometryType" not in each], "adminServiceInfo": {
            "database": {"datasource": {"name": service.get("dataSource", "managed")}}}}
    change = json.loads(form[operation])
    if operation == "addToDefinition":
        return add_layers(service, change)
    if operation == "updateDefinition":
        layer.update(change)
    elif operation == "deleteFromDefinition":
        gone = {each["id"] for each in change["layers"]}
        for each in service["layers"]:
            if each["id"] in gone:
                world.drop(each)
        service["layers"] = [each for each in service["layers"] if each["id"] not in gone]
    return {"success": True}


def add_layers(service, change):
    """New layers get ids; what names the id of one that is there changes that one."""
    reply = {"success": True, "layers": [], "tables": []}
    for kind in ["layers", "tables"]:
        for each in change.get(kind, []):
            if "id" in each:
                known = next((one for one in service["layers"] if one["id"] == each["id"]), None)
                if not known:
                    raise Refused("There is no such layer.")
                known.update(each)
                continue
            table = each["adminLayerInfo"]["tableName"]
            if not world.database.describe({"table": table})[2]:  # refuses one that is not there, too
                raise Refused("The table has no key.")
            new = each | {"id": max([one["id"] for one in service["layers"]], default=-1) + 1, "table": table,
                          "fields": [field["name"] for field in each["fields"]], "asSent": each}
            service["layers"].append(new)
            reply[kind].append({"name": new["name"], "id": new["id"]})
    return reply


class Handler(loopbackserver.Handler):
    BODIES = {"error": '{"error": {"code": 500, "message": "Out of order."}}', "nothing": "",
              "page": "<html>Back soon</html>"}

    def answer_of(self, path, form):
        with requests:
            world.read()
            fault = world.fault_now()
            reply = self.act(path, form) if not fault or fault["after"] else {}
            world.show()
        if fault and fault["how"] == "cut":
            return {"cut": -1}
        return {"body": self.BODIES[fault["how"]] if fault else json.dumps(reply)}

    def act(self, path, form):
        host = self.server.server_address[0]
        token = self.headers.get("Authorization", "").removeprefix("Bearer ")
        fields = dict(urllib.parse.parse_qsl(form, keep_blank_values=True))
        user = USERS.get(token, "")
        try:
            return ask_portal(path, fields, user) if host == PORTAL else ask_server(host, path, fields, user)
        except Refused as refused:  # some servers repeat what they were sent
            return {"error": {"code": 400, "message": f"{refused} {token}".strip()}}


if __name__ == "__main__":
    for address in [PORTAL, SERVER, STRANGER, INNER]:
        ports[address] = loopbackserver.serve(address, Handler)
    put("port", json.dumps(ports))
    sys.stdin.read()
