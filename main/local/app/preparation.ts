import type { SiteCopyReceipt } from '../../copies/jobs/index.ts';
import type { LocalRuntimeEnvironment } from './runtime.ts';

/** A refusal in words: its sentence reaches the agent that prepares the local website. */
export class LocalPreparationError extends Error {}

/** The right to keep a local website running is gone for good; whatever serves it ends at once. */
export class LocalRuntimeAccessLost extends Error {}

/** Throws when the right to go on is gone. */
export type Admit = () => Promise<void>;

export type LocalPreparationAction =
  | 'create'
  | 'status'
  | 'environment'
  | 'prepare-files'
  | 'prepare-database'
  | 'retry-database'
  | 'configure'
  | 'verify'
  | 'place-source'
  | 'start-runtime'
  | 'resume-runtime';

export interface LocalPreparationRequest {
  /** Where the records of all preparations are kept. */
  root: string;
  userId: string;
  orgId: string;
  /** The workflow setup that asks. */
  setupId: string;
  website: { id: string; url: string };
  action: LocalPreparationAction;
  /** "new", or the folder name of an earlier copy that the person chose. */
  localCopy?: string;
  /** The theme whose bound source is put in place. */
  source?: { path: string; theme: string };
  /** The website's verified copy from its live server. */
  copy?: SiteCopyReceipt;
  /** Finds an older one by its job. A preparation goes on with the one that it began with. */
  earlierCopy?: (jobId: string) => Promise<SiteCopyReceipt | undefined>;
}

/** A website in the Local app, by its folder and its address there. */
export interface LocalSitePlace {
  id: string;
  path: string;
  url: string;
}

/** When the homepage and the login page last answered as WordPress does. */
export interface LocalPagesCheck {
  home: true;
  login: true;
  checkedAt: string;
}

/** Handed to the agent as it is: the note says what happened and what comes next. */
export interface LocalPreparationResult {
  provider: 'local';
  ready: false;
  state: 'created' | 'pending' | 'not-created' | 'attention';
  note: string;
  destination?: { name: string; domain: string; path: string };
  site?: LocalSitePlace;
  runtime?: LocalRuntimeEnvironment;
  files?: { state: 'prepared'; directory: string; count: number; bytes: number };
  database?: { state: 'imported'; tables: number } | { state: 'attention' };
  configuration?: { state: 'prepared'; url: string; importJobId: string };
  http?: LocalPagesCheck & { state: 'verified'; sample: boolean };
  source?: { path: string; preserved: string; sourceChangedAfterCopy?: true };
  localRuntime?: { state: 'running'; url: string; http: LocalPagesCheck };
}

export interface LocalCandidate {
  id: string;
  name: string;
  path: string;
  url: string;
  state: string;
  /** Why it may belong to the website; the first reason that applies. */
  match: 'marker' | 'source' | 'trellane' | 'name';
}

export interface LocalDiscovery {
  provider: 'local';
  state: 'available' | 'not-running' | 'failed' | 'unavailable';
  ready: false;
  candidates: LocalCandidate[];
  note: string;
}

/** Websites of the Local app on this computer. Where the app can't run, only `discover` is there, and says so. */
export interface LocalWordPress {
  discover(
    website: { id: string; url: string },
    signal?: AbortSignal,
    boundSourcePath?: string,
  ): Promise<LocalDiscovery>;
  /** One step of a preparation. `keepAlive` is asked as long as a website runs; without it none is started. */
  provision?(
    request: LocalPreparationRequest,
    signal: AbortSignal,
    admit: Admit,
    keepAlive?: Admit,
  ): Promise<LocalPreparationResult>;
  /** Whether the website runs that was started for the person, workspace, website and setup of `localAuthority`. */
  running?(authority: string): boolean;
  /** Whether the Local app shows the website in which this folder lies, while what ran its pages has ended. */
  isLeft?(folder: string): Promise<boolean>;
  /** Ends every website that runs. */
  stop?(): Promise<void>;
}

export const localAuthority = ({
  userId,
  orgId,
  website,
  setupId,
}: Pick<LocalPreparationRequest, 'userId' | 'orgId' | 'website' | 'setupId'>): string =>
  JSON.stringify([userId, orgId, website.id, setupId]);
