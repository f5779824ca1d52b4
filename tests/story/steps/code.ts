import { sourceOfWebsite } from '../../../cloud/github/index.ts';
import { isAnswer, Refusal } from '../../../cloud/http/refusal.ts';
import type { Work, World } from '../world.ts';

/** Actions that are about code change these three, as one change, or only the first. People change that by hand, too. */
export const SOURCE_FILES = ['style.css', 'functions.php', 'templates/index.html'] as const;
export const [SOURCE_FILE, FUNCTIONS] = SOURCE_FILES;

type Change = Pick<Work['task'], 'id' | 'title'> & { attempt?: string };
const numberIn = (title: string) => Number(/\d+/.exec(title)?.[0] ?? 0);

/** Those of them that an Action changes. */
export const filesOf = ({ title }: Pick<Change, 'title'>): readonly string[] =>
  numberIn(title) % 3 ? SOURCE_FILES : [SOURCE_FILE];

/** The file that it brings besides, which its line in the functions requires. */
export const partOf = ({ id }: Pick<Change, 'id'>) => `parts/${id}.php`;
export const requiredBy = (functions: string) => functions.match(/parts\/\S+\.php/g) ?? [];

/**
 * With one line of this work, wherever that belongs: others change the same file. Whoever does it once more writes it anew.
 */
export function withLine(content: string, { id, title, attempt }: Change, path = '') {
  const lines = content.split('\n').filter((line) => !line.includes(id));
  const requires = path === FUNCTIONS ? ` requires ${partOf({ id })}` : '';
  const line = `/* ${id}: ${title}${requires}${attempt ? `, ${attempt}` : ''} */`;
  return lines.toSpliced(numberIn(title) % lines.length, 0, line).join('\n');
}

/**
 * What people have changed on a website itself stays there, with all else of what was declined since. Such a file gets
 * nothing either of declined work that its branch keeps.
 */
export const BY_HAND = 'On the website itself';
export const staysByHand = (
  { files }: ReturnType<typeof codeOn>,
  action: Change & { status: string },
) =>
  [...files].some(
    ([path, content]) =>
      content.includes(BY_HAND) &&
      (content.includes(action.id) ||
        (action.status === 'declined' && filesOf(action).includes(path))),
  );

/** A busy computer's GitHub takes longer than anybody would wait for the real one. */
const TRIES = 10;

/** Those files as a branch holds them now, by their paths, and all of it in one text. */
export async function readSource(world: World, siteId: string, branch?: string) {
  for (let tries = 1; ; tries++)
    try {
      return await readNow(world, siteId, branch);
    } catch (error) {
      const isSlow = error instanceof Refusal && !isAnswer(error) && !world.isAnyAway();
      if (!isSlow || tries === TRIES) throw error;
    }
}

async function readNow({ cloud }: World, siteId: string, branch?: string) {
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
