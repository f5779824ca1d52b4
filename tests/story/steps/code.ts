import { sourceOfWebsite } from '../../../cloud/github/index.ts';
import type { Work, World } from '../world.ts';

/** All Actions that are about code change these three, as one change. People change the first by hand, too. */
export const SOURCE_FILES = ['style.css', 'functions.php', 'templates/index.html'] as const;
export const [SOURCE_FILE] = SOURCE_FILES;

/** With one line of this work, wherever that belongs: others change the same file. */
export function withLine(content: string, { id, title }: Pick<Work['task'], 'id' | 'title'>) {
  const lines = content.split('\n').filter((line) => !line.includes(id));
  const place = Number(/\d+/.exec(title)?.[0] ?? 0) % lines.length;
  return lines.toSpliced(place, 0, `/* ${id}: ${title} */`).join('\n');
}

/** Those files as a branch holds them now, by their paths, and all of it in one text. */
export async function readSource({ cloud }: World, siteId: string, branch?: string) {
  const source = await sourceOfWebsite(cloud, siteId);
  const head = await source?.repository.headOf(branch ?? source.branch, 'now');
  const known = head ? await source?.repository.filesAt(head) : [];
  const own = known?.filter(({ path }) => SOURCE_FILES.some((one) => one === path)) ?? [];
  const contents = (await source?.repository.contentsOf(own)) ?? [];
  const files = new Map(own.map(({ path }, at) => [path, String(contents[at])]));
  return { head, files, content: [...files.values()].join('\n') };
}

/** The same as a website has them. */
export function codeOn({ places }: World, url: string) {
  const files = new Map(SOURCE_FILES.map((path) => [path, places.codeOn(url, path)]));
  return { files, content: [...files.values()].join('\n') };
}
