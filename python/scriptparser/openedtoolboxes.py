"""Toolboxes that scripts open: "AddToolbox(os.path.join(here, 'more', 'Garden.pyt'))"."""
import ast
import itertools
import os

import constants
from carried import literal, own_place
from runknown import passed_places
from scriptfiles import Places
from scripttexts import arguments_of, member_of, tool_names


def toolbox_at(text, script, home):
    """The file that a path means, as seen from the script or from its toolbox; None for none."""
    places = (os.path.dirname(script), home)
    return next(filter(os.path.isfile, (os.path.normpath(os.path.join(place, text)) for place in places)), None)


def opens_toolbox(node, names):
    return isinstance(node, ast.Call) and (member_of(node.func, names) or "").lower() == "addtoolbox"


def with_whole_paths(text, script, places, home):
    """The script with whole paths in the place of those that it puts together, where one of the toolboxes in `places` is
    meant. All lines keep their numbers."""
    nodes = constants.separate(ast.parse(text))
    known = constants.Constants(nodes, own_place(script, text, home), passed_places(nodes))
    columns, names = Places(text), tool_names(nodes)
    starts = list(itertools.accumulate((len(line) + 1 for line in text.split("\n")), initial=0))
    for call in sorted((node for node in nodes if opens_toolbox(node, names)), key=lambda node: -node.lineno):
        for node in call.args[:1]:
            path = toolbox_at(known.said(node).text or "", script, home)
            if path not in places or (isinstance(node, ast.Constant) and os.path.isabs(node.value)):
                continue
            start, end = (starts[line - 1] + columns.column(line, column) for line, column in
                          ((node.lineno, node.col_offset), (node.end_lineno, node.end_col_offset)))
            text = "%s(%s%s)%s" % (text[:start], literal(path), "\n" * text.count("\n", start, end), text[end:])
    return text
