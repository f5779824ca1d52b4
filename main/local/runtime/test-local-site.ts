/*
 * Makes a website with real template files in a temporary home, and a Local app in memory that
 * answers for it. Both kinds of request share one countdown: a change starts it, and each question
 * about the website takes one off until the new state is told. Tests steer this through patience
 * and status, and read from states which changes were carried out.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { LOCAL_QUERIES } from '../app/index.ts';
import type { LocalRequest } from './site-state.ts';

export const NGINX = `server {
  root "{{root}}"; # "{{root}}" is Local's own
  location ~ \\.php$ { fastcgi_pass php; }
}
`;
export const PHP = '[www]\nlisten = {{listen}}\n';

/** A website in the Local app, as far as it can be asked for and has templates. */
export function localSite(status = 'running', nginx = NGINX, name = "Tom's 'Bread' & more") {
  // Resolved because siteStatus compares the real path with the given one, which would differ
  // where the temporary folder is reached through a link.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  const path = join(home, 'Local Sites', name);
  const files = {
    nginx: join(path, 'conf/nginx/site.conf.hbs'),
    php: join(path, 'conf/php/php-fpm.d/www.conf.hbs'),
  };
  mkdirSync(join(path, 'app/trellane-prepared'), { recursive: true });
  for (const file of Object.values(files)) mkdirSync(dirname(file), { recursive: true });
  writeFileSync(files.nginx, nginx);
  writeFileSync(files.php, PHP);
  chmodSync(files.php, 0o640);

  const local = {
    status,
    states: [] as string[],
    /** How often it is asked before a change is done. */
    patience: 0,
  };
  let asked = 0;
  const request: LocalRequest = async ({ query }) => {
    const isBusy = asked > 0;
    if (query === LOCAL_QUERIES.siteLocation) {
      // Written differently from the site below, with ~/ and without the final slash, so
      // siteStatus has to bring both to one form.
      const site = { id: 'a1', path: `~/Local Sites/${name}`, url: 'http://bread.local' };
      if (isBusy) asked--;
      return { data: { site: { ...site, status: isBusy ? 'starting' : local.status } } };
    }
    if (isBusy) throw new Error('Local API rejected this operation');
    // With a patience of 2, the next two questions are answered 'starting' and the third gives the
    // new state.
    asked = local.patience;
    local.status = query === LOCAL_QUERIES.startSite ? 'running' : 'halted';
    local.states.push(local.status);
  };
  const read = () => [readFileSync(files.nginx, 'utf8'), readFileSync(files.php, 'utf8')];
  const site = { id: 'a1', path, url: 'http://bread.local/', home };
  return { site, files, local, request, read };
}
