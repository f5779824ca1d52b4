export { STUDY_MEMBERS, TRELLANE_MEMBERS } from '../bridge-members.ts';
export type { AiSelection, ProviderId, ProviderStatus } from '../runs/index.ts';
export type { ContextUpgradeState } from './context-upgrade.ts';
export {
  type DeviceSettings,
  type DeviceSettingsUpdate,
  deviceSettings,
  deviceSettingsUpdate,
} from './device-settings.ts';
export * from './hosting-connector.ts';
export * from './repositories.ts';
export * from './service-connector.ts';
export * from './set-aside.ts';
export * from './site-clone.ts';
export * from './site-copy.ts';
export * from './support-draft.ts';
export * from './table.ts';
export * from './terminals.ts';
export type { ThisComputer } from './this-computer.ts';
export type { UpdateRequest, UpdateState } from './updates.ts';
export * from './website-source.ts';
export type { TrellaneBridge } from './window.ts';
export * from './workflow-setup.ts';
