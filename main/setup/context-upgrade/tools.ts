/*
 * Gives the agent two tools for an upgrade, one to read documents in pieces and one to hand in a
 * proposal, and enforces what a proposal must satisfy. Reading moves a mark per document, and
 * proposing consults these marks, so reading has to come first. A proposal that breaks a rule gets
 * an answer explaining why and may be sent again; the first that passes is kept in memory and
 * closes the tool. The caller collects it through proposal() and does the saving itself.
 */
import { z } from 'zod';
import type { AnswerOf, contextTemplateRequests } from '../../../shared/cloud/index.ts';
import type { ToolGroup } from '../../ai/tool-group/index.ts';

export type UpgradePlan = AnswerOf<typeof contextTemplateRequests.plan>;

/**
 * Counted in string length units. A document of 40,000 comes in pieces of 16,000, 16,000 and
 * 8,000.
 */
const LONGEST_PIECE = 16_000;
/**
 * Limits the content of a single change in the schema, and in refused() the whole document after
 * the addition.
 */
const LONGEST_DOCUMENT = 100_000;

const sources = z.array(z.string()).min(1).max(100);
/**
 * The bounds and the trimming live here and not in the JSON schema shown to the agent, so input
 * that fits that schema can still be refused. The parsed, trimmed values are the ones kept.
 */
const proposal = z.strictObject({
  summary: z.string().trim().min(1).max(1000),
  reviews: z
    .array(
      z.strictObject({
        path: z.string(),
        decision: z.enum(['keep', 'update']),
        reason: z.string().trim().min(1).max(2000),
        sources,
      }),
    )
    .max(80),
  changes: z
    .array(
      z.strictObject({
        path: z.string(),
        content: z.string().trim().min(1).max(LONGEST_DOCUMENT),
        sources,
      }),
    )
    .max(80),
});
export type UpgradeProposal = z.infer<typeof proposal>;

const text = { type: 'string' } as const;
/**
 * Makes every property required and forbids others, to match z.strictObject on the receiving side.
 */
const strict = (properties: object) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
});
const list = (items: object) => ({ type: 'array', items });

/**
 * The names must equal those compared in call(), and the shapes must follow readInput and the
 * proposal schema; nothing here ties them together.
 */
const DEFINITIONS: ToolGroup['definitions'] = [
  {
    name: 'context_read',
    description:
      'Read this website document completely. Start offset 0 and follow nextOffset until null before citing it.',
    inputSchema: strict({ path: text, offset: { type: 'integer', minimum: 0 } }),
  },
  {
    name: 'context_propose',
    description:
      'Submit one verified context upgrade proposal. Existing paths receive additions; their original text is preserved. New paths receive the supplied complete document. Cite fully read source paths.',
    inputSchema: strict({
      summary: text,
      reviews: list(
        strict({
          path: text,
          decision: { type: 'string', enum: ['keep', 'update'] },
          reason: text,
          sources: list(text),
        }),
      ),
      changes: list(strict({ path: text, content: text, sources: list(text) })),
    }),
  },
];

const readInput = z.strictObject({ path: z.string(), offset: z.int().min(0) });

/** Lets the agent read the documents and hand in one proposal, which is saved only after its turn. */
export function upgradeTools(plan: UpgradePlan, signal: AbortSignal) {
  const documents = new Map(plan.documents.map((document) => [document.path, document.content]));
  const targets = plan.target.documents.map(({ path }) => path);
  /** How far each document was read in its order. */
  const marks = new Map<string, number>();
  let prepared: UpgradeProposal | undefined;

  // Malformed arguments throw in parse, while an unknown path or an offset beyond the end gets an
  // answer listing the valid paths. An offset equal to the length is allowed and yields an empty
  // piece.
  function read(sent: unknown) {
    const { path, offset } = readInput.parse(sent);
    const content = documents.get(path);
    if (content === undefined || offset > content.length)
      return {
        error: 'Unknown document or offset. Read only listed existing paths.',
        paths: [...documents.keys()],
      };
    const piece = content.slice(offset, offset + LONGEST_PIECE);
    const end = offset + piece.length;
    // The mark moves only when the piece begins exactly where it stands: 0, then 16,000, 32,000
    // and 40,000. Skipping ahead returns text without counting, and reading a piece again does not
    // set the mark back.
    if (offset === (marks.get(path) ?? 0)) marks.set(path, end);
    return { path, text: piece, nextOffset: end === content.length ? null : end };
  }
  // An unknown path compares with undefined and is never read. An empty document counts as read
  // from the start, since its mark and its length are both 0.
  const isRead = (path: string) => (marks.get(path) ?? 0) === documents.get(path)?.length;

  function propose(sent: unknown) {
    if (prepared) throw new Error('A proposal is already submitted.');
    const parsed = proposal.safeParse(sent);
    // Answers with the place and code of each issue, for example changes.0.content when the first
    // change has no content, so the agent can correct it.
    if (!parsed.success)
      return {
        error: 'Invalid proposal fields. Use the tool schema. Nothing was saved.',
        fields: parsed.error.issues.map(({ path, code }) => ({ path: path.join('.'), code })),
      };
    const refusal = refused(parsed.data);
    if (refusal) return refusal;
    prepared = parsed.data;
    return {
      prepared: true,
      saved: false,
      instruction:
        'The proposal is prepared. Finish the turn; the harness will validate and save it.',
    };
  }

  // Returns the first broken rule, or undefined when all hold. The order decides which message the
  // agent sees.
  function refused({ reviews, changes }: UpgradeProposal) {
    const known = (path: string) => targets.includes(path) || documents.has(path);
    if (!changes.every(({ path }) => known(path)))
      return {
        error:
          'Changes may address only target context documents or existing context paths. Skills are managed by the harness. Nothing was saved.',
        targetPaths: targets,
      };
    const named = [...changes, ...reviews];
    // Includes the changed or reviewed documents themselves, not just the cited sources. A target
    // that does not exist yet is left out as a path, but citing it as a source is refused below.
    const needed = [
      ...named.flatMap((one) => one.sources),
      ...named.map(({ path }) => path).filter((path) => documents.has(path)),
    ];
    const unread = needed.find((path) => !documents.has(path) || !isRead(path));
    if (unread !== undefined)
      return {
        error:
          'Read the complete source and existing document before proposing changes. Nothing was saved.',
        path: unread,
      };
    // The three tests together demand exactly the set of targets. With two targets, reviewing a.md
    // twice gives a set of 1 against 2 reviews.
    const reviewed = new Set(reviews.map(({ path }) => path));
    if (
      reviewed.size !== reviews.length ||
      reviews.length !== targets.length ||
      !targets.every((path) => reviewed.has(path))
    )
      return {
        error:
          'Reviews must contain exactly one keep/update decision per target document, not source-only documents or skills. Nothing was saved.',
        targetPaths: targets,
      };
    // Lower case makes two changes whose paths differ only in case count as one file, so the size
    // falls below the number of changes.
    const changed = new Set(changes.map(({ path }) => path.toLowerCase()));
    // Walks the reviews and not the changes, so an existing document outside the targets may be
    // changed without a review.
    const fits = reviews.every(({ path, decision }) =>
      decision === 'update'
        ? changed.has(path.toLowerCase())
        : documents.has(path) && !changed.has(path.toLowerCase()),
    );
    if (changed.size !== changes.length || !fits)
      return {
        saved: false,
        error:
          'Each update needs one matching change; keep requires an existing unchanged document. Remove duplicate changes. Nothing was saved.',
      };
    const verbatim = new Set(plan.target.documents.map(({ content }) => content.trim()));
    // An addition to a document of 40,000 counts as 40,002 plus its own length plus 1, leaving
    // room for 59,997. A new document may have 99,999, one less than the schema admits.
    const tooMuch = changes.find(({ path, content }) => {
      const present = documents.get(path);
      const length = (present ? present.length + 2 : 0) + content.length + 1;
      return length > LONGEST_DOCUMENT || verbatim.has(content);
    });
    return (
      tooMuch && {
        saved: false,
        path: tooMuch.path,
        error:
          'Use website-specific additions, not verbatim template text. The complete document after appending must fit 100000 characters. Nothing was saved.',
      }
    );
  }

  return {
    group: {
      definitions: DEFINITIONS,
      async call(name: string, args: unknown) {
        // Checked on each call, so a canceled run neither reads nor accepts a proposal any more.
        // As the method is async, whatever is thrown reaches the caller as a rejection.
        signal.throwIfAborted();
        if (name === 'context_read') return read(args);
        if (name === 'context_propose') return propose(args);
        throw new Error('Unknown context tool.');
      },
    } satisfies ToolGroup,
    // A function, because the proposal is set later than this object is returned; it gives
    // undefined until one was accepted.
    proposal: () => prepared,
  };
}
