import type { HostingProvider } from '../../shared/cloud/index.ts';
import { connectAdmTools } from './adm-tools.ts';
import type { Connector } from './connector.ts';

export { createHostingConnectors } from './service.ts';

/** The providers whose accounts the app itself finds its way through. */
export const CONNECTORS: Partial<Record<HostingProvider, Connector>> = {
  'adm-tools': connectAdmTools,
};
