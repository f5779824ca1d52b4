import type { ProviderStatus } from '../../../../shared/runs/index.ts';
import { failedLook } from '../versions.ts';
import { chatGptAccount } from './account.ts';
import type { CodexConnection } from './connection.ts';
import { codexCatalog } from './models.ts';
import type { CodexConnections } from './open.ts';

/** Read afresh each time. Only a cancellation makes it fail; other problems stand in the label. */
export async function codexStatus(
  { findCodex, codexVersion, connect }: CodexConnections,
  cwd: string,
  signal?: AbortSignal,
): Promise<ProviderStatus> {
  const status: ProviderStatus = {
    id: 'codex',
    name: 'ChatGPT',
    installed: false,
    connected: false,
    label: 'Install Codex to connect ChatGPT',
    models: [],
  };
  let connection: CodexConnection | undefined;
  const close = () => connection?.close();
  try {
    const executable = await findCodex();
    status.installed = true;
    status.version = await codexVersion(executable, signal);
    connection = await connect(executable, { cwd, signal });
    signal?.addEventListener('abort', close, { once: true });
    const account = await chatGptAccount(connection);
    status.connected = account !== undefined;
    status.label = 'Sign in to Codex with ChatGPT';
    if (!account) status.isSignedOut = true;
    else {
      status.label = 'Connected through your Codex login';
      status.canSignOut = true;
      if (account.email) status.accountEmail = account.email;
      status.models = await codexCatalog(connection);
    }
  } catch (error) {
    signal?.throwIfAborted();
    const ordinary = 'Could not check Codex. Check your login and try again.';
    Object.assign(status, failedLook(error, status.installed ? ordinary : status.label));
  } finally {
    signal?.removeEventListener('abort', close);
    close();
  }
  return status;
}
