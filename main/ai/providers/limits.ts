import {
  type AccountEnding,
  type AiLimits,
  type EndedAccounts,
  modelKey,
} from '../../../shared/cloud/index.ts';
import { isObject } from '../../../shared/parsed.ts';
import type { AiSelection, ProviderId } from '../../../shared/runs/index.ts';
import type { ProviderAdapter, ProviderEvent } from './turn.ts';

/** What people read where an account is at its limit. */
export const AT_LIMIT = {
  claudeWeek:
    'Claude Code reached its weekly usage limit. Select another connected provider or retry after it resets.',
  claudeNow: 'Claude Code is temporarily rate limited. Retry after the limit resets.',
  /** The account works with the others. */
  claudeModel:
    'This Claude model reached its weekly usage limit. Choose another model or retry after it resets.',
  codexPlan:
    'Your ChatGPT plan has reached its usage limit. Wait until it resets, or choose another model, then resume.',
  codexNow: 'ChatGPT is limiting requests right now. Wait a few minutes, then resume.',
};

/** What they read where something of it has ended. */
export const ENDED = {
  claudeLogin: 'Claude Code signed you out. Sign in to Claude Code again, then resume.',
  claudePlan:
    'Your Claude plan has ended or a payment is past due. Renew it or sign in with another account, then resume.',
  claudeCredit: 'Your Claude account has no credit left. Add credit, then resume.',
  codexLogin: 'ChatGPT signed you out. Sign in to ChatGPT again, then resume.',
};
export const SIGNED_OUT: Readonly<Record<ProviderId, string>> = {
  'claude-code': ENDED.claudeLogin,
  codex: ENDED.codexLogin,
};
const ENDINGS = new Map<string, AccountEnding>([
  [ENDED.claudeLogin, 'login'],
  [ENDED.claudePlan, 'plan'],
  [ENDED.claudeCredit, 'credit'],
  [ENDED.codexLogin, 'login'],
]);

/** What they read where their account doesn't have the model. */
export const NO_MODEL = {
  claude: 'This Claude model is not available to your account. Choose another model.',
  codex: 'This ChatGPT model is not available to your account. Choose another model.',
};

/** Where the AI tool does not say when its account may work again. */
const UNSAID = 60 * 60_000;

/** The failure of a turn. One that concerns the whole account, or a model of it, tells how long it lasts. */
export function turnFailure(message: string, resetsAt = 0): ProviderEvent {
  const isLimit = Object.values(AT_LIMIT).includes(message);
  const now = Date.now();
  const limitedUntil = resetsAt > now ? resetsAt : now + UNSAID;
  const ended = ENDINGS.get(message);
  return {
    type: 'error',
    message,
    ...(isLimit && { limitedUntil }),
    ...(message === AT_LIMIT.claudeModel && { ofModel: true }),
    ...(ended && { ended }),
    ...(Object.values(NO_MODEL).includes(message) && { lacksModel: true }),
  };
}

/** When an account may work again, of a record in which the AI tool tells of a limit: there in seconds. */
export const resetIn = (limit: unknown): number =>
  isObject(limit) && typeof limit.resetsAt === 'number' ? limit.resetsAt * 1000 : 0;

const LOOK_AGAIN_AFTER = 10 * 60_000;
/** Whoever signs in waits for it. */
const LONGEST_LOOK = 30_000;

/** Learns from all turns which AI can do nothing at present, so that this computer takes up no work for it. */
export function createLimits(adapters: Readonly<Record<ProviderId, ProviderAdapter>>) {
  const limits: Partial<Record<ProviderId, string | null>> = {};
  const modelLimits: AiLimits = {};
  const ended: EndedAccounts = {};
  /** Until when nobody asks for these again, though their AI tool offers them to everybody. */
  const lacking = new Map<string, number>();
  const looked = new Map<ProviderId, number>();
  /** Nobody was signed in there when last asked. */
  const signedOut = new Set<ProviderId>();

  function note({ provider, model }: AiSelection, event: ProviderEvent) {
    if (event.type === 'error' && event.ended) ended[provider] = event.ended;
    if (event.type === 'error' && event.lacksModel)
      lacking.set(modelKey({ provider, model }), Date.now() + UNSAID);
    if (event.type === 'error' && event.limitedUntil) {
      const until = new Date(event.limitedUntil).toISOString();
      if (event.ofModel) modelLimits[modelKey({ provider, model })] = until;
      else limits[provider] = until;
      ended[provider] = null;
    }
    if (event.type !== 'done' || event.canceled) return;
    limits[provider] = null;
    modelLimits[modelKey({ provider, model })] = null;
    ended[provider] = null;
  }

  const watched = (id: ProviderId): ProviderAdapter => ({
    ...adapters[id],
    startTurn: (turn) =>
      adapters[id].startTurn({
        ...turn,
        onEvent(event) {
          note(turn.selection, event);
          turn.onEvent(event);
        },
      }),
    async status(signal) {
      const tool = await adapters[id].status(signal);
      if (tool.isSignedOut) signedOut.add(id);
      // Somebody has signed in elsewhere, as in a terminal: the next look asks that account at once.
      else if (tool.connected && signedOut.delete(id)) looked.delete(id);
      return tool;
    },
    async signIn(signal) {
      await adapters[id].signIn(signal);
      limits[id] = null;
      ended[id] = null;
      lacking.clear();
      // The service may remember more of the former account than this start of the app.
      for (const { id: model } of (await adapters[id].status(signal)).models)
        modelLimits[modelKey({ provider: id, model })] = null;
    },
  });
  const watchedAdapters = { 'claude-code': watched('claude-code'), codex: watched('codex') };

  return {
    adapters: watchedAdapters,
    limits: () => ({
      limits: { ...limits },
      modelLimits: { ...modelLimits },
      ended: { ...ended },
    }),

    /** The account is, or this model. */
    isAtLimit: (selection: AiSelection) =>
      [limits[selection.provider], modelLimits[modelKey(selection)]].some(
        (until) => Date.parse(until ?? '') > Date.now(),
      ),

    /** The account has refused this model as one that it doesn't have. */
    lacksModel: (selection: AiSelection) => (lacking.get(modelKey(selection)) ?? 0) > Date.now(),

    /** Work needs an account in which nobody is signed in. */
    noteSignedOut(provider: ProviderId) {
      ended[provider] = 'login';
    },

    /**
     * People mend an account at its maker's, where nobody tells the app. So it asks these for a word now and then: that
     * costs nothing before they work again.
     */
    async lookAgain(providers: readonly ProviderId[], cwd: string, signal: AbortSignal) {
      for (const provider of providers) {
        if (Date.now() - (looked.get(provider) ?? 0) < LOOK_AGAIN_AFTER) continue;
        looked.set(provider, Date.now());
        const own = AbortSignal.any([signal, AbortSignal.timeout(LONGEST_LOOK)]);
        const place = { provider, cwd, signal: own };
        await askForWord(watchedAdapters[provider], place).catch(() => {});
      }
    },
  };
}

/** Answers when the AI tool has said it, or has given up. */
async function askForWord(
  { status, startTurn }: ProviderAdapter,
  { provider, cwd, signal }: { provider: ProviderId; cwd: string; signal: AbortSignal },
) {
  const tool = await status(signal);
  const model = tool.models.find(({ isDefault }) => isDefault) ?? tool.models[0];
  if (!model) return;
  await new Promise<void>((resolve, reject) => {
    startTurn({
      selection: { provider, model: model.id },
      tool,
      mode: 'account-check',
      nativeContext: 'Answer with one word.',
      prompt: 'Do you work?',
      cwd,
      signal,
      onEvent: ({ type }) => type === 'done' && resolve(),
    }).catch(reject);
  });
}
