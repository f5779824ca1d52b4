/**
 * Every member of the window's two bridge objects, in the order in which the page sees them, with the
 * channel it speaks on. Kept free of schemas, because the bridge script carries it into the sandbox.
 */
export const TRELLANE_MEMBERS = {
  tabStripWindowDrag: { kind: 'message', channel: 'trellane:tab-strip-window-drag' },
  interfaceLanguage: { kind: 'request', channel: 'trellane:interface-language' },
  terminal: { kind: 'request', channel: 'trellane:terminal' },
  onTerminalEvent: { kind: 'subscription', channel: 'trellane:terminal-event' },
  registration: { kind: 'request', channel: 'trellane:registration' },
  contextAvailability: { kind: 'request', channel: 'trellane:context-availability' },
  contextUpgrade: { kind: 'request', channel: 'trellane:context-upgrade' },
  contextUpgradeState: { kind: 'request', channel: 'trellane:context-upgrade-state' },
  siteCopy: { kind: 'request', channel: 'trellane:site-copy' },
  websiteBackups: { kind: 'request', channel: 'trellane:website-backups' },
  backupFolder: { kind: 'request', channel: 'trellane:backup-folder' },
  withoutBackupRoom: { kind: 'request', channel: 'trellane:without-backup-room' },
  wayBack: { kind: 'request', channel: 'trellane:way-back' },
  siteClone: { kind: 'request', channel: 'trellane:site-clone' },
  workflowSetup: { kind: 'request', channel: 'trellane:workflow-setup' },
  runAttach: { kind: 'request', channel: 'trellane:run-attach' },
  serviceConnector: { kind: 'request', channel: 'trellane:service-connector' },
  workflow: { kind: 'request', channel: 'trellane:workflow' },
  stopTask: { kind: 'request', channel: 'trellane:stop-task' },
  supportDiagnostics: { kind: 'request', channel: 'trellane:support-diagnostics' },
  supportDraft: { kind: 'request', channel: 'trellane:support-draft' },
  repository: { kind: 'request', channel: 'trellane:repository' },
  websiteSource: { kind: 'request', channel: 'trellane:website-source' },
  hostingConnector: { kind: 'request', channel: 'trellane:hosting-connector' },
  onHostingConnectorEvent: { kind: 'subscription', channel: 'trellane:hosting-connector-event' },
  thisComputer: { kind: 'request', channel: 'trellane:this-computer' },
  auth: { kind: 'request', channel: 'trellane:auth' },
  runningHere: { kind: 'request', channel: 'trellane:running-here' },
  api: { kind: 'request', channel: 'trellane:api' },
  copyInvitationLink: { kind: 'request', channel: 'trellane:copy-invitation-link' },
  copyPublicKey: { kind: 'request', channel: 'trellane:copy-public-key' },
  providers: { kind: 'request', channel: 'trellane:providers' },
  deviceSettings: { kind: 'request', channel: 'trellane:device-settings' },
  connectProvider: { kind: 'request', channel: 'trellane:connect-provider' },
  disconnectProvider: { kind: 'request', channel: 'trellane:disconnect-provider' },
  cancelProviderLogin: { kind: 'request', channel: 'trellane:cancel-provider-login' },
  run: { kind: 'request', channel: 'trellane:run' },
  respondToProvider: { kind: 'request', channel: 'trellane:provider-response' },
  cancel: { kind: 'request', channel: 'trellane:cancel' },
  updates: { kind: 'request', channel: 'trellane:updates' },
  actionNotices: { kind: 'request', channel: 'trellane:action-notices' },
  onActionNotices: { kind: 'subscription', channel: 'trellane:action-notices-event' },
  setAside: { kind: 'request', channel: 'trellane:set-aside' },
  setAsideFile: { kind: 'request', channel: 'trellane:set-aside-file' },
  onSetAside: { kind: 'subscription', channel: 'trellane:set-aside-event' },
  onRunEvent: { kind: 'subscription', channel: 'trellane:run-event' },
  onUpdateEvent: { kind: 'subscription', channel: 'trellane:update-event' },
  // The sign-in client pushes this one itself; its callbacks get no argument.
  onAuthenticated: { kind: 'signal', channel: 'trellane-sign-in:authenticated' },
} as const satisfies Record<string, Member>;

/** The website study's own object; `status` and `stop` take (orgId, siteId) and send one record. */
export const STUDY_MEMBERS = {
  start: { kind: 'request', channel: 'trellane:study-start' },
  status: { kind: 'target-request', channel: 'trellane:study-status' },
  stop: { kind: 'target-request', channel: 'trellane:study-stop' },
} as const satisfies Record<string, Member>;

export interface Member {
  kind: 'message' | 'request' | 'target-request' | 'subscription' | 'signal';
  channel: string;
}
