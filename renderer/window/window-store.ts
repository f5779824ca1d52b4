import type { SignedInUser } from '../../shared/bridge/index.ts';
import {
  accountRequests,
  type Chat,
  type WorkspaceRow,
  type WorkspaceSnapshot,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import {
  AgentReads,
  ask,
  invalidateAccountApiReads,
  invalidateApiReads,
  isSuperseded,
  service,
  transientApiError,
  unchangedParts,
  workspaceIsClosed,
} from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { keepLastWorkspace, lastWorkspace, type NamedWorkspace } from './last-workspace.ts';
import { SnapshotRequests } from './snapshot-requests.ts';

export const emptySnapshot: WorkspaceSnapshot = {
  role: 'reviewer',
  shared: false,
  sites: [],
  hosting: [],
  hosting_servers: [],
  site_environments: [],
  website_grants: [],
  website_keys: [],
  website_key_providers: [],
  chats: [],
  members: [],
  invites: [],
  skills: [],
  skill_catalog: [],
  site_skills: [],
  schedules: [],
  schedule_sites: [],
  handoff_sites: [],
};

export type WindowState = {
  user: SignedInUser | undefined;
  /** Rises with every browser sign-in, so that the same person signing in again starts afresh. */
  sessionEpoch: number;
  workspaces: readonly WorkspaceRow[];
  workspacesLoaded: boolean;
  /** The selected workspace; empty for none. */
  orgId: string;
  data: WorkspaceSnapshot;
  /** The workspace whose snapshot `data` is; empty for none. */
  readyOrg: string;
  /** A reply is streaming in some tab. */
  busy: boolean;
  /** What could not be read. It ends as soon as it can be. */
  error: string;
  /** What the person asked for and did not get. It stays until they dismiss it or ask again. */
  refusal: string;
  /** How they have come to the workspace on screen, or which other one they have lost, until they have read it. */
  moved: Moved | undefined;
};

export type Moved = {
  /** The name of the workspace before. */
  from: string;
  /** They have no part in that one any more. */
  isClosed: boolean;
};

const nothingSelected = { orgId: '', data: emptySnapshot, readyOrg: '' };

const seenIn = ({ orgId, data, readyOrg, workspaces, workspacesLoaded }: WindowState) => ({
  orgId,
  data,
  readyOrg,
  workspaces,
  workspacesLoaded,
});

/**
 * Who is signed in, and what they see of which workspace. Answers that come late, to a person, workspace
 * or question that is no longer the current one, change nothing.
 */
export class WindowStore {
  private state: WindowState;
  private listeners = new Set<() => void>();
  private snapshots = new SnapshotRequests();
  private workspaceRequests = 0;
  private beginning = 0;
  /** What whoever was here before the last sign-in finds again if it was theirs. */
  private left: WindowState | undefined;
  readonly agentReads = new AgentReads();

  constructor(orgId = '') {
    this.state = {
      ...nothingSelected,
      orgId,
      user: undefined,
      sessionEpoch: 0,
      workspaces: [],
      workspacesLoaded: false,
      busy: false,
      error: '',
      refusal: '',
      moved: undefined,
    };
  }

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  /** Changes with the person and the session. */
  get accountIdentity() {
    return `${this.state.user?.id ?? ''}:${this.state.sessionEpoch}`;
  }

  /** Changes with the person, the workspace and the session. */
  get scopeKey() {
    const { user, orgId, sessionEpoch } = this.state;
    return `${user?.id ?? ''}:${orgId}:${sessionEpoch}`;
  }

  /**
   * Changes when what is on screen must not go on: with the person, the session, and every workspace that
   * follows another. The first one joins what a person may have opened meanwhile.
   */
  get workbenchKey() {
    return this.beginning;
  }

  /** The outcome of a session check. Nothing that one person saw is left for the next. */
  signedInAs(user: SignedInUser | undefined, sessionEpoch = this.state.sessionEpoch) {
    const previous = this.state.user;
    const isAnother = previous?.id !== user?.id;
    this.change({
      user,
      sessionEpoch,
      ...(isAnother && { error: '', refusal: '', moved: undefined }),
      ...(previous && isAnother && { ...nothingSelected, workspaces: [], workspacesLoaded: false }),
      ...(user && user.id === this.left?.user?.id && seenIn(this.left)),
    });
    this.left = undefined;
  }

  /** Somebody has signed in, in whose name all is asked and said from now on. Until it is known who, nobody is here. */
  sessionRenewed() {
    const before = this.left ?? this.state;
    this.signedInAs(undefined, this.state.sessionEpoch + 1);
    this.left = before;
  }

  /** Nothing is added while the window says that the service is away. */
  fail(error: string) {
    if (!service.getState().isAway) this.change({ error });
  }

  refuse(refusal: string) {
    this.change({ refusal });
  }

  /** The person knows how they have come here. */
  hasArrived() {
    this.change({ moved: undefined });
  }

  setBusy(busy: boolean) {
    this.change({ busy });
    if (!busy) this.refresh();
  }

  selectWorkspace(orgId: string) {
    if (orgId === this.state.orgId) return;
    this.agentReads.cancel();
    const { workspaces } = this.state;
    const chosen = workspaces.find(({ id }) => id === orgId);
    this.change({
      orgId,
      readyOrg: '',
      data: emptySnapshot,
      ...this.comingTo(chosen, workspaces),
    });
  }

  /** Reads the list of workspaces and selects the preferred one, the one selected before, or the first. */
  async refreshWorkspaces(preferred?: string) {
    this.agentReads.cancel();
    const account = this.accountIdentity;
    const request = ++this.workspaceRequests;
    const isCurrent = () => account === this.accountIdentity && request === this.workspaceRequests;
    const workspaces = await this.readWorkspaces(isCurrent);
    if (!workspaces || !isCurrent()) return;
    const wanted = preferred ?? (this.state.orgId || this.former?.id);
    const selected = workspaces.find(({ id }) => id === wanted) ?? workspaces[0];
    this.change({
      workspaces,
      workspacesLoaded: true,
      ...(selected?.id !== this.state.orgId && nothingSelected),
      orgId: selected?.id ?? '',
      ...this.comingTo(selected, workspaces),
      // With a workspace its snapshot ends the error.
      ...(!selected && { error: '' }),
    });
  }

  /** What "Try again" does: asks for whatever is missing. */
  async retry() {
    if (this.state.orgId) return this.refresh();
    await this.refreshWorkspaces().catch((failure) => this.fail(cloudErrorMessage(failure)));
  }

  /** The list outlives a change of workspace, which ends every read under way. */
  private async readWorkspaces(isWanted: () => boolean): Promise<WorkspaceRow[] | undefined> {
    try {
      return (await ask(workspaceRequests.list, {})).workspaces;
    } catch (failure) {
      if (!isSuperseded(failure)) throw failure;
      return isWanted() ? this.readWorkspaces(isWanted) : undefined;
    }
  }

  /** Reads the selected workspace again. It never fails: a failure becomes the error shown. */
  async refresh({ silent = false } = {}) {
    this.agentReads.snapshotStarted();
    const { orgId } = this.state;
    if (!orgId) return;
    const ticket = this.snapshots.begin(this.scopeKey);
    try {
      const data = await ask(workspaceRequests.snapshot, { org: orgId });
      if (!this.snapshots.accepts(ticket, this.scopeKey)) return;
      this.change({
        data: unchangedParts(this.state.data, data),
        readyOrg: orgId,
        error: '',
      });
    } catch (failure) {
      if (!this.snapshots.accepts(ticket, this.scopeKey)) return;
      const isPassing = transientApiError(failure);
      if (isPassing && (silent || service.getState().isAway)) return;
      // Whoever was removed goes on in what they still have.
      if (workspaceIsClosed(failure)) await this.refreshWorkspaces().catch(() => {});
      if (orgId !== this.state.orgId) return;
      const message = failure instanceof Error ? failure.message : '';
      this.change({
        ...(!isPassing && { data: emptySnapshot, readyOrg: '' }),
        error: isPassing
          ? t('common.AppWorkspaceUpdatesAreTemporarilyDelayedTry')
          : message || t('common.AppCouldNotLoadWorkspace'),
      });
    }
  }

  /**
   * Reads everything anew before an agent leads the person somewhere. Fails when the person went
   * elsewhere meanwhile, or while a reply is streaming.
   */
  async refreshForAgent(orgId: string) {
    const ticket = this.agentReads.begin();
    const scope = this.scopeKey;
    const { user } = this.state;
    const check = () => {
      if (!user || this.state.busy || this.scopeKey !== scope || !ticket.open)
        throw new Error(t('common.AppWorkspaceRequestSuperseded'));
    };
    check();
    const account = await ask(accountRequests.me, {});
    check();
    if (account.user?.id !== user?.id) throw new Error(t('common.AppAccountChanged'));
    const { workspaces } = await ask(workspaceRequests.list, {});
    check();
    if (!workspaces.some(({ id }) => id === orgId))
      throw new Error(t('common.AppWorkspaceUnavailable'));
    const data = await ask(workspaceRequests.snapshot, { org: orgId });
    check();
    if (ticket.mayPublish) {
      this.snapshots.invalidate();
      this.change({
        workspaces,
        workspacesLoaded: true,
        ...(orgId === this.state.orgId && { data, readyOrg: orgId, error: '' }),
      });
    }
    return { workspaces, data };
  }

  /** Shows a new conversation at once; a snapshot asked for before does not take it away again. */
  includeChat(orgId: string, chat: Chat) {
    this.edit(orgId, (chats) => [chat, ...chats.filter(({ id }) => id !== chat.id)]);
  }

  renameChat(orgId: string, chatId: string, title: string) {
    this.edit(orgId, (chats) =>
      chats.map((chat) => (chat.id === chatId ? { ...chat, title } : chat)),
    );
  }

  private edit(orgId: string, next: (chats: readonly Chat[]) => Chat[]) {
    if (orgId !== this.state.orgId) return;
    this.agentReads.snapshotStarted();
    this.snapshots.invalidate();
    const { data } = this.state;
    this.change({ data: { ...data, chats: next(data.chats) } });
  }

  private change(fields: Partial<WindowState>) {
    const names = Object.keys(fields) as (keyof WindowState)[];
    if (names.every((name) => Object.is(this.state[name], fields[name]))) return;
    const before = { ...this.state, account: this.accountIdentity, scope: this.scopeKey };
    this.state = { ...this.state, ...fields };
    const isAnotherAccount = before.account !== this.accountIdentity;
    if (isAnotherAccount) invalidateAccountApiReads();
    if (before.scope !== this.scopeKey) {
      if (isAnotherAccount || before.orgId) this.beginning++;
      this.snapshots.invalidate();
      invalidateApiReads();
    }
    for (const listener of this.listeners) listener();
    if (before.scope !== this.scopeKey || before.user !== this.state.user) this.refresh();
  }

  /** The workspace on screen, or the one that was when the window ended. */
  private get former(): NamedWorkspace | undefined {
    const { user, orgId, workspaces } = this.state;
    const last = user && lastWorkspace(user.id);
    if (!orgId) return last;
    return workspaces.find(({ id }) => id === orgId) ?? (last?.id === orgId ? last : undefined);
  }

  /**
   * Remembers where the person goes on. Answers which workspace is closed to them since, on screen or not, or else from
   * which one they have come.
   */
  private comingTo(next: NamedWorkspace | undefined, all: readonly NamedWorkspace[]) {
    const { former } = this;
    if (this.state.user) keepLastWorkspace(this.state.user.id, next);
    const closed = [...(former ? [former] : []), ...this.state.workspaces].find(
      (known) => !all.some(({ id }) => id === known.id),
    );
    if (closed) return { moved: { from: closed.name, isClosed: true } };
    return former && former.id !== next?.id
      ? { moved: { from: former.name, isClosed: false } }
      : {};
  }
}
