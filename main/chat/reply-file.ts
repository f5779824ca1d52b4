import { randomUUID } from 'node:crypto';
import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { z } from 'zod';
import type { NewMessage } from '../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../shared/parsed.ts';
import {
  RESPONSE_ENDING,
  type ToolActivityStep,
  WAITING_FOR_COMMAND,
} from '../../shared/runs/index.ts';
import { numberOnDisk } from '../base/files/index.ts';
import type { GeneratedImage } from './reporter.ts';

export const INTERRUPTED =
  'This response was interrupted. Existing changes may remain; continue here to inspect them before resuming.';
const NO_TEXT = 'The response ended after website tool activity. See the recorded steps.';

/** A reply that has said nothing says why, where it did not end by itself. */
export const replyContent = (text: string, images: readonly unknown[], reason = NO_TEXT) =>
  text || (images.length ? 'Generated image.' : reason);

const begun = z.object({
  orgId: z.string(),
  chatId: z.string(),
  replyId: z.string(),
  provider: z.string(),
  model: z.string(),
  /** The person's message. */
  answers: z.string().optional(),
});
export type BegunReply = z.infer<typeof begun>;
const placed = begun.extend({ folder: z.string().optional() });

type Entry =
  /** So many characters of the text stay, and these follow. */
  | { stay: number; text: string }
  | { step: ToolActivityStep }
  | { image: GeneratedImage }
  /** The whole reply, as it ended, and when: finer than by milliseconds, in which two may end. */
  | { message: NewMessage; endedAt: number };

export type ReplyFile = ReturnType<typeof createReplyFile>;

/**
 * Writes a reply down while it comes, an entry a line: a power cut or a killed app can cost a part of the last line,
 * and nothing else. Where the disk takes nothing, the reply goes on without.
 */
export function createReplyFile(file: string, reply: BegunReply) {
  let text = '';
  let descriptor: number | undefined;
  function attempt(work: () => void) {
    try {
      work();
    } catch (error) {
      console.error('A reply cannot be kept on this computer.', error);
      close();
    }
  }
  function close() {
    if (descriptor !== undefined) closeSync(descriptor);
    descriptor = undefined;
  }
  const write = (entry: Entry | z.infer<typeof placed>) =>
    attempt(() => {
      if (descriptor !== undefined) writeSync(descriptor, `${JSON.stringify(entry)}\n`);
    });

  attempt(() => {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    descriptor = openSync(file, 'ax', 0o600);
  });
  attempt(() => write({ ...reply, folder: numberOnDisk(dirname(file)) }));
  return {
    text(whole: string) {
      const stay = whole.startsWith(text) ? text.length : 0;
      if (whole !== text) write({ stay, text: whole.slice(stay) });
      text = whole;
    },
    step: (step: ToolActivityStep) => write({ step: withoutCommand(step) }),
    image: (image: GeneratedImage) => write({ image }),
    /** Answers whether the whole reply lies on the disk. */
    end(message: NewMessage): boolean {
      write({ message, endedAt: performance.timeOrigin + performance.now() });
      const isWritten = descriptor !== undefined;
      close();
      return isWritten;
    },
    close,
  };
}

/** A command may hold a password, so it is only shown. */
const withoutCommand = (step: ToolActivityStep): ToolActivityStep =>
  step.name === WAITING_FOR_COMMAND
    ? { ...step, progress: { kind: 'working', message: WAITING_FOR_COMMAND } }
    : step;

/** The reply in a file, as the cloud shall have it; nothing when the file holds none. */
export async function readReplyFile(file: string) {
  const [first, ...entries] = (await readFile(file, 'utf8')).split('\n').map(parsedJson);
  const known = placed.safeParse(first).data;
  if (!known) return undefined;
  const { folder, ...reply } = known;
  let text = '';
  const steps = new Map<string, ToolActivityStep>();
  const images: GeneratedImage[] = [];
  for (const entry of entries.filter(isObject) as unknown as Entry[]) {
    if ('message' in entry) return { ...reply, ...entry, interrupted: false };
    if ('text' in entry) text = text.slice(0, entry.stay) + entry.text;
    if ('step' in entry) steps.set(entry.step.id, entry.step);
    if ('image' in entry) images.push(entry.image);
  }
  // In a copy of the profile it is another computer's, which may still be writing it.
  if (folder !== undefined && folder !== numberOnDisk(dirname(file))) return undefined;
  return {
    ...reply,
    interrupted: true,
    endedAt: Number.MAX_SAFE_INTEGER,
    message: interrupted(reply, text, [...steps.values()], images),
  };
}

/** The app ended in the middle of the reply, and with it every step. */
const interrupted = (
  { replyId, provider, model, answers }: BegunReply,
  text: string,
  steps: ToolActivityStep[],
  images: GeneratedImage[],
): NewMessage => ({
  id: replyId,
  role: 'assistant',
  content: replyContent(text, images, INTERRUPTED),
  provider,
  model,
  images,
  status: 'canceled',
  ...(answers && { answers }),
  toolActivity: [
    ...steps.map((step) =>
      step.state === 'running' ? { ...step, state: 'failed' as const } : step,
    ),
    {
      id: randomUUID(),
      name: RESPONSE_ENDING,
      state: 'complete',
      progress: { kind: 'finding', message: INTERRUPTED },
    },
  ],
});
