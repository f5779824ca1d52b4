# One address of each kind of page that this website has, the front page first.
pages_of_each_kind() {
  wp eval-file - <<"PHP"
<?php
global $wpdb;
$pages = array( home_url( "/" ) );
foreach ( array_filter( get_post_types(), "is_post_type_viewable" ) as $type ) {
	$pages[] = get_post_type_archive_link( $type );
	foreach ( "attachment" === $type ? array() : get_posts( array( "post_type" => $type, "numberposts" => 1, "has_password" => false ) ) as $post ) {
		$pages[] = get_permalink( $post );
	}
}
foreach ( array_filter( get_taxonomies(), "is_taxonomy_viewable" ) as $taxonomy ) {
	foreach ( get_terms( array( "taxonomy" => $taxonomy, "number" => 1 ) ) as $term ) {
		$pages[] = get_term_link( $term );
	}
}
// Plugins note the pages that are theirs, such as the way to payment.
foreach ( $wpdb->get_col( "SELECT option_value FROM $wpdb->options WHERE option_name LIKE \"%page_id\" AND option_value > 0 LIMIT 9" ) as $page ) {
	$pages[] = "publish" === get_post_status( (int) $page ) ? get_permalink( (int) $page ) : "";
}
echo implode( "\n", array_unique( array_filter( $pages, "is_string" ) ) ), "\n";
PHP
}

# Reads addresses, and says of each how a visitor finds it: "works ADDRESS", or what came instead, as "403 ADDRESS". Only a
# whole page of this website counts. Where something before it turns programs away, its server is asked; or only the one at
# an address that is given, as long as the website’s name does not lead there. [ADDRESS:PORT]
as_visitors() {
  local address host behind page answer ways=("" 127.0.0.1:)
  [ ! "${1-}" ] || ways=("$1")
  grep "^https*://" | while IFS= read -r address; do
    host=${address#*//}
    host=${host%%[/?]*}
    for behind in "${ways[@]}"; do
      page=$(curl ${behind:+-q --insecure --connect-to "::$behind"} -sL --connect-timeout 5 --max-time 30 -A "Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0" \
        -w "\n%{http_code}" "$address$([[ $address == *\?* ]] && echo "&" || echo "?")look=$(date +%s)" </dev/null | tr -d "\0")
      if [[ $page == *"//$host"*"</html>"*2?? && $page == *"/wp-"* && $page != *"id=\"error-page\""* ]]; then
        answer=works
        break
      fi
      [ "$behind" != "${ways[0]}" ] || answer=$(tail -n 1 <<<"$page" | sed "s/^2../incomplete/")
      [[ $answer != 5?? ]] || break # so do visitors
    done
    echo "$answer $address"
  done
}
