# On the former server commands run as they did there when it let this one in: by the website’s PHP, and for its address.
quiet="export PHP_INI_SCAN_DIR=:\$HOME/trellane-move/php"
website="\$HOME/trellane-move/website-$(cksum <<<"$from" | cut -d " " -f 1)"
former() { $ssh -C "$source" "$quiet && { [ ! -f \"$website\" ] || . \"$website\"; } && cd $(printf %q "$from") && $1"; }
