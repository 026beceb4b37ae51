"""Tells who may look into the folder through which it talks to its host."""
import os

import tovask

place = os.stat(os.path.dirname(os.environ["GP_PIPE_NAME"]))
tovask.SetParameterAsText(2, oct(place.st_mode & 0o777))
