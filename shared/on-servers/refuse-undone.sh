# WordPress installs newer versions by itself, too, and would have one that was put back here again within hours. A must-use
# plugin keeps it from those that it names, and from nothing newer. Where it installs nothing, none is needed.
# VERSION OF $name, or none once a newer one works
refuse_undone() (
  umask 022 # visitors’ PHP may run as somebody else
  plugins=$(said "array( require_once ABSPATH . \"wp-admin/includes/class-wp-upgrader.php\", \$updater = new WP_Automatic_Updater,
    \$updater->is_disabled() || \$updater->is_vcs_checkout( \"$place\" ) ? \"\" : WPMU_PLUGIN_DIR )[2]")
  own=$plugins/trellane-undone.php
  [ "$plugins" ] && { [ "$1" ] || grep -qs "\"$kind-$name " "$own"; } || return 0
  # Nothing in these may end a text or a comment of PHP.
  all=$({ sed -n "s/^\t*\"\(.*\)\",\$/\1/p" "$own" 2>/dev/null | grep -v "^$kind-$name "; echo "${1:+$kind-$name $1}"; } | tr -d "\"\\\\\$*" | grep .)
  [ "$all" ] || { rm "$own"; return; }
  # What a link leads to may be another website’s, too.
  { [ ! -L "$plugins" ] && mkdir -p "$plugins" && cat >"$own.new" && mv "$own.new" "$own"; } 2>/dev/null <<PHP &&
<?php
/*
Plugin Name: Versions that were put back
Description: WordPress does not install these by itself, as they were put back on this website:$(paste -sd , <<<"$all" | sed "s/\(^\|,\)[a-z]*-/\1 /g"). Newer ones come as ever, and you can update by hand. To end this, delete the file trellane-undone.php.
Author: Trellane
*/
array_map( function ( \$kind ) {
	\$version = "core" === \$kind ? "current" : "new_version";
	add_filter( "auto_update_\$kind", function ( \$does, \$offer = null ) use ( \$kind, \$version ) {
		\$offer = (array) \$offer + array( \$kind => "WordPress", \$version => "" );
		return in_array( "\$kind-" . explode( "/", "\$offer[\$kind]" )[0] . " \$offer[\$version]", array(
$(sed "s/^/\t\t\t\"/; s/\$/\",/" <<<"$all")
		), true ) ? false : \$does;
	}, PHP_INT_MAX, 2 );
}, array( "plugin", "theme", "core" ) );
PHP
    echo "WordPress’s automatic updates leave $name $1 alone, too, as long as $own names it." ||
    echo "WordPress’s automatic updates may install $name $1 again, as nothing can be put into $plugins: switch them off for it until there is a newer one."
)
