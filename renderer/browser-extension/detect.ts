import { BRIDGE_PROTOCOL, EXTENSION_STATUS } from '../../shared/browser-bridge.ts';
import { release } from '../../shared/extension-release.ts';

const ANSWER_WITHIN = 3000;

/** Whether this browser has our extension and it is enabled. Only pages of the cloud service can ask. */
export async function detectRegistrationExtension(): Promise<boolean> {
  const runtime = globalThis.chrome?.runtime;
  if (!runtime?.sendMessage) return false;
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), ANSWER_WITHIN);
    const settle = (found: boolean) => {
      clearTimeout(timer);
      resolve(found);
    };
    try {
      runtime.sendMessage(release.extensionId, { type: EXTENSION_STATUS }, (answer) =>
        settle(
          !runtime.lastError &&
            answer?.installed === true &&
            answer.protocolVersion === BRIDGE_PROTOCOL,
        ),
      );
    } catch {
      settle(false);
    }
  });
}
