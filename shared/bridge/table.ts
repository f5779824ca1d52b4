import { z } from 'zod';
import type { STUDY_MEMBERS, TRELLANE_MEMBERS } from '../bridge-members.ts';
import {
  type ProviderStatus,
  providerAnswer,
  providerId,
  type RunEvent,
  type RunSnapshot,
  runInput,
  selection,
} from '../runs/index.ts';
import type { ContextUpgradeState } from './context-upgrade.ts';
import { type DeviceSettings, deviceSettingsUpdate } from './device-settings.ts';
import {
  type HostingChatProgress,
  type HostingConnectorState,
  hostingConnectorRequest,
} from './hosting-connector.ts';
import type { ServiceConnectorRequest } from './service-connector.ts';
import { type SetAsideText, setAsideFileRequest, setAsideRequest } from './set-aside.ts';
import type { SiteCloneView } from './site-clone.ts';
import { type SiteCopyView, wayBackRequest } from './site-copy.ts';
import { type SupportDraft, supportDraftRequest } from './support-draft.ts';
import { type TerminalEvent, type TerminalSnapshot, terminalRequest } from './terminals.ts';
import type { ThisComputer } from './this-computer.ts';
import { type UpdateState, updateRequest } from './updates.ts';
import { websiteSourceRequest } from './website-source.ts';
import { type WorkflowSetupView, workflowSetupRequest } from './workflow-setup.ts';

/** What one request carries: the schema of its argument, and the type of its answer. */
export interface RequestRow<Argument, Answer> {
  argument: z.ZodType<Argument>;
  /** Only its type counts; nothing is stored here. */
  answer?: Answer;
}

const row = <Answer>() => ({
  takes: <Argument>(argument: z.ZodType<Argument>): RequestRow<Argument, Answer> => ({ argument }),
  /** The service that owns the request parses its argument itself. */
  takesRaw: <Argument = unknown>(): RequestRow<Argument, Answer> => ({
    argument: z.custom<Argument>(() => true),
  }),
});

const none = z.undefined();
const id = z.uuid();
const website = { orgId: id, siteId: id };

export const studyTarget = z.strictObject(website);

/** One line of an OpenSSH public key; nothing that could end the line or hide in it. */
export const publicKeyInput = z
  .string()
  .max(2048)
  .regex(/^ssh-ed25519 [A-Za-z0-9+/]{32,}={0,2}(?: [^\r\n]*)?$/)
  .refine((text) => [...text].every((character) => character >= ' '));

const actionNoticeRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('list') }),
  z.strictObject({ action: z.enum(['copy', 'dismiss']), id }),
]);
export type ActionNoticeRequest = z.infer<typeof actionNoticeRequest>;

export interface SignedInUser {
  id: string;
  email: string;
  name: string;
}

/** What ends with the person's sign-out, by its number. */
export interface RunningHere {
  replies: number;
  commands: number;
  terminals: number;
}

interface WindowCloudRequest {
  path: string;
  method?: string;
  body?: unknown;
}

/** The temporary password of a WordPress user that was created for the person. */
export interface ActionNoticeItem {
  id: string;
  siteId: string;
  website: string;
  username: string;
  email: string;
  role: string;
  password: string;
}

/** Every request of the window, by the name of its bridge member. */
export const REQUESTS = {
  interfaceLanguage: row<{ userId: string | null; locale: string }>().takesRaw<
    string | undefined
  >(),
  terminal: row<TerminalSnapshot | null>().takes(terminalRequest),
  registration: row<unknown>().takes(z.enum(['extension', 'landing', 'acknowledge'])),
  contextAvailability: row<{ pending: boolean; deferred: boolean }>().takes(
    z.object({ ...website, action: z.enum(['status', 'refresh', 'later']) }),
  ),
  contextUpgrade: row<unknown>().takes(
    z.strictObject({
      runId: id,
      ...website,
      selection: selection.extend({ effort: z.string().optional() }),
    }),
  ),
  contextUpgradeState: row<ContextUpgradeState>().takes(studyTarget),
  siteCopy: row<SiteCopyView>().takesRaw(),
  /** The folders on this computer that hold backups of the website. */
  websiteBackups: row<string[]>().takes(studyTarget),
  /** The folder on this computer in which all backups lie; null while there are none. */
  backupFolder: row<string | null>().takes(none),
  /** Those of the websites for whose next backup this computer has no room. */
  withoutBackupRoom: row<string[]>().takes(z.array(id)),
  /** Where it is, seen from this computer. */
  wayBack: row<'here' | 'gone' | 'elsewhere'>().takes(wayBackRequest),
  siteClone: row<SiteCloneView>().takesRaw(),
  workflowSetup: row<WorkflowSetupView>().takes(workflowSetupRequest),
  runAttach: row<RunSnapshot | null>().takes(z.strictObject({ orgId: id, chatId: id })),
  serviceConnector: row<unknown>().takesRaw<ServiceConnectorRequest>(),
  workflow: row<{ deviceId: string } | { busy: true } | unknown>().takes(
    z.strictObject({ orgId: id, siteId: id.optional(), action: z.enum(['device', 'tick']) }),
  ),
  /** Answers whether this computer has carried out the Action, which it does no longer. */
  stopTask: row<boolean>().takes(id),
  supportDiagnostics: row<unknown>().takes(none),
  supportDraft: row<SupportDraft>().takes(supportDraftRequest),
  repository: row<unknown>().takesRaw(),
  websiteSource: row<unknown>().takes(websiteSourceRequest),
  hostingConnector: row<
    { started: true } | HostingConnectorState | HostingChatProgress | null
  >().takes(hostingConnectorRequest),
  thisComputer: row<ThisComputer>().takes(none),
  auth: row<SignedInUser | null>().takes(z.enum(['status', 'begin', 'sign-out'])),
  runningHere: row<RunningHere>().takes(none),
  api: row<unknown>().takesRaw<WindowCloudRequest>(),
  copyInvitationLink: row<void>().takes(z.url().max(512)),
  copyPublicKey: row<void>().takes(publicKeyInput),
  /** Of one AI tool, or of all. */
  providers: row<ProviderStatus[]>().takes(providerId.optional()),
  deviceSettings: row<DeviceSettings>().takes(deviceSettingsUpdate.optional()),
  connectProvider: row<void>().takes(providerId),
  disconnectProvider: row<void>().takes(providerId),
  cancelProviderLogin: row<void>().takes(none),
  run: row<{ started: true }>().takes(runInput),
  respondToProvider: row<void>().takes(providerAnswer),
  cancel: row<null>().takes(id),
  updates: row<UpdateState>().takes(updateRequest),
  actionNotices: row<ActionNoticeItem[]>().takes(actionNoticeRequest),
  setAside: row<SetAsideText[]>().takes(setAsideRequest),
  /** The text of one of its files; null where it is none. */
  setAsideFile: row<string | null>().takes(setAsideFileRequest),
} satisfies Record<MembersOfKind<typeof TRELLANE_MEMBERS, 'request'>, RequestRow<unknown, unknown>>;

export const STUDY_REQUESTS = {
  start: row<{ id: string; chatId: string; title: string; running: boolean }>().takes(
    z.strictObject({
      ...website,
      selection: selection.extend({ model: z.string().min(1).max(128) }),
      resume: z.boolean().optional(),
      update: z.boolean().optional(),
    }),
  ),
  status: row<{ chatId: string; title: string; running: boolean } | null>().takes(studyTarget),
  stop: row<void>().takes(studyTarget),
} satisfies Record<keyof typeof STUDY_MEMBERS, RequestRow<unknown, unknown>>;

/** What the main process pushes, by the name of the member that subscribes to it. */
export interface Pushes {
  onTerminalEvent: TerminalEvent;
  onHostingConnectorEvent: HostingConnectorState;
  onActionNotices: ActionNoticeItem[];
  onSetAside: SetAsideText[];
  onRunEvent: RunEvent;
  onUpdateEvent: UpdateState;
}

export type MembersOfKind<Members, Kind extends string> = {
  [Name in keyof Members]: Members[Name] extends { kind: Kind } ? Name : never;
}[keyof Members];
export type ArgumentOf<Row> = Row extends RequestRow<infer Argument, unknown> ? Argument : never;
export type AnswerOf<Row> = Row extends { answer?: infer Answer }
  ? Exclude<Answer, undefined>
  : never;
