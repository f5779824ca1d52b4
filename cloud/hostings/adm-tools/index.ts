export { connectAccount, recheckAccount, refreshAccount } from './account.ts';
export { addAdmWebsite, connectAdmWebsite } from './website.ts';
