"""What the test portal's feature services say about tables of PostgreSQL: psql answers, nothing of ours helps."""
import json
import struct
import subprocess

FIELD_TYPES = {
    "int2": "SmallInteger", "int4": "Integer", "int8": "Double", "float4": "Single", "float8": "Double",
    "numeric": "Double", "bool": "SmallInteger", "date": "Date", "timestamp": "Date", "timestamptz": "Date",
    "uuid": "GUID", "bytea": "Blob", "xml": "XML",
}
SHAPE_TYPES = {"POINT": "Point", "MULTIPOINT": "Multipoint", "LINESTRING": "Polyline", "MULTILINESTRING": "Polyline",
               "POLYGON": "Polygon", "MULTIPOLYGON": "Polygon"}
WKB_TYPES = {1: "Point", 2: "LineString", 3: "Polygon", 4: "MultiPoint", 5: "MultiLineString", 6: "MultiPolygon"}


class Refused(Exception):
    """What a client is told."""


def quoted(name):
    return '"' + name.replace('"', '""') + '"'


def literal(text):
    return "'" + text.replace("'", "''") + "'"


def table_in_sql(name):
    """What a layer calls "roads" or "north.roads"."""
    return ".".join(quoted(part) for part in name.split(".", 1))


class Database:
    def __init__(self, psql):
        self.psql = subprocess.Popen([*psql, "-qAtX"], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                     stderr=subprocess.DEVNULL, text=True, encoding="utf-8")

    def ask(self, sql):
        """The lines of the answer, each an object or a value of JSON."""
        self.psql.stdin.write(f"{sql};\n\\echo end :ERROR\n")
        self.psql.stdin.flush()
        lines = []
        while not (line := self.psql.stdout.readline()).startswith("end "):
            if not line:
                raise Refused("The database has gone.")
            lines.append(line)
        if line != "end false\n":
            raise Refused("The database refuses the query.")
        return [json.loads(each) for each in lines]

    def describe(self, layer):
        """Columns, shapes, the key: the primary one, or the first whole number that is unique."""
        table = f"{literal(table_in_sql(layer['table']))}::regclass"
        columns = self.ask(f"""
            SELECT json_build_object('name', a.attname, 'type', t.typname, 'nullable', NOT a.attnotnull,
              'length', CASE WHEN a.atttypmod > 4 AND t.typname = 'varchar' THEN a.atttypmod - 4 ELSE 0 END,
              'keys', (SELECT json_agg(indisprimary) FROM pg_index i WHERE i.indrelid = a.attrelid AND
                       i.indisunique AND i.indnkeyatts = 1 AND i.indkey[0] = a.attnum))
            FROM pg_attribute a JOIN pg_type t ON t.oid = a.atttypid
            WHERE a.attrelid = {table} AND a.attnum > 0 AND NOT a.attisdropped ORDER BY a.attnum""")
        shapes = self.ask(f"""
            SELECT json_build_object('column', f_geometry_column, 'type', type, 'srid', srid, 'size', coord_dimension)
            FROM geometry_columns WHERE format('%I.%I', f_table_schema, f_table_name)::regclass = {table}""")
        keys = [column["name"] for column in columns if True in (column["keys"] or [])] + [
            column["name"] for column in columns if column["keys"] and column["type"] in ("int2", "int4")]
        shape = shapes[0] if shapes else None
        if shape:
            shape["wkid"] = shape["srid"] or layer.get("wkid", 0)
        if shape and shape["type"] == "GEOMETRY":  # any: then its rows tell it
            column = quoted(shape["column"])
            found = self.ask(f"""SELECT json_build_object('type', GeometryType({column}), 'size', ST_NDims({column}))
                FROM {table_in_sql(layer['table'])} WHERE {column} IS NOT NULL LIMIT 1""")
            shape |= found[0] if found else {"type": "POINT"}
        return columns, shape, keys[0] if keys else None

    def definition(self, layer):
        """The members of a layer's definition that follow from its table."""
        columns, shape, key = self.describe(layer)
        shown = layer.get("fields")
        result = {"objectIdField": key, "fields": []}
        for column in columns:
            if column["type"] == "geometry" or (shown and column["name"] not in shown):
                continue
            kind = "OID" if column["name"] == key else FIELD_TYPES.get(column["type"], "String")
            field = {"name": column["name"], "type": "qiroFieldType" + kind, "nullable": column["nullable"]}
            if kind == "String" and column["length"]:
                field["length"] = column["length"]
            result["fields"].append(field)
        if shape:
            has_m = shape["type"].endswith("M")
            result["geometryType"] = "qiroGeometry" + SHAPE_TYPES[shape["type"].removesuffix("M")]
            result["hasZ"] = shape["size"] == 4 or (shape["size"] == 3 and not has_m)
            result["hasM"] = has_m or shape["size"] == 4
            box = self.ask(f"SELECT json_build_array(ST_XMin(e), ST_YMin(e), ST_XMax(e), ST_YMax(e)) FROM (SELECT "
                           f"ST_Extent({quoted(shape['column'])}) e FROM {table_in_sql(layer['table'])}) x")[0]
            result["extent"] = dict(zip(["xmin", "ymin", "xmax", "ymax"], box)) | {
                "spatialReference": {"wkid": shape["wkid"]}}
        return result

    def query(self, layer, form):
        """Answers a query of a layer: {"table", "definitionQuery", …}."""
        columns, shape, key = self.describe(layer)
        where = [f"({form.get('where') or '1=1'})"]
        if layer.get("definitionQuery"):
            where.append(f"({layer['definitionQuery']})")
        if form.get("objectIds"):
            where.append(f"{quoted(key)} IN ({','.join(str(int(i)) for i in form['objectIds'].split(','))})")
        if form.get("geometry"):
            box = json.loads(form["geometry"])
            sides = ", ".join(repr(float(box[side])) for side in ["xmin", "ymin", "xmax", "ymax"])
            srid = json.loads(form["inSR"])["wkid"] if form.get("inSR") else shape["wkid"]
            where.append(f"ST_Intersects({quoted(shape['column'])}, ST_SetSRID("
                         f"ST_Transform(ST_MakeEnvelope({sides}, {int(srid)}), {shape['wkid']}), {shape['srid']}))")
        source = f"FROM {table_in_sql(layer['table'])} WHERE {' AND '.join(where)}"
        if form.get("returnCountOnly") == "true":
            return {"count": self.ask(f"SELECT count(*) {source}")[0]}
        if form.get("returnIdsOnly") == "true":
            return {"objectIdFieldName": key,
                    "objectIds": self.ask(f"SELECT {quoted(key)} {source} ORDER BY {quoted(key)}") or None}
        return self.features(layer, columns, shape, key, f"{source} ORDER BY {quoted(key)}", form)

    def features(self, layer, columns, shape, key, source, form):
        definition = self.definition(layer)
        shown = {field["name"] for field in definition["fields"]}
        written = []
        for column in columns:
            name = quoted(column["name"])
            if shape and column["name"] == shape["column"]:
                place = f"ST_Transform({name}, {layer['sendsIn']})" if "sendsIn" in layer else name
                written.append(f"encode(ST_AsBinary({place}), 'hex') AS {name}")
            elif column["name"] not in shown:
                continue
            elif FIELD_TYPES.get(column["type"]) == "Date":
                written.append(f"trim_scale(extract(epoch FROM {name}) * 1000) AS {name}")
            elif column["type"] == "bytea":
                written.append(f"translate(encode({name}, 'base64'), E'\\n', '') AS {name}")
            elif column["type"] == "bool":
                written.append(f"{name}::int AS {name}")
            else:
                written.append(name)
        limit = f" LIMIT {min(layer.get('maxRecordCount', 1000), layer.get('sends', 10**9))}"
        features = []
        for row in self.ask(f"SELECT row_to_json(r) FROM (SELECT {', '.join(written)} {source}{limit}) r"):
            geometry = row.pop(shape["column"]) if shape else None
            if geometry:
                geometry = Wkb(geometry, form.get("returnZ") == "true", form.get("returnM") == "true").geometry()
            features.append({"type": "Feature", "id": row[key], "geometry": geometry, "properties": row})
        reply = {"type": "FeatureCollection", "objectIdFieldName": key, "fields": definition["fields"]}
        if shape:
            reply |= {"geometryType": definition["geometryType"], "spatialReference": {
                "wkid": layer.get("sendsIn", shape["wkid"])}}
        return reply | {"features": features}


class Wkb:
    """Well-known binary as GeoJSON. An m comes last in its place, and "hasM" tells it."""

    def __init__(self, digits, with_z, with_m):
        self.data, self.at, self.with_z, self.with_m = bytes.fromhex(digits), 0, with_z, with_m

    def take(self, form):
        values = struct.unpack_from(self.order + form, self.data, self.at)
        self.at += struct.calcsize(self.order + form)
        return values

    def head(self):
        self.order = "<" if self.data[self.at] else ">"
        self.at += 1
        kind, = self.take("I")
        self.has_z, self.has_m = kind // 1000 in (1, 3), kind // 1000 in (2, 3)
        return kind % 1000

    def place(self):
        values = [None if value != value else value for value in self.take("d" * (2 + self.has_z + self.has_m))]
        return (values[:2] + (values[2:3] if self.has_z and self.with_z else []) +
                (values[-1:] if self.has_m and self.with_m else []))

    def places(self):
        return [self.place() for _ in range(self.take("I")[0])]

    def coordinates(self):
        kind = self.head()
        if kind == 1:
            return kind, self.place()
        if kind == 2:
            return kind, self.places()
        if kind == 3:
            return kind, [self.places() for _ in range(self.take("I")[0])]
        return kind, [self.coordinates()[1] for _ in range(self.take("I")[0])]

    def geometry(self):
        kind, coordinates = self.coordinates()
        result = {"type": WKB_TYPES[kind], "coordinates": coordinates}
        return result | {"hasM": True} if self.has_m and self.with_m else result
