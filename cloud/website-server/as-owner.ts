import { AS_WEBSITE } from './as-website.ts';
import { quoted } from './commands.ts';

/**
 * Lets a command have another one run "as_owner". Whoever works on one website alone writes what runs in its folder. That gets
 * the rights of the account to which the folder belongs, or at least its content, also by a login that manages the whole
 * server. What such a login has in its home, the account can't read. They can also have the folder lead to where everybody
 * writes, and WP-CLI looks for settings above it, too.
 */
const AS_OWNER = `as_owner() {
  at=$(pwd -P)
  while [ "$at" ]; do
    case $PWD/ in "$at"/*) break ;; esac
    [ -z "$(find "$at" -prune -perm -1002)" ] || return
    at=\${at%/*}
  done
  owner=$(stat -c %U . 2>/dev/null)
  [ "$owner" != root ] || owner=$(stat -c %U wp-content ./*/plugins ./*/*/plugins 2>/dev/null | head -n 1)
  as=; [ "$(id -u)" = 0 ] || as='sudo -n'
  case $owner in root | "$(id -un)") as=false ;; esac
  if ! id -- "$owner" >/dev/null 2>&1 || ! $as true </dev/null 2>/dev/null; then "$@"; return; fi
  tools=
  for word; do
    shift
    case $word in "$HOME"/*)
      tools=\${tools:-$(mktemp -d)} && trap 'rm -rf "$tools"' EXIT && cat "$word" >"$tools/\${word##*/}" && chmod -R 755 "$tools" || return
      word=$tools/\${word##*/}
    esac
    set -- "$@" "$word"
  done
  $as env "TRELLANE_WEBSITE=$TRELLANE_WEBSITE" "TRELLANE_PHP=$TRELLANE_PHP" su -s /bin/sh -c '"$0" "$@"' -- "$owner" "$@"
}`;

/** Ends where the folder's people have it lead to a neighbour's by a link of theirs. */
const NOT_LED_AWAY = `way=$PWD
while [ "$way" ]; do
  if [ -L "$way" ]; then
    case $(pwd -P)/ in "$(cd "\${way%/*}/" && pwd -P)"/*) ;; *)
      case $(stat -c %U "$way") in root | "$(id -un)" | "$(stat -c %U .)") ;; *) exit 1 ;; esac
    esac
  fi
  way=\${way%/*}
done`;

/** Runs a command so, and as the website does. It finds the WP-CLI of the login there. */
const within = (command: string) =>
  `as_owner sh -c ${quoted(`PATH=$PATH:\${0%/*}\n${AS_WEBSITE}\n${command}`)} "$(command -v wp || echo /bin/wp)"`;

/** No code that a shell or WP-CLI gives. */
export const NO_WP_CLI = 96;
/** Ends such a command with it where the login finds none. */
export const DEMAND_WP_CLI = `[ -x "$0" ] || exit ${NO_WP_CLI}`;

/** All of a command so. */
export const byOwner = (command: string) => `${NOT_LED_AWAY}
${AS_OWNER}
${within(command)}`;

/**
 * Lets a command "ask" WP-CLI for one line. A broken plugin or theme is left out, and so is what PHP says before the answer on
 * servers that show it to everybody.
 */
export const ASK = `${AS_OWNER}
ask() {
  answer=$(${within('wp "$@" --skip-plugins --skip-themes')} "$@") &&
    printf '%s\\n' "$answer" | tail -n 1
}`;
