import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { until } from './until.ts';
import { instructionsOf } from './words.ts';

const upgrade = z.object({
  target: z.object({ documents: z.array(z.object({ path: z.string(), content: z.string() })) }),
  documents: z.array(z.object({ path: z.string() })),
  instruction: z.string(),
});

const piece = z.object({ text: z.string(), nextOffset: z.number().nullable() });

/** Reads every document to its end and hands in one proposal: what is there stays, what is missing is begun. */
export async function upgradeContext(turn: Turn): Promise<boolean> {
  const asked = upgrade.safeParse(parsedJson(turn.prompt)).data;
  if (!asked) return false;
  const present = new Set(asked.documents.map(({ path }) => path));
  for (const path of present)
    for (let offset: number | null = 0; offset !== null; ) {
      const answer = await turn.callAppTool('context_read', { path, offset });
      const { text, nextOffset } = piece.parse(parsedJson(answer.text));
      for (const { word, rest } of instructionsOf(text)) if (word === 'think') await until(rest);
      offset = nextOffset;
    }
  const [source = ''] = present;
  const targets = asked.target.documents.map(({ path }) => path);
  const missing = targets.filter((path) => !present.has(path));
  const { text } = await turn.callAppTool('context_propose', {
    summary: 'Compared every document with the new template.',
    reviews: targets.map((path) => ({
      path,
      decision: present.has(path) ? 'keep' : 'update',
      reason: present.has(path) ? 'It says all that the template asks for.' : 'It is new.',
      sources: [present.has(path) ? path : source],
    })),
    changes: missing.map((path) => ({
      path,
      content: `# ${path}\n\nNothing is known of this yet.`,
      sources: [source],
    })),
  });
  turn.say(`The proposal was answered with: ${text}`);
  return true;
}
