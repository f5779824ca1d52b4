import { bundle } from '../../content/index.ts';
import { type contextTemplateRequests, localDocumentPath } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { changedElsewhere, notFound, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import {
  earlierSave,
  type FileWrite,
  gitFolderOf,
  openRepository,
  type RepositoryStore,
  saveFiles,
  saveOnTop,
  templateTexts,
} from '../repositories/index.ts';
import { inWorkspace } from '../rights/index.ts';

const MOST_DOCUMENT_CHARACTERS = 100_000;

export const contextTemplateRoutes: Routes<typeof contextTemplateRequests> = {
  status: inWorkspace('see', async ({ parts, access, ...store }) => {
    const context = await openRepository(store, placeOf(parts));
    const { version } = bundle.template;
    return {
      appliedVersion: context.template_version ?? undefined,
      available: context.template_version !== version,
      availableVersion: version,
      canUpgrade: access.edits,
    };
  }),

  plan: inWorkspace('write', async ({ parts, ...store }) => {
    const context = await openRepository(store, placeOf(parts));
    const website = await websiteOf(store.database, parts.site);
    const procedure = bundle.skills.find(({ id }) => id === 'brightfen-upgrade');
    if (!procedure) throw notFound('procedure');
    const { version, sha256 } = bundle.template;
    const former = await formerDocuments(store.database, context.template_version, website);
    const documents = templateTexts('context', website);
    const isSame = (one: { path: string; content: string }) =>
      documents.some(({ path, content }) => path === one.path && content === one.content);
    return {
      website,
      expectedHead: context.head,
      previous: {
        version: context.template_version,
        documents: former?.filter((one) => !isSame(one)),
        unchanged: former?.filter(isSame).map(({ path }) => path),
      },
      target: {
        version,
        sha256,
        documents,
        skills: templateTexts('skills', website),
      },
      documents: await documentsOf(store.database, parts.site),
      procedure: {
        id: 'brightfen-upgrade' as const,
        sha256: procedure.sha256,
        instructions: procedure.instructions,
      },
    };
  }),

  apply: inWorkspace('write', async ({ parts, body, user, ...store }) => {
    const { version, sha256 } = bundle.template;
    if (body.targetSha256 !== sha256)
      throw new Refusal(409, 'The context template has changed. Start the upgrade again.');
    const save = { actorId: user.id, operationId: body.operationId };
    // What others have saved since the plan stays: an upgrade only adds.
    const head = await saveOnTop(store, placeOf(parts), async (context) => {
      const earlier = await earlierSave(store, context, body.operationId);
      if (earlier) return earlier;
      const planned = await pathsAt(gitFolderOf(store, context), body.expectedHead);
      const documents = await documentsOf(store.database, parts.site);
      const files = body.changes.map(({ path, content }): FileWrite => {
        const document =
          documents.find((one) => one.path === path) ??
          documents.find(({ aliases }) => aliases.includes(path));
        if (!document && planned.has(path)) throw changedElsewhere('document');
        const text = added(document?.content ?? '', content);
        // What others have written since the plan is no reason to throw the agent's work away.
        if (context.head === body.expectedHead && text.length > MOST_DOCUMENT_CHARACTERS)
          throw new Refusal(413, 'A context document would become too long.');
        const file = document ? localDocumentPath(document) : path;
        return { path: file, data: Buffer.from(text), executable: false };
      });
      return saveFiles(store, context, {
        ...save,
        expectedHead: context.head,
        message: `Upgrade the context to template ${version}\n\n${body.summary}`,
        files,
        templateVersion: version,
      });
    });
    await installSkills(store, parts, save);
    return { head, version };
  }),
};

/** What a website began with by a version; nothing where that was before they were kept. */
async function formerDocuments(
  database: Database,
  version: string | null,
  website: { name: string; url: string },
) {
  const former = await database
    .selectFrom('website_templates')
    .select('files')
    .where('version', '=', version)
    .executeTakeFirst();
  return former && templateTexts('context', website, former.files);
}

const placeOf = ({ org, site }: { org: string; site: string }) => ({
  workspaceId: org,
  siteId: site,
  kind: 'context' as const,
});

/** The baseline skills are the service's own; nobody edits them for a website. */
async function installSkills(
  store: RepositoryStore,
  parts: { org: string; site: string },
  save: { actorId: string; operationId: string },
) {
  const files = templateTexts('skills', await websiteOf(store.database, parts.site));
  await saveOnTop(store, { ...placeOf(parts), kind: 'skills' }, (repository) =>
    saveFiles(store, repository, {
      ...save,
      expectedHead: repository.head,
      message: 'Install the baseline skills',
      files: files.map(({ path, content }) => ({
        path,
        data: Buffer.from(content),
        executable: false,
      })),
    }),
  );
}

/** The files that the repository had at a commit. */
async function pathsAt(
  git: ReturnType<typeof gitFolderOf>,
  head: string | null,
): Promise<ReadonlySet<string>> {
  const commit = head ? await git.commit(head) : undefined;
  return new Set(commit && (await git.files(commit.tree)).map(({ path }) => path));
}

/** A change is an addition: what people and agents wrote before always stays. */
const added = (present: string, change: string) =>
  present ? `${present}\n\n${change}\n` : `${change}\n`;

async function websiteOf(database: Database, id: string) {
  const website = await database
    .selectFrom('websites')
    .select(['id', 'name', 'url'])
    .where('id', '=', id)
    .executeTakeFirst();
  if (!website) throw changedElsewhere('website');
  return website;
}

const documentsOf = (database: Database, siteId: string) =>
  database
    .selectFrom('documents')
    .select(['id', 'path', 'title', 'content', 'content_hash', 'aliases'])
    .where('site_id', '=', siteId)
    .orderBy('position')
    .execute();
