export { UpdatesPanel } from './updates-panel.tsx';
export { useUpdateState } from './use-update-state.ts';
