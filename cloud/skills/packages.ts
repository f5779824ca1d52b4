import { randomUUID } from 'node:crypto';
import { hashOf } from '../../shared/hash.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import {
  type FileWrite,
  openRepository,
  prepareSave,
  type Repository,
  type RepositoryStore,
  type Save,
  SavedElsewhere,
} from '../repositories/index.ts';
import type { SkillContent } from './content.ts';

export type SkillUse = Row<'site_skills'>;

/** A skill as it lies in a repository: the workspace's own, or that of a website which uses it. */
export interface SkillPackage {
  skillId: string;
  version: number;
  content: SkillContent;
  use?: SkillUse;
}

export interface SkillChange {
  packages: readonly SkillPackage[];
  /** Belongs to the same transaction, so that records and packages never tell different things. */
  write(open: Database): Promise<void>;
  /** The files as somebody has saved them in the repository of a website, or in the workspace's. */
  save?: Pick<Save, 'expectedHead' | 'operationId' | 'files'> & { siteId: string | null };
}

interface Author {
  workspaceId: string;
  actorId: string;
  message: string;
}

const MOST_TRIES = 5;

/** Makes a change to skills together with the packages that agents read. */
export async function changeSkills(
  store: RepositoryStore,
  author: Author,
  change: SkillChange,
): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    const saves = await preparedSaves(store, author, change);
    try {
      await transaction(store.database, async (open) => {
        await change.write(open);
        for (const save of saves) await save.complete(open);
      });
    } catch (error) {
      // Whoever saved files has to look at the newer ones; a change of records only follows them.
      if (error instanceof SavedElsewhere && !change.save && tries < MOST_TRIES) continue;
      throw error;
    }
    for (const save of saves) await save.show();
    return;
  }
}

async function preparedSaves(
  store: RepositoryStore,
  { workspaceId, actorId, message }: Author,
  { packages, save }: SkillChange,
) {
  const places = new Set(packages.map(({ use }) => use?.site_id ?? null));
  if (save) places.add(save.siteId);
  const prepared = [];
  // Always in the same order, so that two changes never wait for each other.
  for (const siteId of [...places].sort()) {
    const repository = await openRepository(store, { workspaceId, siteId, kind: 'skills' });
    const own = save?.siteId === siteId ? save : undefined;
    const written = new Map(own?.files.map((file) => [file.path, file]));
    const removed = new Set<string>();
    for (const one of packages) {
      if ((one.use?.site_id ?? null) !== siteId) continue;
      const files = packageFiles(one, repository);
      for (const file of files) if (!written.has(file.path)) written.set(file.path, file);
      const kept = new Set(files.map(({ path }) => path));
      for (const { path } of repository.files)
        if (path.startsWith(`${one.skillId}/`) && !kept.has(path)) removed.add(path);
    }
    prepared.push(
      await prepareSave(store, repository, {
        actorId,
        message,
        expectedHead: own ? own.expectedHead : repository.head,
        operationId: own?.operationId ?? randomUUID(),
        files: [...written.values()],
        removed: [...removed],
      }),
    );
  }
  return prepared;
}

function packageFiles(
  { skillId, version, content, use }: SkillPackage,
  repository: Repository,
): FileWrite[] {
  const { name, instructions, files, defaults } = content;
  const skill = { id: skillId, name, version, sha256: hashOf(instructions) };
  const instance = use && {
    siteId: use.site_id,
    skillVersion: use.skill_version,
    revision: use.revision,
    parameters: { ...defaults, ...use.parameters },
    extraContext: use.extra_context,
  };
  const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;
  const texts = {
    ...files,
    'SKILL.md': instructions,
    'skill.json': json(skill),
    ...(instance && { 'instance.json': json(instance) }),
  };
  const known = new Map(repository.files.map((file) => [file.path, file]));
  return Object.entries(texts).map(([name, text]) => {
    const path = `${skillId}/${name}`;
    const executable = known.get(path)?.executable ?? false;
    return { path, data: Buffer.from(text), executable };
  });
}
