import { sourceOfWebsite } from '../../../cloud/github/index.ts';
import type { Work, World } from '../world.ts';

/** All Actions that are about code change this one. */
export const SOURCE_FILE = 'style.css';

/** With one line of this work, wherever that belongs: others change the same file. */
export function withLine(content: string, { id, title }: Pick<Work['task'], 'id' | 'title'>) {
  const lines = content.split('\n').filter((line) => !line.includes(id));
  const place = Number(/\d+/.exec(title)?.[0] ?? 0) % lines.length;
  return lines.toSpliced(place, 0, `/* ${id}: ${title} */`).join('\n');
}

/** That file as a branch holds it now. */
export async function readSource({ cloud }: World, siteId: string, branch?: string) {
  const source = await sourceOfWebsite(cloud, siteId);
  const head = await source?.repository.headOf(branch ?? source.branch, 'now');
  const files = head ? await source?.repository.filesAt(head) : [];
  const file = files?.filter(({ path }) => path === SOURCE_FILE) ?? [];
  const [content] = (await source?.repository.contentsOf(file)) ?? [];
  return { head, content: String(content ?? '') };
}
