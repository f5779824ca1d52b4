import type { SshChannelRequest } from '../../shared/cloud/index.ts';
import asWebsite from '../../shared/on-servers/as-website.sh?raw';
import { commandOf, OWN_TOOLS, quoted } from './commands.ts';
import type { ServerPlace } from './place.ts';

/** From here on `wp` and `php` run as the website does in whose folder they are asked. */
export const AS_WEBSITE = `as_website=${quoted(asWebsite)}
wp() { sh -c "$as_website" wp "$@"; }
php() { sh -c "$as_website" php "$@"; }`;

/** What lies outside of the website's folder, and is a part of it, runs so from here on, too. */
export const BELONGS_HERE = `TRELLANE_WEBSITE=" \${TRELLANE_WEBSITE##* }"`;

const PLACE = '$HOME/.trellane/as-website';

/** Whoever works on a website finds both in a folder of its login, whatever they start there. */
const FOUND_FIRST = `if PATH="$PATH:${OWN_TOOLS}" command -v wp >/dev/null; then
  (
    umask 077
    text=${quoted(asWebsite.trim())}
    [ "$(cat "${PLACE}/wp" 2>/dev/null)" = "$text" ] || {
      mkdir -p "${PLACE}" && cd "${PLACE}" && printf '%s\n' "$text" >$$ && chmod 700 $$ && ln -f $$ php && mv -f $$ wp || rm -f $$
    }
  ) 2>/dev/null
  [ ! -x "${PLACE}/wp" ] || PATH="${PLACE}:$PATH"
fi`;

/** The command of whoever works on a website, as its server's shell reads it. */
export const workCommandOf = (
  request: Exclude<SshChannelRequest, { kind: 'sftp' }>,
  channel: string,
  place: Pick<ServerPlace, 'folder' | 'address' | 'php'>,
) => `${FOUND_FIRST}\n${commandOf(request, channel, place)}`;
