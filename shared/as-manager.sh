# Many paid plugins and themes name their updates only to somebody who may install them: wp … ${as_manager:+"$as_manager"}
as_manager="--exec=WP_CLI::add_wp_hook( \"map_meta_cap\", \"__return_empty_array\" );"
# An older WP-CLI would refuse the whole command for it.
wp cli param-dump 2>/dev/null | grep "\"exec\"" >/dev/null || as_manager=
