import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { ToolGroup } from '../../../ai/tool-group/index.ts';
import { CloudRequestError, SafeToolError, safeToolMessage } from '../../../base/errors/index.ts';
import { providerInputSchema } from './operation.ts';
import { OPERATIONS } from './operations.ts';
import { openSetup, type SetupToolOptions } from './setup-call.ts';

export type { SetupToolOptions } from './setup-call.ts';

const NAME = 'trellane_workflow_setup';
const DESCRIPTION =
  'Read guide at the start of this setup turn. Follow the selected brightfen-website-ci-cd method in this conversation. status returns the draft and previously saved assessment. Use local with no other arguments to discover existing provider sites. local-status checks a Trellane creation attempt. For a staging route, staging-guide takes a provider ID from the setup skill and reads that provider’s staging recipe. The backup, staging and local preparation operations are optional aids. Inspect and repair actual effects through authorized tools or your CLI. documents saves the draft CI/CD instructions. record-assessment saves your observed criteria and outcome against the current revision. Include local.provider and local.siteId for a ready Local method, plus the marker URL for MAMP. activate-assessment applies the current saved ready assessment. Read its result. Setup never publishes.';

/** What would pull the ground from under work on a staging website. */
const ENDS_STAGING = [
  'activate-assessment',
  'verify',
  'staging',
  'staging-connect',
  'staging-workspace',
];

/** What the agent of a setup works with. One instance serves one reply. */
export const workflowSetupTools = (options: SetupToolOptions): ToolGroup => ({
  definitions: [
    { name: NAME, description: DESCRIPTION, inputSchema: providerInputSchema(OPERATIONS) },
  ],
  async call(name, args) {
    const { signal, showStep } = options;
    signal.throwIfAborted();
    if (name !== NAME) throw new Error('Unknown workflow setup tool.');
    const asked = parsed(args);
    if ('error' in asked) return asked;

    const step = { id: randomUUID(), name: asked.operation.label };
    showStep({ ...step, state: 'running' });
    try {
      const call = await openSetup(options);
      if ('revision' in asked.args) await admit(call, asked);
      const result = await asked.operation.run(call, asked.args);
      signal.throwIfAborted();
      showStep({ ...step, state: 'complete' });
      return result;
    } catch (error) {
      const next = prerequisite(error);
      showStep({ ...step, state: next ? 'complete' : 'failed' });
      if (next) return next;
      const message = safeToolMessage(error);
      if (message === undefined) throw error;
      return { error: message };
    }
  },
});

type SetupCall = Exclude<ReturnType<typeof parsed>, { error: string }>;

function parsed(input: unknown) {
  const { operation: name = '', ...args } =
    z.looseObject({ operation: z.string() }).safeParse(input).data ?? {};
  const operation = Object.hasOwn(OPERATIONS, name) ? OPERATIONS[name] : undefined;
  const found = operation?.input.safeParse(args);
  if (operation && found?.success) return { name, operation, args: found.data };
  const fields = found?.error?.issues.map(({ path }) => path.join('.') || 'operation') ?? [
    'operation',
  ];
  return { error: `Check the arguments for this operation: ${[...new Set(fields)].join(', ')}` };
}

/** The agent must have read the setup as it is now; work on a staging website ends before it may change. */
async function admit(call: Awaited<ReturnType<typeof openSetup>>, { name, args }: SetupCall) {
  const { setup, waitingForResponses } = await call.context();
  const endsStaging = ENDS_STAGING.includes(name);
  if (setup.revision !== args.revision)
    throw new SafeToolError(
      `Setup changed. Read its current state before ${endsStaging ? 'continuing' : 'preparing instructions'}.`,
    );
  if (!endsStaging) return;
  if (waitingForResponses !== false)
    throw new SafeToolError(
      'Finish the current website responses or commands before changing staging or activating the workflow.',
    );
  await call.options.closeStaging();
  call.options.signal.throwIfAborted();
}

/** What the agent can go on from, although its check could not be made. */
function prerequisite(error: unknown) {
  const code =
    error instanceof CloudRequestError || (error instanceof SafeToolError && 'code' in error)
      ? error.code
      : undefined;
  if (code === 'wordpress_preflight_inapplicable')
    return {
      ready: false,
      applicable: false,
      next: 'Read the current publishing method guide and website context. Check the actual platform with supported tools. Record any unmet criterion before activation.',
    };
  if (code === 'website_repository_required' || code === 'github_authorization_required')
    return {
      ready: false,
      prerequisite: code,
      next: 'Use trellane_github status and brightfen-git in this conversation. Resolve the connection, verify the saved repository and branch, then resume the pending check.',
    };
}
