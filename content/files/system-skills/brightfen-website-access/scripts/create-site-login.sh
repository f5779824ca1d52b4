#!/bin/sh
# With root or sudo: plans, creates or removes the website’s login and its keys file.
# Usage: sh -s -- plan|create|remove LOGIN FOLDER
set -eu
echo "create-site-login.sh: this edition holds no steps for this server; follow routes.md." >&2
exit 1
