import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { localPrograms } from '../app/index.ts';
import { GUARD_SIGN } from './page.ts';

/** A folder that stands for a person's home, with the Local app's programs where this computer can have them. */
export async function homeWithLocalApp() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  writeFileSync(join(home, 'diary'), 'words of the person');
  const app = join(home, 'Local.app');
  execFileSync(process.execPath, ['scripts/local-app.mjs', app]);
  const { php, wpCli } = localPrograms(app);
  const runtime = { php: (await php()) ?? '', wpCli };
  return {
    home,
    runtime,
    hasServer: existsSync(join(dirname(runtime.php), '../sbin/php-fpm')),
    sandboxLauncher: resolve('stand-ins/sandbox/launcher.pl'),
  };
}

export const PAGE = `<?php echo '<!doctype html><title>Harbor Bakery</title>', str_repeat( 'bread ', 20 );`;
export const LOGIN = `<?php ${GUARD_SIGN} ?>${PAGE} ?><form><input type="text" name="log"><input type='password' name='pwd'></form>`;

/** Fails with a status for each way out that it finds, and when it can't even write in its own place. */
export const curiousPage = (home: string, port: number) => `<?php
mysqli_report( MYSQLI_REPORT_OFF );
@mysqli_connect( '127.0.0.1', 'root', '', '', ${port} );
$reached = array_filter( array(
  @file_get_contents( '${home}/diary' ),
  @file_put_contents( __DIR__ . '/new.php', '<?php' ),
  @file_put_contents( get_included_files()[0], '<?php' ),
  array_filter( array( 'exec', 'proc_open', 'mail', 'stream_socket_server' ), 'function_exists' ),
) );
$works = file_put_contents( sys_get_temp_dir() . '/new', 'text' );
if ( $reached || ! $works ) { http_response_code( 500 + count( $reached ) ); }
?>${PAGE}`;
