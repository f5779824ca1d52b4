import { z } from 'zod';
import { readableText } from '../../shared/cloud/index.ts';
import { parsedJson } from '../../shared/parsed.ts';
import { OWN_WEBSITE } from '../../shared/server-lists.ts';
import { branchesOf, type Repository, sourceOfWebsite } from '../github/index.ts';
import type { Services } from '../http/route.ts';
import { byOwner, quoted, serverOf } from '../website-server/index.ts';
import { type Artifact, artifactAt, pathsOf, textsOf } from './artifact.ts';
import { filesOf } from './branches/index.ts';
import { type Difference, differenceOf, holds } from './difference.ts';
import type { Task } from './tasks.ts';

/** By so many more files the folder of the repository is known again among others. */
const MOST_OTHERS = 40;
const MOST_BYTES = 4 * 1024 * 1024;

/**
 * Tells by Git's ids what stands in each folder that the repository may belong to, each after its real place. Hosts may have
 * written the files with other line ends.
 */
const LOOK = `
function id($text) { return sha1("blob " . strlen($text) . "\\0" . $text); }
$folders = array(".");
foreach (is_dir($argv[2]) ? array($argv[2]) : glob("*/wp-content") as $contents)
  $folders = array_merge($folders, array($contents, "$contents/mu-plugins"),
    glob("$contents/themes/*") ?: array(), glob("$contents/plugins/*") ?: array());
echo "\\t[\\n";
foreach ($folders as $folder)
  foreach (json_decode(base64_decode($argv[1])) as $path) {
    $place = realpath("$folder/$path");
    if (is_file($place) && strpos($place, "\\n") === false) {
      $text = file_get_contents($place);
      $ids = array(id($text), id(str_replace("\\r\\n", "\\n", $text)));
      echo dirname($place), "\\t", json_encode(array($folder, $path, $ids)), ",\\n";
    }
  }
// Without this an answer that was cut off would pass for a whole one.
echo "\\t", json_encode(array("", "", array())), "]\\n";`;
/** Whoever names another website's files in the repository may not read them. */
const THERE = `"$(own_contents)" | while IFS= read -r file; do
  in_another "\${file%\t*}" || printf '%s\\n' "\${file##*\t}"
done`;
const looked = z.array(z.tuple([z.string(), z.string(), z.array(z.string())]));

const READ = `
$found = array();
foreach (json_decode(base64_decode($argv[1])) as $path)
  $found[$path] = base64_encode(file_get_contents($path));
echo json_encode((object) $found);`;
const contents = z.record(z.string(), z.string());

/** A file that an Action brings to its website, as it stands there. */
export interface WebsiteFile {
  path: string;
  /** Git's, of exactly this content. Nothing where there is no such file. */
  id?: string;
  /** Nothing where it is no text. */
  content?: string | undefined;
  /** No version of the repository is like it. */
  isForeign: boolean;
  /** Whether it has what the Action changes in it. Nothing where the Action changes nothing in it. */
  hasChange?: boolean;
}

/** The commits by which an Action has changed its files, also those that were taken back since. */
export const commitsOf = ({ delivery, open_changes }: Pick<Task, 'delivery' | 'open_changes'>) =>
  delivery?.changes ?? open_changes ?? [];

/** None where the website has nothing of the repository. Nothing where its server does not tell in so many milliseconds. */
export async function filesOnWebsite(
  services: Services,
  { task, siteId, limit }: { task: Task; siteId: string; limit: number },
): Promise<WebsiteFile[] | undefined> {
  const bound = await sourceOfWebsite(services, task.site_id);
  const server = await serverOf(services, siteId);
  const artifact = bound && (task.delivery?.artifact ?? (await formerlyMade(bound, task)));
  if (!artifact || artifact.repository !== bound.name) return [];
  if (!server) return;
  const { repository, branch } = bound;
  const { staging } = await branchesOf(services.database, task.site_id);
  const heads = [
    await repository.headOf(branch, 'history'),
    await repository.headOf(staging, 'history'),
  ].filter((head) => head !== undefined);
  const paths = pathsOf({ artifact });
  const asked = [...new Set([...paths, ...(await others(repository, heads))])];
  const known = await repository.versionsIn({ of: heads, paths: asked });
  const knownId = (path: string, ids: readonly string[]) =>
    ids.find((id) => known[path]?.includes(id));

  const signal = AbortSignal.timeout(limit);
  async function tell(script: string, about: readonly string[], rest = '') {
    const argument = quoted(Buffer.from(JSON.stringify(about)).toString('base64'));
    const command = `${OWN_WEBSITE}\nphp -r ${quoted(script)} -- ${argument} ${rest}`;
    const order = { command: byOwner(command), signal, mostBytes: MOST_BYTES };
    const answer = server && (await services.servers.run(server, order).catch(() => undefined));
    return parsedJson(answer?.stdout ?? '');
  }
  const told = looked.safeParse(await tell(LOOK, asked, THERE)).data;
  if (!told) return;
  const found = new Map<string, Map<string, string[]>>();
  for (const [folder, path, ids] of told)
    found.set(folder, (found.get(folder) ?? new Map()).set(path, ids));
  const likeness = ([, files]: [string, Map<string, string[]>]) =>
    [...files].filter(([path, ids]) => knownId(path, ids)).length;
  const [place] = [...found].sort((one, other) => likeness(other) - likeness(one));
  if (!place || !likeness(place)) return [];
  const [folder, files] = place;
  const ids = Object.fromEntries(files);

  const foreign = paths.filter((path) => ids[path] && !knownId(path, ids[path]));
  const inFolder = (path: string) => `${folder}/${path}`;
  const read = foreign.length ? await tell(READ, foreign.map(inFolder)) : {};
  const texts = contents.safeParse(read).data ?? {};
  const changes = await changesOf(repository, commitsOf(task), paths);
  return Promise.all(
    paths.map(async (path): Promise<WebsiteFile> => {
      const [id] = ids[path] ?? [];
      const sha = knownId(path, ids[path] ?? []);
      const own = texts[inFolder(path)];
      const [data = own === undefined ? undefined : Buffer.from(own, 'base64')] = sha
        ? await repository.contentsOf([{ path, sha, size: 0, mode: '' }])
        : [];
      const content = data && readableText(data);
      const change = changes.get(path);
      const wanted = artifact.files.find((file) => file.path === path)?.content;
      const isThere = (change: Difference) =>
        wanted === undefined ? !id : content !== undefined && holds(content, wanted, change);
      return {
        path,
        ...(id && { id, content }),
        isForeign: foreign.includes(path),
        ...(change && { hasChange: isThere(change) }),
      };
    }),
  );
}

/** Where it has begun anew on another route, its branches may still hold what it had made before. */
async function formerlyMade(
  source: { name: string; repository: Repository },
  task: Task,
): Promise<Artifact | undefined> {
  const commits = commitsOf(task);
  const paths = await filesOf(source.repository, commits);
  const last = commits.at(-1);
  return last && paths.length ? artifactAt(source, last.to, new Set(paths)) : undefined;
}

async function others(repository: Repository, [head]: readonly string[]) {
  const files = head ? await repository.filesAt(head) : [];
  return files.slice(0, MOST_OTHERS).map(({ path }) => path);
}

/** What an Action has changed in its files, in all of its commits. */
async function changesOf(
  repository: Repository,
  commits: ReturnType<typeof commitsOf>,
  paths: readonly string[],
): Promise<Map<string, Difference>> {
  const all = new Map<string, Difference>();
  const textsAt = async (commit: string) => {
    const files = (await repository.filesAt(commit)).filter(({ path }) => paths.includes(path));
    return new Map((await textsOf(repository, files)).map(({ path, content }) => [path, content]));
  };
  for (const { from, to } of commits) {
    const [before, after] = [await textsAt(from), await textsAt(to)];
    for (const path of paths) {
      if (before.get(path) === after.get(path)) continue;
      const { added, removed } = differenceOf(before.get(path) ?? '', after.get(path) ?? '');
      const earlier = all.get(path) ?? { added: [], removed: [] };
      all.set(path, {
        added: [...earlier.added, ...added],
        removed: [...earlier.removed, ...removed],
      });
    }
  }
  return all;
}
