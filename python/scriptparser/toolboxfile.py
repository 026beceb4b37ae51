"""What a Python toolbox says of itself."""
import ast
import json

from newtexts import declares
from scriptfiles import read


def toolbox(path):
    """What a Python toolbox says of itself: the values of "toolbox" and "tools", which are plain literals."""
    said = {"toolbox": {}, "tools": []}
    for node in ast.parse(read(path)[0], path).body:
        if declares(node):
            said[node.targets[0].id] = ast.literal_eval(node.value)
    try:
        json.dumps(said, allow_nan=False)
    except TypeError:
        raise ValueError("it says more of itself than texts, numbers, lists and dictionaries") from None
    return said
