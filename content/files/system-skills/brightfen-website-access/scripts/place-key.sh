#!/bin/sh
# Adds or removes the service’s key line for one login and keeps a byte-exact copy of the keys file.
# Usage: sh -s -- add|remove LOGIN
set -eu
echo "place-key.sh: this edition holds no steps for this server; follow routes.md." >&2
exit 1
