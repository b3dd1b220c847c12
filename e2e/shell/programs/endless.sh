#!/bin/sh
# In place of ffmpeg: no film is ever ready.
exec sleep 1000
