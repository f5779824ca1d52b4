export { OnboardingChatContext, SetupPanelContext } from './setup-contexts.ts';
export type { WebsiteRequest } from './use-website-request.ts';
export { Workbench } from './workbench.tsx';
export type { Navigate } from './workbench-props.ts';
