export { GENERAL } from './layout/index.ts';
export { OnboardingChatContext, SetupPanelContext } from './setup-contexts.ts';
export type { WebsiteRequest } from './use-website-request.ts';
export { type Navigate, type PageCommands, Workbench } from './workbench.tsx';
