# Makes what has come the same as it was backed up, and notes where each part of it goes.
receipt_arrival() {
  cat <<"PHP"
$modes = function ( $text, $usual ) {
	foreach ( array_filter( explode( " ", $text ?? "" ) ) as $run ) {
		list( $mode, $count ) = explode( "*", "$run*1" );
		while ( $count-- ) {
			yield octdec( $mode );
		}
	}
	while ( true ) {
		yield $usual;
	}
};
$files = $modes( $receipt["modes"]["files"] ?? null, 0644 );
foreach ( $receipt["files"] as $file ) {
	if ( $wanted( $file["path"] ) ) {
		@hash_file( "sha256", "$new/{$file["path"]}" ) === $file["sha256"] || $fail( "{$file["path"]} did not arrive as it was backed up." );
		chmod( "$new/{$file["path"]}", $files->current() );
	}
	$files->next();
}
"" !== $only || hash_file( "sha256", "$new/database.sql" ) === $receipt["database"]["sha256"] || $fail( "The database did not arrive as it was backed up." );
$folders = $modes( $receipt["modes"]["folders"] ?? null, 0755 );
foreach ( $receipt["directories"] ?? array() as $path ) {
	is_dir( "$new/$path" ) && $wanted( $path ) && chmod( "$new/$path", $folders->current() | 0700 );
	$folders->next();
}
foreach ( $receipt["links"] ?? array() as $link ) {
	$path = "$new/website/{$link["path"]}";
	if ( ! $wanted( "website/{$link["path"]}" ) || ! is_dir( dirname( $path ) ) ) {
		continue;
	}
	$place = $here( $link["place"] );
	if ( "" === $place || ( ! $link["isInside"] && ! file_exists( $place ) ) || ! @symlink( $place, $path ) ) {
		echo "Missing here: {$link["path"]}, which led to {$link["place"]}.\n";
	}
}
$come   = "";
$placed = array();
foreach ( $parts as $path => list( $place, $is_linked ) ) {
	if ( ! file_exists( "$new/website/$path" ) ) {
		continue;
	}
	// Settings above the folder stay there, with all that they read beside it.
	$from = "" === $only && "wp-config.php" === $path ? "$new/wp-config.php" : "$new/part-" . md5( $path );
	rename( "$new/website/$path", $from );
	$is_linked && symlink( $place, "$new/website/$path" );
	// Several links may lead to one place.
	foreach ( isset( $placed[ $place ] ) ? array() : $around( $place, $from ) as $at => $part ) {
		if ( null === $part ) {
			echo "$at belongs to another website, and stays as it is.\n";
		} else {
			$come .= "$part\t$at\n";
		}
	}
	$placed[ $place ] = true;
}
file_put_contents( "$new/come", $come );
$lines = "";
foreach ( $moved as $old => $now ) {
	$lines .= $old === $now ? "" : "$old\t$now\n";
}
file_put_contents( "$new/moved", $lines );

$settings = "$new/" . ( is_file( "$new/wp-config.php" ) ? "" : "website/" ) . "wp-config.php";
if ( "" === $only && is_file( $settings ) ) {
	// All at once: a new path may hold a former one.
	$text  = strtr( file_get_contents( $settings ), $moved + ( "/" === dirname( $former ) ? array() : array( dirname( $former ) => dirname( $to ) ) ) );
	$login = is_file( "$work/database" ) ? file( "$work/database", FILE_IGNORE_NEW_LINES ) : array();
	// Another website of the account may have failed, and still need it.
	if ( $login && realpath( preg_replace( "|^(?!/)|", getenv( "HOME" ) . "/", $login[4] ?? "" ) ) !== $to ) {
		$fail( "The fifth line of $work/database does not name $to. Write this website’s login there, or remove the file where it keeps its former one." );
	}
	if ( $login ) {
		foreach ( array_combine( array( "DB_NAME", "DB_USER", "DB_PASSWORD", "DB_HOST" ), array_slice( $login, 0, 4 ) ) as $name => $value ) {
			$line = "define( \"$name\", " . var_export( $value, true ) . " );";
			$text = preg_replace_callback( "/^\s*define\(\s*.$name\b.*$/m", function () use ( $line ) { return $line; }, $text, -1, $found );
			1 === $found || $fail( "wp-config.php does not set $name in one line. Write the new login yourself where the website reads it, and remove $work/database." );
		}
	}
	$former_mode = fileperms( $settings );
	file_put_contents( $settings, $text );
	chmod( $settings, $former_mode );
}
PHP
}
