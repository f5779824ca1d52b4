import { Refusal } from '../http/refusal.ts';
import { byOwner } from '../website-server/index.ts';
import { onServer, type WorkPlace } from './tool.ts';

/** The website’s own address, and those of its network. What is inactive on it can be all that another one works by. */
export const ADDRESSES = `wp eval-file - --skip-plugins --skip-themes 2>/dev/null <<"PHP"
<?php
echo "\\n", get_option( "home" ), "\\n";
$used = function ( $site ) {
	$plugins = array_map( function ( $file ) { return basename( strtok( $file, "/" ), ".php" ); }, (array) get_blog_option( $site, "active_plugins" ) );
	return array_merge( $plugins, array( get_blog_option( $site, "template" ), get_blog_option( $site, "stylesheet" ) ) );
};
$here = get_current_blog_id();
foreach ( is_multisite() ? get_sites( array( "fields" => "ids", "number" => 500, "site__not_in" => array( $here ) ) ) : array() as $site ) {
	$more = array_diff( array_unique( $used( $site ) ), $used( $here ) );
	echo "Another website of this network: ", get_home_url( $site ), $more ? ". It uses these, which are inactive here: " . implode( ", ", $more ) : "", "\\n";
}
PHP`;

const WEBSITES = `wp eval-file - --skip-plugins --skip-themes <<"PHP"
<?php
foreach ( is_multisite() ? get_sites( array( "fields" => "ids", "number" => 500 ) ) : array( null ) as $site ) {
	echo "\\n", get_home_url( $site, "/" ), "\\n";
}
PHP`;

/** Settings can choose another client’s database by the name that is asked for: so only those of a network lead to its websites. */
export async function demandInNetwork(place: WorkPlace, address: string): Promise<void> {
  const { stdout } = await onServer(place, byOwner(WEBSITES));
  const websites = stdout.match(/^https?:\/\/\S+$/gm) ?? [];
  if (websites.some((one) => hostOf(one) === hostOf(address))) return;
  throw new Refusal(
    409,
    `${address} is none of the websites of this WordPress: ${websites.join(', ')}.`,
  );
}

const hostOf = (address: string) =>
  address
    .replace(/^https?:\/\/(www\.)?|^www\./i, '')
    .replace(/[/?#].*/s, '')
    .toLowerCase();
