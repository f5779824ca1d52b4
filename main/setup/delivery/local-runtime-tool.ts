/*
 * Gives an agent one tool without arguments that brings up the website's local WordPress and
 * reports what was found. The work itself is done by the `ensure` callback; the code here checks
 * the call, shows the step as running and then as complete or failed, and turns the outcome into
 * an answer.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { AgentToolOptions } from '../../ai/agent-tools/index.ts';
import type { ToolGroup } from '../../ai/tool-group/index.ts';
import { safeToolMessage } from '../../base/errors/index.ts';
import type { ActiveRuntime } from './active-runtime.ts';

const NAME = 'trellane_local_runtime';
const DESCRIPTION =
  'Resolve the active local WordPress installation and its source on this computer. Inspect the returned URL, check the actual runtime, and start the same site if needed. Continue recovery in this conversation using the active CI/CD instructions.';
const NOT_PREPARED =
  'This computer has no active owned Local workflow for this website. Use Publishing to prepare one; no site was changed.';

/** With it an agent finds the website on this computer on which changes are tried first. */
export const localRuntimeTools = (
  { signal, showStep }: Pick<AgentToolOptions, 'signal' | 'showStep'>,
  ensure: () => Promise<ActiveRuntime | undefined>,
  /** What the agent reads where there is none. */
  note = NOT_PREPARED,
): ToolGroup => ({
  definitions: [
    {
      name: NAME,
      description: DESCRIPTION,
      inputSchema: { type: 'object', properties: {}, additionalProperties: false },
    },
  ],
  async call(name, args) {
    if (name !== NAME) throw new Error('Unknown Local runtime tool.');
    // Strict, so a call with any argument is refused before a step is shown.
    z.strictObject({}).parse(args);
    signal.throwIfAborted();
    const step = { id: randomUUID(), name: 'Resume local WordPress' };
    showStep({ ...step, state: 'running' });
    try {
      const found = await ensure();
      showStep({ ...step, state: 'complete' });
      // Finding no runtime is an ordinary outcome: the step is complete and the agent reads
      // `note`.
      return found ?? { running: false, note };
    } catch (error) {
      showStep({ ...step, state: 'failed' });
      const message = safeToolMessage(error);
      // Only an error with a message fit for showing becomes an answer; the others go on to the
      // caller.
      if (message === undefined) throw error;
      return { error: message };
    }
  },
});
