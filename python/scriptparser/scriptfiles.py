"""Texts of script files, and places in them."""
import io
import itertools
import os
import tokenize


def read(path):
    """The text with plain line ends, and how to write it again."""
    if os.path.exists(path) and not os.path.isfile(path):
        raise ValueError("it is no file")  # reading a pipe would never end
    with open(path, "rb") as file:
        content = file.read()
    encoding, _ = tokenize.detect_encoding(io.BytesIO(content).readline)
    text = content.decode(encoding)
    newline = "\r\n" if "\r\n" in text else "\r" if "\r" in text and "\n" not in text else "\n"
    return text.replace("\r\n", "\n").replace("\r", "\n"), encoding, newline


def write(path, text, like):
    """In the encoding and with the line ends of another file. The old file stays when this fails.

    A script that is changed in its place is on the disk before; who writes copies sees to all of them at the end.
    """
    _, encoding, newline = read(like)
    content = text.replace("\n", newline).encode(encoding)
    place = "%s.%d.new" % (path, os.getpid()) if os.path.exists(path) else path
    file = open(place, "xb")
    try:
        with file:
            file.write(content)
            file.flush()
            os.fchmod(file.fileno(), os.stat(like).st_mode & 0o777)
            if path == like:
                os.fsync(file.fileno())
        if place != path:
            os.replace(place, path)
    except BaseException:
        os.unlink(place)
        raise


class Places:
    """From the syntax tree's places, which count bytes, to characters."""

    def __init__(self, text):
        self.lines = text.split("\n")
        self.columns = {}  # of lines with other letters than ASCII's, by their bytes

    def column(self, line, offset):
        own = self.lines[line - 1]
        if own.isascii():
            return offset
        if line not in self.columns:
            sizes = (len(letter.encode("utf-8")) for letter in own)
            self.columns[line] = {at: column for column, at in enumerate(itertools.accumulate(sizes, initial=0))}
        return self.columns[line][offset]

    def of(self, node):
        start = self.column(node.lineno, node.col_offset)
        end = self.column(node.end_lineno, node.end_col_offset)
        length = end - start if node.lineno == node.end_lineno else 0  # what ends elsewhere is told by its end
        return {"line": node.lineno, "column": start, "endLine": node.end_lineno, "endColumn": end, "length": length}
