import { readdir, readFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { Turn } from './behaviour.ts';
import { readPrompt } from './prompt.ts';

const MOST_NAMED = 8;
const LONGEST_QUOTE = 400;

interface Document {
  path: string;
  text: string;
}

/** A short, true answer out of the working folder: which website this is, and what its notes say on the question. */
export async function answerFromFolder(turn: Turn, message: string): Promise<string> {
  const documents = await documentsOf(turn.folder);
  const { website } = readPrompt(turn.prompt);
  const paragraphs = [
    `I am the stand-in for ${turn.tool}: no AI model is at work here, and I only read the folder I stand in.`,
    website &&
      `This conversation is about **${website.name}**${website.url && ` (${website.url})`}.`,
    fittingPassage(documents, message) ?? overview(documents),
    turn.earlier.length && `Before that you wrote: “${turn.earlier.at(-1)?.slice(0, 200)}”`,
    'Write `#help` to see what else I can do.',
  ];
  return paragraphs.filter(Boolean).join('\n\n');
}

async function documentsOf(folder: string): Promise<Document[]> {
  const roots = ['.trellane/context', '.'].map((name) => join(folder, name));
  const lists = await Promise.all(
    roots.map((root, index) =>
      readdir(root, { recursive: index === 0, withFileTypes: true }).catch(() => []),
    ),
  );
  const files = lists
    .flat()
    .filter((entry) => entry.isFile() && entry.name.endsWith('.md'))
    .map((entry) => join(entry.parentPath, entry.name));
  return Promise.all(
    files.map(async (file) => ({
      path: relative(folder, file),
      text: await readFile(file, 'utf8').catch(() => ''),
    })),
  );
}

function overview(documents: Document[]) {
  if (!documents.length) return 'The folder holds no notes yet.';
  const named = documents.slice(0, MOST_NAMED).map(({ path }) => `- ${path}`);
  const rest = documents.length - named.length;
  return [
    `Notes in this folder: ${documents.length}`,
    '',
    ...named,
    ...(rest > 0 ? [`- and ${rest} more`] : []),
  ].join('\n');
}

/** The paragraph of the notes that shares the most words with the question. */
function fittingPassage(documents: Document[], message: string) {
  const asked = new Set(message.toLowerCase().match(/[\p{L}\d]{5,}/gu));
  const found = documents
    .flatMap(({ path, text }) =>
      text.split(/\n\s*\n/).map((passage) => {
        const words = new Set(passage.toLowerCase().match(/[\p{L}\d]{5,}/gu));
        return { path, passage, shared: [...asked].filter((word) => words.has(word)).length };
      }),
    )
    .sort((one, other) => other.shared - one.shared)[0];
  if (!found?.shared) return undefined;
  const quote = found.passage.trim().slice(0, LONGEST_QUOTE).replaceAll('\n', '\n> ');
  return `On your question, ${found.path} says:\n\n> ${quote}`;
}
