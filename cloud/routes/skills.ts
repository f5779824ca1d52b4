import { randomUUID } from 'node:crypto';
import { bundle } from '../../content/index.ts';
import type { AnswerOf, skillRequests } from '../../shared/cloud/index.ts';
import { assess } from '../actions/index.ts';
import { CHAT_FIELDS, chatRecord } from '../base/records.ts';
import { transaction } from '../database/index.ts';
import { answeredOnce } from '../http/answered-once.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { type Access, inWorkspace, siteInUse, visibleSites } from '../rights/index.ts';
import {
  type CurrentSkill,
  configureSkill,
  connectSource,
  createSkill,
  enableSkill,
  inspectSkills,
  installSkill,
  isInConflict,
  isPublished,
  publishSkill,
  readFiles,
  readParameters,
  type SkillContent,
  skillForSite,
  skillOf,
  skillPage,
  skillRecord,
  skillSource,
  sourceOf,
  syncSource,
  visibleSkills,
} from '../skills/index.ts';

export const skillRoutes: Routes<typeof skillRequests> = {
  ofWorkspace: inWorkspace('see', ({ database, access }) => inspectSkills(database, access, null)),

  ofWebsite: inWorkspace('see', ({ database, access, parts }) =>
    inspectSkills(database, access, parts.site),
  ),

  enable: inWorkspace('edit', async (request) => {
    await enableSkill(request, placeIn(request), request.body);
    return {};
  }),

  library: inWorkspace('see', async ({ database, access, query: { siteId } }) => {
    const sites = await visibleSites(database, access);
    const seen = sites.filter((id) => !siteId || id === siteId);
    const { skills } = await visibleSkills(database, access, seen);
    return {
      skills: skills.map(skillRecord),
      catalog: bundle.library.map(
        ({ key, name, description, version, category, instructions }) => ({
          key,
          name,
          description,
          version,
          category,
          instructions,
        }),
      ),
      community: [],
      canManage: access.edits,
    };
  }),

  install: inWorkspace('edit', async (request) => ({
    id: await installSkill(request, authorIn(request), request.parts.key),
  })),

  setActive: inWorkspace('edit', async ({ database, parts, body: { active } }) => {
    await database
      .updateTable('skills')
      .set({ active })
      .where('id', '=', parts.skill)
      .where('workspace_id', '=', parts.org)
      .execute();
    return {};
  }),

  draft: inWorkspace('edit', async ({ database, user, access }) =>
    chatRecord(
      await database
        .insertInto('chats')
        .values({
          workspace_id: access.workspaceId,
          user_id: user.id,
          title: 'New skill',
          drafts_skill: true,
        })
        .returning(CHAT_FIELDS)
        .executeTakeFirstOrThrow(),
    ),
  ),

  page: inWorkspace('see', ({ database, access, parts }) =>
    skillPage(database, access, { skillId: parts.skill }),
  ),

  pageOfWebsite: inWorkspace('see', ({ database, access, parts }) =>
    skillPage(database, access, { skillId: parts.skill, siteId: parts.site }),
  ),

  create: inWorkspace('edit', async (request) => {
    const { siteId, changeNote, requestId: id = randomUUID() } = request.body;
    if (siteId)
      throw new Refusal(400, 'A skill made here belongs to the workspace and not to one website.');
    const content = contentIn(request.body, []);
    const author = authorIn(request);
    try {
      await createSkill(request, author, { id, changeNote }, content);
    } catch (failure) {
      const made = await skillOf(request.database, author.workspaceId, id).catch(() => {
        throw failure;
      });
      demandWordable(made, siteId);
      // The answer to its first save was lost. What was typed since goes on top of that.
      if (!isPublished(made, content)) {
        if (made.version > 1) throw changedElsewhere('skill');
        await publishSkill(request, author, { skill: made, content, changeNote });
      }
    }
    return { id };
  }),

  publish: inWorkspace('edit', async (request) => {
    const { database, parts, body } = request;
    const skill = await skillOf(database, parts.org, parts.skill);
    demandWordable(skill, body.siteId);
    const content = contentIn(body, skill.capabilities);
    if (skill.version !== body.expectedVersion) {
      // The answer to this very save may have been lost.
      if (isPublished(skill, content)) return { id: skill.id };
      throw changedElsewhere('skill');
    }
    await publishSkill(request, authorIn(request), { skill, content, changeNote: body.changeNote });
    return { id: skill.id };
  }),

  configure: inWorkspace('edit', async (request) => ({
    revision: await configureSkill(request, placeIn(request), request.body),
  })),

  run: inWorkspace('edit', async ({ database, user, access, parts, body }) => {
    await siteInUse(database, access, parts.site);
    const place = { siteId: parts.site, skillId: parts.skill };
    const skill = await skillForSite(database, parts.org, place);
    const { requestId, deviceId, selection, requireApproval } = body;
    return transaction(database, (open) =>
      answeredOnce(open, { requestId, userId: user.id }, async () => ({
        id: await assess(open, {
          workspaceId: parts.org,
          siteId: parts.site,
          title: skill.name,
          source: {
            ...(await skillSource(open, place)),
            ...(requireApproval && { requireApproval }),
          },
          userId: user.id,
          deviceId,
          selection,
          behind: 'person',
        }),
      })),
    );
  }),

  source: inWorkspace('see', async ({ database, access, parts }) => {
    const known = await sourceOf(database, parts.skill);
    return { source: known ? sourceRecord(known) : null, canManage: access.edits };
  }),

  connectSource: inWorkspace('edit', async (request) => {
    await connectSource(request, visitOf(request), request.body);
    return {};
  }),

  syncSource: inWorkspace('edit', async (request) => {
    await syncSource(request, visitOf(request), request.body);
    return {};
  }),
};

/** Refuses a new text for a skill that is ours, or belongs elsewhere. */
function demandWordable({ catalog_key, site_id }: CurrentSkill, siteId: string | null) {
  if (catalog_key) throw new Refusal(400, 'Brightfen publishes the new versions of this skill.');
  if (site_id !== siteId)
    throw new Refusal(400, 'A skill stays with the website or workspace that it belongs to.');
}

type Source = NonNullable<Awaited<ReturnType<typeof sourceOf>>>;
type SourceLink = NonNullable<AnswerOf<typeof skillRequests.source>['source']>;

const sourceRecord = (source: Source): SourceLink => {
  const { owner, name, checked_at, ...others } = source;
  const { skill_id: _skill, user_id: _user, connected_by: _chooser, ...link } = others;
  return {
    repository: `${owner}/${name}`,
    ...link,
    in_conflict: isInConflict(source),
    checked_at: checked_at?.toISOString() ?? null,
  };
};

type Body = Omit<ReturnType<typeof skillRequests.create.body.parse>, 'siteId' | 'changeNote'>;

export const contentIn = (
  { name, description, instructions, defaults, files, suggestedCadence }: Body,
  capabilities: string[],
): SkillContent => ({
  name: name.trim(),
  description: description.trim(),
  instructions,
  files: readFiles(files),
  defaults: readParameters(defaults),
  capabilities,
  suggested_cadence: suggestedCadence,
});

type Member = { user: { id: string }; access: Access };

const authorIn = ({ user, access }: Member) => ({
  workspaceId: access.workspaceId,
  userId: user.id,
});

type Placed = Member & { parts: { site: string; skill: string } };
const placeIn = ({ parts, ...asked }: Placed) => ({
  ...authorIn(asked),
  siteId: parts.site,
  skillId: parts.skill,
});

const visitOf = ({ parts, user }: { parts: { org: string; skill: string } } & Visitor) => ({
  workspaceId: parts.org,
  skillId: parts.skill,
  user,
});
type Visitor = { user: { id: string; name: string; email: string } };
