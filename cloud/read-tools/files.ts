import { z } from 'zod';
import { isSafeSourcePath } from '../../shared/cloud/index.ts';
import { OWN_WEBSITE } from '../../shared/server-lists.ts';
import { byOwner, quoted } from '../website-server/index.ts';
import { withoutCertainSecrets } from './secrets.ts';
import { isText, LONGEST_TEXT, NO_TEXT, onServer, tool } from './tool.ts';

/** Below the website's folder. Lists of folders name them with a slash at their end. */
const path = z
  .string()
  .transform((given) => given.replace(/\/$/, ''))
  .refine(
    isSafeSourcePath,
    'Name a visible file or folder of the website, relative to its folder, without configuration or secrets.',
  );

export const websiteFiles = tool({
  description: 'What lies in one folder of the website; its own folder without a path.',
  input: z.strictObject({ path: path.optional() }),
  read: (place, { path }) => onServer(place, within(path ?? '.', 'ls -lAp -- "$target"')),
});

/** Of a long file it shows both ends: a log has its latest lines last. */
const BOTH_ENDS = `[ -f "$target" ] || { echo 'There is no such file.' >&2; exit 1; }
left=$(($(wc -c <"$target") - ${LONGEST_TEXT}))
if [ "$left" -le 0 ]; then cat -- "$target"; exit; fi
head -c ${LONGEST_TEXT / 2} -- "$target"
printf '\\n\\n[%s bytes are left out here. website_file_search finds lines in them.]\\n\\n' "$left"
tail -c ${LONGEST_TEXT / 2} -- "$target"`;

export const websiteFileRead = tool({
  description: 'The text of one file of the website.',
  input: z.strictObject({ path }),
  async read(place, { path }) {
    const answer = await onServer(place, within(path, BOTH_ENDS), LONGEST_TEXT + 1000);
    return isText(answer.stdout)
      ? withoutItsSecrets(answer)
      : { ...answer, ...NO_TEXT, stdout: '' };
  },
});

export const websiteFileSearch = tool({
  description:
    'Lines of files that hold a text, below a folder or in all contents of the website but its uploads.',
  input: z.strictObject({ query: z.string().min(1).max(200), path: path.optional() }),
  async read(place, { query, path }) {
    const search = `others=$(other_websites)
at=.\${target#"$root"}
lines() {
  find_own "$at" \\( -name '.?*' -o -name uploads ! -path "$at" -o -name 'wp-config*' \\) -prune -o \
"$@" -type f ! -iname 'credentials*' ! -iname 'secret*' \
-exec grep -nIHF -m 5 -e ${quoted(query)} -- {} +
}
# Translations repeat each text of the code, many times over.
{ lines ! -path '*/languages/*'; lines -path '*/languages/*'; } | cut -c1-400 | sed '201{s/.*/And more: search folder by folder./;q;}'`;
    return withoutItsSecrets(await onServer(place, within(path, search)));
  },
});

const withoutItsSecrets = <Answer extends { stdout: string }>(answer: Answer) => ({
  ...answer,
  stdout: withoutCertainSecrets(answer.stdout),
});

/**
 * Runs a command on `$target`, once that is seen to lie in the website's folder, links followed, and in no other's there.
 * Without a path that is where the website has its contents.
 */
const within = (path: string | undefined, command: string) =>
  byOwner(`${OWN_WEBSITE}
root=$(pwd -P); target=$(readlink -f -- ${path ? quoted(path) : '"$(own_contents)"'}) || exit 1
case "$target/" in "$root"/*) ;; *) echo "This lies outside the website’s folder." >&2; exit 1;; esac
case "\${target#"$root"}" in */wp-config.php|*/.*) echo 'This may hold secrets.' >&2; exit 1;; esac
if in_another "$target"; then echo 'This belongs to another website.' >&2; exit 1; fi
${command}`);
