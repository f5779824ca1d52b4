# What comes belongs to the account and the group of what it replaces, or else of the folder around it, as far as this account may
# say so. It names the folders, from / on, in which only an administrator can do the rest.
take_owners() {
  php -- "$new/come" <<"PHP"
<?php
$give    = function ( $from, $place, $around ) use ( &$give, &$is_left ) {
	$there = @lstat( $place );
	$whose = $there ?: $around;
	$now   = lstat( $from );
	$is_so = function () use ( $from, $whose ) {
		clearstatcache();
		$now = lstat( $from );
		return ! $whose || array( $now["uid"], $now["gid"] ) === array( $whose["uid"], $whose["gid"] );
	};
	if ( ! $is_so() ) {
		@lchown( $from, $whose["uid"] );
		@lchgrp( $from, $whose["gid"] );
		$is_left = $is_left || ( $there && ! $is_so() );
		// Both may take some of them away.
		lstat( $from )["mode"] === $now["mode"] || chmod( $from, $now["mode"] & 07777 );
	}
	foreach ( is_dir( $from ) && ! is_link( $from ) ? array_diff( scandir( $from ), array( ".", ".." ) ) : array() as $name ) {
		$give( "$from/$name", "$place/$name", $whose );
	}
};
$around  = array();
foreach ( file( $argv[1], FILE_IGNORE_NEW_LINES ) as $line ) {
	list( $from, $place ) = explode( "\t", $line );
	$folder               = dirname( $place );
	// Its group may be there for the web server alone, which then has no other file in it.
	if ( ! isset( $around[ $folder ] ) ) {
		$groups            = array_column( array_map( "lstat", glob( addcslashes( $folder, "\\*?[" ) . "/*" ) ), "gid" );
		$around[ $folder ] = in_array( @filegroup( $folder ), $groups, true ) ? stat( $folder ) : array();
	}
	$is_left = false;
	$give( $from, $place, $around[ $folder ] );
	echo $is_left ? ltrim( "/" === $folder ? $place : $folder, "/" ) . "\n" : "";
}
PHP
}

# Whoever runs this follows no link that was laid there, and gives nothing away outside of these folders.
name_owners() {
  local others quote
  mapfile -t others < <(sort -u <<<"$foreign")
  others+=(! -type l "(" ! -user "$(id -u)" -o ! -group "$(id -g)" ")")
  quote=$(printf "\047")
  echo "Some of it belonged to another account or group, such as the web server’s, which may not read it or write to it now."
  # From another disk it came as a copy, which is this account’s.
  if [ "$(cd "$kept" && find "${others[@]}" -print -quit 2>/dev/null)" ]; then
    echo "As root, this gives each file its own back:"
    echo "cd $(printf %q "$kept") && find$(printf " %q" "${others[@]}") -exec sh -c ${quote}cd -P \"/\${1%/*}\" 2>/dev/null && [ \"\$PWD\" = \"/\${1%/*}\" ] && [ -e \"\${1##*/}\" ] && chown -h --reference=\"\$OLDPWD/\$1\" \"./\${1##*/}\"${quote} - {} \\;"
  else
    echo "Only the server’s administrator can give it back."
  fi
}
