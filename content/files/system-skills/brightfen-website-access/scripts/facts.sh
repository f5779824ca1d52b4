#!/bin/sh
# Read-only survey of the server.
# Usage: sh -s --
set -eu
echo "facts.sh: this edition holds no steps for this server; follow routes.md." >&2
exit 1
