/*
 * Runs the single tool through which an agent works on a website's workflow setup. A call names an
 * operation and its arguments; these are checked against that operation's own schema, the setup is
 * opened, its revision is compared where one was given, and the operation runs as a visible step.
 * A failure the agent can act on comes back as an answer with what to do next, and work blocked by
 * others is handed to the app. The app then goes on through `activateOnceFree`, which tries the
 * activation without an agent.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { ToolGroup } from '../../../ai/tool-group/index.ts';
import { CloudRequestError, SafeToolError, safeToolMessage } from '../../../base/errors/index.ts';
import { providerInputSchema } from './operation.ts';
import { activate, OPERATIONS } from './operations.ts';
import {
  type Activation,
  openSetup,
  type SetupCall,
  type SetupOptions,
  type SetupToolOptions,
  WebsiteTaken,
} from './setup-call.ts';

export type { Activation, SetupToolOptions } from './setup-call.ts';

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
    // Wrong arguments are answered rather than thrown, and before a step is shown, so the agent
    // can simply call again.
    if ('error' in asked) return asked;

    const step = { id: randomUUID(), name: asked.operation.label };
    showStep({ ...step, state: 'running' });
    let call: SetupCall | undefined;
    try {
      call = await openSetup(options);
      // Operations that take no revision, such as guide and status, skip this check; the agent
      // needs them to learn the present revision.
      if ('revision' in asked.args) await admit(call, asked);
      const result = await asked.operation.run(call, asked.args);
      // An abort during the run counts as a failure, even if the operation still returned a
      // result.
      signal.throwIfAborted();
      showStep({ ...step, state: 'complete' });
      return result;
    } catch (error) {
      // `call` is still undefined if opening the setup failed, and then nothing can be put off
      // until later. Known prerequisites come first because they need no further request.
      const next = prerequisite(error) ?? (call && (await laterFor(call, asked, error)));
      // An answer with a next step counts as complete, since the agent has a way to go on.
      showStep({ ...step, state: next ? 'complete' : 'failed' });
      if (next) return next;
      const message = safeToolMessage(error);
      if (message === undefined) throw error;
      return { error: message };
    }
  },
});

type Asked = Exclude<ReturnType<typeof parsed>, { error: string }>;

function parsed(input: unknown) {
  // Input that is no object, or has no text as operation, leaves the name empty and ends in the
  // error below.
  const { operation: name = '', ...args } =
    z.looseObject({ operation: z.string() }).safeParse(input).data ?? {};
  // Looks only at the table's own keys, so a name such as 'constructor' does not resolve to
  // something inherited.
  const operation = Object.hasOwn(OPERATIONS, name) ? OPERATIONS[name] : undefined;
  const found = operation?.input.safeParse(args);
  if (operation && found?.success) return { name, operation, args: found.data };
  // Names the fields at fault, each once. A revision of 0 gives 'revision'; an issue without a
  // path, as for an unknown extra argument, gives 'operation'.
  const fields = found?.error?.issues.map(({ path }) => path.join('.') || 'operation') ?? [
    'operation',
  ];
  return { error: `Check the arguments for this operation: ${[...new Set(fields)].join(', ')}` };
}

/** The agent must have read the setup as it is now; work on a staging website ends before it may change. */
async function admit(call: SetupCall, { name, args }: Asked) {
  const { setup } = await call.context();
  const endsStaging = ENDS_STAGING.includes(name);
  // An agent that read revision 3 may not act on revision 4, because its plan rests on a state
  // that is gone.
  if (setup.revision !== args.revision)
    throw new SafeToolError(
      `Setup changed. Read its current state before ${endsStaging ? 'continuing' : 'preparing instructions'}.`,
    );
  if (!endsStaging) return;
  // Must come before staging is closed: if others are still at work this throws, and their staging
  // website stays open.
  await call.undisturbed(setup.revision, OTHERS_WORK);
  await call.options.closeStaging();
  // Closing can take a while, so a reply that was stopped meanwhile does not go on to the
  // operation.
  call.options.signal.throwIfAborted();
}

const OTHERS_WORK =
  'Finish the current website responses or commands before changing staging or activating the workflow.';

/** Where others' work lasts too long for a call, the app goes on after it. Nothing for any other failure. */
async function laterFor(call: SetupCall, { name }: Asked, error: unknown) {
  // Any other failure returns nothing, and the caller then treats it as an ordinary error.
  if (!(error instanceof WebsiteTaken)) return;
  const { setup } = await call.context();
  const isLast = name === 'activate-assessment' || name === 'verify';
  // Kept only for the two operations that finish a setup, and only with an assessment saved. The
  // id and revision of this moment go along, so a later change is noticed when the app activates.
  const activation = isLast &&
    setup.assessment && { revision: setup.revision, assessmentId: setup.assessment.id };
  // The value may also be false or null here; both become undefined, which means that the setup is
  // to be resumed rather than activated.
  await call.options.goOnOnceFree(activation || undefined);
  return {
    done: false,
    reason: error.message,
    next: activation ? ACTIVATED_LATER : RESUMED_LATER,
  };
}

const ACTIVATED_LATER =
  'The app activates the workflow by itself as soon as that work has ended. Tell the person so, change nothing more, and end your reply.';
const RESUMED_LATER =
  'The app goes on with this setup by itself as soon as that work has ended. Tell the person so, and end your reply.';

/**
 * Activates what was left of a setup. Answers nothing while others work on the website, and false where an agent has to go
 * on with it.
 */
export async function activateOnceFree(
  options: SetupOptions,
  activation: Activation | undefined,
): Promise<boolean | undefined> {
  const call = await openSetup(options);
  // Only an explicit false lets it go on; a missing value counts as still waiting.
  if ((await call.context()).waitingForResponses !== false) return;
  if (!activation) return false;
  try {
    await activate(call, activation.revision, activation.assessmentId);
    return true;
  } catch (error) {
    if (safeToolMessage(error) === undefined) throw error;
    // Others may have begun between the look above and the activation. That gives undefined, so it
    // can be tried again, while any other error that can be told gives false and leaves it to an
    // agent.
    return error instanceof WebsiteTaken ? undefined : false;
  }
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
