/*
 * Answers for the app's updates without checking for any: each state is disabled and carries a
 * note that says why. Starting publishes that state, and the one request with an effect changes
 * the auto-install setting.
 */
import type { UpdateRequest, UpdateState } from '../../shared/bridge/index.ts';
import type { PlatformUpdater } from '../platform/index.ts';

interface UpdatesOptions {
  appVersion: string;
  packaged: boolean;
  updater: PlatformUpdater;
  autoInstall: () => boolean;
  saveAutoInstall: (enabled: boolean) => Promise<unknown>;
  publish: (state: UpdateState) => void;
}

/** The app's own updates: switched off until this build can check for them, and saying so. */
export function createUpdates(options: UpdatesOptions) {
  const note = options.packaged
    ? (options.updater.unavailableNote ?? 'Updates are unavailable on this platform.')
    : 'Development build. Updates are disabled.';
  const state = (): UpdateState => ({
    status: 'disabled',
    appVersion: options.appVersion,
    channel: 'stable',
    accountRing: 'stable',
    override: null,
    autoInstall: options.autoInstall(),
    note,
  });
  return {
    start: () => options.publish(state()),
    async handle(request: UpdateRequest): Promise<UpdateState> {
      if (request.action === 'set-auto-install') {
        await options.saveAutoInstall(request.enabled);
        // Comes after the save because the state reads the setting anew each time. When the save
        // fails, nothing is published and the caller gets the error.
        options.publish(state());
      }
      return state();
    },
  };
}
