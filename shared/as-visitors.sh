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
$pages = array_filter( $pages, "is_string" );
echo implode( "\n", array_combine( array_map( "untrailingslashit", $pages ), $pages ) ), "\n"; // each once
PHP
}

# What somebody gets at an address: "works" for a whole page of this website with its styles, or what came instead, as
# "403". A cache may show another page than the website has now, so it is asked both ways. ADDRESS [BEHIND]
found() {
  local host address page ask
  host=${1#*//}
  host=${host%%[/?]*}
  ask=(curl ${2:+-q --insecure --connect-to "::$2"} --compressed -sL --connect-timeout 5 --max-time 30
    -A "Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0" -w "\n%{http_code}")
  for address in "$1" "$1$([[ $1 == *\?* ]] && echo "&" || echo "?")look=$(date +%s)"; do
    page=$(set -o pipefail; "${ask[@]}" "$address" </dev/null | tr -d "\0") || [ $? != 60 ] || { echo certificate; return; }
    [[ $page == *"//$host"*"</html>"*2?? && $page == *"/wp-"* && $page != *"id=\"error-page\""* ]] ||
      { tail -n 1 <<<"$page" | sed "s/^2../incomplete/"; return; }
  done
  grep -o "<link[^>]*stylesheet[^>]*" <<<"$page" | grep -o "https*://$host/[^ ]*[.]css" |
    sed "s|.*|url = \"&\"\noutput = /dev/null|" | "${ask[@]}" -K - | grep -q "^404" && echo unstyled || echo works
}

# Reads addresses, and says of each how a visitor finds it: "works ADDRESS", or what came instead, as "403 ADDRESS". Where
# something turns programs away, the website’s server is asked; a page that only this one shows, while visitors get another,
# is "hidden". With an address, only the server there is asked, as long as the website’s name does not lead to it.
# [ADDRESS:PORT]
as_visitors() {
  local address page asked=()
  while IFS= read -r address; do
    # A few at once, as a large website takes more than a second for each.
    [ ${#asked[@]} -lt 4 ] || { cat <&"${asked[0]}"; asked=("${asked[@]:1}"); }
    exec {page}< <(as_visitor "$address" ${1:+"$1"})
    asked+=("$page")
  done < <(grep "^https*://")
  for page in "${asked[@]}"; do cat <&"$page"; done
}

as_visitor() {
  local address=$1 answer
  answer=$(found "$@")
  case ${2:+there }$answer in
    there* | works | unstyled | certificate | 5??) ;;
    *) [ "$(found "$address" 127.0.0.1:)" != works ] || { [ "$answer" = incomplete ] && answer=hidden || answer=works; } ;;
  esac
  echo "$answer $address"
}
