/** What keeps a clone from going on, in the words for the person. The agent may report the first eight. */
export const CLONE_PROBLEMS = {
  'hosting-access':
    'Trellane could not use this website’s saved hosting access. Check its connection in website settings, then try again.',
  'restricted-key':
    'This website uses a restricted access key that cannot download a full copy. Authorize full website access in Trellane, then try again.',
  'disk-space':
    'There is not enough free space for the website and its verified backup. Free up space, then try again.',
  'missing-server-tool':
    'The hosting server has no supported way to read the website’s files or export its database. Open the conversation for what your AI found.',
  'unsupported-platform':
    'Your AI could not find a safe way to export this website’s data. Open the conversation for what it found.',
  'database-export':
    'The database could not be exported safely. Open the conversation for what your AI found.',
  'local-database-tool':
    'This computer could not prepare the tool that checks the database backup. Install Local, then try again.',
  other: 'Your AI stopped at a problem it could not solve alone. Open the conversation to see it.',
  'ai-provider':
    'Your AI could not start. Check that it is connected and a model is selected, then try again.',
  launch: 'The clone conversation could not start. Check your connection, then try again.',
  verification:
    'The downloaded copy did not pass verification. Your AI can repair it: open the conversation or try again.',
  unfinished: 'Your AI finished without a verified copy. Open the conversation or try again.',
  interrupted:
    'The copy was interrupted. Everything downloaded so far is kept, and it goes on from there.',
  'local-runtime':
    'The backup is verified. Install Local to run WordPress on this computer; setup continues by itself afterwards.',
  'local-preview':
    'The backup is verified, but the local WordPress could not start on this computer.',
} as const;

const UNLISTED =
  'The server’s own list of the website’s files, links or tables is missing or can’t be read.';

/** What a check has found wrong, by its reason, where no file or table can be named. */
export const CLONE_FAULTS: Readonly<Record<string, string>> = {
  'files-missing': 'The copy holds no files of the website.',
  'database-missing': 'The copy holds no database of the website.',
  'inventory-missing': UNLISTED,
  'inventory-invalid': UNLISTED,
  'links-missing': UNLISTED,
  'tables-missing': UNLISTED,
  'receipt-invalid': 'The saved copy has changed since it was verified, or can’t be read.',
};
export type CloneProblem = keyof typeof CLONE_PROBLEMS;

export const CLONE_BLOCKERS = [
  'hosting-access',
  'restricted-key',
  'disk-space',
  'missing-server-tool',
  'unsupported-platform',
  'database-export',
  'local-database-tool',
  'other',
] as const satisfies CloneProblem[];

export class CloneRefusal extends Error {
  readonly category: CloneProblem;

  constructor(category: CloneProblem) {
    super(CLONE_PROBLEMS[category]);
    this.category = category;
  }
}
