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
// Where a firewall is run from, and the like. An address may look like the folder, so lines that hold one stay.
$lead_here = function ( $file ) use ( $former, $to ) {
	chmod( $file, 0600 );
	$path  = "~(?<![^\s\"\x27=:;,])" . preg_quote( $former, "~" ) . "(?=[/\s\"\x27:;,]|$)~";
	$text  = file_get_contents( $file );
	$lines = preg_replace_callback(
		"~^(?!\s*(Redirect|Rewrite(Rule|Base)|ErrorDocument|Header|session\.cookie_path)|.*REQUEST_URI).+~im",
		function ( $line ) use ( $path, $to ) {
			return preg_replace( $path, addcslashes( $to, "\\\$" ), $line[0] );
		},
		$text
	);
	file_put_contents( $file, $lines ?? $text );
};
$files = $modes( $receipt["modes"]["files"] ?? null, 0644 );
foreach ( $receipt["files"] as $file ) {
	if ( $wanted( $file["path"] ) ) {
		@hash_file( "sha256", "$new/{$file["path"]}" ) === $file["sha256"] || $fail( "{$file["path"]} did not arrive as it was backed up." );
		$former === $to || "/" === $former || ! preg_match( "~/(\.user\.ini|php\.ini|\.htaccess)$~", $file["path"] ) || $lead_here( "$new/{$file["path"]}" );
		chmod( "$new/{$file["path"]}", $files->current() & 0777 ); // nothing that a backup says runs with the rights of root
	}
	$files->next();
}
"" !== $only || hash_file( "sha256", "$new/database.sql" ) === $receipt["database"]["sha256"] || $fail( "The database did not arrive as it was backed up." );
// Where the account is not in a folder’s group, only a new one gets the right to pass that on, from the folder around it.
$set_mode = function ( $folder, $mode ) {
	chmod( $folder, $mode );
	clearstatcache();
	if ( $mode & ~fileperms( $folder ) & 02000 ) {
		rename( $folder, "$folder.half" );
		umask( 0 );
		mkdir( $folder, $mode & 0777 );
		umask( 022 );
		foreach ( array_diff( scandir( "$folder.half" ), array( ".", ".." ) ) as $name ) {
			rename( "$folder.half/$name", "$folder/$name" );
		}
		rmdir( "$folder.half" );
	}
};
$set_mode( "$new/website", 0755 | ( fileperms( $new ) & 02000 ) );
$folders = $modes( $receipt["modes"]["folders"] ?? null, 0755 );
foreach ( $receipt["directories"] ?? array() as $path ) {
	is_dir( "$new/$path" ) && $wanted( $path ) && $set_mode( "$new/$path", $folders->current() | 0700 );
	$folders->next();
}
// How a link leads to its place. Where both lie in one folder, they do so after it has moved, too.
$outside = "";
$way     = function ( $path, $place ) use ( $held, &$outside ) {
	krsort( $held, SORT_STRING );
	foreach ( $held as $part => $folder ) {
		if ( "" === $part || 0 === strpos( $path, "$part/" ) ) {
			break;
		}
	}
	$link = "$folder/" . ltrim( substr( $path, strlen( $part ) ), "/" );
	if ( 0 !== strpos( "$place/", "$folder/" ) ) {
		$outside .= "$link\t" . @readlink( $link ) . "\n";
		return $place;
	}
	$from = explode( "/", dirname( $link ) );
	$to   = explode( "/", $place );
	while ( $from && $to && $from[0] === $to[0] ) {
		array_shift( $from );
		array_shift( $to );
	}
	$way = rtrim( str_repeat( "../", count( $from ) ) . implode( "/", $to ), "/" );
	return "" === $way ? "." : $way;
};
foreach ( $receipt["links"] ?? array() as $link ) {
	$path = "$new/website/{$link["path"]}";
	if ( ! $wanted( "website/{$link["path"]}" ) || ! is_dir( dirname( $path ) ) ) {
		continue;
	}
	$place = $here( $link["place"] );
	// Settings and contents are about to change: another website gets a copy of the first, and no link to the second.
	$is_copy = $is_apart && ! $link["isInside"] && "wp-config.php" === basename( $path );
	$is_left = ! $link["isInside"] && $is_theirs( $link["place"] ) && ( "mu-plugins" === basename( $path ) || is_dir( "$place/plugins" ) );
	$is_here = "" !== $place && ! $is_left && ( $link["isInside"] || file_exists( $place ) );
	if ( ! $is_here || ! ( $is_copy ? @copy( $place, $path ) && chmod( $path, fileperms( $place ) ) : @symlink( $way( $link["path"], $place ), $path ) ) ) {
		echo "Missing here: {$link["path"]}, which led to " . ( $link["place"] ?: "nothing" ) . ".\n";
	}
}
$come = "";
foreach ( $parts as $path => list( $place, $is_linked ) ) {
	if ( ! file_exists( "$new/website/$path" ) ) {
		continue;
	}
	// Settings above the folder stay there, with all that they read beside it.
	$from = "" === $only && "wp-config.php" === $path ? "$new/wp-config.php" : "$new/part-" . md5( $path );
	rename( "$new/website/$path", $from );
	$is_linked && symlink( $way( $path, $place ), "$new/website/$path" );
	// Several links may lead to one place.
	foreach ( isset( $placed[ $place ] ) ? array() : $around( $place, $from ) as $at => $part ) {
		if ( null === $part ) {
			echo "$at belongs to another website or account, and stays as it is.\n";
		} else {
			$come .= "$part\t$at\n";
		}
	}
	$placed[ $place ] = true;
}
file_put_contents( "$new/come", $come );
file_put_contents( "$new/outside", $outside );
$lines = "";
foreach ( $moved as $old => $now ) {
	$lines .= $old === $now ? "" : "$old\t$now\n";
}
file_put_contents( "$new/moved", $lines );

$settings = "$new/" . ( is_file( "$new/wp-config.php" ) ? "" : "website/" ) . "wp-config.php";
if ( "" === $only && is_file( $settings ) ) {
	// All at once: a new path may hold a former one.
	$text = strtr( file_get_contents( $settings ), $moved + ( "/" === dirname( $former ) ? array() : array( dirname( $former ) => dirname( $to ) ) ) );
	$mode = fileperms( $settings );
	chmod( $settings, $mode | 0200 );
	file_put_contents( $settings, $text );
	chmod( $settings, $mode );
}
PHP
}
