"""Answers a date before those that other engines count from."""
import datetime

import tovask
from tovask import _calls

date = datetime.datetime(1850, 1, 2, 18)
assert _calls._date_of(_calls._number_of(date)) == date
tovask.SetParameterAsText(2, date)
