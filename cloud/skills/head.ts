import { parseDocument } from 'yaml';
import type { SkillContent } from './content.ts';

// The instructions of a skill may begin with a head: YAML between two "---", which names and describes it.

// A longer one is text like any other: thousands of names would hold the service up for seconds.
const HEAD = /^---\r?\n(?:(.{0,20000}?)\r?\n)?---[ \t]*(?:\r?\n|$)/s;

/** What the head says, unless that is no YAML, and the text below it. */
export function readHead(instructions: string) {
  const written = HEAD.exec(instructions);
  const document = parseDocument(written?.[1] ?? '');
  const said = document.errors.length ? undefined : saidBy(document);
  const isValid = typeof said === 'object' && !Array.isArray(said);
  return {
    isThere: written !== null,
    document,
    said: isValid ? ((said ?? {}) as Record<string, unknown>) : undefined,
    text: instructions.slice(written?.[0].length ?? 0),
  };
}

/** A text such as "*new*" stands for another one there, and nobody can say for which. */
function saidBy(document: ReturnType<typeof parseDocument>): unknown {
  try {
    return document.toJS();
  } catch {
    return undefined;
  }
}

/** The instructions as they are when their head says so already; else with a head that does. */
export function withHead(instructions: string, fields: Readonly<Record<string, string>>): string {
  const { isThere, document, said, text } = readHead(instructions);
  const missing = Object.entries(fields).filter(([name, value]) => lineOf(said?.[name]) !== value);
  if (!missing.length) return instructions;
  for (const [name, value] of missing) document.set(name, value);
  return `---\n${document}---\n${isThere ? '' : '\n'}${text}`;
}

const descriptionIn = (instructions: string) => lineOf(readHead(instructions).said?.description);

const lineOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** A skill's description stands in its head, too. Whichever of the two was changed counts for both. */
export function withOneDescription(earlier: SkillContent, content: SkillContent): SkillContent {
  const { description, instructions } = content;
  const written = descriptionIn(instructions);
  if (!written || written === description) return content;
  if (description && description !== earlier.description)
    return { ...content, instructions: withHead(instructions, { description }) };
  return written === descriptionIn(earlier.instructions)
    ? content
    : { ...content, description: written };
}
