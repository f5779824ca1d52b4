import { randomUUID } from 'node:crypto';
import { mkdir, readFile, realpath } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { z } from 'zod';
import type {
  SetAsideFileRequest,
  SetAsideRequest,
  SetAsideText,
} from '../../../shared/bridge/index.ts';
import { readableText } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFile, exclusiveQueue, standingAt } from '../../base/files/index.ts';
import type { SetAsideEdits } from '../../repositories/context/index.ts';

const entry = z.object({
  id: z.uuid(),
  repository: z.string(),
  chatId: z.string().optional(),
  folder: z.string(),
  paths: z.array(z.string()),
  refusal: z.string().optional(),
  isSaved: z.boolean().optional(),
  byOthers: z.boolean().optional(),
  /** The person has seen it; it is kept so that the same refusal is not told twice. */
  dismissed: z.boolean().optional(),
});
type Entry = z.infer<typeof entry>;

/** Whose edits they are, and of which conversation's agent; of none where the person wrote them, or a program in a terminal. */
interface Writer {
  userId: string;
  chatId?: string;
}

/** Remembers for each person what was written on this computer and the cloud does not have, until they have seen it. */
export function createSetAside(options: {
  /** The person who is signed in. */
  user: () => string | undefined;
  /** A private folder of this person. */
  personalFolder: (userId: string) => string;
  /** Shows the whole list in the window. */
  publish: (texts: SetAsideText[]) => void;
  showInFolder: (file: string) => void;
}) {
  const { user, personalFolder, publish, showInFolder } = options;
  const inOrder = exclusiveQueue();
  const fileOf = (userId: string) => join(personalFolder(userId), 'set-aside.json');

  async function read(userId: string | undefined): Promise<Entry[]> {
    if (!userId) return [];
    const text = await readFile(fileOf(userId), 'utf8').catch(() => '');
    return z.array(entry).safeParse(parsedJson(text)).data ?? [];
  }

  const change = (userId: string, next: (entries: Entry[]) => Entry[]) =>
    inOrder(async () => {
      const entries = next(await read(userId));
      await mkdir(dirname(fileOf(userId)), { recursive: true, mode: 0o700 });
      await atomicFile(fileOf(userId), JSON.stringify(entries));
      if (userId === user()) publish(await shown(entries));
    });

  async function placeOf({ id, path }: SetAsideFileRequest): Promise<string> {
    const found = (await read(user())).find((one) => one.id === id && one.paths.includes(path));
    if (!found) throw gone();
    const file = join(found.folder, path);
    const [folder, real] = await Promise.all([realpath(found.folder), realpath(file)]).catch(() => {
      throw gone();
    });
    // A link that an agent has left could lead to any other file of the person.
    if (!real.startsWith(folder + sep)) throw gone();
    return real;
  }

  return {
    keep({ userId, chatId }: Writer, edits: SetAsideEdits) {
      // A website that a conversation works on besides has its folder under that conversation's id.
      const [conversation] = chatId?.split(':') ?? [];
      const next = { ...edits, ...(conversation && { chatId: conversation }) };
      change(userId, (entries) =>
        entries.some((known) => isToldAgain(known, next))
          ? entries
          : [...entries, { id: randomUUID(), ...next }],
      ).catch((error) => console.error('What was set aside could not be written down.', error));
    },

    async handle(request: SetAsideRequest): Promise<SetAsideText[]> {
      const userId = user();
      if (userId && request.action === 'dismiss')
        await change(userId, (entries) =>
          entries.flatMap((one) => {
            if (one.id !== request.id) return one;
            return one.refusal ? { ...one, dismissed: true } : [];
          }),
        );
      if (request.action === 'show') showInFolder(await placeOf(request));
      return shown(await read(userId));
    },

    file: async (request: SetAsideFileRequest): Promise<string | null> =>
      readableText(await readFile(await placeOf(request))) ?? null,
  };
}

const gone = () => new Error('This text is not on this computer any more.');

const isToldAgain = (known: Entry, next: Omit<Entry, 'id'>) =>
  next.refusal !== undefined &&
  known.refusal === next.refusal &&
  known.repository === next.repository &&
  known.chatId === next.chatId &&
  next.paths.every((path) => known.paths.includes(path));

async function shown(entries: readonly Entry[]): Promise<SetAsideText[]> {
  const present = await Promise.all(
    entries.map(async (one) => !one.dismissed && (await standingAt(one.folder)) !== undefined),
  );
  return entries
    .filter((_, index) => present[index])
    .map(({ id, repository, chatId, paths, refusal, isSaved, byOthers }) => ({
      id,
      repository,
      paths,
      ...(chatId && { chatId }),
      ...(refusal && { refusal }),
      ...(isSaved && { isSaved }),
      ...(byOthers && { byOthers }),
    }));
}
