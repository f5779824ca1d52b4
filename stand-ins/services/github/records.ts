import { generateKeyPairSync, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Account {
  id: number;
  login: string;
  name: string;
  /** Those who belong to an organisation. */
  members?: string[];
  /** An organisation that lets nobody in without a session of its own. */
  demandsSession?: boolean;
  /** An organisation whose members make no private repositories. */
  hasPublicOnly?: boolean;
}

export interface StoredRepository {
  id: number;
  owner: string;
  name: string;
  /** "owner/name" of before, which lead here until somebody else takes them. */
  formerNames: string[];
  branch: string;
  isArchived: boolean;
  /** Others than the owner and an organisation's members. */
  collaborators: Record<string, 'pull' | 'push'>;
  /** Branches that take changes by pull request only. */
  protectedBranches: string[];
}

export interface Installation {
  id: number;
  account: string;
  /** Every repository of the account, or those with these ids. */
  repositories: 'all' | number[];
}

export interface Access {
  token: string;
  /** Works once. */
  refresh?: string;
  endsAt: number;
  /** A person's, or an installation's with the repositories that it was narrowed to. */
  login?: string;
  installation?: number;
  repositories?: number[] | undefined;
}

export interface Records {
  app: { id: number; slug: string; clientId: string; clientSecret: string; privateKey: string };
  accounts: Account[];
  repositories: StoredRepository[];
  installations: Installation[];
  accesses: Access[];
  /** Who has let the App use their account: GitHub does not ask them again. */
  authorized: string[];
  lastId: number;
}

/** What the stand-in knows, kept in a file so that a restart ends nobody's access. */
export function openRecords(folder: string) {
  const file = join(folder, 'github.json');
  mkdirSync(folder, { recursive: true });
  const records: Records = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : first();
  const save = () => writeFileSync(file, JSON.stringify(records), { mode: 0o600 });
  save();
  return { records, save };
}

const first = (): Records => ({
  app: {
    id: 4310,
    slug: 'trellane-example',
    clientId: 'Iv23trellane',
    clientSecret: randomBytes(20).toString('hex'),
    privateKey: generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({
      type: 'pkcs1',
      format: 'pem',
    }) as string,
  },
  accounts: [
    { id: 1001, login: 'robin-vale', name: 'Robin Vale' },
    { id: 1002, login: 'June-Hart', name: 'June Hart' },
    { id: 1003, login: 'vale-studio', name: 'Vale Studio', members: ['robin-vale'] },
  ],
  repositories: [],
  installations: [{ id: 501, account: 'robin-vale', repositories: 'all' }],
  accesses: [],
  authorized: [],
  lastId: 90_000,
});

export const same = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
export const nameOf = ({ owner, name }: StoredRepository) => `${owner}/${name}`;
