import { randomUUID } from 'node:crypto';
import type { ConnectorInput, HostingConnectorState } from '../../../shared/bridge/index.ts';
import type { HostingConnection, Website } from '../../../shared/cloud/index.ts';
import type { HostingProvider } from '../../../shared/hosting-providers.ts';
import { BrowserBridgeError } from '../../browser-bridge/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';
import type { Connector } from './connector.ts';

interface Scene {
  provider: HostingProvider;
  /** What the extension answers to each request. */
  browser: (op: string, fields: Record<string, unknown>) => unknown;
  /** What the cloud answers, besides the connection itself. */
  cloud?: (path: string, body: unknown) => unknown;
  connection?: HostingConnection;
  /** The cloud does not answer any more. */
  isSilent?: () => boolean;
  /** The addresses of the hosting's websites. */
  urls?: string[];
  input?: Partial<ConnectorInput>;
  choose?: (choices: readonly string[]) => string;
}

const WEBSITE: Omit<Website, 'id' | 'url'> = {
  hosting_id: randomUUID(),
  name: 'Website',
  status: 'verified',
  platform: null,
  platform_version: null,
  identified_by: null,
  identification_confidence: null,
  address_proof: null,
  runtime: null,
  architecture: null,
  capabilities: [],
  verified_at: null,
  last_check_at: null,
  last_check_error: null,
  verification: {},
  connection: {},
  study_status: 'none',
  study_revision: null,
  studied_at: null,
  trellane_site_id: null,
  staging_detached_at: null,
  lifecycle_revision: 1,
};

export const refused = (retryable: boolean) =>
  new BrowserBridgeError('refused', 'x', { retryable });

/** Carries out one guided connection, and answers all that was told and asked on the way. */
export function runConnector(connector: Connector, scene: Scene) {
  const { provider, connection = {}, urls = [] } = scene;
  const sites = urls.map((url): Website => ({ ...WEBSITE, id: randomUUID(), url }));
  const told: HostingConnectorState[] = [];
  const asked: string[] = [];
  const stopping = new AbortController();
  const [orgId, hostingId, runId] = [randomUUID(), randomUUID(), randomUUID()];
  const api: CloudCall = async (path, method = 'GET', body) => {
    if (scene.isSilent?.()) throw new TypeError('fetch failed');
    if (path.endsWith('/connection-context'))
      return { host: { provider, status: 'new' }, connection, sites };
    const name = path.split('/').slice(6).join('/');
    asked.push(`${method} ${name}`);
    return scene.cloud?.(name, body);
  };
  const ended = connector({
    input: { runId, orgId, hostingId, ...scene.input },
    cwd: '/work',
    api,
    signal: stopping.signal,
    browserBridge: {
      available: true,
      async open(
        _input: unknown,
        _signal: unknown,
        _lost: unknown,
        choice: unknown,
        waits: (is: boolean) => void,
      ) {
        asked.push(`begin ${JSON.stringify(choice)}`);
        waits(false);
        return {
          extensionVersion: '0.1.11',
          async request(op: string, fields: Record<string, unknown> = {}) {
            asked.push(
              [op, ...Object.values(fields).filter((value) => typeof value === 'string')].join(' '),
            );
            const answer = scene.browser(op, fields);
            if (answer instanceof Error) throw answer;
            return answer;
          },
          async close() {
            asked.push('finish');
          },
        };
      },
    } as never,
    emit: (state) => told.push(state),
    select: async (choices) => scene.choose?.(choices) ?? '',
  });
  return { told, asked, connection, ended, stop: () => stopping.abort(new Error('Stopped')) };
}
