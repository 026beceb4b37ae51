"""Calls tell.py with lists, tables, None and names."""
import tovask

tovask.AddToolbox(tovask.env.packageWorkspace + "/Town.tbx")
given = (["a;b", "it's"], None), ([["a b", 1], [None, 2]], True)
told = [tovask.Tell_town(*values).GetOutput(0) for values in given]
told.append(tovask.Tell_town(where="there", data=1).GetOutput(0))
for names in {"where": 2, "data": 1}, {"told": 1}:
    try:
        tovask.Tell_town(1, **names)
    except TypeError as refused:
        assert "takes data, where: " in str(refused), refused
    else:
        assert False, names
tovask.SetParameterAsText(2, " and ".join(told))
