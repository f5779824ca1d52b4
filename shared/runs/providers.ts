import { z } from 'zod';
import type { ProviderId } from './selection.ts';

export interface ProviderModel {
  id: string;
  label: string;
  isDefault?: boolean;
  /** Empty where the model offers no choice of effort. */
  efforts: string[];
  defaultEffort?: string;
}

/** An AI tool on this computer. One that is not connected lists no models and says why in its label. */
export interface ProviderStatus {
  id: ProviderId;
  name: string;
  installed: boolean;
  connected: boolean;
  label: string;
  /** It says that nobody is signed in there. */
  isSignedOut?: boolean;
  /** It gave no answer, or its program is away, as during its update: asked again soon, it may work. */
  mayComeBack?: boolean;
  models: ProviderModel[];
  accountEmail?: string;
  canSignOut?: boolean;
  version?: string;
}

export type PermissionChoiceId =
  'allow' | 'allow-session' | 'allow-remember' | 'allow-auto' | 'deny' | 'stop';

/** One thing that a permission is about, whole and unchanged. */
const permissionSubject = z.object({
  /** "command", "file", "address" and the like, or what the AI's tool calls it. */
  name: z.string(),
  text: z.string(),
});
export type PermissionSubject = z.infer<typeof permissionSubject>;

/** What is to be permitted. */
export const askedPermission = z.object({
  provider: z.enum(['Claude', 'Codex']),
  /** The app's own tools ask for all from "server" on. */
  kind: z.enum([
    'tool',
    'command',
    'files',
    'permissions',
    'server',
    'website',
    'orders',
    'login',
    'staging',
    'repository',
    'press',
  ]),
  /** The tool's display name; only for the kind "tool". */
  tool: z.string().optional(),
  /** What the server, the website, the repository or the control of a page is called. */
  name: z.string().optional(),
  /** What the app's own tools know each place by that the name lists: another one can have the same name. */
  ids: z.array(z.string()).optional(),
  /** The live website of a staging website, the one that would use a repository, or whose whole server it is. */
  live: z.string().optional(),
  /** The websites whose code a repository holds already; one that the person doesn’t see has no name. */
  holds: z.array(z.string()).optional(),
  /** The repository that the website has so far, and would lose. */
  replaces: z.string().optional(),
  /** What is carried out or touched: the person sees it to its end before they can allow it. */
  subject: z.array(permissionSubject),
});
export type AskedPermission = z.infer<typeof askedPermission>;

export interface ProviderPermission extends AskedPermission {
  /** What the AI says of it in its own words, which may be untrue. */
  said?: string;
  /** Further technical details, possibly empty. */
  detail: string;
  /** In the order to show them. */
  choices: { id: PermissionChoiceId; label: string }[];
}

export interface ProviderQuestion {
  /** The key of its answer. */
  id: string;
  question: string;
  /** Only questions of a form have a type. */
  type?: 'string' | 'boolean' | 'number' | 'integer';
  /** Absent for free text. */
  options?: string[];
  /** To be typed hidden. */
  secret?: boolean;
  required: boolean;
}

/** The work that a request belongs to, by the names that the person knows it by. */
export interface Asker {
  /** Its workspace, which need not be the one on screen. */
  orgId: string;
  /** Absent for work that belongs to no website. */
  website?: string;
  /** Of the conversation or the Action; absent for work on the website itself. */
  title?: string;
}

/** What an AI tool asks the person: to open a page, to answer questions, or to permit something. */
export type ProviderRequest = { id: string; message: string; asker?: Asker } & (
  | { url: string; questions?: undefined; permission?: undefined }
  | { questions: ProviderQuestion[]; url?: undefined; permission?: undefined }
  | { permission: ProviderPermission; url?: undefined; questions?: undefined }
);

/** A permission carries its choice as the answer "decision"; a question its text under its own id. */
export const providerAnswer = z.strictObject({
  id: z.uuid(),
  /** False means declined or dismissed. */
  approved: z.boolean(),
  answers: z.record(z.string(), z.string()).optional(),
});
export type ProviderAnswer = z.infer<typeof providerAnswer>;
