<?php
// Software as its makers publish it: WordPress, its checksums, plugins that are not there yet, and new settings.

/** The files of the one version of WordPress that can be had here. */
function published_wordpress() {
	return getenv( 'EXAMPLE_WORDPRESS' );
}

function version_in( $folder ) {
	include "$folder/wp-includes/version.php";
	return $wp_version;
}

function core_download( $words, $options ) {
	$target  = $options['path'] ?? getcwd();
	$offered = version_in( published_wordpress() );
	$version = $options['version'] ?? $offered;
	if ( is_file( "$target/wp-load.php" ) && ! isset( $options['force'] ) ) {
		fail( 'WordPress files seem to already be present here.' );
	}
	if ( $version !== $offered ) {
		fail( "Release not found. Double-check locale or version." );
	}
	say( "Downloading WordPress $version (en_US)..." );
	foreach ( published_files() as $file ) {
		if ( isset( $options['skip-content'] ) && preg_match( '#^wp-content/(plugins|themes)/.*/#', $file ) ) {
			continue;
		}
		@mkdir( dirname( "$target/$file" ), 0755, true );
		copy( published_wordpress() . "/$file", "$target/$file" );
	}
	success( 'WordPress downloaded.' );
}

function published_files( $folder = '' ) {
	$files = array();
	foreach ( array_diff( scandir( published_wordpress() . "/$folder" ), array( '.', '..' ) ) as $name ) {
		$path  = ltrim( "$folder/$name", '/' );
		$files = array_merge( $files, is_dir( published_wordpress() . "/$path" ) ? published_files( $path ) : array( $path ) );
	}
	return $files;
}

/** Compares WordPress's own files; what belongs to the website is not looked at. */
function core_verify() {
	if ( version_in( WEBSITE ) !== version_in( published_wordpress() ) ) {
		fail( "Couldn't get checksums from WordPress.org." );
	}
	$own     = array_filter( published_files(), fn( $file ) => 0 !== strpos( $file, 'wp-content/' ) );
	$changed = false;
	foreach ( $own as $file ) {
		if ( ! is_file( WEBSITE . "/$file" ) ) {
			warning( "File doesn't exist: $file" );
			$changed = true;
		} elseif ( md5_file( WEBSITE . "/$file" ) !== md5_file( published_wordpress() . "/$file" ) ) {
			warning( "File doesn't verify against checksum: $file" );
			$changed = true;
		}
	}
	foreach ( array( 'wp-admin', 'wp-includes' ) as $folder ) {
		$found = new RecursiveIteratorIterator( new RecursiveDirectoryIterator( WEBSITE . "/$folder", FilesystemIterator::SKIP_DOTS ) );
		foreach ( $found as $file ) {
			$path = substr( $file->getPathname(), strlen( WEBSITE ) + 1 );
			if ( ! in_array( $path, $own, true ) ) {
				warning( "File should not exist: $path" );
			}
		}
	}
	$changed ? fail( "WordPress installation doesn't verify against checksums." ) : success( 'WordPress installation verifies against checksums.' );
}

/** Checksums are published for the versions that can be had here; a plugin from elsewhere is passed over. */
function plugin_verify( $names, $options ) {
	$names   = chosen_names( 'plugin', plugin_rows(), $names, $options );
	$changed = 0;
	$skipped = 0;
	foreach ( $names as $name ) {
		$version   = find_plugin( $name )['version'];
		$published = dirname( getenv( 'EXAMPLE_UPDATES' ) ) . "/harbor-bakery/plugins/$name";
		if ( ! is_file( "$published/$name.php" ) || get_plugin_data( "$published/$name.php", false, false )['Version'] !== $version ) {
			warning( "Could not retrieve the checksums for version $version of plugin $name, skipping." );
			++$skipped;
			continue;
		}
		$found = false;
		foreach ( list_files( WP_PLUGIN_DIR . "/$name" ) as $file ) {
			$path     = substr( $file, strlen( WP_PLUGIN_DIR . "/$name/" ) );
			$original = "$published/$path";
			if ( ! is_file( $original ) || md5_file( $original ) !== md5_file( $file ) ) {
				say( "$name\t$path\t" . ( is_file( $original ) ? 'Checksum does not match' : 'File was added' ) );
				$found = true;
			}
		}
		$changed += $found ? 1 : 0;
	}
	$total = count( $names );
	$good  = $total - $changed - $skipped;
	$note  = $skipped ? " ($skipped skipped)" : '';
	$changed ? fail( "Only verified $good of $total plugins$note." ) : success( "Verified $good of $total plugins$note." );
}

function plugin_install( $names, $options ) {
	$done = 0;
	foreach ( $names as $name ) {
		$published = getenv( 'EXAMPLE_UPDATES' ) . "/../harbor-bakery/plugins/$name";
		$version   = preg_match( '/^[a-z0-9-]+$/', $name ) && is_file( "$published/$name.php" ) ? get_plugin_data( "$published/$name.php", false, false )['Version'] : null;
		if ( ! $version || ( $options['version'] ?? $version ) !== $version ) {
			warning( $version ? "Can't find the requested plugin's version {$options['version']} in the WordPress.org plugin repository (HTTP code 404)." : "Couldn't find '$name' in the WordPress.org plugin directory." );
			continue;
		}
		$target = WP_PLUGIN_DIR . "/$name";
		if ( is_dir( $target ) && ! isset( $options['force'] ) ) {
			warning( "$name: Plugin already installed." );
			++$done;
			continue;
		}
		WP_Filesystem();
		global $wp_filesystem;
		$wp_filesystem->delete( $target, true );
		example_copy( $published, $target );
		say( "Installing $name ($version)\nPlugin installed successfully." );
		++$done;
	}
	if ( isset( $options['activate'] ) ) {
		wp_cache_delete( 'plugins', 'plugins' );
		switch_plugins( $names, array(), true );
	}
	$total = count( $names );
	$noun  = 1 === $total ? 'plugin' : 'plugins';
	$done === $total ? success( "Installed $done of $total $noun." ) : fail( $done ? "Only installed $done of $total $noun." : "No {$noun} installed." );
}

const SALTS = array( 'AUTH_KEY', 'SECURE_AUTH_KEY', 'LOGGED_IN_KEY', 'NONCE_KEY', 'AUTH_SALT', 'SECURE_AUTH_SALT', 'LOGGED_IN_SALT', 'NONCE_SALT' );

function new_salt_line( $name ) {
	return "define( '$name', '" . bin2hex( random_bytes( 32 ) ) . "' );";
}

function config_shuffle_salts() {
	$file = WEBSITE . '/wp-config.php';
	$text = file_get_contents( $file );
	foreach ( SALTS as $name ) {
		$text = preg_replace( "/^define\(\s*'$name'.*$/m", new_salt_line( $name ), $text, -1, $found );
		if ( ! $found ) {
			fail( "Could not process the 'wp-config.php' transformation.\nReason: Config $name does not exist." );
		}
	}
	file_put_contents( $file, $text );
	success( 'Shuffled the salt keys.' );
}

/** The real program also adds what is not there yet. */
function config_set( $words ) {
	list( $name, $value ) = $words;
	$file = settings_file();
	$line = "define( '$name', " . var_export( $value, true ) . ' );';
	$text = preg_replace_callback( '/^\s*define\(\s*([\'"])' . preg_quote( $name, '/' ) . '\1.*$/m', fn() => $line, file_get_contents( $file ), 1, $found );
	if ( ! $found ) {
		fail( "The constant or variable '$name' is not defined in the 'wp-config.php' file." );
	}
	file_put_contents( $file, $text );
	success( "Updated the constant '$name' in the 'wp-config.php' file with the value '$value'." );
}

/** A value that must not stand in a command line is asked for, and may come from a file. */
function config_create( $words, $options ) {
	$file = WEBSITE . '/wp-config.php';
	if ( is_file( $file ) && ! isset( $options['force'] ) ) {
		fail( "The 'wp-config.php' file already exists." );
	}
	foreach ( array_filter( explode( ',', $options['prompt'] ?? '' ) ) as $place => $name ) {
		fwrite( STDOUT, ( $place + 1 ) . '/' . count( explode( ',', $options['prompt'] ) ) . " [--$name=<$name>]: " );
		$options[ $name ] = rtrim( (string) fgets( STDIN ), "\n" );
	}
	if ( isset( $options['prompt'] ) ) {
		// The real program shows the whole command then, with all that was answered.
		$given = array_diff_key( $options, array( 'prompt' => 1 ) );
		say( 'wp config create ' . implode( ' ', array_map( fn( $name, $value ) => "--$name=" . escapeshellarg( $value ), array_keys( $given ), $given ) ) );
	}
	foreach ( array( 'dbname', 'dbuser' ) as $name ) {
		if ( empty( $options[ $name ] ) ) {
			fail( "Parameter errors:\n missing --$name parameter" );
		}
	}
	$constants = array(
		'DB_NAME'     => $options['dbname'],
		'DB_USER'     => $options['dbuser'],
		'DB_PASSWORD' => $options['dbpass'] ?? '',
		'DB_HOST'     => $options['dbhost'] ?? 'localhost',
		'DB_CHARSET'  => 'utf8',
		'DB_COLLATE'  => '',
	);
	foreach ( array_slice( $constants, 0, 4 ) as $name => $value ) {
		define( $name, $value );
	}
	database();
	$lines = array_map( fn( $name, $value ) => "define( '$name', " . var_export( $value, true ) . ' );', array_keys( $constants ), $constants );
	$lines = array_merge( $lines, array_map( 'new_salt_line', SALTS ) );
	file_put_contents( $file, "<?php\n" . implode( "\n", $lines ) . "\n\n\$table_prefix = '" . ( $options['dbprefix'] ?? 'wp_' ) . "';\n\nif ( ! defined( 'ABSPATH' ) ) {\n\tdefine( 'ABSPATH', __DIR__ . '/' );\n}\n\nrequire_once ABSPATH . 'wp-settings.php';\n" );
	success( "Generated 'wp-config.php' file." );
}
