# Many paid plugins and themes name their updates only to somebody who may install them: wp … ${as_manager:+"$as_manager"}
as_manager="--exec=\$GLOBALS[\"wp_filter\"][\"map_meta_cap\"][10][] = array( \"function\" => \"__return_empty_array\", \"accepted_args\" => 0 );"
# An older WP-CLI would refuse the whole command for it.
wp cli param-dump 2>/dev/null | grep "\"exec\"" >/dev/null || as_manager=
