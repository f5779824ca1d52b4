import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicFile } from '../../base/files/index.ts';
import { LocalPreparationError, preparedFolder } from '../app/index.ts';

export const MOST_TEMPLATE = 131_072;

/** The texts from which the Local app makes a website's settings when it starts it. */
export interface Templates {
  nginx: string;
  php: string;
}
export const TEMPLATES = ['nginx', 'php'] as const;
export type TemplateName = (typeof TEMPLATES)[number];

const PLACES = {
  nginx: 'conf/nginx/site.conf.hbs',
  php: 'conf/php/php-fpm.d/www.conf.hbs',
} as const;

/** The text that stands there now; a link in its place is refused. */
export async function readTemplate(site: string, name: TemplateName) {
  const file = join(site, PLACES[name]);
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const handle = await open(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch(replaced);
  try {
    const found = await handle.stat();
    const isPlain = found.isFile() && found.nlink === 1 && found.size <= MOST_TEMPLATE;
    if (!isPlain || (await realpath(file)) !== file) return replaced();
    const text = await handle.readFile('utf8');
    return Buffer.byteLength(text) > MOST_TEMPLATE
      ? replaced()
      : { text, mode: found.mode & 0o777 };
  } finally {
    await handle.close();
  }
}

export async function readTemplates(site: string): Promise<Templates> {
  const [nginx, php] = [await readTemplate(site, 'nginx'), await readTemplate(site, 'php')];
  return { nginx: nginx.text, php: php.text };
}

/** Replaces a template that still has the expected text; `changed` is said otherwise. */
export async function replaceTemplate(
  site: string,
  name: TemplateName,
  { from, to, changed }: { from: Templates; to: Templates; changed: string },
) {
  const { text, mode } = await readTemplate(site, name);
  if (text !== from[name]) throw new LocalPreparationError(changed);
  if (text !== to[name]) await atomicFile(join(site, PLACES[name]), to[name], undefined, mode);
}

function replaced(): never {
  throw new LocalPreparationError('Local configuration is linked or replaced.');
}

const ROOT = /\broot\s+"\{\{root\}\}";/g;
const PASS = /fastcgi_pass php;/g;
const ROUTED_PASS =
  /fastcgi_pass unix:(?:\/private)?\/tmp\/trellane-local-php-[a-zA-Z0-9]+\/work\/php\.sock;/g;

/** Where a site is served from: the prepared copy, and what Local serves without us. */
const foldersOf = (site: string) =>
  [preparedFolder(site), join(site, 'app/public')].map((folder) => JSON.stringify(folder));

/** The socket of the closed server to which a website is led, if it is. */
export const routedSocket = ({ nginx }: Templates) =>
  nginx.match(ROUTED_PASS)?.[0].slice('fastcgi_pass unix:'.length, -1);

const limited = (served: string | undefined) => `
; Trellane: ordinary Local PHP cannot execute the prepared copy.
php_admin_value[open_basedir] = ${served}
`;

/** As the Local app wrote them, also where another profile of this app has led the site to a copy of its own. */
export function unroutedTemplates({ nginx, php }: Templates, site: string): Templates {
  const [prepared, served] = foldersOf(site);
  const limit = limited(served);
  return {
    nginx: nginx
      .replace(`root ${prepared};`, 'root "{{root}}";')
      .replace(ROUTED_PASS, 'fastcgi_pass php;'),
    php: php.endsWith(limit) ? php.slice(0, -limit.length) : php,
  };
}

/** The same website, served from its prepared folder by the PHP server at the socket. */
export function routedTemplates(original: Templates, site: string, socket: string): Templates {
  const hasOne = (pattern: RegExp) => original.nginx.match(pattern)?.length === 1;
  if (!hasOne(ROOT) || !hasOne(PASS) || original.php.includes('open_basedir'))
    throw new LocalPreparationError(
      'This Local configuration needs inspection before automatic routing.',
    );
  const [prepared, served] = foldersOf(site);
  return {
    nginx: original.nginx
      .replace(ROOT, () => `root ${prepared};`)
      .replace(PASS, () => `fastcgi_pass unix:${socket};`),
    php: original.php + limited(served),
  };
}
