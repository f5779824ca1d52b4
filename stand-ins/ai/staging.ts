import { randomUUID } from 'node:crypto';
import { parsedJson } from '../../shared/parsed.ts';
import { OWN_WEBSITE } from '../../shared/server-lists.ts';
import type { Turn } from './behaviour.ts';
import { onServer } from './on-server.ts';
import { readPrompt } from './prompt.ts';

interface Live {
  id: string;
  name: string;
  url: string;
}

/** Copies a live website into a folder of its own beside it, and answers the new one’s id, or why there is none. */
export async function makeStaging(
  turn: Turn,
  { id, name, url }: Live,
): Promise<{ id: string } | { problem: string }> {
  const ask = async <Answer>(tool: string, fields: object) => {
    const { text } = await turn.callAppTool(tool, fields);
    return (parsedJson(text) ?? { error: text }) as Answer & { error?: string };
  };
  const host = `staging.${new URL(url).hostname.replace(/^www\./, '')}`;
  const output = (await onServer(turn, copyTo(host))) ?? 'You refused the copy.';
  const sitePath = output.trim().split('\n').at(-1) ?? '';
  if (!sitePath.startsWith('/')) return { problem: output.trim() };

  const { workspaceId } = readPrompt(turn.prompt);
  const { sites = [] } = await ask<{ sites?: { id: string; hosting_id: string }[] }>(
    'trellane_inventory',
    { workspaceId },
  );
  const hostingId = sites.find((site) => site.id === id)?.hosting_id;
  const staging = { name: `${name} staging`, url: `https://${host}`, sitePath, stagingOf: id };
  const { result, error } = await ask<{ result?: { id: string } }>('trellane_app_operation', {
    workspaceId,
    requestId: randomUUID(),
    operation: 'site.create',
    data: { hostingId, ...staging },
  });
  if (!result) return { problem: error ?? 'The staging website could not be added.' };
  turn.say(`I made ${staging.url} in ${sitePath}. Its name still has to lead to the server.\n`);
  return { id: result.id };
}

/**
 * For the small websites of the example, whose content lies in a file beside them. A database would need the rights to
 * make another one.
 */
const copyTo = (host: string) => `set -e
${OWN_WEBSITE}
data=../site-data.json; new="$HOME/${host}"; live=$(pwd -P)
[ -f "$data" ] || { echo 'A second database is needed for a staging website, and this stand-in makes none.'; exit 0; }
if [ ! -d "$new" ]; then
  rm -rf "$new.new"; mkdir "$new.new"
  cp -R "$live" "$new.new/public_html"; cp "$data" "$new.new/"
  other_websites | while IFS= read -r place; do rm -r "$new.new/public_html/$place"; done
  sed "s/\\('DB_NAME', '\\)/\\1staging_/" wp-config.php > "$new.new/public_html/wp-config.php"
  mv "$new.new" "$new"
fi
cd "$new/public_html"
for name in home siteurl; do wp option update $name https://${host} > /dev/null; done
pwd -P`;
