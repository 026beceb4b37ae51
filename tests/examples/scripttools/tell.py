"""Answers both of its texts."""
import tovask

tovask.SetParameterAsText(2, tovask.GetParameterAsText(0) + "|" + tovask.GetParameterAsText(1))
