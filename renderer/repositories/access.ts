import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type {
  LocalRepositoryRequest,
  LocalRepositoryStatus,
  RepositoryScope,
} from '../../shared/bridge/index.ts';
import {
  type AnswerOf,
  type CloudDocument,
  documentRequests,
  type RepositorySnapshot,
  repositoryAddress,
  websiteRepositoryRequests,
  workspaceRepositoryRequests,
} from '../../shared/cloud/index.ts';
import {
  answerAfter,
  api,
  ask,
  keepAnswer,
  keptAnswer,
  onChange,
  tellChanged,
} from '../cloud/index.ts';
import { tellSkillsChanged } from '../window/index.ts';

export type { RepositoryScope };
export type RepositoryFileContent = AnswerOf<typeof workspaceRepositoryRequests.file>;
export type RepositoryCommit = AnswerOf<typeof workspaceRepositoryRequests.history>[number];

/** The desktop app keeps the repositories on this computer. */
export const isLocal = () => Boolean(window.trellane?.repository);
const local = <Answer>(request: LocalRepositoryRequest) =>
  window.trellane?.repository(request) as Promise<Answer>;

export const repositoryBase = ({ orgId, siteId, kind }: RepositoryScope) =>
  repositoryAddress({ org: orgId, ...(siteId && { site: siteId }), kind });

/** Reads the repository at an address below its own: "", "/file?path=…", "/history?before=…". */
export function repositoryRead<Answer>(scope: RepositoryScope, suffix = ''): Promise<Answer> {
  if (!isLocal()) return api(repositoryBase(scope) + suffix) as Promise<Answer>;
  const [place, query = ''] = suffix.split(/\?(.*)/s);
  const action = place === '/file' ? 'file' : place === '/history' ? 'history' : 'snapshot';
  const given = [...new URLSearchParams(query)].filter(
    ([name, value]) => ['commit', 'before', 'path'].includes(name) && value,
  );
  return local({ scope, action, ...Object.fromEntries(given) });
}

export const fileSuffix = (path: string, commit: string) =>
  `/file?path=${encodeURIComponent(path)}&commit=${commit}`;

interface FileChange {
  message: string;
  path: string;
  data: string;
  executable: boolean;
}

/**
 * One commit of a file on top of the version that was read, or of the newest one where only other files have changed
 * since. The local copy follows before this ends.
 */
export async function saveFile(
  scope: RepositoryScope,
  read: { head: string | null /** Of the file; none where there was no such. */; oid?: string },
  change: FileChange,
): Promise<void> {
  const { message, ...file } = change;
  const operationId = crypto.randomUUID();
  const body = { expectedHead: read.head, message, files: [file], operationId };
  try {
    await api(`${repositoryBase(scope)}/files`, 'POST', body);
  } catch (failure) {
    if ((failure as { code?: string }).code !== 'revision_conflict') throw failure;
    await refreshRepository(scope);
    const { head, files } = await repositoryRead<RepositorySnapshot>(scope);
    const newest = files.find(({ path }) => path === file.path);
    if (newest?.oid !== read.oid || head === read.head) throw failure;
    return saveFile(scope, { ...read, head }, change);
  }
  await refreshRepository(scope);
  if (scope.kind === 'skills') tellSkillsChanged(scope.orgId);
  else tellRepositoryChanged(scope);
}

/** Brings the local copy up to date, also where the cloud has refused it before. How that went, its status tells. */
export async function refreshRepository(scope: RepositoryScope) {
  if (isLocal()) await local({ scope, action: 'refresh' }).catch(() => {});
}

export const openFolder = (scope: RepositoryScope) => local({ scope, action: 'open-folder' });
export const followRepository = (scope: RepositoryScope) => local({ scope, action: 'status' });

function tellRepositoryChanged({ orgId: org, siteId, kind }: RepositoryScope) {
  if (siteId) tellChanged(websiteRepositoryRequests.snapshot, { org, site: siteId, kind });
  else tellChanged(workspaceRepositoryRequests.snapshot, { org, kind });
}

/** An agent may have worked on them, or somebody has saved one. The local copy follows first, as views read it. */
export async function tellDocumentsChanged(owner: { orgId: string; siteId: string | null }) {
  const scope = { ...owner, kind: 'context' } as const;
  await refreshRepository(scope);
  tellRepositoryChanged(scope);
}

/** The documents of a website's context, with the texts that the local copy holds. */
export const localDocuments = (orgId: string, siteId: string): Promise<CloudDocument[]> =>
  isLocal()
    ? local({ scope: { orgId, siteId, kind: 'context' }, action: 'documents' })
    : ask(documentRequests.list, { org: orgId, site: siteId });

/** Where a file of an older version lies now: a document may have been moved since. */
export async function presentPath(
  { orgId, siteId, kind }: RepositoryScope,
  files: readonly { path: string }[],
  path: string,
): Promise<string | undefined> {
  if (files.some((file) => file.path === path)) return path;
  if (kind !== 'context' || !siteId) return;
  const documents = await localDocuments(orgId, siteId);
  return documents.find(({ aliases = [] }) => aliases.includes(path))?.path;
}

/** The same record for as long as it says the same. */
export function useStableScope({ orgId, siteId, kind }: RepositoryScope): RepositoryScope {
  return useMemo(() => ({ orgId, siteId, kind }), [orgId, siteId, kind]);
}

/** Hears of changes to the documents, skills or local copy of one website or of the workspace. */
export function useRepositoryChange(scope: RepositoryScope, hear: () => void) {
  const listener = useEffectEvent(hear);
  const path = repositoryBase(scope);
  useEffect(() => onChange(path, () => listener()), [path]);
}

/** Grows with every change that concerns the repository. */
export function useRepositoryRevision(scope: RepositoryScope): number {
  const [revision, setRevision] = useState(0);
  useRepositoryChange(scope, () => setRevision((count) => count + 1));
  return revision;
}

interface RepositoryState {
  key: string;
  value?: RepositorySnapshot;
  local?: LocalRepositoryStatus;
  error?: string;
}

/** A repository as it is now or was at a commit. In the desktop app its local copy is followed while it is shown. */
export function useRepository(
  scope: RepositoryScope,
  refresh: unknown,
  commit?: string,
): RepositoryState | undefined {
  const stable = useStableScope(scope);
  const place = `${repositoryBase(stable)}?commit=${commit ?? ''}`;
  const key = `${place}:${refresh}`;
  const [state, setState] = useState<RepositoryState>();
  useEffect(() => {
    let isShown = true;
    let timer: number | undefined;
    // Other views may still show the version that was read before this began.
    let known = (keptAnswer(place) as RepositoryState | undefined)?.local?.snapshot?.head;
    const store = (next: Omit<RepositoryState, 'key'>) => {
      if (!isShown) return;
      keepAnswer(place, next);
      setState({ key, ...next });
    };
    /** What was read before stays. */
    const fail = (failure: unknown, otherwise = '') => {
      const error = (failure as Error).message || otherwise;
      if (isShown) setState({ key, ...(answerAfter(place, failure) as object), error });
    };
    const at = commit ? `?commit=${commit}` : '';
    async function poll(action: 'sync' | 'status') {
      try {
        const status = await local<LocalRepositoryStatus>({ scope: stable, action });
        const { snapshot } = status;
        const value =
          commit && snapshot ? await repositoryRead<RepositorySnapshot>(stable, at) : snapshot;
        if (!isShown) return;
        store({ ...(value && { value }), local: status });
        const head = snapshot?.head ?? null;
        if (known !== undefined && known !== head) tellRepositoryChanged(stable);
        known = head;
        timer = window.setTimeout(poll, status.state === 'syncing' ? 1000 : 5000, 'status');
      } catch (failure) {
        fail(failure, 'Local repository needs attention.');
      }
    }
    if (isLocal()) poll('sync');
    else repositoryRead<RepositorySnapshot>(stable, at).then((value) => store({ value }), fail);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [key, place, stable, commit]);
  if (state?.key === key) return state;
  // What was read of the same version before; never that of another one.
  const kept = keptAnswer(place) as Omit<RepositoryState, 'key'> | undefined;
  return kept && { key, ...kept };
}

const MOST_TEXT_BYTES = 1_000_000;
const SLICE = 8192;
const utf8 = new TextDecoder('utf-8', { fatal: true });

export function repositoryBytes(data: string) {
  const characters = atob(data);
  // `Uint8Array.from` halts the window for seconds at a file of 8 MB.
  const bytes = new Uint8Array(characters.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = characters.charCodeAt(at);
  return bytes;
}

/** Null for what is better downloaded: binary and very large files. */
export function repositoryText(data: string): string | null {
  if ((data.length * 3) / 4 - 2 > MOST_TEXT_BYTES) return null;
  try {
    const bytes = repositoryBytes(data);
    const isBinary = bytes.some((byte) => byte < 9 || (byte > 13 && byte < 32));
    return isBinary ? null : utf8.decode(bytes);
  } catch {
    return null;
  }
}

export function encodeRepositoryBytes(bytes: Uint8Array): string {
  let characters = '';
  for (let from = 0; from < bytes.length; from += SLICE)
    characters += String.fromCharCode(...bytes.subarray(from, from + SLICE));
  return btoa(characters);
}
