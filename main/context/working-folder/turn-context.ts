/*
 * Prepares what an agent is given for one turn of a conversation. `chatProject` asks the cloud to
 * admit the website tools of a chat, and `chatProviderPrompts` writes a turn, with or without a
 * project, as two JSON prompts. `websiteProviderContext` assembles the text that goes beside them
 * from files on disk and takes the website's own document from `centralDocument`. Nothing is
 * remembered between calls. Unreadable files give way to bundled or empty text, whereas a failed
 * admission throws.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { bundle } from '../../../content/index.ts';
import { localDocumentPath, reading, websiteAccessRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { brightfenProfile, coreIn } from '../runtime-content/index.ts';
import { contextDocument, isTrellaneEntry, isUnfilled, type WorkspaceApi } from './documents.ts';
import { besidesDocument, websiteSshGuidance } from './entry-documents.ts';

/** What the agent may know of its website; it is told all of it, so nothing is left out here. */
const grantedAccess = z.looseObject({
  id: z.string(),
  context: z.looseObject({
    website: z.looseObject({
      id: z.string(),
      delivery: z.looseObject({ stagingSiteId: z.string().optional() }).optional(),
    }),
  }),
  tools: z.array(z.unknown()),
});
export type GrantedAccess = z.infer<typeof grantedAccess>;
/**
 * An answer that does not fit `grantedAccess` becomes undefined here instead of raising a parse
 * error, so `chatProject` meets a missing and a malformed grant in the same check.
 */
const admittedProject = reading(
  websiteAccessRequests.open,
  grantedAccess.optional().catch(undefined),
);

/** Admits a conversation's access to its website; a General conversation has none. */
export async function chatProject(
  api: WorkspaceApi,
  orgId: string,
  chat: { id: string; site_id: string | null },
  reply: { incidentId: string; startId: string },
): Promise<GrantedAccess | null> {
  if (!chat.site_id) return null;
  const project = await ask(api, admittedProject, { org: orgId, chat: chat.id, body: reply });
  // A missing project fails here too, because undefined never equals the website id of the chat.
  // The comparison also keeps a grant for another website from being used in this conversation.
  if (project?.context.website.id !== chat.site_id)
    throw new Error(
      'The saved conversation’s website tools could not be admitted. Retry this response; your hosting connection was not removed.',
    );
  return project;
}

/**
 * Stands as the reason in the prompt when a website id is known but no project was passed;
 * `GENERAL` takes its place when there is neither.
 */
const BOUND =
  'This conversation remains bound to the saved website. Optional website context or tool admission is unavailable. Continue helping with normal native CLI capabilities and available local files; do not claim unavailable tools or invent website facts. Do not require a context update to answer.';
const GENERAL =
  'General conversation: normal native CLI capabilities, no Trellane website binding.';

/** The turn as the AI tool reads it: whole, and for a tool that still remembers the conversation. */
export function chatProviderPrompts(
  turn: object,
  project: Record<string, unknown> | null,
  sshAttached: boolean,
  latestMessage: string,
  websiteId: string | null,
): { prompt: string; continuedPrompt: string } {
  // A project gives 'connected-project', a website id alone 'website-conversation', and neither
  // 'general-conversation'. Only four fields of the project are copied, so whatever else it holds
  // does not reach the prompt under this key. The keys after the spread replace those of the same
  // name in `turn`.
  const record = {
    ...turn,
    project: project && {
      repository: project.repository,
      onboarding: project.onboarding,
      websiteWritesAvailable: project.websiteWritesAvailable,
      contextEditingAvailable: project.contextEditingAvailable,
    },
    mode: project
      ? 'connected-project'
      : websiteId
        ? 'website-conversation'
        : 'general-conversation',
    ...(websiteId && { websiteId }),
    capabilities: project
      ? {
          nativeExecution: true,
          connection: websiteSshGuidance(sshAttached),
          context: 'Read website-context.md and enabled skill files as needed.',
        }
      : { reason: websiteId ? BOUND : GENERAL },
  };
  // A tool that remembers the conversation needs only the newest message. Spread order matters
  // below: `toolHistory` and `conversation` come after the record and so replace what the turn
  // carries under these names.
  const conversation = [{ role: 'user', content: latestMessage }];
  return {
    prompt: JSON.stringify(record),
    continuedPrompt: JSON.stringify({ ...record, toolHistory: [], conversation }),
  };
}

/** Where an agent finds the files that its instructions link to. */
export const whereSkillsLie = (root: string, identity: { userId: string; orgId: string }) =>
  `Brightfen skills and agents are under ${coreIn(brightfenProfile(root, identity))}.`;

/** What people and agents have written of the website itself, as it lies in the working folder. */
export async function centralDocument(folder: string, documents: readonly unknown[]) {
  // A value that does not parse adds an empty array, which `flatMap` drops, so malformed documents
  // are passed over. Where several entries match, the last one counts.
  const entry = documents
    .flatMap((value) => contextDocument.safeParse(value).data ?? [])
    .findLast(isTrellaneEntry);
  const path = entry ? localDocumentPath(entry) : 'trellane.md';
  const file = join(folder, '.trellane/context', path);
  // A file that cannot be read counts as empty, which `websiteProviderContext` treats as nothing
  // to tell.
  const text = await readFile(file, 'utf8').catch(() => '');
  // It is a template only as long as the file still equals the unfilled entry. One changed
  // character on disk makes it written text, which is then passed on.
  const isTemplate = entry !== undefined && isUnfilled(entry) && text === entry.content;
  return { file, text, isTemplate };
}

/**
 * The text that the AI tool gets beside its instructions: where things lie, and what it would read first. `withoutDocument`
 * is the same whatever the central document says.
 */
export async function websiteProviderContext(
  root: string,
  identity: { userId: string; orgId: string },
  folder: string,
  documents: readonly unknown[],
  websiteSkillsOnly = false,
): Promise<{ text: string; withoutDocument: string }> {
  const profile = brightfenProfile(root, identity);
  const core = coreIn(profile);
  // None of the three reads needs another's result. Each has a fallback for a missing file, so
  // that an incomplete folder does not fail the turn.
  const [rules, start, document] = await Promise.all([
    readFile(join(core, 'brightfen.md'), 'utf8').catch(() => bundle.entrypoint.text),
    readFile(join(folder, 'trellane.md'), 'utf8').catch(() => ''),
    centralDocument(folder, documents),
  ]);
  // Both results begin with these same sections and differ only in what follows them.
  const places = [
    `Brightfen entry point: ${core}/brightfen.md`,
    `Website entry point: ${folder}/trellane.md`,
    `Website working directory: ${folder}`,
    `Read useful files as needed with the CLI’s native Read tool (Glob and Grep where available). To list a folder, run one plain read-only command on its full literal path, such as ls -R "<path>". Reading the Brightfen skills and this working directory this way never asks the person; a command that sets a shell variable, changes directory or chains several commands makes the person approve it, so never read them that way. Resolve links in the entries relative to their own directories. ${whereSkillsLie(root, identity)} User preferences are under ${profile}/user.`,
    websiteSkillsOnly
      ? 'Read website-context.md for the verified website skill list. Existing personal provider skills follow the provider settings.'
      : `Installed user skills are under ${profile}/user/skills.`,
    rules,
  ];
  const { file, text, isTemplate } = document;
  // Empty text and an untouched template add no section at all, so no heading stands there without
  // content.
  const told = text && !isTemplate ? [`Website context from ${file}\n\n${text}`] : [];
  return {
    text: [...places, start, ...told].join('\n\n'),
    withoutDocument: [...places, besidesDocument(start)].join('\n\n'),
  };
}
