export remove="${remove-}"
wp eval-file - --skip-plugins --skip-themes <<"PHP"
<?php
global $wpdb;
$line   = function ( $text ) { return trim( preg_replace( "/\s+/", " ", $text ) ); };
$quoted = function ( $given ) { return "`" . str_replace( "`", "``", $given ) . "`"; };
$may  = function ( $given ) { // whatever a role or a person may do beyond reading
	$rights = array();
	foreach ( (array) $given as $name => $on ) {
		$role    = get_role( $name ); // WordPress gives a role to whoever has its name, even where that is switched off
		$rights += array_filter( $role ? $role->capabilities : array( $name => $on ) );
	}
	return implode( " ", array_keys( array_diff_key( $rights, array( "read" => 1, "level_0" => 1 ) ) ) );
};

// Whoever has broken in may have chosen a name that would run in a command. Such a one is removed by a number.
$chosen = explode( " ", getenv( "remove" ) );
if ( preg_grep( "/^(job|#)/", $chosen ) ) {
	// A run of the jobs that are due writes back all that it has read before. Without its lock it ends with the present one, and the next begins a minute later.
	set_transient( "doing_cron", sprintf( "%.22F", microtime( true ) ) );
	sleep( 1 );
	wp_cache_flush();
}
$way    = function ( $kind, $name, $remove, $with ) use ( $wpdb, $chosen, $line ) {
	$way    = "$kind:$name";
	$number = preg_match( "~^[\\w.:/-]+\$~D", $way ) ? "" : "#" . substr( md5( $way ), 0, 8 );
	$done   = "";
	if ( in_array( $number ?: $way, $chosen, true ) ) {
		$done = false === $remove( $with ) ? "NOT REMOVED ($wpdb->last_error) " : "REMOVED ";
		wp_cache_flush();
	}
	return $line( "$done$number $way" );
};
$query  = array( $wpdb, "query" );
$delete = function ( $table, $column, $value ) use ( $wpdb, $quoted ) {
	return "DELETE FROM {$quoted( $table )} WHERE {$quoted( $column )} = " . $wpdb->prepare( "%s", $value );
};

echo "# What each role may do\n";
foreach ( wp_roles()->roles as $name => $role ) {
	echo "$name: ", $may( array( $name => true ) ) ?: "only read", "\n";
}

echo "\n# Who may do more than read, and what plugins keep for them, such as login links, application passwords, passkeys and social logins\n";
$usual  = "/^(nickname|(first|last)_name|description|rich_editing|syntax_highlighting|comment_shortcuts|admin_color|use_ssl|show_(admin_bar_front|welcome_panel)|locale|dismissed_wp_pointers|session_tokens|community-events-location|nav_menu_recently_edited|(metaboxhidden|closedpostboxes|meta-box-order|screen_layout)_[a-z_-]+|edit_[a-z_-]+_per_page|manage[a-z_-]+columnshidden|$wpdb->prefix(capabilities|user_level|dashboard_quick_press_last_post_id|user-settings(-time)?|persisted_preferences))$/";
$people = "SELECT ID, user_login, user_email, user_registered, meta_value FROM $wpdb->users JOIN $wpdb->usermeta ON user_id = ID WHERE meta_key = %s";
foreach ( $wpdb->get_results( $wpdb->prepare( $people, $wpdb->prefix . "capabilities" ) ) as $person ) {
	$given = unserialize( trim( $person->meta_value ), array( "allowed_classes" => false ) );
	if ( $may( $given ) ) {
		echo "$person->ID $person->user_login <$person->user_email> since $person->user_registered: ", implode( " ", array_keys( (array) $given ) ), "\n";
		$kept = preg_grep( $usual, array_keys( get_user_meta( $person->ID ) ), PREG_GREP_INVERT );
		echo $kept ? "  Kept for $person->user_login: " . implode( " ", $kept ) . "\n" : "";
	}
}
$kept = array_column( $wpdb->get_results( "SELECT meta_key, COUNT(*) FROM $wpdb->usermeta GROUP BY 1", ARRAY_N ), 1, 0 );
echo "Kept for anybody, with how often:";
foreach ( preg_grep( $usual, array_keys( $kept ), PREG_GREP_INVERT ) as $name ) {
	echo " ", $way( "kept", $name, $query, $delete( $wpdb->usermeta, "meta_key", $name ) ), " {$kept[ $name ]}x";
}
echo "\n";
echo is_multisite() ? "Everything, on every website of the network: " . implode( " ", get_super_admins() ) . "\n" : "";

echo "\n# Settings: anybody may register where users_can_register is 1, and gets the default_role\n";
foreach ( array( "users_can_register", "default_role", "admin_email", "home", "siteurl", "active_plugins", "template", "stylesheet", "upload_path", "mailserver_url" ) as $name ) {
	echo "$name: ", json_encode( get_option( $name ), JSON_UNESCAPED_SLASHES ), "\n";
}

$names = "SELECT option_name FROM $wpdb->options WHERE option_name REGEXP \"^[a-z0-9_-]*(smtp|mailer)[a-z0-9_-]*\$|^woocommerce_[a-z0-9_-]*_(settings|accounts)\$\"";
echo "Read where mail and money go: ", implode( " ", $wpdb->get_col( $names ) ) ?: "nowhere set", "\n";

echo "\n# Who wrote what, and until when; what is planned has the status future\n";
foreach ( $wpdb->get_results( "SELECT post_author, post_type, post_status, COUNT(*), MAX(post_date) FROM $wpdb->posts GROUP BY 1, 2, 3", ARRAY_N ) as $written ) {
	echo vsprintf( "%s: %s %s %sx, until %s\n", $written );
}

echo "\n# Scheduled jobs\n";
foreach ( _get_cron_array() as $time => $jobs ) {
	foreach ( $jobs as $job => $calls ) {
		foreach ( $calls as $call ) {
			echo gmdate( "Y-m-d H:i", $time ), " ", $way( "job", $job, "wp_unschedule_hook", $job ), " ", $call["schedule"] ?: "once", " ", json_encode( $call["args"] ), "\n";
		}
	}
}

// Plugins that have a schedule of their own keep it in a table.
$schedules = "SELECT table_name, column_name FROM information_schema.columns WHERE table_schema = DATABASE() AND column_name IN (\"hook\", \"job\", \"callback\", \"command\")";
foreach ( $wpdb->get_results( $schedules, ARRAY_N ) as list( $table, $column ) ) {
	foreach ( $wpdb->get_results( "SELECT {$quoted( $column )}, COUNT(*) FROM {$quoted( $table )} GROUP BY 1", ARRAY_N ) as list( $job, $count ) ) {
		echo substr( $way( "$table.$column", $job, $query, $delete( $table, $column, $job ) ), 0, 250 ), " {$count}x\n";
	}
}

echo "\n# Programs of the database\n";
foreach ( array(
	"SELECT \"trigger\", NULL, trigger_name, action_statement FROM information_schema.triggers WHERE trigger_schema = DATABASE()",
	"SELECT routine_type, NULL, routine_name, routine_definition FROM information_schema.routines WHERE routine_schema = DATABASE()",
	"SELECT \"event\", NULL, event_name, event_definition FROM information_schema.events WHERE event_schema = DATABASE()",
	"SELECT \"view\", NULL, table_name, view_definition FROM information_schema.views WHERE table_schema = DATABASE()",
	"SELECT \"rule\", table_name, constraint_name, constraint_type FROM information_schema.table_constraints WHERE constraint_schema = DATABASE() AND constraint_type NOT IN (\"PRIMARY KEY\", \"UNIQUE\")",
	"SELECT \"computed\", table_name, column_name, generation_expression FROM information_schema.columns WHERE table_schema = DATABASE() AND generation_expression > \"\"",
) as $programs ) {
	foreach ( $wpdb->get_results( $programs, ARRAY_N ) as list( $kind, $table, $name, $text ) ) {
		$drop = "rule" === $kind ? "ALTER TABLE {$quoted( $table )} DROP CONSTRAINT" : "DROP $kind";
		echo $way( strtolower( $kind ), $table ? "$table.$name" : $name, $query, "$drop {$quoted( $name )}" ), " {$line( $text )}\n";
	}
}

echo "\n# Scripts, PHP, packages and rights in every table, each with how often it stands there and in which row first\n";
$script = implode( "\\s*", str_split( "javascript:" ) );
$signs  = "<(script|iframe|object|embed|base|meta)|(u00|x)3c(script|iframe)|$script|data:text/html|[^a-z][nrt]?on[a-z]+\\s*=|<[?][^x]|[\$][a-z_]+ *=|(eval|assert|exec|system|passthru|popen|proc_open|include|require|file_[a-z_]+|call_user_func|wp_[a-z_]+|add_[a-z]+|atob|unescape|fromCharCode)[(]|base64_decode|gzinflate|str_rot13|O:[0-9]+:|https?://(?!downloads[.]wordpress[.]org/)[^\\s\"]{1,3000}[.](zip|phar)\\b|wp-config|^administrator\$|role.{0,12}administrator";
$secret = "token|secret|credential|passw|passkey|auth(?!or)|webhook|magic|bypass|trusted|whitelist|login|hash|pubkey|_key|apikey";
// PHP gives up a long text, behind which a burglar could hide the rest.
ini_set( "pcre.backtrack_limit", "1000000000" );
// Some builders of pages and some plugins keep encoded what they show or run.
$read = function ( $text ) {
	$text = str_replace( "\\/", "/", $text );
	preg_match_all( "~[a-z0-9+/]{24,}+=*~i", $text, $parts );
	$inner = array_filter( array_map( "base64_decode", $parts[0] ), function ( $part ) { return preg_match( "~^[^\\x00-\\x08\\x0e-\\x1f]+\$~", $part ); } );
	return html_entity_decode( str_ireplace( "&lt", "&amp;lt", rawurldecode( implode( " ", array_merge( array( $text ), $inner ) ) ) ), ENT_QUOTES | ENT_HTML5 );
};
$own   = preg_replace( "/^www[.]/", "", strtolower( parse_url( get_option( "home" ), PHP_URL_HOST ) ) );
$keys  = array();
$hosts = array();
foreach ( $wpdb->get_col( "SHOW FULL TABLES WHERE Table_type = \"BASE TABLE\"" ) as $table ) {
	$columns = $wpdb->get_results( "SHOW COLUMNS FROM {$quoted( $table )}", ARRAY_N );
	if ( preg_match( "/key|token|auth|webhook|login|social|_sso|saml|identit|device|invit/i", $table ) || preg_grep( "/token|secret|credential|passkey|(public|api)_?key/i", array_column( $columns, 0 ) ) ) {
		echo "$table: ", $wpdb->get_var( "SELECT COUNT(*) FROM {$quoted( $table )}" ), " rows\n";
	}
	foreach ( $columns as list( $column, $type ) ) {
		if ( ! preg_match( "/char|text|blob|binary|json|enum|set/", $type ) ) {
			continue;
		}
		$query = "SELECT {$quoted( $columns[0][0] )} AS id, {$quoted( $column )} AS text FROM {$quoted( $table )} WHERE {$quoted( $column )} > \"\"" . ( $wpdb->comments === $table ? " AND comment_approved = 1" : "" );
		$rows  = mysqli_query( $wpdb->dbh, $query, MYSQLI_USE_RESULT ) ?: die( "$table.$column could not be searched: " . mysqli_error( $wpdb->dbh ) . "\n" );
		$found = array();
		foreach ( $rows as $row ) {
			$text = $read( $row["text"] );
			preg_match_all( "~($signs).{0,100}~i", str_replace( "O:8:\"stdClass\"", "", $line( $text ) ), $parts );
			foreach ( $parts[0] as $part ) {
				$found[ $part ][] = $row["id"];
			}
			preg_match_all( "~(?:^|\")([\\w.-]{0,200}(?:$secret)[\\w.-]{0,200})(?:\"|\$)~i", $text, $parts );
			foreach ( array_unique( $parts[1] ) as $name ) {
				$keys[ $name ][] = "$table.$column {$row["id"]}";
			}
			preg_match_all( "~//(?:[^/\\s@]*@)?([a-z0-9\\x80-\\xff-]{1,99}(?:[.][a-z0-9\\x80-\\xff-]{1,99}){1,99})|(GTM-[A-Z0-9]+)~i", $text, $parts );
			foreach ( array_unique( array_map( "strtolower", array_filter( array_merge( $parts[1], $parts[2] ) ) ) ) as $host ) {
				$hosts[ $host ][] = "$table.$column {$row["id"]}";
			}
		}
		foreach ( $found as $part => $ids ) {
			echo "$table.$column ", count( $ids ), "x, $ids[0]: $part\n";
		}
	}
}

$name_places = function ( $found ) {
	ksort( $found );
	foreach ( $found as $name => $places ) {
		echo "$name ", count( $places ), "x, $places[0]\n";
	}
};
echo "\n# Keys and logins that are kept, by their names, each with how often and where first\n";
$name_places( array_diff_key( $keys, array( "session_tokens" => 1 ) ) );

echo "\n# Mail addresses in settings and forms, which may get a copy of everything\n";
$texts     = "SELECT option_name, option_value FROM $wpdb->options WHERE option_value LIKE \"%@%\" AND option_name NOT LIKE \"%transient%\" UNION ALL SELECT meta_key, meta_value FROM $wpdb->postmeta JOIN $wpdb->posts ON ID = post_id WHERE meta_value LIKE \"%@%\" AND meta_key NOT REGEXP \"billing|customer\" AND post_type NOT REGEXP \"(inbound|feedback|message|submission|_sub|^flamingo_contact)\$\"";
$addresses = array();
foreach ( $wpdb->get_results( $texts, ARRAY_N ) as list( $name, $text ) ) {
	preg_match_all( "/[\w.+-]+@[\w-]+([.][\w-]+)+/", $text, $parts );
	foreach ( $parts[0] as $address ) {
		$addresses[ strtolower( $address ) ][ $name ] = true;
	}
}
foreach ( $addresses as $address => $names ) {
	echo "$address: ", implode( " ", array_keys( $names ) ), "\n";
}

echo "\n# Outside hosts and tag managers that the data names, each with how often and where first\n";
$name_places( array_diff_key( $hosts, array( $own => 1, "www.$own" => 1 ) ) );
PHP
. forms.sh
