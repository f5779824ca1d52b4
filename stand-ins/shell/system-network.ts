import { readFileSync } from 'node:fs';
import tls from 'node:tls';
import { SystemAgent } from '../../shared/system-agent.ts';
import { commandLine } from './command-line.ts';

/** What this desktop's settings say of its network. Node's own requests know nothing of it. */
const { TRELLANE_SYSTEM_PROXY = 'DIRECT', TRELLANE_SYSTEM_CERTIFICATES: file } = process.env;
const certificates = () => (file ? [readFileSync(file, 'utf8')] : []);

/** In the words of browsers. */
export const resolveProxy = async (address: string) =>
  /^\w+:\/\/(?:localhost|127\.|\[::1\])/.test(address) ? 'DIRECT' : TRELLANE_SYSTEM_PROXY;

export const agent = new SystemAgent({
  resolveProxy,
  authorities: () => [...tls.rootCertificates, ...certificates()],
});

/** To each address but those that the app has named. */
const MOST_CONNECTIONS = 6;
if (!commandLine.hasSwitch('ignore-connections-limit')) agent.maxSockets = MOST_CONNECTIONS;

// Electron's Node can be asked for them, which this one may be too old for. Whoever does has asked for the proxy before.
Object.assign(tls, {
  getCACertificates: (from: 'default' | 'system') =>
    from === 'system' ? certificates() : [...tls.rootCertificates],
});
