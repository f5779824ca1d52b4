export type { WebsiteRequest } from './use-website-request.ts';
export { Workbench } from './workbench.tsx';
