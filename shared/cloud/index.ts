// The requests of the cloud service, one file a family. The service implements every row; the main
// process and the window send the same rows.
export * from './account.ts';
export * from './actions.ts';
export * from './app-operations.ts';
export * from './chat-images.ts';
export * from './chats.ts';
export * from './connectors.ts';
export * from './documents.ts';
export * from './hostings.ts';
export * from './invitations.ts';
export * from './problem-reports.ts';
export * from './registration.ts';
export * from './repositories.ts';
export * from './request.ts';
export * from './roles.ts';
export * from './runs.ts';
export * from './schedules.ts';
export * from './sign-in.ts';
export * from './skills.ts';
export * from './snapshot.ts';
export * from './source-path.ts';
export * from './ssh-channel.ts';
export * from './team.ts';
export * from './website-agents.ts';
export * from './website-source.ts';
export * from './websites.ts';
export * from './workspaces.ts';
