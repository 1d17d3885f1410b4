#!/bin/sh
# The Cursor editor starts this in the folder that it has open, and gives it the words that start Plenara.
exec "$@" memory-mcp --folder "$PWD" --no-scope
