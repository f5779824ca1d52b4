export { useComposerSlot } from './notice-store.ts';
export { UpdateToast } from './update-notice.tsx';
export { UpdateStatusIndicator } from './update-status-indicator.tsx';
export { UpdatesPanel } from './updates-panel.tsx';
export { useUpdateState } from './use-update-state.ts';
