import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';
import { branchesOf, type Repository, sourceOfWebsite } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { quoted, serverOf } from '../website-server/index.ts';
import { pathsOf } from './artifact.ts';
import type { Attempt } from './attempts.ts';
import type { Task } from './tasks.ts';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
/** By so many more files the folder of the repository is known again among others. */
const MOST_OTHERS = 40;

/**
 * Tells by Git's ids what stands in each folder that the repository may belong to. Hosts may have written the files with
 * other line ends.
 */
const LOOK = `
function id($text) { return sha1("blob " . strlen($text) . "\\0" . $text); }
$folders = array_merge(array(".", "wp-content", "wp-content/mu-plugins"),
  glob("wp-content/themes/*") ?: array(), glob("wp-content/plugins/*") ?: array());
$found = array();
foreach ($folders as $folder)
  foreach (json_decode(base64_decode($argv[1])) as $path)
    if (is_file("$folder/$path")) {
      $text = file_get_contents("$folder/$path");
      $found[$folder][$path] = array(id($text), id(str_replace("\\r\\n", "\\n", $text)));
    }
echo json_encode((object) $found);`;
const folders = z.record(z.string(), z.record(z.string(), z.array(z.string())));

/**
 * Refuses to replace a file that somebody has changed on the website itself: no version of the repository is like it.
 * Whoever has read so and tries again wants it replaced.
 */
export async function demandNoForeignEdits(services: Services, attempt: Attempt, task: Task) {
  const { delivery } = task;
  if (attempt.phase !== 'execute' || !delivery?.artifact) return;
  const bound = await sourceOfWebsite(services, task.site_id);
  const server = await serverOf(services, attempt.site_id);
  if (!server || bound?.name !== delivery.artifact.repository) return;
  const { repository, branch } = bound;
  const { staging } = await branchesOf(services.database, task.site_id);
  const heads = [
    await repository.headOf(branch, 'history'),
    await repository.headOf(staging, 'history'),
  ].filter((head) => head !== undefined);
  const paths = pathsOf(delivery);
  const asked = [...new Set([...paths, ...(await others(repository, heads))])];
  const known = await repository.versionsIn({ of: heads, paths: asked });
  const isKnown = (path: string, ids: readonly string[]) =>
    ids.some((id) => known[path]?.includes(id));

  const argument = quoted(Buffer.from(JSON.stringify(asked)).toString('base64'));
  const command = `${quoted(server.php || 'php')} -r ${quoted(LOOK)} -- ${argument}`;
  const answer = await services.servers
    .run(server, { command, limit: LIMIT })
    .catch(() => undefined);
  const found = Object.values(folders.safeParse(parsedJson(answer?.stdout ?? '')).data ?? {});
  const likeness = (files: Record<string, string[]>) =>
    Object.entries(files).filter(([path, ids]) => isKnown(path, ids)).length;
  const [place] = found.sort((one, other) => likeness(other) - likeness(one));
  if (!place || !likeness(place)) return;
  const foreign = Object.entries(place).filter(
    ([path, ids]) => paths.includes(path) && !isKnown(path, ids),
  );
  const ids = foreign.map(([, [id = '']]) => id);
  if (ids.every((id) => delivery.replaces?.includes(id))) return;
  await services.database
    .updateTable('tasks')
    .set({ delivery: JSON.stringify({ ...delivery, replaces: ids }) })
    .where('id', '=', task.id)
    .execute();
  throw new Refusal(
    409,
    `Somebody has changed ${foreign.map(([path]) => path).join(', ')} on the website itself. Bring that to the repository first if it shall stay: another try replaces it.`,
  );
}

async function others(repository: Repository, [head]: readonly string[]) {
  const files = head ? await repository.filesAt(head) : [];
  return files.slice(0, MOST_OTHERS).map(({ path }) => path);
}
