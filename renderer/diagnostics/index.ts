import { version } from '../../package.json';
import {
  createSupportDiagnostics,
  type SupportDiagnostics,
  sanitizeSupportDiagnostics,
} from '../../shared/support-diagnostics.ts';

/** What went wrong in this window. It is sent only from the web: the app's main process keeps a record of its own. */
export const diagnostics = createSupportDiagnostics(version, 'browser');

export function recordFailures() {
  diagnostics.record('app-started');
  const record = () => diagnostics.record('request-failed');
  window.addEventListener('error', record);
  window.addEventListener('unhandledrejection', record);
}

/** As a person may look at it before it is sent. */
export const collectSupportDiagnostics = async (): Promise<SupportDiagnostics> =>
  window.trellane
    ? sanitizeSupportDiagnostics(await window.trellane.supportDiagnostics())
    : diagnostics.snapshot();
