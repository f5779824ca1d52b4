export { AdmToolsConnector } from './adm-tools-connector.tsx';
export { AdmToolsInstead } from './adm-tools-instead.tsx';
export { connectAdmWebsite } from './connect-adm-website.ts';
export { HostingConnector } from './hosting-connector.tsx';
export { HostingSetupChat } from './hosting-setup-chat.tsx';
export { connectionActive, HostingRunsProvider, useHostingRun } from './runs.tsx';
