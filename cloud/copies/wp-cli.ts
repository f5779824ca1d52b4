import { quoted } from '../website-server/index.ts';

/** From here on `wp` runs with the website's own PHP, unless it is a script of the host's that chooses one by itself. */
export const wpCli = (php: string) => `program=$(command -v wp) || exit 127
${
  php
    ? `wp() { case "$(head -n 1 "$program")" in *php*) ${quoted(php)} "$program" "$@";; *) "$program" "$@";; esac; }`
    : ''
}`;
