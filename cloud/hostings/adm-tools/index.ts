export { connectAccount, recheckAccount, refreshAccount, websitesOfAccount } from './account.ts';
export { AdmToolsProblem, UnclearChange } from './api.ts';
export { admTool, admTools, runAdmTool } from './tools.ts';
export { addAdmWebsite, connectAdmWebsite } from './website.ts';
