# Many paid plugins and themes name their updates only to somebody who may install them: wp … --exec="$as_manager"
as_manager="\$GLOBALS[\"wp_filter\"][\"map_meta_cap\"][10][] = array( \"function\" => \"__return_empty_array\", \"accepted_args\" => 0 );"
