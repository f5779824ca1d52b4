set -euo pipefail
. quiet.sh

themes=$(wp eval "echo get_theme_root();" --skip-plugins --skip-themes </dev/null | tail -n 1)
[ -f "$themes/$parent/style.css" ] || { echo "There is no theme $parent." >&2; exit 1; }
# A parent that loads the active theme’s style.css would otherwise lose its own.
style=$(printf "/*\nTheme Name: %s\nTemplate: %s\nVersion: 1.0.0\n*/\n@import url(\"../%s/style.css\");" "$child" "$parent" "$parent")
# An existing theme is never written over. What a run began that was cut off holds a part of this style, and nothing else.
mkdir -p "$themes/$child"
case $(ls -A "$themes/$child") in
  "" | style.css) begun=$(cat "$themes/$child/style.css" 2>/dev/null || true) ;;
  *) begun=another ;;
esac
case $style in "$begun"*) ;; *) echo "There is a theme $child already." >&2; exit 1 ;; esac
echo "$style" >"$themes/$child/style.css"

wp eval-file - <<"PHP"
<?php
$parent = getenv( "parent" );
$child  = getenv( "child" );
kses_remove_filters(); // what was edited by hand is copied as it stands
add_option( "theme_mods_$child", get_option( "theme_mods_$parent", array() ) );
$edited_in = fn( $theme ) => get_posts(
	array(
		"post_type"   => array( "wp_template", "wp_template_part", "wp_global_styles" ),
		"post_status" => "publish",
		"numberposts" => -1,
		"tax_query"   => array( array( "taxonomy" => "wp_theme", "field" => "name", "terms" => $theme ) ),
	)
);
$edited    = $edited_in( $parent );
$there     = array_map( fn( $post ) => "$post->post_type $post->post_name", $edited_in( $child ) );
foreach ( $edited as $post ) {
	$styles = "wp_global_styles" === $post->post_type;
	$name   = $styles ? "wp-global-styles-" . rawurlencode( $child ) : $post->post_name;
	if ( in_array( "$post->post_type $name", $there, true ) ) {
		continue; // from a run that was cut off
	}
	$copy   = array(
		"post_type"    => $post->post_type,
		"post_status"  => "publish",
		"post_title"   => $post->post_title,
		"post_excerpt" => $post->post_excerpt,
		"post_content" => str_replace( "\"theme\":\"$parent\"", "\"theme\":\"$child\"", $post->post_content ),
	);
	$id     = wp_insert_post( wp_slash( $copy ) );
	wp_set_object_terms( $id, $child, "wp_theme" );
	if ( "wp_template_part" === $post->post_type ) {
		wp_set_object_terms( $id, wp_get_object_terms( $post->ID, "wp_template_part_area", array( "fields" => "names" ) ), "wp_template_part_area" );
	}
	// Only now, when it belongs to the child, may it have the same name.
	wp_update_post( array( "ID" => $id, "post_name" => $name ) );
}
echo "The theme $child is ready, with ", count( $edited ), " edited templates and styles.\n";
PHP
