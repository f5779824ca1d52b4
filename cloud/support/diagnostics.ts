import {
  type SupportDiagnostics,
  sanitizeSupportDiagnostics,
} from '../../shared/support-diagnostics.ts';
import { Refusal } from '../http/refusal.ts';

/** What an app has sent about itself, without anything that does not belong there. */
export function checkedDiagnostics(diagnostics: unknown): SupportDiagnostics {
  try {
    return sanitizeSupportDiagnostics(diagnostics);
  } catch {
    throw new Refusal(400, 'The report’s diagnostics are not complete.');
  }
}
