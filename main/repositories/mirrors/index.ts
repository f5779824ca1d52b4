/*
 * Serves the window's requests about local copies of cloud repositories. A request is parsed, led
 * to the mirror of its scope for the session of that moment, and admitted. It is then answered
 * either with the mirror's status or with content read from the folder at the wanted commit. A
 * timer keeps the mirrors in the shared map in step in the background, whether or not the window
 * asks.
 */
import { localRepositoryRequest, type RepositoryScope } from '../../../shared/bridge/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import type { Session } from '../../account/session/index.ts';
import { plainContextTree, type SetAsideEdits } from '../context/index.ts';
import { documentPathOf, Mirror } from './mirror.ts';
import { placeOf } from './place.ts';
import { fileOf, historyOf, versionAt } from './versions.ts';

const SYNC_EVERY = 30_000;

export interface LocalRepositoriesOptions {
  root: string;
  session: () => Session | undefined;
  openFolder: (folder: string) => Promise<void>;
  onSetAside: (owner: Session, edits: SetAsideEdits) => void;
}

export interface LocalRepositories {
  handle(request: unknown): Promise<unknown>;
  clear(): void;
}

/** The repositories that the window has opened, on this computer and in step with the cloud. */
export function createLocalRepositories(options: LocalRepositoriesOptions): LocalRepositories {
  const { root, session, openFolder, onSetAside } = options;
  const mirrors = new Map<string, { owner: Session; mirror: Mirror }>();

  function mirrorOf(scope: RepositoryScope): Mirror {
    const owner = session();
    if (!owner) throw signedOut();
    const { api, signal } = owner;
    const { key, ...place } = placeOf(root, owner, scope);
    const name = `${key}:${scope.orgId}:${scope.siteId}:${scope.kind}`;
    // Sessions are compared as objects, so a new sign-in gets a new mirror even where the name is
    // the same. The old mirror keeps the signal of its own session in its check and goes on
    // refusing once that has ended.
    const known = mirrors.get(name);
    if (known?.owner === owner) return known.mirror;
    const check = () => {
      if (signal.aborted) throw signedOut();
    };
    const mirror = new Mirror({
      root,
      scope,
      ...place,
      api,
      check,
      onSetAside: (edits) => onSetAside(owner, edits),
    });
    mirrors.set(name, { owner, mirror });
    return mirror;
  }

  // A mirror counts its own 30 seconds from the end of a sync. If one starts on a tick and takes
  // two seconds, the next tick comes too early and does nothing, and the tick after it syncs
  // again. The timer does not keep the process alive.
  setInterval(() => {
    for (const { owner, mirror } of mirrors.values()) if (!owner.signal.aborted) void mirror.sync();
  }, SYNC_EVERY).unref();

  async function read(request: unknown) {
    const { scope, action, commit, before, path } = localRepositoryRequest.parse(request);
    const mirror = mirrorOf(scope);
    const { folder } = mirror;
    // A denied mirror still answers these two: the status tells why it is blocked, and a refresh
    // is the way out of it.
    await mirror.admit({ denied: action === 'status' || action === 'refresh' });
    switch (action) {
      case 'status':
        // Nobody waits for this sync, but it sets its state before its first wait, so the status
        // returned below already says that it runs. Its failures end in the status, too.
        void mirror.sync();
        return mirror.status;
      case 'sync':
        void mirror.sync({ forced: true });
        return mirror.status;
      case 'refresh':
        await mirror.refresh();
        return mirror.status;
    }
    const newest = await mirror.version();
    if (action === 'open-folder') {
      await plainContextTree(folder);
      mirror.check();
      await openFolder(folder);
      return null;
    }
    // The first failure of any kind leads to one mend of the history and one more try. If that
    // fails as well, its error goes to the caller.
    const answer = await answerOf().catch(() => mirror.mend().then(answerOf));
    // The session may have ended while the files were read; then the answer is withheld.
    mirror.check();
    return answer;

    async function answerOf() {
      const version = await versionAt(folder, newest, commit);
      switch (action) {
        case 'file':
          return fileOf(folder, version, path);
        case 'history':
          return historyOf(folder, version, before);
        case 'documents':
          return documentsOf(mirror, version);
        default:
          return version;
      }
    }
  }

  return {
    handle: read,
    clear: () => mirrors.clear(),
  };
}

async function documentsOf(mirror: Mirror, version: Parameters<typeof fileOf>[1]) {
  const present = new Set(version.files.map(({ path }) => path));
  const documents = [];
  for (const entry of mirror.documents) {
    const path = documentPathOf(entry);
    if (!present.has(path)) continue;
    const { data } = await fileOf(mirror.folder, version, path);
    const content = Buffer.from(data, 'base64').toString();
    const content_hash = hashOf(content);
    // The entry may be of a later save than the text: nobody has read that one yet, and an edit must not undo it.
    const isLater = content_hash !== entry.content_hash && entry.revision > 1;
    // With an entry of revision 5 whose hash differs from the text's, the window gets this text as
    // revision 4. Revision 1 stays 1, as there is none before it.
    documents.push({
      ...entry,
      content,
      content_hash,
      revision: isLater ? entry.revision - 1 : entry.revision,
    });
  }
  return documents;
}

const signedOut = () => new Error('Sign in to access your local repositories.');
