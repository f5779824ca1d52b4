import type { WorkspaceRow } from '../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../shared/parsed.ts';

export type NamedWorkspace = Pick<WorkspaceRow, 'id' | 'name'>;

const key = (userId: string) => `trellane:workspace:${userId}`;

/** Where the person was when the window ended: there they go on, or hear that they can't. */
export function lastWorkspace(userId: string): NamedWorkspace | undefined {
  const kept = parsedJson(localStorage.getItem(key(userId)) ?? '');
  return isObject(kept) ? (kept as NamedWorkspace) : undefined;
}

export function keepLastWorkspace(userId: string, workspace: NamedWorkspace | undefined) {
  if (workspace) {
    const { id, name } = workspace;
    localStorage.setItem(key(userId), JSON.stringify({ id, name }));
  } else localStorage.removeItem(key(userId));
}
